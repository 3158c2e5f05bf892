import { asRecord, isPlainRecord, trimmedText } from './json';
import type { PageIcon } from './records';

interface IconHolder {
  icon?: unknown;
  properties?: unknown;
  metadata?: unknown;
}

/** A page's icon, wherever it is stored. */
export function findPageIcon({ icon, properties, metadata }: IconHolder): PageIcon | null {
  const own = asRecord(properties);
  const found = icon || asRecord(metadata).icon || own.icon || asRecord(own.metadata).icon;
  return typeof found === 'string' || isPlainRecord(found) ? found : null;
}

export interface PageIconDisplay {
  type: 'image' | 'emoji';
  value: string;
}

/** The list of links gives an icon that is a record as its JSON text. */
function parseRecord(icon: unknown): unknown {
  if (typeof icon !== 'string' || !icon.startsWith('{')) return icon;
  try {
    return JSON.parse(icon);
  } catch {
    return icon;
  }
}

/** What an icon shows in any of its stored forms: a text, or a record with a `url` or an `emoji`. */
export function getPageIconDisplay(stored: unknown): PageIconDisplay | null {
  const icon = parseRecord(stored);
  const { url, emoji } = asRecord(icon);
  const address = [icon, url].map(trimmedText).find((text) => /^(https?:|\/)/i.test(text));
  if (address) return { type: 'image', value: address };
  const value = trimmedText(icon) || trimmedText(emoji);
  return value ? { type: 'emoji', value } : null;
}
