import { escapeHtml, unescapeHtml } from './escape';

/* A code block keeps its text as markup: escaped characters, and line breaks as they are or as elements. */

export function codeMarkupToText(markup: string): string {
  return unescapeHtml(
    markup
      .replace(/<div><br\s*\/?><\/div>/gi, '\n')
      .replace(/<br\s*\/?>|<div>/gi, '\n')
      .replace(/<\/?[a-z][^>]*>/gi, ''),
  );
}

export const textToCodeMarkup = escapeHtml;
