/*
 * Reads a file from disk, extracts its text with the reader for its format, cuts that to the limit
 * and returns it as passages that can be stored. The cut comes before the split, so the limit
 * holds for the file as a whole and not for each passage.
 */
import { readFile } from 'node:fs/promises';
import { decodeText } from '../../../src/shared/decodeText';
import { storableText } from '../../../src/shared/storableJson';
import { splitIntoPassages } from './passages';

/** About a thousand printed pages; what lies beyond is stored, but not searched. */
const MAX_TEXT_LENGTH = 3_000_000;

/**
 * The packages are imported inside the readers, so plain text loads neither.
 */
const READERS = {
  text: async (bytes: Buffer) => decodeText(bytes),
  docx: async (buffer: Buffer) => (await (await import('mammoth')).default.extractRawText({ buffer })).value,
  pdf: async (bytes: Buffer) => {
    const { extractText, getDocumentProxy } = await import('unpdf');
    // The copy is a plain `Uint8Array`, because PDF.js refuses a `Buffer`.
    const { text } = await extractText(await getDocumentProxy(new Uint8Array(bytes), { verbosity: 0 }));
    return text.join('\n\n');
  },
};

export type FileFormat = keyof typeof READERS;

export default async function readMindraFile(path: string, format: FileFormat): Promise<string[]> {
  const text = await READERS[format](await readFile(path));
  return splitIntoPassages(text.slice(0, MAX_TEXT_LENGTH)).map(storableText);
}
