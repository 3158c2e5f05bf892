/**
 * A pattern for `ilike` that finds every text with this one in it. It may find more, as characters that mean something
 * to the pattern or to JSON stand for any others: check what was found with `containsText`.
 */
export const containsPattern = (text: string): string =>
  `%${text.replace(/[%_]|["\\*\p{Cc}]/gu, (character) => (/[%_]/.test(character) ? `\\${character}` : '%'))}%`;

export const containsText = (text: string | null | undefined, part: string): boolean =>
  (text ?? '').toLowerCase().includes(part.toLowerCase());

/** A value inside the text of an `or` filter, where commas and brackets would otherwise end it. */
export const quoteValue = (text: string): string => `"${text.replace(/["\\]/g, '\\$&')}"`;

const titleLike = (pattern: string) => `title_text.ilike.${quoteValue(pattern)}`;

/** An `or` filter for blocks whose title holds a text. */
export const titleContains = (text: string): string => titleLike(containsPattern(text));

/** Such filters for blocks that are called just that, that begin with it, that have a word which does, and that hold it. */
export function titleFits(text: string): string[] {
  const pattern = containsPattern(text);
  return [pattern.slice(1, -1), pattern.slice(1), `% ${pattern.slice(1)}`, pattern].map(titleLike);
}
