import { isInShell } from '../platform/shells';

const MAX_BYTES = 180;
/** Invisible parts of emoji, which Unicode counts among the marks of letters. */
const EMOJI_MARKS = /\p{Variation_Selector}|\u20E3/gu;

/** The letters and digits of a saved file's name, for a character class. The shells take ASCII only. */
export const fileNameLetters = (): string => (isInShell() ? 'a-zA-Z0-9' : '\\p{L}\\p{M}\\p{N}');

/** Turns every run of characters other than letters, digits, "-" and `signs` into one "-". */
export const replaceUnsafeCharacters = (text: string, signs: '_' | '._'): string =>
  text.replace(EMOJI_MARKS, '').replace(new RegExp(`[^${fileNameLetters()}${signs}-]+`, 'gu'), '-');

/** File systems limit a name in bytes, and one letter takes up to four. */
export function truncateToBytes(text: string, limit: number): string {
  return text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(limit)).read);
}

/** A name that `saveAttachment` accepts. It keeps its extension, without which the file would not open. */
export function toDownloadName(name: string, fallback: string): string {
  const [, stem = '', extension = ''] = /^(.*?)(\.[a-z0-9]{1,10})?$/is.exec(name) ?? [];
  const safe = replaceUnsafeCharacters(stem, '._').replace(/^[._-]+/, '');
  if (safe) return truncateToBytes(safe, MAX_BYTES - extension.length) + extension;
  return extension ? fallback.replace(/\.\w+$/, '') + extension : fallback;
}
