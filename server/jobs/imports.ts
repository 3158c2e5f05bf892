import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { bucketName } from '../../src/shared/buckets';
import { chunksOf } from '../../src/shared/chunks';
import {
  archiveFault,
  type ImportSettings,
  importFolder,
  importSettings,
  readingLimitMs,
  removeImportFolder,
  storageFolder,
  UPLOAD_NAME,
} from '../api/import/importSettings';
import type sliceExport from '../api/import/sliceExport.worker';
import { type Findings, readSlice } from '../api/import/staging';
import { storeSlice } from '../api/import/storeSlice';
import { deleteBlocks } from '../api/pages/deleteBlocks';
import { removeObjects, saveObject } from '../backend/storage/objects';
import type { ServerContext } from '../context';
import type { Sql } from '../database/database';
import { refusalFor } from '../http/refusal';
import { runInWorker } from '../workers/runInWorker';
import { type Job, type JobRun, TurnOver } from './job';

const MEDIA = bucketName('media');
/** After this, an import steps back for those of other accounts. */
const TURN_MS = 2 * 60_000;
/** A table of 200,000 rows takes half a minute. Some made-up pages would take days. */
const LONGEST_SILENCE_MS = 5 * 60_000;

const callerOf = ({ userId }: ImportSettings) => ({ userId, email: null });

async function storeStagedSlice(context: ServerContext, settings: ImportSettings, index: number): Promise<void> {
  const folder = importFolder(context, settings.importId);
  const slice = await readSlice(folder, index);
  for (const { staged, path, mimeType, size } of slice.files) {
    const content = { path: join(folder, staged), field: '', name: '', type: mimeType, size };
    const object = { content, type: mimeType, cacheControl: 'max-age=3600', replace: true };
    await saveObject(context, callerOf(settings), MEDIA, path, object);
  }
  await context.database.asUser(callerOf(settings), (sql) => storeSlice(sql, settings.importId, index, slice));
}

/** The time that earlier turns have spent on reading the archive. */
const spentFile = (folder: string) => join(folder, 'reading-ms');
const readSpentMs = async (folder: string) => Number(await readFile(spentFile(folder), 'utf8').catch(() => 0)) || 0;

/** Stores the slices while the worker makes the next ones. Stops after its turn when others wait. */
async function storeExport(context: ServerContext, settings: ImportSettings, firstSlice: number, run: JobRun) {
  const stopped = new AbortController();
  const signal = AbortSignal.any([run.signal, stopped.signal]);
  // A turn begins with its first new slice: what was read before has to be found again first.
  let turnEnd = Number.POSITIVE_INFINITY;
  const turn = setInterval(() => {
    if (Date.now() > turnEnd && run.isPlaceWanted?.()) stopped.abort(new TurnOver());
  }, 1000);
  let storing = Promise.resolve();
  // Waiting for a free thread is no reading.
  let startedAt: number | undefined;
  const onProgress = (index: unknown) => {
    startedAt ??= performance.now();
    if (typeof index !== 'number' || index < firstSlice) return;
    turnEnd = Math.min(turnEnd, Date.now() + TURN_MS);
    storing = storing
      .then(async () => {
        if (signal.aborted) return;
        await storeStagedSlice(context, settings, index);
        await run.noteProgress?.();
      })
      .catch((error) => stopped.abort(error));
  };
  const folder = importFolder(context, settings.importId);
  try {
    const spentMs = await readSpentMs(folder);
    const findings = await runInWorker<typeof sliceExport>('sliceExport', [folder, settings], {
      userId: settings.userId,
      timeoutMs: Math.max(1, readingLimitMs((await stat(join(folder, UPLOAD_NAME))).size) - spentMs),
      signal,
      silenceMs: LONGEST_SILENCE_MS,
      onProgress,
    }).catch((error) => stopped.abort(error));
    const readingMs = startedAt === undefined ? 0 : performance.now() - startedAt;
    await storing;
    if (findings && !signal.aborted) return describeProblems(findings);
    await writeFile(spentFile(folder), String(spentMs + readingMs), { mode: 0o600 });
    throw signal.reason;
  } finally {
    clearInterval(turn);
  }
}

function describeProblems({ problems, problemCount }: Findings): string | null {
  if (problemCount === 0) return null;
  const unnamed = problemCount - problems.length;
  return [...problems, ...(unnamed > 0 ? [`And ${unnamed} more.`] : [])].join(' ');
}

/**
 * Removes what the import has made and nobody has written in since. Says whether something is left: a page also stays when
 * its owner has put something below it.
 */
