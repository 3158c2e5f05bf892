/*
 * Serves the upload, status and history routes for imports. An upload is moved into a folder named
 * after a new import id, counted by a worker, then recorded as a queued row together with its
 * background job. Both routes that read return rows from the same table. The folder outlives the
 * request only when this request created the row: a failure or a repeated request id removes it
 * again.
 */
import { mkdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { Hono } from 'hono';
import { generateUuid } from '../../../src/shared/ids';
import { storableText } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { MEGABYTE } from '../../http/body';
import { withUpload } from '../../http/uploads';
import { importJob } from '../../jobs/imports';
import { enqueueJob } from '../../jobs/job';
import { runInWorker } from '../../workers/runInWorker';
import { type ApiEnv, ApiFailure } from '../frame';
import {
  archiveFault,
  type ImportSettings,
  importFolder,
  readingLimitMs,
  removeImportFolder,
  UPLOAD_NAME,
} from './importSettings';
import type inspectExport from './inspectExport.worker';
import type { ExportCounts } from './inspectExport.worker';

const MAX_UPLOAD_BYTES = 20_480 * MEGABYTE;
/**
 * The ceiling for a whole inspection; an upload whose readingLimitMs is lower gets that shorter
 * time instead.
 */
const INSPECTION_MS = 20 * 60_000;
/** Once its parts are unpacked, the names and tables of 100,000 pages are looked through in half a minute. */
const OVERVIEW_MS = 2 * 60_000;
const COLUMNS = 'id, file_name, status, processed_items, total_items, error_message, created_at';

interface StartedImport {
  importId: string;
  status: string;
  files: ExportCounts;
  processedItems: number;
  totalItems: number;
}

/**
 * The quoted aliases keep their capitals, which Postgres would otherwise fold to lower case.
 * Insert and select share this list, so both give a StartedImport.
 */
const STARTED = `id as "importId", status, files, processed_items as "processedItems", total_items as "totalItems"`;

/** An upload that is sent again because its reply got lost gives the import that the first one began. */
async function queueImport(
  sql: Sql,
  request: Omit<ImportSettings, 'firstPosition'>,
  files: ExportCounts,
  requestId: string | null,
): Promise<StartedImport | undefined> {
  // A null request_id conflicts with no other row, since Postgres by default treats nulls as
  // distinct. The total is the sum of the counts: 40 pages, 3 databases and 12 media files give 55
  // items.
  const [started] = await sql.query<StartedImport>(
    `insert into talvo_mindra.imports (id, file_name, status, total_items, files, request_id)
     values ($1, $2, 'queued', $3, $4::jsonb, $5) on conflict (user_id, request_id) do nothing returning ${STARTED}`,
    [request.importId, request.fileName, files.pages + files.databases + files.media, JSON.stringify(files), requestId],
  );
  // "do nothing" returns no row on a conflict. The earlier row is read instead, and returning here
  // keeps a second job from being queued.
  if (!started) {
    const [first] = await sql.query<StartedImport>(
      `select ${STARTED} from talvo_mindra.imports where request_id = $1`,
      [requestId],
    );
    return first;
  }
  // The minimum is null when there are no top-level blocks. The job's firstPosition is at most 0:
  // a minimum of -3 stays -3, while 5 or null becomes 0.
  const [first] = await sql.query<{ position: number | null }>(
    'select min(position) as position from talvo_mindra.blocks where parent_id is null',
  );
  await enqueueJob(sql, importJob.name, { payload: { ...request, firstPosition: Math.min(first?.position ?? 0, 0) } });
  return started;
}

/** Exports of other workspaces: checked when they arrive, and rebuilt in the background. */
export function imports(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;

  api.post('/v1/import', (c) =>
    withUpload(c, context, MAX_UPLOAD_BYTES, async ({ files: [upload], fields }) => {
      if (!upload) throw new ApiFailure(400, 'The request holds no file.', 'no_file');
      const caller = c.get('caller');
      const importId = generateUuid();
      // The first 19 characters of the id are its first three groups with their hyphens. A file
      // name is cut to 255 characters, and one that comes out empty becomes "export.zip".
      const request = {
        importId,
        idPrefix: importId.slice(0, 19),
        userId: caller.userId,
        fileName: storableText(upload.name.slice(0, 255)) || 'export.zip',
        origin: context.addresses.originOf(c.req.url),
        timeZone: storableText(fields.get('timeZone') ?? 'UTC'),
      };
      const folder = importFolder(context, request.importId);
      try {
        await mkdir(folder, { recursive: true, mode: 0o700 });
        // The worker is given only the folder, so the upload must be in it under this name before
        // the inspection starts.
        await rename(upload.path, join(folder, UPLOAD_NAME));
        const counts = await runInWorker<typeof inspectExport>('inspectExport', [folder], {
          userId: caller.userId,
          timeoutMs: Math.min(INSPECTION_MS, readingLimitMs(upload.size)),
          silenceMs: OVERVIEW_MS,
        });
        // A blank field counts as no id; stored as it is, it would make a user's separate uploads
        // look like repeats.
        const requestId = fields.get('request_id') || null;
        const started = await database.asUser(caller, (sql) => queueImport(sql, request, counts, requestId));
        // Another id means that the reply describes an earlier import, so the copy just uploaded
        // is not needed.
        if (started?.importId !== importId) await removeImportFolder(folder);
        return c.json(started, 202);
      } catch (error) {
        // The folder goes first, whatever failed. Only errors that archiveFault recognises become
        // a 400; others are thrown on unchanged.
        await removeImportFolder(folder);
        const fault = archiveFault(error);
        throw fault ? new ApiFailure(400, fault, 'invalid_archive') : error;
      }
    }),
  );

  /** Whoever has got no answer to an upload knows the import by the id of their request. */
  api.get('/v1/import/status/:importId', async (c) => {
    const [found] = await database.asUser(c.get('caller'), (sql) =>
      sql.query(`select ${COLUMNS} from talvo_mindra.imports where id = $1 or request_id = $1`, [
        c.req.param('importId'),
      ]),
    );
    if (!found) throw new ApiFailure(404, 'This import does not exist.', 'not_found');
    return c.json(found);
  });

  api.get('/v1/import/history', async (c) => {
    // A missing, non-numeric or zero limit becomes 20, and the rest is held between 1 and 50:
    // "7.9" gives 7, "-5" gives 1 and "500" gives 50.
    const limit = Math.min(50, Math.max(1, Math.trunc(Number(c.req.query('limit'))) || 20));
    const found = await database.asUser(c.get('caller'), (sql) =>
      sql.query(`select ${COLUMNS} from talvo_mindra.imports order by created_at desc limit $1`, [limit]),
    );
    return c.json({ imports: found });
  });

  return api;
}
