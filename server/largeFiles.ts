/**
 * Large files come and go a piece at a time: a commit of the database has to wait for whatever the disk has not done yet.
 */
import { open, rm, stat } from 'node:fs/promises';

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

/** Removes a file, if it is there, with its content. */
export async function removeLargeFile(path: string): Promise<void> {
  const found = await stat(path).catch(() => null);
  // Under another name the content stays.
  if (found && found.size > REMOVED_BYTES && found.nlink === 1) {
    const file = await open(path, 'r+');
    try {
      for (let size = found.size - REMOVED_BYTES; size > 0; size -= REMOVED_BYTES) {
        await file.truncate(size);
        await file.sync();
      }
    } finally {
      await file.close();
    }
  }
  await rm(path, { force: true });
}
