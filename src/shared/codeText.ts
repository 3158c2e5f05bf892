import { escapeHtml, unescapeHtml } from './escape';

/* A code block keeps its text as markup: escaped characters, and line breaks as they are or as elements. */

export function codeMarkupToText(markup: string): string {
  const lines = markup.replace(/<div><br\s*\/?><\/div>/gi, '\n').replace(/<br\s*\/?>|<div>/gi, '\n');
  // No tag ends after the last ">". Searching there would read the rest of the text again for each "<".
  const end = lines.lastIndexOf('>') + 1;
  return unescapeHtml(lines.slice(0, end).replace(/<\/?[a-z][^>]*>/gi, '') + lines.slice(end));
}

export const textToCodeMarkup = escapeHtml;
