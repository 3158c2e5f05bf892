import { closeSync, openSync } from 'node:fs';
import { join } from 'node:path';
import { tryLock } from 'fs-native-extensions';

/**
 * Keeps a second server away from a data folder: two on one embedded database would destroy it. The operating system
 * holds the lock, so it works between containers and ends with the process, however that ends.
 */
export function lockFolder(folder: string): () => void {
  // The file is never removed: a server that had just opened it would lock a file that nobody else sees.
  const file = openSync(join(folder, 'server.lock'), 'a', 0o600);
  if (tryLock(file)) return () => closeSync(file);
  closeSync(file);
  throw new Error(
    `TalvoMindra already runs on the folder ${folder}. Stop it first, or set DATA_DIR to another folder.`,
  );
}
