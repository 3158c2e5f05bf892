import { isDeepStrictEqual } from 'node:util';
import { excerptOfStoredContent } from '../../../src/database/engine/layouts/cards';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { Caller, Database, RowChange, Sql } from '../../database/database';

/** Rows of all held databases together; the databases asked longest ago go first. */
const MAX_ROWS = 150_000;

/** Columns cost more than the text in them when a hundred thousand rows are read: all but the id travel as one. */
const SEPARATOR = '\x1f';
const PACKED_ROW = `concat_ws(chr(31), coalesce(parent_id, ''), coalesce(teamspace_id, ''), coalesce(position::text, ''),
  coalesce(created_by::text, ''), coalesce(last_edited_by::text, ''), created_at, updated_at, properties,
  coalesce(left(content, 1200), ''))`;

function unpackRow(databaseId: string, { id, packed }: { id: string; packed: string }): DatabaseRow {
  const [parent, teamspace, position, createdBy, editedBy, createdAt = '', updatedAt = '', properties = '{}', content] =
    packed.split(SEPARATOR);
  const row = {
    id,
    type: 'database_row',
    database_id: databaseId,
    parent_id: parent || null,
    teamspace_id: teamspace || null,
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

/** "2026-01-31 09:30:00.5+00" as every other reply writes it. */
const isoTime = (text: string) => `${text.replace(' ', 'T')}:00`;

interface CachedDatabase {
  rows: Map<string, DatabaseRow>;
  /** Made anew after a change. */
  inOrder: DatabaseRow[] | null;
  /** Rows that were written since they were read. */
  changed: Set<string>;
}

function accessOf(block: RowChange['record']): unknown {
  const { metadata, database_access } = asRecord(block?.properties);
  return asRecord(metadata).database_access ?? database_access;
}

export interface StoredRows {
  /** In the order that they have without a sort. */
  inOrder: DatabaseRow[];
  find(id: string): DatabaseRow | undefined;
}

export interface RowStore {
  /** The rows of a database that the caller may read, as of this transaction. */
  rowsOf(sql: Sql, caller: Caller, databaseId: string): Promise<StoredRows>;
}

/**
 * Keeps the rows of recently asked databases in memory, for each user what the database itself let that user read. Every
 * committed change marks its row, whichever door it came through; marked rows are read again before the next answer.
 */
export function createRowStore(database: Database): RowStore {
  /** By database and then by user; the databases asked last stand at the end. */
  const held = new Map<string, Map<string, CachedDatabase>>();

  const mark = (databaseId: unknown, rowId: unknown) => {
    if (typeof databaseId !== 'string' || typeof rowId !== 'string') return;
    for (const rows of held.get(databaseId)?.values() ?? []) rows.changed.add(rowId);
  };
  database.onChange(({ schema, table, record, old }: RowChange) => {
    if (table !== 'blocks' || schema !== 'talvo_mindra') return;
    for (const row of [old, record]) mark(row?.database_id, row?.id);
    // New access settings change which rows each user may read, without a change to any row.
    if (record?.type === 'database' && !isDeepStrictEqual(accessOf(old), accessOf(record)))
      held.delete(String(record.id));
  });

  const read = async (sql: Sql, databaseId: string, ids?: string[]) => {
    const rows = await sql.query<{ id: string; packed: string }>(
      `select id, ${PACKED_ROW} as packed from talvo_mindra.blocks
       where database_id = $1 and type = 'database_row' and not in_trash and not archived
         and coalesce(properties #>> '{metadata,is_template}', '') <> 'true' ${ids ? 'and id = any($2::text[])' : ''}`,
      ids ? [databaseId, ids] : [databaseId],
    );
    return new Map(rows.map((row) => [row.id, unpackRow(databaseId, row)]));
  };

  return {
    async rowsOf(sql, caller, databaseId) {
      const byUser = held.get(databaseId) ?? new Map<string, CachedDatabase>();
      let known = byUser.get(caller.userId);
      if (!known) {
        known = { rows: await read(sql, databaseId), inOrder: null, changed: new Set() };
        byUser.set(caller.userId, known);
      } else if (known.changed.size > 0) {
        const ids = [...known.changed];
        const current = await read(sql, databaseId, ids);
        for (const id of ids) {
          const row = current.get(id);
          if (row) known.rows.set(id, row);
          else known.rows.delete(id);
        }
        known.changed.clear();
        known.inOrder = null;
      }
      held.delete(databaseId);
      held.set(databaseId, byUser);
      evictOldest(held);
      known.inOrder ??= [...known.rows.values()].sort(compareUnsorted);
      const { rows } = known;
      return { inOrder: known.inOrder, find: (id) => rows.get(id) };
    },
  };
}

/** Placed rows first, in their places; then the others in the order in which they were made. */
function compareUnsorted(one: DatabaseRow, other: DatabaseRow): number {
  const [place, otherPlace] = [one.position ?? Number.MAX_VALUE, other.position ?? Number.MAX_VALUE];
  if (place !== otherPlace) return place - otherPlace;
  return compareText(one.created_at ?? '', other.created_at ?? '') || compareText(one.id, other.id);
}

const compareText = (one: string, other: string) => (one < other ? -1 : Number(one > other));

function evictOldest(held: Map<string, Map<string, CachedDatabase>>): void {
  const count = (byUser: Map<string, CachedDatabase>) =>
    [...byUser.values()].reduce((total, { rows }) => total + rows.size, 0);
  let total = [...held.values()].reduce((sum, byUser) => sum + count(byUser), 0);
  for (const [databaseId, byUser] of held) {
    if (total <= MAX_ROWS || held.size === 1) return;
    total -= count(byUser);
    held.delete(databaseId);
  }
}
