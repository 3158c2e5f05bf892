import { Hono } from 'hono';
import { createUniqueIdNumbering } from '../../../src/database/engine/rows/rows';
import { copyBlocks } from '../../../src/shared/copyBlocks';
import type { DatabaseRow, RowProperties } from '../../../src/shared/databaseTypes';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { refusalFor } from '../../http/refusal';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { findCreated, rememberCreated } from '../pages/createOnce';
import { readTemplateSource } from '../pages/templates';
import { addDateReminders } from '../reminders/dateReminders';
import { readSchema } from './computedRows';
import { createBlocksInRows, finishDatabaseCopies, rowFilling } from './databaseCopies';
import { requireDatabase } from './databaseSchemas';
import { copyRelationLinks } from './relationProperties';
import { highestUniqueIds, withoutUniqueIds } from './uniqueIds';

const MAX_ROWS = 1000;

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
    let areStored = false;
    const store = async (sql: Sql) => {
      await requireDatabase(sql, String(databaseId));
      let ids: string[] = [];
      // Before the rows get what their template holds, as that can fail.
      sql.afterCommit(async () => {
        areStored = true;
        // Whoever heard of a failure would add them once more.
        await addDateReminders(context, caller, String(databaseId), ids).catch((error: unknown) =>
          context.log.error('The dates of new rows will not remind', error),
        );
      });
      const first = requestId ? await findCreated(sql, requestId) : undefined;
      if (first) return finishRows(sql, first, rows.length);
      const options = { templateId: nonEmptyText(templateId), defaults: asRecord(defaults) };
      ids = await createRows(sql, String(databaseId), rows.map(asRecord), options);
      if (requestId && ids[0]) await rememberCreated(sql, requestId, ids[0]);
    };
    await context.database.asUser(caller, store).catch((error: unknown) => {
      if (!areStored || error instanceof ApiFailure || refusalFor(error)) throw error;
      context.log.error('New rows lack a part of their template', error);
      throw new ApiFailure(
        500,
        'The rows were added, but some still lack what their template holds.',
        'incomplete_rows',
      );
    });
    return c.json({ created: rows.length }, 201);
  });

  return api;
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
