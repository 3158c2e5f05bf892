import { fromWallTime, isBareDay, wallMidnight, zoneNamed } from '../../../src/database/engine/dates/calendar';
import {
  buildDatePropertyReminders,
  isToCome,
  matchesPropertyReminder,
  reminderScheduleKey,
} from '../../../src/database/engine/dates/dateReminders';
import { normalizeDateValue } from '../../../src/database/engine/dates/dates';
import { ownPropertiesOf } from '../../../src/database/engine/values/pageProperties';
import { getRawPropertyValue, propertyStub } from '../../../src/database/engine/values/values';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow, RowProperties, SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { TaskReminder } from '../../../src/shared/taskReminder';
import type { ServerContext } from '../../context';
import { type Caller, lock, type Sql } from '../../database/database';
import { wakeJob } from '../../jobs/job';
import { readSchema } from '../databases/computedRows';
import { FIRE_REMINDERS_JOB, type ReminderTimes, repeatAfter } from './dueReminders';
import { storeReminder } from './reminders';

interface StoredDates {
  databaseId: string;
  /** What was stored in each row. */
  changes: ReadonlyMap<string, RowProperties>;
  timezone: string;
  now: Date;
  /** Somebody has just picked the dates: who picks today without a time is reminded at once. */
  isPicked?: boolean;
}

/** New rows per transaction: a save waits for one of them at most. */
const ROWS_PER_SLICE = 50;
/** The database reads no year of five digits, and one mistyped date must not keep the others from reminding. */
const LAST_TIME = Date.UTC(9999, 11, 31);

/** Brings the reminders of dates that were stored into step with them. */
export async function syncDateReminders(sql: Sql, stored: StoredDates): Promise<void> {
  const written = [...new Set([...stored.changes.values()].flatMap(Object.keys))];
  const dates = written.length > 0 ? await findDates(sql, stored.databaseId, written) : [];
  if (dates.length > 0) await storeReminders(sql, dates, stored);
}

const isDate = ({ property_type }: SchemaProperty) => property_type === 'date';

async function findDates(sql: Sql, databaseId: string, ids: readonly string[]): Promise<SchemaProperty[]> {
  return (await readSchema(sql, databaseId)).filter(
    (property) => isDate(property) && ids.includes(property.property_id),
  );
}

type SavedBlock = Pick<BlockRecord, 'id' | 'type' | 'database_id' | 'properties'>;

/** The dates among the changed properties of a row, or of another page, which keeps its own in its metadata. */
async function findSavedDates(sql: Sql, block: SavedBlock, ids: readonly string[]): Promise<SchemaProperty[]> {
  const { id, type, database_id, properties } = block;
  if (type === 'database_row') return database_id ? findDates(sql, database_id, ids) : [];
  const known = ownPropertiesOf(asRecord(asRecord(properties).metadata));
  if (type === 'database') for (const column of await readSchema(sql, id)) known.set(column.property_id, column);
  // A deleted date has no definition any more, and its reminders end.
  return ids.map((key) => known.get(key) ?? propertyStub(key, 'date')).filter(isDate);
}

interface SavedValues extends Pick<StoredDates, 'isPicked'> {
  changed: RowProperties;
  /** That of the device that saves them. Without it, no reminders are wanted. */
  timezone: unknown;
}

/** The same for what somebody saves in a row or page, which is stored also when no reminder can be made of it. */
export async function remindOfSavedDates(
  { log, now }: ServerContext,
  sql: Sql,
  block: SavedBlock,
  { changed, timezone, isPicked }: SavedValues,
): Promise<void> {
  if (typeof timezone !== 'string' || !timezone) return;
  const dates = await findSavedDates(sql, block, Object.keys(changed));
  if (dates.length === 0) return;
  const [databaseId, changes] = [block.database_id ?? block.id, new Map([[block.id, changed]])];
  await sql.query('savepoint reminders');
  try {
    await storeReminders(sql, dates, { databaseId, changes, timezone, now: now(), isPicked });
  } catch (error) {
    log.error('A saved date will not remind', error);
    await sql.query('rollback to savepoint reminders');
  }
}

/** The same for a new row that begins with the dates of its database's template. `own` was planned for already. */
export async function remindOfTemplateDates(context: ServerContext, sql: Sql, row: SavedBlock, own = '') {
  const { [own]: _planned, ...changed } = asRecord(row.properties);
  await remindOfSavedDates(context, sql, row, { changed, timezone: (await latestTimezone(sql)) ?? 'UTC' });
}

