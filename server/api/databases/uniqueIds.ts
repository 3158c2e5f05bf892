import {
  buildUniqueIdValue,
  createUniqueIdNumbering,
  normalizeUniqueIdConfig,
} from '../../../src/database/engine/rows/rows';
import { getUniqueIdNumber } from '../../../src/database/engine/values/values';
import { chunksOf } from '../../../src/shared/chunks';
import type { SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import { type Caller, type Database, lock, type Sql } from '../../database/database';

const listUniqueIds = (sql: Sql, databaseId: string) =>
  sql.query<{ id: string; config: JsonRecord }>(
    `select property_id as id, property_config as config from talvo_mindra.database_schemas
     where database_id = $1 and property_type = 'unique_id'`,
    [databaseId],
  );

/** Also the rows that a copy is still to get bring their numbers along. */
const NUMBERED_ROWS = `talvo_mindra.blocks where database_id = any(array(
  select $1 union all select details ->> 'from' from jobs.sliced_tasks where details ->> 'to' = $1))`;

/** Unique ids are not copied: each row gets numbers of its own. */
export async function withoutUniqueIds(sql: Sql, databaseId: string, properties: JsonRecord): Promise<JsonRecord> {
  const ids = new Set((await listUniqueIds(sql, databaseId)).map(({ id }) => id));
  return Object.fromEntries(Object.entries(properties).filter(([key]) => !ids.has(key)));
}

/** Gives a new row, but no template, the next number of each unique id. One that it brings along stays, unless another row has it. */
export async function withUniqueIds(sql: Sql, databaseId: string, properties: JsonRecord): Promise<JsonRecord> {
  const numbered = { ...properties };
  if (asRecord(properties.metadata).is_template === true) return numbered;
  for (const { id, config } of await listUniqueIds(sql, databaseId)) {
    await lock(sql, `unique ids ${databaseId}`);
    const given = getUniqueIdNumber(properties[id]);
    // Rows in the trash keep their numbers: they may come back.
    const [taken] = await sql.query<{ highest: number | null; has_given: boolean | null }>(
      `select max(number::float8) as highest, bool_or(number = to_jsonb($3::float8)) as has_given
       from (select properties -> $2 -> 'number' as number from ${NUMBERED_ROWS}) stored
       where jsonb_typeof(number) = 'number'`,
      [databaseId, id, given],
    );
    if (given !== null && !taken?.has_given) continue;
    const next = Math.max((taken?.highest ?? 0) + 1, normalizeUniqueIdConfig(config).next_number);
    numbered[id] = buildUniqueIdValue({ config, number: next });
  }
  return numbered;
}

/** The highest number taken for each unique id, trashed rows included. Nobody else numbers rows until the commit. */
export async function highestUniqueIds(sql: Sql, databaseId: string): Promise<JsonRecord> {
  const highest: JsonRecord = {};
  for (const { id, config } of await listUniqueIds(sql, databaseId)) {
    await lock(sql, `unique ids ${databaseId}`);
    const [taken] = await sql.query<{ number: number | null }>(
      `select max((properties -> $2 -> 'number')::float8) as number from ${NUMBERED_ROWS}
       and jsonb_typeof(properties -> $2 -> 'number') = 'number'`,
      [databaseId, id],
    );
    if (taken?.number) highest[id] = buildUniqueIdValue({ config, number: taken.number });
  }
  return highest;
}

const ROWS_PER_TRANSACTION = 250;

/** Matches rows without a value: a cell that was emptied before its property became a unique id has its key still. */
const isEmpty = (propertyId: string) => `coalesce(properties -> ${propertyId}, 'null') in ('null', '""', '[]')`;

/** Numbers the rows that were there before a unique id was added, oldest first. Nobody can fill that column by hand. */
export async function numberExistingRows(
  database: Database,
  caller: Caller,
  property: SchemaProperty & { database_id: string },
): Promise<void> {
  const { database_id: databaseId, property_id: propertyId } = property;
  const rows = await database.asUser(caller, (sql) =>
    sql.query<{ id: string }>(
      `select id from talvo_mindra.blocks
       where database_id = $1 and type = 'database_row' and ${isEmpty('$2')}
         and properties #>> '{metadata,is_template}' is distinct from 'true'
       order by created_at, position, id`,
      [databaseId, propertyId],
    ),
  );
  for (const slice of chunksOf(
    rows.map(({ id }) => id),
    ROWS_PER_TRANSACTION,
  )) {
    await database.asUser(caller, async (sql) => {
      const highest = { id: '', properties: await highestUniqueIds(sql, databaseId) };
      const numbering = createUniqueIdNumbering([property], [highest]);
      await sql.query(
        `update talvo_mindra.blocks set properties = properties || ($1::jsonb -> id)
         where id = any($2::text[]) and ${isEmpty('$3')}`,
        [storedJson(Object.fromEntries(slice.map((id) => [id, numbering({})]))), slice, propertyId],
      );
    });
  }
}
