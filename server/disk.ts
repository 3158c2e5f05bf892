import { statfsSync } from 'node:fs';
import { DiskFullError } from './database/database';
import { type Held, Share } from './shares/held';

const MEGABYTE = 2 ** 20;
/**
 * Users' writes are refused first, so that signing in, reading and deleting still work. Deletions come next: the log of
 * one can take as much room as the texts that it deletes.
 */
const RESERVES = { user: 256 * MEGABYTE, deletion: 112 * MEGABYTE, service: 64 * MEGABYTE };
export type Writer = keyof typeof RESERVES;

/** While this much is free beyond the reserve, everybody can save, however much some have stored. */
const PLENTY = 1024 * MEGABYTE;

export interface Disk {
  /** Whether more than the reserve is free, also after writing `bytes`. Who has stored much leaves more, for the others. */
  hasRoom(writer: Writer, bytes?: number, account?: string): boolean;
  /** The bytes that an account can still write. */
  roomFor(account: string): number;
  /** Takes room for a file that an account needs for a while; null when there is none. */
  hold(account: string, bytes: number): Held | null;
  /** What to tell an account that has got no room. */
  refusal(): DiskFullError;
  /** Whether it matters how much each account has stored, and that may have changed since it was noted. */
  needsSizes(): boolean;
  /** Takes note of what each account has stored. */
  noteStored(bytes: ReadonlyMap<string, number>): void;
}

export function freeBytesAt(folder: string): number {
  const { bavail, bsize, blocks } = statfsSync(folder);
  // Some network file systems report no size at all.
  return blocks === 0 ? Number.POSITIVE_INFINITY : bavail * bsize;
}

export function createDisk(freeBytes: () => number): Disk {
  const room = () => freeBytes() - RESERVES.user;
  const share = new Share({ free: room, share: 4, enough: PLENTY });
  let roomThen = 0;
  return {
    hasRoom: (writer, bytes = 0, account) =>
      freeBytes() - bytes > RESERVES[writer] && (account === undefined || share.hasRoom(account, bytes)),
    roomFor: (account) => share.roomFor(account),
    hold: (account, bytes) => share.hold(account, bytes),
    refusal: () => new DiskFullError(room() > 0),
    needsSizes: () => room() < PLENTY && Math.abs(room() - roomThen) > Math.abs(roomThen) / 8,
    noteStored(bytes) {
      share.note(bytes);
      roomThen = room();
    },
  };
}
