/**
 * A pattern for `ilike` that finds every text with this one in it. It may find more, as characters that mean something
 * to the pattern or to JSON stand for any others: check what was found with `containsText`.
 */
export const containsPattern = (text: string): string =>
  `%${text.replace(/[%_]|["\\*\p{Cc}]/gu, (character) => (/[%_]/.test(character) ? `\\${character}` : '%'))}%`;

export const containsText = (text: string | null | undefined, part: string): boolean =>
  (text ?? '').toLowerCase().includes(part.toLowerCase());