async function storeReminders(
  sql: Sql,
  dates: readonly SchemaProperty[],
  { databaseId, changes, timezone, now, isPicked = false }: StoredDates,
): Promise<void> {
  // Two at once would each store the reminders that the other one has not shown yet.
  await lock(sql, `date reminders ${databaseId}`);
  const ids = [...changes.keys()];
  const rows = await sql.query<DatabaseRow>(
    'select id, properties from talvo_mindra.blocks where id = any($1::text[])',
    [ids],
  );
  const stored = await sql.query<TaskReminder>(
    `select id, target_block_id, source_property_id, status, metadata from talvo_mindra.reminders
     where target_block_id = any($1::text[]) and source_property_id = any($2::text[])`,
    [ids, dates.map(({ property_id }) => property_id)],
  );
  const surplus = new Set<string>();
  const times: number[] = [];
  for (const { id, properties } of rows) {
    for (const property of dates.filter(({ property_id }) => property_id in (changes.get(id) ?? {}))) {
      const { property_id } = property;
      const known = new Map<string, string>();
      for (const reminder of stored) {
        if (reminder.target_block_id !== id || !matchesPropertyReminder(reminder, property_id)) continue;
        const key = reminderScheduleKey(reminder);
        const twin = known.get(key);
        if (twin) surplus.add(twin);
        known.set(key, reminder.id);
      }
      const value = getRawPropertyValue({ id, properties, metadata: asRecord(properties.metadata) }, property);
      const date = { targetBlockId: id, property, value, rowProperties: properties, timezone };
      const since = isPicked && isBareDay(normalizeDateValue(value)?.start) ? justBeforeToday(now, timezone) : now;
      for (const reminder of buildDatePropertyReminders(date).filter((built) => isToCome(built, since))) {
        if (Date.parse(reminder.due_at) >= LAST_TIME) continue;
        const key = reminderScheduleKey(reminder);
        const payload = { ...reminder, remind_since: since.toISOString() };
        const saved = await storeReminder(sql, known.get(key) ?? null, payload, now);
        times.push(new Date(saved.remind_at).getTime());
        known.delete(key);
      }
      for (const reminderId of known.values()) surplus.add(reminderId);
    }
  }
  if (times.length > 0) await wakeJob(sql, FIRE_REMINDERS_JOB, new Date(Math.min(...times)));
  if (surplus.size === 0) return;
  await sql.query(
    `update talvo_mindra.reminders set status = 'cancelled', updated_at = now() where id = any($1::text[])`,
    [[...surplus]],
  );
}

/** The last moment of the day before. */
function justBeforeToday(now: Date, timezone: string): Date {
  const zone = zoneNamed(timezone);
  return new Date(fromWallTime(wallMidnight(now.getTime(), zone), zone) - 1);
}

/** The zone of the device that the caller used last; null before there was any. */
export async function latestTimezone(sql: Sql): Promise<string | null> {
  const [device] = await sql.query<{ timezone: string }>(
    'select timezone from talvo_mindra.notification_devices order by updated_at desc limit 1',
  );
  return device?.timezone ?? null;
}

/** Stores the reminders of new rows. They have none to compare with, so one statement does for each slice of them. */
export async function addDateReminders(
  { database, now }: ServerContext,
  caller: Caller,
  databaseId: string,
  rowIds: readonly string[],
): Promise<void> {
  const { schema, timezone } = await database.asUser(caller, async (sql) => ({
    schema: await readSchema(sql, databaseId),
    timezone: (await latestTimezone(sql)) ?? 'UTC',
  }));
  const dates = schema.filter(({ property_type }) => property_type === 'date');
  if (dates.length === 0) return;
  for (const ids of chunksOf(rowIds, ROWS_PER_SLICE)) {
    await database.asUser(caller, async (sql) => {
      const rows = await sql.query<DatabaseRow>(
        'select id, properties from talvo_mindra.blocks where id = any($1::text[])',
        [ids],
      );
      const reminders: ReminderTimes[] = [];
      for (const { id, properties } of rows) {
        for (const property of dates) {
          const value = properties[property.property_id];
          const date = { targetBlockId: id, property, value, rowProperties: properties, timezone };
          for (const first of buildDatePropertyReminders(date)) {
            const isOver = Date.parse(first.due_at) <= now().getTime();
            const next = isOver ? await repeatAfter(sql, first, now(), property) : first;
            if (next && isToCome(next, now()) && Date.parse(next.due_at) < LAST_TIME) reminders.push(next);
          }
        }
      }
      await insertReminders(sql, reminders);
    });
  }
}

async function insertReminders(sql: Sql, reminders: readonly ReminderTimes[]): Promise<void> {
  if (reminders.length === 0) return;
  await sql.query(
    `insert into talvo_mindra.reminders (target_block_id, source_property_id, due_at, remind_at, timezone, channel,
       title, message, recurrence_rule, metadata)
     select target_block_id, source_property_id, due_at, remind_at, timezone, channel, title, message, recurrence_rule,
       metadata
     from jsonb_populate_recordset(null::talvo_mindra.reminders, $1::jsonb)`,
    [storedJson(reminders)],
  );
  const earliest = Math.min(...reminders.map(({ remind_at }) => Date.parse(remind_at)));
  await wakeJob(sql, FIRE_REMINDERS_JOB, new Date(earliest));
}
