import { open } from 'node:fs/promises';

const FLUSH_BYTES = 8 * 2 ** 20;

/**
 * The end of a pipeline that writes a new file, readable by its owner only, through to the disk. It flushes as it goes: a
 * commit of the database has to wait for whatever the disk has not written yet.
 */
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
