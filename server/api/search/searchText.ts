import { toPlainText, toTypedText } from '../../../src/shared/plainText';
import { storableText } from '../../../src/shared/storableJson';

/** What is searched for: as it was typed, and without its accents. Indexed texts have the same two forms. */
export const toSearchForms = (text: string) => ({
  typed: toTypedText(storableText(text)),
  plain: toPlainText(storableText(text)),
});

/** Leaves out pictures and files: their megabytes of letters would match nearly every short word. */
const withoutFiles = (text: string): string =>
  text.includes(';base64,') ? text.replace(/data:[^\s,:]{0,200};base64,[\w+/=%-]*/gi, '') : text;

/** Stands between the two parts of an indexed text. */
export const PLAIN_PART = '\u0001';

/** Texts as they are indexed: all as they were typed, then those with accents without them. A change must index all anew. */
export function toIndexedText(texts: readonly string[]): string {
  const { typed, plain } = toSearchForms(withoutFiles(texts.join('\n').replaceAll(PLAIN_PART, '')));
  if (typed === plain) return typed;
  const typedLines = new Set(typed.split('\n'));
  const changed = plain.split('\n').filter((line) => !typedLines.has(line));
  return `${typed}${PLAIN_PART}${changed.join('\n')}`;
}

export function joinIndexedTexts(texts: readonly string[]): string {
  const parts = texts.map((text) => text.split(PLAIN_PART));
  const plain = parts.flatMap(([, own = []]) => own).join('\n');
  return parts.map(([typed]) => typed).join('\n') + (plain && PLAIN_PART + plain);
}

/** Calls back with a hash of each group of two, three and four neighboring characters; the plain part has its own hashes. */
function forEachGram(text: string, isPlainPart: boolean, visit: (hash: number) => void): void {
  for (let start = 0; start < text.length - 1; start++) {
    let hash = Math.imul(text.charCodeAt(start) + (isPlainPart ? 0x10001 : 1), 0x85ebca6b);
    for (let end = start + 1; end < Math.min(start + 4, text.length); end++) {
      hash = Math.imul(hash ^ (hash >>> 15) ^ text.charCodeAt(end), 0x9e3779b1);
      visit(hash >>> 12);
    }
  }
}

const SIGNATURE_BYTES = { least: 16, most: 2048 };
/** A longer text sets nearly every bit anyway. */
const LONGEST_SIGNED_TEXT = 200_000;

/** A Bloom filter of indexed texts. Stored ones depend on this and on `forEachGram`: a change must index all pages anew. */
export function signatureOf(...texts: string[]): Buffer {
  const length = texts.reduce((total, text) => total + text.length, 0);
  if (length > LONGEST_SIGNED_TEXT) return Buffer.of(0xff);
  const bytes = Math.min(SIGNATURE_BYTES.most, Math.max(SIGNATURE_BYTES.least, length >> 1));
  const signature = Buffer.alloc(bytes);
  const add = (hash: number) => {
    const bit = hash % (8 * bytes);
    signature[bit >> 3] = (signature[bit >> 3] ?? 0) | (1 << (bit & 7));
  };
  for (const text of texts) {
    const [typed = '', plain = ''] = text.split(PLAIN_PART);
    forEachGram(typed, false, add);
    forEachGram(plain, true, add);
  }
  return signature;
}

const MAX_PROBES = 48;

/** Numbers whose bits, modulo its size, are all set in the signature of any text that contains this one in that part. */
export function probesOf(text: string, isPlainPart: boolean): number[] {
  const probes = new Set<number>();
  forEachGram(text.slice(0, MAX_PROBES), isPlainPart, (hash) => probes.add(hash));
  return [...probes].slice(0, MAX_PROBES);
}
