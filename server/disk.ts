import { statfsSync } from 'node:fs';

const MEGABYTE = 2 ** 20;
/**
 * Users' writes are refused first, so that signing in, reading and deleting still work. Deletions come next: the log of
 * one can take as much room as the texts that it deletes.
 */
const RESERVES = { user: 256 * MEGABYTE, deletion: 112 * MEGABYTE, service: 64 * MEGABYTE };
export type Writer = keyof typeof RESERVES;

export interface Disk {
  /** Whether more than the reserve is free, also after writing `bytes`. */
  hasRoom(writer: Writer, bytes?: number): boolean;
}

export function freeBytesAt(folder: string): number {
  const { bavail, bsize, blocks } = statfsSync(folder);
  // Some network file systems report no size at all.
  return blocks === 0 ? Number.POSITIVE_INFINITY : bavail * bsize;
}

export const createDisk = (freeBytes: () => number): Disk => ({
  hasRoom: (writer, bytes = 0) => freeBytes() - bytes > RESERVES[writer],
});
