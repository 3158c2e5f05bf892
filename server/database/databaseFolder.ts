import { execFile } from 'node:child_process';
import { cp, mkdir, rename, rm, stat } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';

const exists = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  );

const CREATE = `
  const { PGlite } = await import(process.argv[1]);
  const database = await PGlite.create(process.argv[2]);
  await database.close();
`;

/**
 * Makes sure that the folder holds a database: a copy of the prepared one, when given, or a new one. A new one is
 * made in a process of its own, because that takes 800 MB for a moment. An interrupted attempt leaves nothing behind.
 */
export async function ensureDatabaseFolder(folder: string, prepared?: string): Promise<void> {
  if (await exists(folder)) return;
  const draft = `${folder}.new`;
  await rm(draft, { recursive: true, force: true });
  await mkdir(dirname(folder), { recursive: true, mode: 0o700 });
  if (prepared) {
    await cp(prepared, draft, { recursive: true });
  } else {
    const engine = pathToFileURL(createRequire(import.meta.url).resolve('@electric-sql/pglite')).href;
    await promisify(execFile)(process.execPath, ['--input-type=module', '--eval', CREATE, engine, draft]);
  }
  await rename(draft, folder);
}

const EMPTY_FOLDERS = [
  ...['pg_commit_ts', 'pg_dynshmem', 'pg_logical/mappings', 'pg_logical/snapshots', 'pg_notify', 'pg_replslot'],
  ...['pg_serial', 'pg_snapshots', 'pg_stat', 'pg_stat_tmp', 'pg_tblspc', 'pg_twophase'],
  ...['pg_wal/archive_status', 'pg_wal/summaries'],
];

/** Many backup tools and cloud drives drop empty folders, and the engine does not start without these. */
export async function restoreEmptyFolders(folder: string): Promise<void> {
  if (!(await exists(join(folder, 'PG_VERSION')))) return;
  for (const name of EMPTY_FOLDERS) await mkdir(join(folder, name), { recursive: true, mode: 0o700 });
}
