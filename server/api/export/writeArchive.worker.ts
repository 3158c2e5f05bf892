import { zipSync } from 'fflate';

/** In an archive that says it comes from DOS, `unzip` garbles every name beyond ASCII. */
const UNIX_FILES = { os: 3, attrs: 0o100644 * 2 ** 16 };

export default function writeArchive(entries: Record<string, Uint8Array>, modified: Date): Uint8Array {
  return zipSync(entries, { level: 6, mtime: modified, ...UNIX_FILES });
}
