import { closeSync, fsyncSync, openSync, readSync, writeSync } from 'node:fs';
import { Zip, ZipDeflate } from 'fflate';

/** A part of a file on the disk, and its place in the archive. */
export interface ArchiveEntry {
  path: string;
  source: string;
  start: number;
  length: number;
}

/** In an archive that says it comes from DOS, `unzip` garbles every name beyond ASCII. */
const UNIX_FILES = { os: 3, attrs: 0o100644 * 2 ** 16 };
const PIECE_BYTES = 2 ** 20;
/** A commit of the database waits for whatever the disk has not written yet. */
const FLUSH_BYTES = 8 * PIECE_BYTES;

/** Writes an archive of any size in a few megabytes of memory. */
export default function writeArchive(entries: readonly ArchiveEntry[], modified: Date, target: string): void {
  const archive = openSync(target, 'wx', 0o600);
  let unflushed = 0;
  const zip = new Zip((error, piece) => {
    if (error) throw error;
    for (let written = 0; written < piece.length; ) written += writeSync(archive, piece, written);
    unflushed += piece.length;
    if (unflushed < FLUSH_BYTES) return;
    fsyncSync(archive);
    unflushed = 0;
  });
  try {
    for (const { path, source, start, length } of entries) {
      const entry = Object.assign(new ZipDeflate(path, { level: 6 }), { mtime: modified, ...UNIX_FILES });
      zip.add(entry);
      addContent(entry, source, start, length);
    }
    zip.end();
  } finally {
    closeSync(archive);
  }
}

function addContent(entry: ZipDeflate, source: string, start: number, length: number): void {
  const file = openSync(source, 'r');
  try {
    let left = length;
    do {
      const piece = new Uint8Array(Math.min(left, PIECE_BYTES));
      const size = readSync(file, piece, 0, piece.length, start + length - left);
      if (size === 0 && left > 0) throw new Error('A file became shorter while it was exported.');
      left -= size;
      entry.push(piece.subarray(0, size), left === 0);
    } while (left > 0);
  } finally {
    closeSync(file);
  }
}
