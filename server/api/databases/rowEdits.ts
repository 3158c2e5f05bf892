import { isDeepStrictEqual } from 'node:util';
import { Hono } from 'hono';
import { joinChosenEntries, roomForEntries } from '../../../src/database/engine/values/chosenEntries';
import { findOvertaken, withoutOvertaken } from '../../../src/database/engine/values/overtakenValues';
import { joinTypedTexts, roomForTexts } from '../../../src/database/engine/values/typedTexts';
import { chunksOf } from '../../../src/shared/chunks';
import type { RowProperties } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { BlockRecord, JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import { preferIndexScans, type Sql } from '../../database/database';
import { withoutStored } from '../earlierChanges';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { CHANGED_MS_AGO } from '../pages/blockRecords';
import { remindOfSavedDates } from '../reminders/dateReminders';

const MAX_ROWS = 1000;
/** Edited rows per transaction: a save waits for one of them at most. */
export const EDIT_SLICE = 40;

type StoredRow = Pick<BlockRecord, 'id' | 'type' | 'database_id' | 'properties' | 'updated_at'> & {
  /** The given values that waited on their device while somebody else changed the same ones: the later change stays. */
  overtaken?: string[];
};
const ROW_COLUMNS = 'id, type, database_id, properties, updated_at';

/** What a request tells of its changes, by row. */
interface EditOrigins {
  /**
   * What texts and lists were changed from, by property: what somebody else has written there since stays. Of a change that
   * has waited, also for how many milliseconds, and what any other value was.
   */
  typedOver?: JsonRecord;
  /** The last `updated_at` that the sender knew. After a later change the row is left alone, and the sender asks again. */
  revisions?: JsonRecord;
  room?: ReturnType<typeof roomForTexts> & ReturnType<typeof roomForEntries>;
}

interface StoredEdits {
  rows: StoredRow[];
  /** Rows that have changed since the revision that was named, as they are now. */
  conflicts: StoredRow[];
}

/** Changes some values of one row or of many: an edited cell, the last edits of a window that closes, a copied column. */
export function rowEdits(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.patch('/v1/database-rows', async (c) => {
    const { changes, typed_over, sent_in, revisions, reminder_timezone } = await readBody(c);
    const edits = Object.entries(asRecord(changes)).map(([id, values]): [string, RowProperties] => [
      id,
      asRecord(values),
    ]);
    if (edits.length > MAX_ROWS) throw new ApiFailure(400, `Send at most ${MAX_ROWS} rows.`, 'invalid_rows');
    const room = { ...roomForTexts(), ...roomForEntries() };
    const origins = { typedOver: asRecord(typed_over), revisions: asRecord(revisions), room };
    const stored: StoredEdits = { rows: [], conflicts: [] };
    for (const [part, slice] of chunksOf(edits, EDIT_SLICE).entries()) {
      const store = async (sql: Sql) => {
        const given = await withoutStored(sql, Object.fromEntries(slice), sent_in);
        const values = slice.map(([id]): [string, RowProperties] => [id, asRecord(given[id])]);
        const result = await storeEdits(sql, values, origins);
        for (const row of result.rows) {
          const dates = { changed: asRecord(given[row.id]), timezone: reminder_timezone, isPicked: true };
          await remindOfSavedDates(context, sql, row, dates);
        }
        return result;
      };
      const isSave = edits.length <= EDIT_SLICE;
      const onRepeat = async (sql: Sql) => ({ rows: await findRows(sql, slice), conflicts: [] });
      const { rows, conflicts } = await context.database.asUser(c.get('caller'), store, { isSave, part, onRepeat });
      stored.rows.push(...rows);
      stored.conflicts.push(...conflicts);
    }
    const { rows, conflicts } = stored;
    const found = new Set([...rows, ...conflicts].map(({ id }) => id));
    const missing = edits.flatMap(([id]) => (found.has(id) ? [] : id));
    const wantsRows = (c.req.header('Prefer') ?? '').split(/,\s*/).includes('return=representation');
    // Also of a repeated request, and of values that an earlier one has brought.
    const [givenValues, told] = [new Map(edits), roomForTexts()];
    for (const row of wantsRows ? rows : []) {
      const state = { values: row.properties, changedMsAgo: 0 };
      const overtaken = findOvertaken(givenValues.get(row.id) ?? {}, asRecord(origins.typedOver[row.id]), state, told);
      if (overtaken.length > 0) row.overtaken = overtaken;
    }
    return c.json({
      success: conflicts.length + missing.length === 0,
      ...(missing.length > 0 && { missing }),
      ...(wantsRows && { rows, conflicts }),
    });
  });

  return api;
}

const findRows = <Row = StoredRow>(sql: Sql, edits: readonly [string, RowProperties][], columns = '', lock = '') =>
  sql.query<Row>(
    `select ${ROW_COLUMNS} ${columns} from talvo_mindra.blocks
     where id = any($1::text[]) and type = 'database_row' order by id ${lock}`,
    [edits.map(([id]) => id)],
  );

/** Changes the given values of rows, and leaves their others as they are. */
export async function storeEdits(
  sql: Sql,
  edits: readonly [string, RowProperties][],
  { typedOver = {}, revisions = {}, room }: EditOrigins = {},
): Promise<StoredEdits> {
  if (edits.length === 0) return { rows: [], conflicts: [] };
  await preferIndexScans(sql);
  const locked = await findRows<StoredRow & { changed_ms_ago: number }>(
    sql,
    edits,
    `, ${CHANGED_MS_AGO}`,
    'for no key update',
  );
  const [given, found, rivals] = [new Map(edits), [] as StoredRow[], roomForTexts()];
  const changes = new Map<string, RowProperties>();
  const conflicts: StoredRow[] = [];
  for (const { changed_ms_ago: changedMsAgo, ...row } of locked) {
    found.push(row);
    const { id, properties, updated_at } = row;
    const [before, origins, revision] = [asRecord(properties), asRecord(typedOver[id]), revisions[id]];
    const lasting = withoutOvertaken(given.get(id) ?? {}, origins, { values: before, changedMsAgo }, rivals);
    const values = joinChosenEntries(joinTypedTexts(lasting, origins, before, room), origins, before, room);
    const isHeld = Object.entries(values).every(([key, value]) => isDeepStrictEqual(before[key], value));
    // A request that was given up may still arrive, behind newer ones. So each makes a new revision, also without a change.
    const isCurrent = Date.parse(String(revision)) === Date.parse(updated_at);
    if (isCurrent || (!isHeld && !revision)) changes.set(id, values);
    else if (!isHeld) conflicts.push(row);
  }
  const saved = await sql.query<StoredRow>(
    `update talvo_mindra.blocks set properties = properties || ($2::jsonb -> id), last_edited_by = auth.uid()
     where id = any($1::text[]) returning ${ROW_COLUMNS}`,
    [[...changes.keys()], storedJson(Object.fromEntries(changes))],
  );
  const byId = new Map(saved.map((row) => [row.id, row]));
  return { rows: found.flatMap((row) => (conflicts.includes(row) ? [] : (byId.get(row.id) ?? row))), conflicts };
}
