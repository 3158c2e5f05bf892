/** What a title has in common with its file's name, which is cut and has lost its punctuation. */
export const titleKey = (title: string): string => title.replace(/[^\p{L}\p{N}]/gu, '').slice(0, 24);
