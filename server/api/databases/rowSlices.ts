import { setImmediate as yieldToOthers } from 'node:timers/promises';
import { excerptOfStoredContent } from '../../../src/database/engine/layouts/cards';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { type Caller, type Database, preferIndexScans, ReplyTooLargeError, type Sql } from '../../database/database';

/** Rows that one transaction reads: a save waits for one slice at most. */
export const ROW_SLICE = 2048;
/** What their text may take. Of longer rows, fewer are read at once. */
const SLICE_BYTES = 4 * 2 ** 20;
const limitFor = (rows: number) => (rows > 1 ? { maxReplyBytes: SLICE_BYTES } : {});

/** Columns cost more than the text in them when a hundred thousand rows are read, so each row travels as one. */
const SEPARATOR = '\x1f';
const PACKED_ROW = `concat_ws(chr(31), id, updated_at, created_at, coalesce(nullif(parent_id, database_id), ''),
  parent_id is null, coalesce(position::text, ''), coalesce(created_by::text, ''), coalesce(last_edited_by::text, ''),
  properties, replace(coalesce(left(content, 1200), ''), chr(31), ' '), coalesce(teamspace_id, ''))`;
const listedRows = (
  condition: string,
  columns = `${PACKED_ROW} as packed`,
) => `select ${columns} from talvo_mindra.blocks
  where ${condition} and type = 'database_row' and not in_trash and not archived
    and coalesce(properties #>> '{metadata,is_template}', '') <> 'true'`;

/** "2026-01-31 09:30:00.5+00" as every other reply writes it. */
const isoTime = (text: string) => copyOf(`${text.replace(' ', 'T')}:00`);

/** A part of a text keeps all of it in memory; a copy does not. */
const copyOf = (part: string) => ` ${part}`.slice(1);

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
    id: copyOf(id),
    type: 'database_row',
    database_id: databaseId,
    parent_id: isRoot === 't' ? null : parent ? copyOf(parent) : databaseId,
    teamspace_id: copyOf(teamspace.join(SEPARATOR)) || null,
    position: position ? Number(position) : null,
    properties: JSON.parse(properties),
    ...(content && content !== '[]' && { excerpt: excerptOfStoredContent(content) }),
    archived: false,
    in_trash: false,
    created_by: createdBy ? copyOf(createdBy) : null,
    last_edited_by: editedBy ? copyOf(editedBy) : null,
    created_at: isoTime(createdAt),
    updated_at: isoTime(updatedAt),
  };
  return row;
}

/** Whose rows of which database are read. */
export interface RowSource {
  database: Database;
  caller: Caller;
  databaseId: string;
}

/** Where a slice ended: the time and id of its last row. */
type SliceEnd = [updatedAt: string, id: string];

const nextSlice = (most: number, columns?: string) =>
  `${listedRows('database_id = $1 and (updated_at, id) > ($2::timestamptz, $3)', columns)}
   order by updated_at, id limit ${most}`;

type OnSlice = (rows: DatabaseRow[]) => void | Promise<void>;

/** Reads slice after slice, each in a transaction. A row that is saved meanwhile comes again in its newer form. */
async function readSlices(
  { database, caller }: RowSource,
  read: (sql: Sql, after: SliceEnd, most: number) => Promise<{ end: SliceEnd | null; unpack: () => DatabaseRow[] }>,
  onSlice: OnSlice,
): Promise<void> {
  let most = ROW_SLICE;
  const readAfter = (after: SliceEnd) => {
    let markAsked = () => {};
    const asked = new Promise<void>((resolve) => {
      markAsked = resolve;
    });
    const readSlice = (): ReturnType<typeof read> => {
      const work = async (sql: Sql) => {
        await preferIndexScans(sql);
        markAsked();
        return read(sql, after, most);
      };
      return database.asUser(caller, work, limitFor(most)).catch((error) => {
        if (!(error instanceof ReplyTooLargeError) || most === 1) throw error;
        most = Math.ceil(most / 4);
        return readSlice();
      });
    };
    const slice = readSlice();
    // Whoever waits for the slice hears of its failure.
    return { slice, asked: Promise.race([asked, slice.catch(() => {})]) };
  };
  for (let next: ReturnType<typeof readAfter> | null = readAfter(['-infinity', '']); next; ) {
    const { end, unpack }: Awaited<ReturnType<typeof read>> = await next.slice;
    next = end && readAfter(end);
    // This thread works on one slice while the database reads the next.
    await next?.asked;
    await yieldToOthers();
    const rows = unpack();
    // Both take some milliseconds, and a save waits for several turns.
    await yieldToOthers();
    await onSlice(rows);
  }
}

/** All rows, a slice at a time. */
export function readAllRows(source: RowSource, onSlice: OnSlice): Promise<void> {
  const read = async (sql: Sql, after: SliceEnd, most: number) => {
    const rows = await sql.query<{ packed: string }>(nextSlice(most), [source.databaseId, ...after]);
    const [id, updatedAt] = rows[most - 1]?.packed.split(SEPARATOR, 2) ?? [];
    const end: SliceEnd | null = id && updatedAt ? [updatedAt, id] : null;
    return { end, unpack: () => rows.map(({ packed }) => unpackRow(source.databaseId, packed)) };
  };
  return readSlices(source, read, onSlice);
}

