/**
 * Escapes the five characters with a meaning in HTML, turns entities back by the same table read
 * in reverse, and quotes text for use in a regular expression.
 */
const ESCAPES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
const CHARACTERS: Readonly<Record<string, string>> = {
  '&nbsp;': ' ',
  ...Object.fromEntries(Object.entries(ESCAPES).map(([character, entity]) => [entity, character])),
};

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => ESCAPES[character] ?? character);
}

export function unescapeHtml(text: string): string {
  // One pass, so `&amp;lt;` becomes `&lt;` and not `<`.
  return text.replace(/&(?:amp|lt|gt|quot|#39|nbsp);/g, (entity) => CHARACTERS[entity] ?? entity);
}

/** The text as a pattern that matches nothing but itself. */
export function escapeRegExp(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}
