import { mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ServerContext } from '../../context';

/** No upload of another process takes this long. */
const UPLOAD_AGE_MS = 24 * 3_600_000;

const isOld = async (path: string) =>
  Date.now() - ((await stat(path).catch(() => null))?.mtimeMs ?? Date.now()) > UPLOAD_AGE_MS;

const namesIn = (folder: string) => readdir(folder).catch(() => []);

/** Another process that starts at the same time may have been faster. */
function ignoreMissing(error: unknown): void {
  if (!(error instanceof Error && 'code' in error && error.code === 'ENOENT')) throw error;
}

/**
 * Moves files that the database does not know to `stray-files`, and back when it knows them again. They are never
 * deleted: the database may be the one that is missing or out of date. Runs before the first request. Beside other
 * processes, all files stay: theirs may be another database, such as the one that this is a copy of.
 */
export async function sortStrayFiles({ dataDir, database, log }: ServerContext, isAlone: boolean): Promise<void> {
  const [files, strays, uploads] = [join(dataDir, 'files'), join(dataDir, 'stray-files'), join(dataDir, 'uploads')];
  const isAbandoned = async (path: string) => database.isEmbedded || (await isOld(path));
  const move = async (name: string, from: string, to: string) => {
    await mkdir(to, { recursive: true, mode: 0o700 });
    await rename(join(from, name), join(to, name)).catch(ignoreMissing);
  };

  const [inFiles, inStrays] = [await namesIn(files), await namesIn(strays)];
  const rows = await database.asService((sql) => sql.query<{ version: string }>('select version from storage.objects'));
  const known = new Set(rows.map(({ version }) => version));
  for (const name of inStrays) if (known.has(name)) await move(name, strays, files);
  if (!isAlone) return;
  let moved = 0;
  for (const name of inFiles) {
    if (known.has(name) || !(await isAbandoned(join(files, name)))) continue;
    await move(name, files, strays);
    moved += 1;
  }
  if (moved > 0) log.warn(`Uploaded files that are unknown to the database were moved to ${strays}: ${moved}.`);

  // Leftovers of interrupted uploads, which were never confirmed as stored.
  for (const name of await namesIn(uploads)) {
    if (await isAbandoned(join(uploads, name))) await rm(join(uploads, name), { recursive: true, force: true });
  }
  // Exports whose import was cut off before it was queued.
  const imports = join(dataDir, 'imports');
  const queued = await database.asService((sql) =>
    sql.query<{ id: string }>(`select id from talvo_mindra.imports where status in ('queued', 'processing')`),
  );
  const awaited = new Set(queued.map(({ id }) => id));
  for (const id of await namesIn(imports)) {
    if (!awaited.has(id) && (await isOld(join(imports, id))))
      await rm(join(imports, id), { recursive: true, force: true });
  }
}