/** What a query reads of each row, besides its id. */
export interface QueriedFields {
  propertyIds: string[];
  /** Keys of stored properties that hold none of those values. */
  otherKeys: string[];
  columns: ('position' | 'created_at' | 'updated_at' | 'created_by' | 'last_edited_by')[];
}

/** Like `readAllRows`, in a fraction of the time: the rows have little more than these fields. */
export function scanRows(
  source: RowSource,
  { propertyIds, otherKeys, columns }: QueriedFields,
  onSlice: OnSlice,
): Promise<void> {
  const values = propertyIds.map(
    (_, index) => `$${4 + 2 * index}::text || (properties -> $${5 + 2 * index}::text)::text`,
  );
  const labels = propertyIds.flatMap((id, index) => [`${index === 0 ? '{' : ','}${JSON.stringify(id)}:`, id]);
  // A row without one of the values may be an older one, which stores it under a name: it comes with all that could hold it.
  const properties =
    values.length === 0
      ? `'{}'`
      : `coalesce(${values.join(' || ')} || '}', (properties - $${4 + labels.length}::text[])::text)`;
  const fields = ['id', ...columns].map((column) => `',"${column}":' || to_json(${column})::text`);
  const statementFor = (most: number) => `select max(updated_at) as last_time, (array_agg(id))[${most}] as last_id,
      '[' || string_agg(json, ',') || ']' as rows
    from (${nextSlice(most, `id, updated_at, concat('{"properties":', ${properties}, ${fields.join(', ')}, '}') as json`)}) slice`;
  const read = async (sql: Sql, after: SliceEnd, most: number) => {
    const [slice] = await sql.query<{ last_time: string; last_id: string | null; rows: string | null }>(
      statementFor(most),
      [source.databaseId, ...after, ...labels, ...(labels.length > 0 ? [otherKeys] : [])],
    );
    const end: SliceEnd | null = slice?.last_id ? [slice.last_time, slice.last_id] : null;
    return { end, unpack: (): DatabaseRow[] => JSON.parse(slice?.rows ?? '[]') };
  };
  return readSlices(source, read, onSlice);
}

/** Reads any number of rows by their ids: a slice to a transaction, and fewer at once where they are long. */
export async function readInSlices<Row>(
  ids: readonly string[],
  { database, caller }: Pick<RowSource, 'database' | 'caller'>,
  read: (sql: Sql, ids: string[]) => Promise<Row[]>,
  onSlice: (rows: Row[]) => void | Promise<void>,
): Promise<void> {
  const waiting = chunksOf(ids, ROW_SLICE);
  for (let slice = waiting.shift(); slice; slice = waiting.shift()) {
    const wanted = slice;
    const rows = await database
      .asUser(caller, (sql) => read(sql, wanted), limitFor(wanted.length))
      .catch((error: unknown) => {
        if (error instanceof ReplyTooLargeError && wanted.length > 1) return null;
        throw error;
      });
    if (rows) await onSlice(rows);
    else waiting.unshift(...chunksOf(wanted, Math.ceil(wanted.length / 4)));
  }
}

/** Those of these rows that the database still lists, a slice at a time. */
export function readRowsInSlices(
  source: RowSource,
  ids: readonly string[],
  onSlice: (rows: DatabaseRow[]) => void | Promise<void>,
): Promise<void> {
  const read = async (sql: Sql, slice: string[]) => {
    await preferIndexScans(sql);
    // With a plain equality on the database, the planner may walk all of its rows for each id.
    return sql.query<{ packed: string }>(
      `select packed from unnest($2::text[]) wanted (row_id)
       cross join lateral (${listedRows('id = row_id and database_id is not distinct from $1')} offset 0) found`,
      [source.databaseId, slice],
    );
  };
  return readInSlices(ids, source, read, (rows) =>
    onSlice(rows.map(({ packed }) => unpackRow(source.databaseId, packed))),
  );
}

/** The same rows by their ids. */
export async function readRows(source: RowSource, ids: readonly string[]): Promise<Map<string, DatabaseRow>> {
  const rows = new Map<string, DatabaseRow>();
  await readRowsInSlices(source, ids, (slice) => {
    for (const row of slice) rows.set(row.id, row);
  });
  return rows;
}

/** Merges sorted lists into one; other requests are served in between. */
export async function mergeSorted<Item>(lists: Item[][], compare: (one: Item, other: Item) => number) {
  const waiting = [...lists];
  while (waiting.length > 1) {
    const [one = [], other = []] = waiting.splice(0, 2);
    const merged: Item[] = [];
    let [taken, pauseAt] = [0, ROW_SLICE];
    for (const item of one) {
      for (let next = other[taken]; next !== undefined && compare(next, item) < 0; next = other[++taken])
        merged.push(next);
      merged.push(item);
      if (merged.length < pauseAt) continue;
      pauseAt = merged.length + ROW_SLICE;
      await yieldToOthers();
    }
    waiting.push(merged.concat(other.slice(taken)));
  }
  return waiting[0] ?? [];
}
