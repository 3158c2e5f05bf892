import { Hono } from 'hono';
import { createUniqueIdNumbering } from '../../../src/database/engine/rows/rows';
import { chunksOf } from '../../../src/shared/chunks';
import { copyBlocks } from '../../../src/shared/copyBlocks';
import type { DatabaseRow, RowProperties } from '../../../src/shared/databaseTypes';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { MEGABYTE } from '../../http/body';
import { refusalFor } from '../../http/refusal';
import { memoryOf } from '../../shares/held';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { findCreated, rememberCreated } from '../pages/createOnce';
import { readTemplateSource } from '../pages/templateSource';
import { addDateReminders } from '../reminders/dateReminders';
import { readSchema } from './computedRows';
import { createBlocksInRows, finishDatabaseCopies, rowFilling } from './databaseCopies';
import { requireDatabase } from './databaseSchemas';
import { copyRelationLinks } from './relationProperties';
import { highestUniqueIds, withoutUniqueIds } from './uniqueIds';

const MAX_ROWS = 1000;
/** What all rows of a request may get from its defaults and the template: each has a copy of its own. */
const MAX_COPIED_BYTES = 256 * MEGABYTE;
/** What one transaction stores, so that nobody's save waits for many long rows. */
const SLICE_BYTES = 4 * MEGABYTE;

/** Adds many rows in one request, as a CSV merge does. */
export function rowBatches(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.post('/v1/database-rows', async (c) => {
    const { databaseId, rows, templateId, defaults, request_id } = await readBody(c);
    const requestId = nonEmptyText(request_id);
    if (!Array.isArray(rows) || rows.length > MAX_ROWS) {
      throw new ApiFailure(400, `Send a list of at most ${MAX_ROWS} rows.`, 'invalid_rows');
    }
    const caller = c.get('caller');
    const options = { templateId: nonEmptyText(templateId), defaults: asRecord(defaults) };
    const copied = await context.database.asUser(caller, async (sql) => {
      await requireDatabase(sql, String(databaseId));
      return memoryOf(options.defaults) + (options.templateId ? await templateLength(sql, options.templateId) : 0);
    });
    if (copied * rows.length > MAX_COPIED_BYTES) {
      throw new ApiFailure(413, 'These rows would be too large together. Add fewer at once.', 'too_large');
    }
    const atOnce = rowsAtOnce(copied + memoryOf(rows) / rows.length);
    let stored = 0;
    for (const [index, slice] of chunksOf(rows.map(asRecord), atOnce).entries()) {
      const store = async (sql: Sql) => {
        let ids: string[] = [];
        // Before the rows get what their template holds, as that can fail.
        sql.afterCommit(async () => {
          stored += slice.length;
          // Whoever heard of a failure would add them once more.
          await addDateReminders(context, caller, String(databaseId), ids).catch((error: unknown) =>
            context.log.error('The dates of new rows will not remind', error),
          );
        });
        // A request that is sent again goes on where the first one ended.
        const sliceId = requestId && index > 0 ? `${requestId} ${index}` : requestId;
        const first = sliceId ? await findCreated(sql, sliceId) : undefined;
        if (first) return finishRows(sql, first, slice.length);
        ids = await createRows(sql, String(databaseId), slice, options);
        if (sliceId && ids[0]) await rememberCreated(sql, sliceId, ids[0]);
      };
      await context.database.asUser(caller, store).catch((error: unknown) => {
        if (stored === 0 || error instanceof ApiFailure || refusalFor(error)) throw error;
        context.log.error('New rows are incomplete', error);
        const message =
          stored < rows.length
            ? `Only the first ${stored} rows were added.`
            : 'The rows were added, but some still lack what their template holds.';
        throw new ApiFailure(500, message, 'incomplete_rows');
      });
    }
    return c.json({ created: rows.length }, 201);
  });

  return api;
}

/** Of rows of this size. A request that is sent again must be divided alike, so a small difference makes none. */
function rowsAtOnce(bytes: number): number {
  let count = MAX_ROWS;
  while (count > 1 && count * bytes > SLICE_BYTES) count = Math.ceil(count / 4);
  return count;
}

async function templateLength(sql: Sql, id: string): Promise<number> {
  const [template] = await sql.query<{ length: number }>(
    `select octet_length(properties::text) + coalesce(octet_length(content), 0) as length
     from talvo_mindra.blocks where id = $1`,
    [id],
  );
  return template?.length ?? 0;
}

/** Stores rows in the given order with fresh unique ids. Their own values win over the template's, and those over `defaults`. */
export async function createRows(
  sql: Sql,
  databaseId: string,
  rows: readonly RowProperties[],
  { templateId, defaults }: { templateId?: string | null; defaults?: RowProperties } = {},
): Promise<string[]> {
  const template = templateId ? await readTemplateSource(sql, templateId) : undefined;
  const base = await withoutUniqueIds(sql, databaseId, { ...defaults, ...template?.properties });
  const highest: DatabaseRow = { id: '', properties: await highestUniqueIds(sql, databaseId) };
  const number = createUniqueIdNumbering(await readSchema(sql, databaseId), [highest]);
  const records = rows.map((values, place) => {
    const content = template ? JSON.stringify(copyBlocks(template.blocks)) : '[]';
    return { id: generateUuid(), place, properties: number({ ...base, ...values }), content };
  });
  // Rows without a position are listed by their creation time, so each needs one of its own.
  await sql.query(
    `insert into talvo_mindra.blocks (id, type, database_id, parent_id, properties, content, created_at)
     select id, 'database_row', $1, $1, properties, content, first + place * interval '1 millisecond'
     from jsonb_to_recordset($2::jsonb) as given (id text, place int, properties jsonb, content text),
       (select greatest(now(), max(created_at) + interval '1 millisecond') as first
        from talvo_mindra.blocks where database_id = $1 and created_at < now() + interval '1 hour') start`,
    [databaseId, storedJson(records)],
  );
  await createBlocksInRows(sql, records);
  const ids = records.map(({ id }) => id);
  if (template?.linksOf) await copyRelationLinks(sql, template.linksOf, ids);
  return ids;
}

/** Completes the databases in rows that `createRows` made for an earlier request, before the caller goes on. */
async function finishRows(sql: Sql, first: BlockRecord, count: number): Promise<void> {
  await rowFilling.resume(sql, { firstRow: first.id });
  const rows = await sql.query<{ id: string }>(
    `select id from talvo_mindra.blocks
     where parent_id = $1 and created_at >= $2 and created_at < $2::timestamptz + $3 * interval '1 millisecond'`,
    [first.database_id, first.created_at, count],
  );
  finishDatabaseCopies(
    sql,
    rows.map(({ id }) => id),
  );
}
