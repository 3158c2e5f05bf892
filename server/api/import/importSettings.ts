import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import type { ServerContext } from '../../context';
import { MEGABYTE } from '../../http/body';
import { removeLargeFile } from '../../largeFiles';

export const importSettings = z.object({
  importId: z.uuid(),
  /** What the ids of all its pages, databases and rows begin with. An import that an earlier version began has none. */
  idPrefix: z.string().min(16).optional(),
  userId: z.string(),
  fileName: z.string(),
  /** The address of the server, for the addresses of files. */
  origin: z.string(),
  /** The zone of the times in the export, which names none. */
  timeZone: z.string(),
  /** The place of the workspace's first page; imported pages stand before it. */
  firstPosition: z.number(),
});

export type ImportSettings = z.infer<typeof importSettings>;

/** Where the upload and what is unpacked from it lie while the import runs. */
export const importFolder = ({ dataDir }: ServerContext, importId: string) => join(dataDir, 'imports', importId);

/** Where the import's files lie in the media bucket. */
export const storageFolder = ({ userId, importId }: ImportSettings) => `${userId}/imports/${importId}`;

export const UPLOAD_NAME = 'upload.zip';

/** Its archives are the only files in it that may be large and were not stored. */
export async function removeImportFolder(folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((name) => name.endsWith('.zip'))) await removeLargeFile(join(folder, name));
  await rm(folder, { recursive: true, force: true });
}

const MINUTE_MS = 60_000;

/** Exports are read in a tenth of this. A small archive made to be slow would keep a thread busy for days. */
export const readingLimitMs = (uploadBytes: number) => Math.min(360, 2 + 2 * (uploadBytes / MEGABYTE)) * MINUTE_MS;

/** The sentence for an error that is the archive's own fault; of a worker's errors only name and message arrive. */
export function archiveFault(error: unknown): string | null {
  if (!(error instanceof Error)) return null;
  if (error.name === 'WorkerLimitError') return 'The archive takes too much time or memory to read.';
  return error.name === 'ArchiveError' ? error.message : null;
}
