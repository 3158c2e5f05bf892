import { zipSync } from 'fflate';

export default function writeArchive(entries: Record<string, Uint8Array>, modified: Date): Uint8Array {
  return zipSync(entries, { level: 6, mtime: modified });
}
