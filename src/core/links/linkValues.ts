/*
 * Turns stored link values of unknown shape into a text with a checked link, or into the text to
 * edit. Both directions look through the same two key lists, but showing prefers the label and
 * editing the address.
 */
import { toSafeHttpUrl, toSafeUrl } from '../../shared/safeUrl';
import type { LinkSegment } from '../../shared/textLinks';

const addressKeys = ['url', 'href'];
const labelKeys = ['text', 'plain_text', 'label', 'name'];

/**
 * The order of `keys` decides, not that of the record; blank and non-text fields are passed over,
 * so `{ text: ' ', name: 'A' }` gives `A`.
 */
function firstText(record: object, keys: string[]): string {
  const fields = new Map(Object.entries(record));
  for (const key of keys) {
    const value: unknown = fields.get(key);
    if (typeof value === 'string' && value.trim()) return value.trim();
  }
  return '';
}

/**
 * `{ id: 7, done: true, tags: [] }` reads `id: 7, done: true`.
 */
function listedFields(record: object): string {
  return Object.entries(record)
    .filter(([, value]) => ['string', 'number', 'boolean'].includes(typeof value))
    .map(([key, value]) => `${key}: ${value}`)
    .join(', ');
}

/** The text and the safe link of a stored link value, whatever form it was stored in. */
export function parseLinkValue(value: unknown, options: { allowProtocolLess?: boolean } = {}): LinkSegment {
  if (value === null || value === undefined || value === '') return { text: '', href: '' };
  // Arrays are read as text too: `['a', 'b']` becomes `a,b`.
  if (typeof value !== 'object' || Array.isArray(value)) {
    const text = String(value).trim();
    return { text, href: toSafeUrl(text, options) };
  }
  const address = firstText(value, addressKeys);
  const label = firstText(value, labelKeys);
  return {
    text: label || address || listedFields(value),
    href: toSafeUrl(address, options) || toSafeHttpUrl(label),
  };
}

/** The text a stored link value is edited as. */
export function linkValueToText(value: unknown): string {
  if (value === null || value === undefined) return '';
  if (typeof value === 'object' && !Array.isArray(value)) {
    return firstText(value, addressKeys) || firstText(value, labelKeys);
  }
  return String(value);
}
