import { execFileSync } from 'node:child_process';
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** When a process began, in a form that no other process of this machine shares; null when it does not run. */
function beginningOf(pid: number): string | null {
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (error instanceof Error && 'code' in error && error.code === 'ESRCH') return null;
  }
  try {
    const boot = readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim();
    // The fields after the name, which may itself hold blanks and brackets.
    const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? [];
    // A killed process stays listed until its parent has looked at it.
    return fields[0] === 'Z' ? null : `${boot} ${fields[19]}`;
  } catch {
    try {
      return execFileSync('ps', ['-o', 'lstart=', '-p', String(pid)], { encoding: 'utf8' }).trim() || null;
    } catch {
      return 'running';
    }
  }
}

/**
 * Keeps a second server away from a data folder: two on one database would destroy it. The lock of a server that was
 * killed is recognized and taken over.
 */
export function lockFolder(folder: string): () => void {
  const file = join(folder, 'server.lock');
  const mine = JSON.stringify({ pid: process.pid, began: beginningOf(process.pid) });
  for (let attempt = 0; attempt < 3; attempt += 1) {
    try {
      writeFileSync(file, mine, { flag: 'wx', mode: 0o600 });
      return () => rmSync(file, { force: true });
    } catch (error) {
      if (!(error instanceof Error && 'code' in error && error.code === 'EEXIST')) throw error;
    }
    let holder: { pid?: number; began?: string } = {};
    try {
      holder = JSON.parse(readFileSync(file, 'utf8'));
    } catch {
      // Cut off while it was written, or gone meanwhile.
    }
    if (holder.pid && beginningOf(holder.pid) === holder.began) {
      throw new Error(
        `TalvoMindra already runs on the folder ${folder} (process ${holder.pid}). Stop it first, or set DATA_DIR to another folder.`,
      );
    }
    // Only one of several starting servers can move the old lock away.
    try {
      renameSync(file, `${file}.old`);
      rmSync(`${file}.old`, { force: true });
    } catch {
      // Somebody else was faster.
    }
  }
  throw new Error(`The folder ${folder} is being opened by another server.`);
}
