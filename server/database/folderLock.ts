import { closeSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { tryDowngradeLock, tryLock } from 'fs-native-extensions';

function openLock(folder: string): number {
  try {
    return openSync(join(folder, 'server.lock'), 'a+', 0o600);
  } catch (cause) {
    throw new Error(
      `The files in DATA_DIR must belong to the user that runs the server: ${cause instanceof Error ? cause.message : cause}`,
      { cause },
    );
  }
}

/**
 * Keeps a second server away from a data folder: two on one embedded database would destroy it. The operating system
 * holds the lock, so it works between containers and ends with the process, however that ends.
 */
export function lockFolder(folder: string): () => void {
  // The file is never removed: a server that had just opened it would lock a file that nobody else sees.
  const file = openLock(folder);
  if (tryLock(file)) return () => closeSync(file);
  closeSync(file);
  throw new Error(
    `TalvoMindra already runs on the folder ${folder}. Stop it first, or set DATA_DIR to another folder.`,
  );
}

/**
 * Joins the processes that use a data folder, each with an external database. The first one learns that it is alone:
 * nobody else needs the files that its database does not know.
 */
export function joinFolder(folder: string): { isAlone: boolean; leave: () => void } {
  let file: number | undefined;
  const leave = () => file !== undefined && closeSync(file);
  try {
    file = openLock(folder);
    const isAlone = tryLock(file);
    if (isAlone) tryDowngradeLock(file);
    else tryLock(file, { shared: true });
    return { isAlone, leave };
  } catch {
    // Some shared volumes have no locks.
    return { isAlone: false, leave };
  }
}
