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

/** An `or` filter for blocks that are called just that, in any letter case. */
export const titleIs = (text: string): string => `title_text.ilike.${quoteValue(containsPattern(text).slice(1, -1))}`;

/** An `or` filter for blocks whose title holds a text. */
export const titleContains = (text: string): string => `title_text.ilike.${quoteValue(containsPattern(text))}`;
