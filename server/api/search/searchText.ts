import { toPlainText } from '../../../src/shared/plainText';
import { RESERVED_ROW_KEYS } from '../../../src/shared/records';
import { storableText } from '../../../src/shared/storableJson';

/** Keys of a page's properties that hold its settings and files, in which nobody searches. */
export const UNSEARCHED_KEYS = [...RESERVED_ROW_KEYS, 'audioFilePath', 'mimeType', 'recordedAt'];

/** The form in which texts are indexed and searched for. A change of it must index all pages anew. */
export const normalizeSearchText = (text: string) => toPlainText(storableText(text));

/** Leaves out pictures and files: their megabytes of letters would match nearly every short word. */
const withoutFiles = (text: string): string =>
  text.includes(';base64,') ? text.replace(/data:[^\s,:]{0,200};base64,[\w+/=%-]*/gi, '') : text;

/** Every text and number below a JSON value, one a line; keys, ids, type names and embedded files do not count. */
export function collectText(root: unknown): string {
  const lines: string[] = [];
  // No recursion: a page's stored text may be nested to any depth.
  for (const stack = [root]; stack.length > 0; ) {
    const value = stack.pop();
    if (typeof value === 'number') lines.push(String(value));
    else if (typeof value === 'string') lines.push(withoutFiles(value));
    else if (typeof value === 'object' && value !== null) {
      for (const [key, entry] of Object.entries(value)) if (key !== 'id' && key !== 'type') stack.push(entry);
    }
  }
  return normalizeSearchText(lines.join('\n'));
}

/** Calls back with a hash of each group of two, three and four neighboring characters. */
function forEachGram(text: string, visit: (hash: number) => void): void {
  for (let start = 0; start < text.length - 1; start++) {
    let hash = Math.imul(text.charCodeAt(start) + 1, 0x85ebca6b);
    for (let end = start + 1; end < Math.min(start + 4, text.length); end++) {
      hash = Math.imul(hash ^ (hash >>> 15) ^ text.charCodeAt(end), 0x9e3779b1);
      visit(hash >>> 12);
    }
  }
}

const SIGNATURE_BYTES = { least: 16, most: 2048 };
/** A longer text sets nearly every bit anyway. */
const LONGEST_SIGNED_TEXT = 200_000;

/** A Bloom filter of a text. Stored signatures depend on this and on `forEachGram`: a change must index all pages anew. */
export function signatureOf(text: string): Buffer {
  if (text.length > LONGEST_SIGNED_TEXT) return Buffer.of(0xff);
  const bytes = Math.min(SIGNATURE_BYTES.most, Math.max(SIGNATURE_BYTES.least, text.length >> 1));
  const signature = Buffer.alloc(bytes);
  forEachGram(text, (hash) => {
    const bit = hash % (8 * bytes);
    signature[bit >> 3] = (signature[bit >> 3] ?? 0) | (1 << (bit & 7));
  });
  return signature;
}

const MAX_PROBES = 48;

/** Numbers whose bits, modulo its size, are all set in the signature of any text that contains this one. */
export function probesOf(text: string): number[] {
  const probes = new Set<number>();
  forEachGram(text.slice(0, MAX_PROBES), (hash) => probes.add(hash));
  return [...probes].slice(0, MAX_PROBES);
}
