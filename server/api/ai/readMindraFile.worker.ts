import { readFile } from 'node:fs/promises';
import { storableText } from '../../../src/shared/storableJson';
import { splitIntoPassages } from './passages';

/** About a thousand printed pages; what lies beyond is stored, but not searched. */
const MAX_TEXT_LENGTH = 3_000_000;

function decode(bytes: Buffer): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    // What spreadsheet programs on Windows write.
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

const READERS = {
  text: async (bytes: Buffer) => decode(bytes),
  docx: async (buffer: Buffer) => (await (await import('mammoth')).default.extractRawText({ buffer })).value,
  pdf: async (bytes: Buffer) => {
    const { extractText, getDocumentProxy } = await import('unpdf');
    const { text } = await extractText(await getDocumentProxy(new Uint8Array(bytes), { verbosity: 0 }));
    return text.join('\n\n');
  },
};

export type FileFormat = keyof typeof READERS;

export default async function readMindraFile(path: string, format: FileFormat): Promise<string[]> {
  const text = await READERS[format](await readFile(path));
  return splitIntoPassages(text.slice(0, MAX_TEXT_LENGTH)).map(storableText);
}
