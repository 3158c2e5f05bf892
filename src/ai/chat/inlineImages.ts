// Messages hold their images as Markdown with data URLs.
const INLINE_IMAGE = /!\[[^\]\n]*\]\((data:image\/[^)\s]*)\)/g;

/**
 * Brackets and line breaks would end the alt text early for INLINE_IMAGE, so "a[1].png" becomes "a
 * 1 .png".
 */
export const imageMarkdown = (name: string, dataUrl: string): string =>
  `![${name.replace(/[[\]\n]/g, ' ')}](${dataUrl})`;

export const replaceInlineImages = (text: string, replacement = '[image attachment]'): string =>
  text.replace(INLINE_IMAGE, replacement).trim();

/**
 * Returns only the captured URLs, in text order, duplicates included.
 */
export const findInlineImages = (text: string): string[] =>
  Array.from(text.matchAll(INLINE_IMAGE), ([, dataUrl = '']) => dataUrl);
