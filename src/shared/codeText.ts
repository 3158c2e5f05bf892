import { escapeHtml, unescapeHtml } from './escape';

/* A code block keeps its text as markup: escaped characters, and line breaks as they are or as elements. */

export function codeMarkupToText(markup: string): string {
  const lines = markup.replace(/<div><br\s*\/?><\/div>/gi, '\n').replace(/<br\s*\/?>|<div>/gi, '\n');
  // No tag ends after the last ">". Searching there would read the rest of the text again for each "<".
  const end = lines.lastIndexOf('>') + 1;
  return unescapeHtml(lines.slice(0, end).replace(/<\/?[a-z][^>]*>/gi, '') + lines.slice(end));
}

/** The text of a toggle's body, which is stored as markup, too. */
export function toggleMarkupToText(markup: string): string {
  const lines = markup.replace(/<(?:p|h[1-6]|blockquote|pre)(?=[\s>])/gi, '\n$&').replace(/<li(?=[\s>])/gi, '\n• $&');
  return codeMarkupToText(lines).trim();
}

export const textToCodeMarkup = escapeHtml;