async function removeImported(context: ServerContext, settings: ImportSettings): Promise<boolean> {
  const { database } = context;
  const { importId, idPrefix } = settings;
  if (!idPrefix) throw new Error('This import does not know which pages it has made.');
  const caller = callerOf(settings);
  /** The lowest first, so that a page with nothing else below it is empty when its turn comes. */
  const findMade = (sql: Sql) =>
    sql.query<{ id: string }>(
      `with recursive made as (
         select id, 0 as depth from talvo_mindra.blocks
         where id between $1 and $1 || 'g' and starts_with(id, $1) and starts_with(parent_id, $1) is not true
         union all
         select child.id, depth + 1 from talvo_mindra.blocks child join made on child.parent_id = made.id
         where starts_with(child.id, $1))
       select id from made order by depth desc`,
      [idPrefix],
    );
  const { started, pages, files } = await database.asUser(caller, async (sql) => ({
    started: await sql.query<{ since: string }>(
      `update talvo_mindra.imports set stored_slices = 0, processed_items = 0 where id = $1
       returning created_at + interval '1 millisecond' as since`,
      [importId],
    ),
    pages: await findMade(sql),
    files: await sql.query<{ name: string }>(
      'select name from storage.objects where bucket_id = $1 and starts_with(name, $2)',
      [MEDIA, `${storageFolder(settings)}/`],
    ),
  }));
  const since = started[0]?.since ?? '-infinity';
  const ids = pages.map(({ id }) => id);
  await deleteBlocks(database, caller, ids, { since, idPrefix });
  const isLeft = (await database.asUser(caller, findMade)).length > 0;
  // A page that stays may show some of them.
  const names = isLeft ? [] : files.map(({ name }) => name);
  for (const paths of chunksOf(names, 100)) await removeObjects(context, caller, MEDIA, paths);
  return isLeft;
}

async function endImport(
  context: ServerContext,
  settings: ImportSettings,
  status: 'completed' | 'failed',
  message: string | null,
) {
  await context.database.asUser(callerOf(settings), async (sql) => {
    if (status === 'completed') {
      await sql.query(
        `insert into talvo_mindra.app_business_metrics (event_type, user_id) values ('source_import_success', auth.uid())`,
      );
    }
    await sql.query(
      `update talvo_mindra.imports set status = $2, error_message = $3, updated_at = now(),
         total_items = case $2 when 'completed' then processed_items else total_items end
       where id = $1`,
      [settings.importId, status, message],
    );
  });
  await removeImportFolder(importFolder(context, settings.importId));
}

const reasonFile = (folder: string) => join(folder, 'failure');
const readReason = (folder: string) => readFile(reasonFile(folder), 'utf8').catch(() => null);

/** A failure that cannot be stored now is stored by a later try, with the reason that lies in the emptied folder. */
async function failImport(context: ServerContext, settings: ImportSettings, error: unknown): Promise<void> {
  const folder = importFolder(context, settings.importId);
  const reason =
    (await readReason(folder)) ||
    archiveFault(error) ||
    refusalFor(error)?.message ||
    'The server could not store the import.';
  // First, because on a full disk the database takes nothing until there is room again.
  await removeImportFolder(folder);
  await mkdir(folder, { mode: 0o700 });
  await writeFile(reasonFile(folder), reason, { mode: 0o600, flush: true });
  const outcome = await removeImported(context, settings).then(
    (isLeft) => (isLeft ? 'Only pages that hold something of yours were kept.' : 'Nothing was imported.'),
    (cause) => {
      context.log.error('What a failed import had stored could not be removed', cause);
      return 'Some of its pages may have been left in your workspace.';
    },
  );
  await endImport(context, settings, 'failed', `${reason} ${outcome}`);
}

/** Rebuilds an uploaded export in its owner's workspace: all of it, or after a failure nothing. */
export const importJob: Job = {
  name: 'import',
  // Somebody's export can take hours.
  concurrency: 2,
  takesTurns: true,
  async run(context, run) {
    const settings = importSettings.parse(run.payload);
    const [started] = await context.database.asUser(callerOf(settings), (sql) =>
      sql.query<{ stored_slices: number }>(
        `update talvo_mindra.imports set status = 'processing', updated_at = now()
         where id = $1 and status in ('queued', 'processing') returning stored_slices`,
        [settings.importId],
      ),
    );
    const folder = importFolder(context, settings.importId);
    if (!started) return removeImportFolder(folder);
    if (await readReason(folder)) return failImport(context, settings, null);
    try {
      const problems = await storeExport(context, settings, started.stored_slices, run);
      await endImport(context, settings, 'completed', problems);
    } catch (error) {
      // Another try reads the same archive.
      if (!archiveFault(error)) throw error;
      await failImport(context, settings, error);
    }
  },
  onFailure: (context, payload, error) => failImport(context, importSettings.parse(payload), error),
};
