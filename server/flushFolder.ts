import { closeSync, fsyncSync, openSync } from 'node:fs';

/** A new or changed name in a folder survives a power cut only once the folder itself is on the disk. */
export function flushFolder(folder: string): void {
  // Windows refuses it, and writes names at once.
  if (process.platform === 'win32') return;
  const descriptor = openSync(folder, 'r');
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}
