import { setImmediate as yieldToOthers } from 'node:timers/promises';
import { excerptOfStoredContent } from '../../../src/database/engine/layouts/cards';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { type Caller, type Database, preferIndexScans } from '../../database/database';

/** Rows that one transaction reads: a save waits for one slice at most. */
export const ROW_SLICE = 2500;

/** Columns cost more than the text in them when a hundred thousand rows are read, so each row travels as one. */
const SEPARATOR = '\x1f';
const PACKED_ROW = `concat_ws(chr(31), id, updated_at, created_at, coalesce(nullif(parent_id, database_id), ''),
  parent_id is null, coalesce(position::text, ''), coalesce(created_by::text, ''), coalesce(last_edited_by::text, ''),
  properties - $2::text[], replace(coalesce(left(content, 1200), ''), chr(31), ' '), coalesce(teamspace_id, ''))`;
const listedRows = (condition: string) => `select ${PACKED_ROW} as packed from talvo_mindra.blocks
  where ${condition} and type = 'database_row' and not in_trash and not archived
    and coalesce(properties #>> '{metadata,is_template}', '') <> 'true'`;

/** "2026-01-31 09:30:00.5+00" as every other reply writes it. */
const isoTime = (text: string) => `${text.replace(' ', 'T')}:00`;

function unpackRow(databaseId: string, packed: string): DatabaseRow {
  const [
    id = '',
    updatedAt = '',
    createdAt = '',
    parent,
    isRoot,
    position,
    createdBy,
    editedBy,
    properties = '{}',
    content,
    ...teamspace
  ] = packed.split(SEPARATOR);
  const row = {
    id,
    type: 'database_row',
    database_id: databaseId,
    parent_id: isRoot === 't' ? null : parent || databaseId,
    teamspace_id: teamspace.join(SEPARATOR) || null,
    position: position ? Number(position) : null,
    properties: JSON.parse(properties),
    ...(content && content !== '[]' && { excerpt: excerptOfStoredContent(content) }),
    archived: false,
    in_trash: false,
    created_by: createdBy || null,
    last_edited_by: editedBy || null,
    created_at: isoTime(createdAt),
    updated_at: isoTime(updatedAt),
  };
  return row;
}

/** Whose rows of which database are read, and which keys of their properties are left out. */
export interface RowSource {
  database: Database;
  caller: Caller;
  databaseId: string;
  omittedKeys: readonly string[];
}

/** All rows, a slice at a time. A row that is saved meanwhile comes again in its newer form. */
export async function readAllRows(source: RowSource, onSlice: (rows: DatabaseRow[]) => void): Promise<void> {
  const statement = `${listedRows('database_id = $1 and (updated_at, id) > ($3::timestamptz, $4)')}
    order by updated_at, id limit ${ROW_SLICE}`;
  let previous: { packed: string }[] = [];
  const unpackPrevious = () => onSlice(previous.map(({ packed }) => unpackRow(source.databaseId, packed)));
  do {
    const [id = '', updatedAt = '-infinity'] = previous.at(-1)?.packed.split(SEPARATOR, 2) ?? [];
    [previous] = await source.database.asUser(source.caller, async (sql) => {
      await preferIndexScans(sql);
      const slice = sql.query<{ packed: string }>(statement, [source.databaseId, source.omittedKeys, updatedAt, id]);
      // This thread unpacks one slice while the database reads the next.
      return Promise.all([slice, yieldToOthers().then(unpackPrevious)]);
    });
  } while (previous.length === ROW_SLICE);
  unpackPrevious();
}

/** Those of these rows that the database still lists. */
export async function readRows(source: RowSource, ids: string[]): Promise<Map<string, DatabaseRow>> {
  const rows = new Map<string, DatabaseRow>();
  for (const slice of chunksOf(ids, ROW_SLICE)) {
    // With a plain equality on the database, the planner may walk all of its rows for each id.
    const found = await source.database.asUser(source.caller, async (sql) => {
      await preferIndexScans(sql);
      return sql.query<{ packed: string }>(
        `select packed from unnest($3::text[]) wanted (row_id)
         cross join lateral (${listedRows('id = row_id and database_id is not distinct from $1')} offset 0) found`,
        [source.databaseId, source.omittedKeys, slice],
      );
    });
    for (const row of found.map(({ packed }) => unpackRow(source.databaseId, packed))) rows.set(row.id, row);
  }
  return rows;
}
