// Each build lies in a folder of its own, named by what it was made from, and never changes. So a running server keeps
// the scripts of its screens and its threads while another version is built beside it. All lie in `dist/builds`, as earlier
// versions write into `dist/server` and `dist/client`, and run what they find there.
import { closeSync, mkdirSync, openSync, readdirSync, renameSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const DIST = join(dirname(dirname(fileURLToPath(import.meta.url))), 'dist');

/** The builds that this process uses, by name, as open files that are locked. The system unlocks them when it ends. */
const used = new Map();

const exists = (path) => statSync(path, { throwIfNoEntry: false }) !== undefined;

/** Removes what no process uses. The newest stays, as it may be started by its name. */
function removeUnused(builds, name, draft, tryLock) {
  const newest = statSync(join(builds, name), { throwIfNoEntry: false })?.ino;
  for (const entry of readdirSync(builds)) {
    const folder = join(builds, entry);
    if (!entry.startsWith(`${name}-`) || entry.endsWith('.lock') || statSync(folder).ino === newest) continue;
    const lock = openSync(`${folder}.lock`, 'a');
    if (tryLock(lock)) {
      // Half removed, it must not pass for a whole one.
      renameSync(folder, draft);
      rmSync(draft, { recursive: true });
      rmSync(`${folder}.lock`);
    }
    closeSync(lock);
  }
}

/** Lets `dist/builds/<name>` lead to a build. */
function makeNewest(link, folder) {
  rmSync(`${link}.next`, { force: true });
  symlinkSync(basename(folder), `${link}.next`);
  renameSync(`${link}.next`, link);
}

/**
 * The folder with the build of these inputs, which `make` fills unless it is there already. It stays for as long as this
 * process lives, or until it takes another one of the same name.
 */
export async function takeBuild(name, fingerprint, make, dist = DIST) {
  const { tryLock, waitForLock } = await import('fs-native-extensions');
  const builds = join(dist, 'builds');
  mkdirSync(builds, { recursive: true });
  // Processes that start together wait here, and then find the work done.
  const turn = openSync(join(builds, `${name}.lock`), 'a');
  await waitForLock(turn);
  try {
    const draft = join(builds, `${name}-draft`);
    rmSync(draft, { recursive: true, force: true });
    removeUnused(builds, name, draft, tryLock);
    const folder = join(builds, `${name}-${fingerprint.slice(0, 16)}`);
    if (!exists(folder)) {
      await make(draft);
      renameSync(draft, folder);
    }
    const lock = openSync(`${folder}.lock`, 'a+');
    await waitForLock(lock, { shared: true });
    if (used.has(name)) closeSync(used.get(name));
    used.set(name, lock);
    makeNewest(join(builds, name), folder);
    return folder;
  } finally {
    closeSync(turn);
  }
}
