import { decodeText } from '../../../src/shared/decodeText';
import type { ZipEntry } from './archive/zip';

/** A text is read whole, and reading it takes many times its size. */
const MAX_PAGE_BYTES = 24 * 2 ** 20;
const MAX_CSV_BYTES = 96 * 2 ** 20;

export const isHtml = ({ path }: ZipEntry): boolean => path.endsWith('.html');

export function readText(entry: ZipEntry): string {
  if (entry.size > (entry.path.endsWith('.csv') ? MAX_CSV_BYTES : MAX_PAGE_BYTES)) throw new Error('It is too large.');
  return decodeText(entry.read());
}

export function readTextOrNull(entry: ZipEntry): string | null {
  try {
    return readText(entry);
  } catch {
    return null;
  }
}
