/**
 * Large files come and go a piece at a time: a commit of the database has to wait for whatever the disk has not done yet.
 */
import { type FileHandle, open, rm } from 'node:fs/promises';

const FLUSH_BYTES = 8 * 2 ** 20;
const REMOVED_BYTES = 16 * 2 ** 20;

/** The end of a pipeline that writes a new file, readable by its owner only, through to the disk. */
export const writeLargeFile = (path: string) => async (chunks: AsyncIterable<Uint8Array>) => {
  const file = await open(path, 'w', 0o600);
  try {
    let unflushed = 0;
    for await (const chunk of chunks) {
      await file.writeFile(chunk);
      unflushed += chunk.length;
      if (unflushed < FLUSH_BYTES) continue;
      await file.datasync();
      unflushed = 0;
    }
    if (unflushed > 0) await file.datasync();
  } finally {
    await file.close();
  }
};

async function shorten(file: FileHandle): Promise<void> {
  const { size, nlink } = await file.stat();
  // Under another name the content stays.
  if (nlink > 1) return;
  for (let left = size - REMOVED_BYTES; left > 0; left -= REMOVED_BYTES) {
    await file.truncate(left);
    await file.sync();
  }
}

/** Removes a file, if it is there. One that cannot be shortened first goes at once. */
export async function removeLargeFile(path: string): Promise<void> {
  const file = await open(path, 'r+').catch(() => null);
  if (file) {
    await shorten(file)
      .catch(() => {})
      .finally(() => file.close());
  }
  await rm(path, { force: true });
}
