/*
 * Answers requests to create a single block and does the insert behind them. Each request runs as
 * the caller in one store function: createOnce looks for what the same request id has made before,
 * createBlock inserts the record when there is nothing yet, and the dates of the resulting block
 * go to the reminders. A database row first takes properties and text from its template. Repeats
 * are caught twice, by request id and by block id, so a request that is sent again gets the stored
 * block.
 */
import { Hono } from 'hono';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { BlockRecord, JsonRecord } from '../../../src/shared/records';
import { storableText, storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { createBlocksIn, finishDatabaseCopies } from '../databases/databaseCopies';
import { copyRelationLinks } from '../databases/relationProperties';
import { withoutUniqueIds, withUniqueIds } from '../databases/uniqueIds';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { remindOfSavedDates, remindOfTemplateDates } from '../reminders/dateReminders';
import { PAGE_COLUMNS } from './blockRecords';
import { createOnce } from './createOnce';
import { findRowTemplate, withTemplateText } from './templateSource';

export function blocks(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.post('/v1/blocks', async (c) => {
    const body = await readBody(c);
    const store = async (sql: Sql) => {
      const block = await createOnce(sql, body.request_id, () => createBlock(sql, body));
      // A new row may hold dates already: from the day of a calendar, a form, or the row that it copies.
      const dates = { changed: asRecord(block.properties), timezone: body.reminder_timezone };
      // This also runs for a repeated request, as createOnce then gives the earlier block. The
      // dates are those of the block as it is stored, not those of the body.
      if (body.from_default_template === true) await remindOfTemplateDates(context, sql, block);
      else await remindOfSavedDates(context, sql, block, dates);
      return block;
    };
    // A window that closes sends what was typed in a new row right behind it.
    const block = await context.database.asUser(c.get('caller'), store, { isSave: true });
    return c.json(block, 201);
  });

  return api;
}

/** What a new row starts with: its own values, then those of its template, then the defaults. */
async function beginRow(sql: Sql, databaseId: string, given: JsonRecord, record: JsonRecord) {
  const template = await findRowTemplate(sql, databaseId, record);
  // Later spreads win: defaults { Status: 'Open', Size: 1 }, a template with { Status: 'Draft' }
  // and given { Size: 3 } end as { Status: 'Draft', Size: 3 }.
  const base = await withoutUniqueIds(sql, databaseId, { ...asRecord(record.defaults), ...template?.properties });
  return { template, properties: await withUniqueIds(sql, databaseId, { ...base, ...given }) };
}

/** Inserts a record under the client's id. Idempotent: an existing record counts as created. */
export async function createBlock(sql: Sql, record: JsonRecord): Promise<BlockRecord> {
  const id = nonEmptyText(record.id);
  const type = nonEmptyText(record.type) ?? 'database_row';
  const databaseId = nonEmptyText(record.database_id);
  const { _uiState, ...given } = asRecord(record.properties);
  // Without a database_id, even a 'database_row' keeps just the properties it was given: no
  // template and no defaults.
  const isRow = type === 'database_row' && databaseId !== null;
  const { template, properties } = isRow ? await beginRow(sql, databaseId, given, record) : { properties: given };
  const content = withTemplateText(record.content, template);
  // `least` passes over null, so a missing updated_at becomes now(), and one that lies ahead is
  // cut back to now(). A taken id returns no row, which is how the code below tells a repeat from
  // a new block.
  const [created] = await sql.query<BlockRecord>(
    `insert into talvo_mindra.blocks
       (id, type, parent_id, database_id, teamspace_id, position, properties, content, created_at, updated_at)
     values (coalesce($1, gen_random_uuid()::text), $2, $3, $4, $5, $6, $7::jsonb, $8,
       coalesce($9::timestamptz, now()), least($10::timestamptz, now()))
     on conflict (id) do nothing returning ${PAGE_COLUMNS}`,
    [
      id,
      type,
      nonEmptyText(record.parent_id) ?? databaseId,
      databaseId,
      nonEmptyText(record.teamspace_id),
      typeof record.position === 'number' ? record.position : null,
      storedJson(properties),
      typeof content === 'string' ? storableText(content) : content ? storedJson(content) : null,
      nonEmptyText(record.created_at),
      nonEmptyText(record.updated_at),
    ],
  );
  // Links and inner blocks are made only with a new row, so a repeat does not make them again.
  if (created) {
    if (template?.linksOf) await copyRelationLinks(sql, template.linksOf, [created.id]);
    await createBlocksIn(sql, created);
    return created;
  }
  const [stored] = await sql.query<BlockRecord>(`select ${PAGE_COLUMNS} from talvo_mindra.blocks where id = $1`, [id]);
  // The id stopped the insert, yet this caller's query finds no row under it.
  if (!stored) throw new ApiFailure(409, 'This id is already in use.', 'id_in_use');
  finishDatabaseCopies(sql, [stored.id]);
  return stored;
}
