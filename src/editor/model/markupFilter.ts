import DOMPurify from 'dompurify';

/** What a toggle's body may hold: text with its marks, lists and links. */
const BODY_TAGS = [
  ...['a', 'b', 'strong', 'i', 'em', 'u', 's', 'del', 'code', 'span', 'br', 'div', 'p', 'ul', 'ol', 'li'],
  ...['blockquote', 'pre', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6', 'hr'],
];
const LINKS = /^(?:https?:|mailto:|tel:|\/|#)/i;

/** Markup of a text body with everything taken out that could run, load or restyle. */
export function filterBodyMarkup(markup: string): string {
  if (!/[<&]/.test(markup)) return markup;
  return DOMPurify.sanitize(markup, {
    ALLOWED_TAGS: BODY_TAGS,
    ALLOWED_ATTR: ['href'],
    ALLOWED_URI_REGEXP: LINKS,
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
  });
}

/** Markup of a code field: characters and line breaks; every other element is replaced by its text. */
export function filterCodeMarkup(markup: string): string {
  if (!/[<&]/.test(markup)) return markup;
  return DOMPurify.sanitize(markup, {
    ALLOWED_TAGS: ['br', 'div'],
    ALLOWED_ATTR: [],
    ALLOW_DATA_ATTR: false,
    ALLOW_ARIA_ATTR: false,
  });
}
