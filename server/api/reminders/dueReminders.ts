import { zoneNamed } from '../../../src/database/engine/dates/calendar';
import { normalizeDateConfig, normalizeDaysOfWeek } from '../../../src/database/engine/dates/dates';
import { formatDateForConfig } from '../../../src/database/engine/values/format';
import { namesOfOption, normalizeSelectOptions } from '../../../src/database/engine/values/options';
import { normalizeOptionName } from '../../../src/database/engine/values/presentation';
import { normalizeSchemaProperties } from '../../../src/database/engine/values/schema';
import { getPropertyValue } from '../../../src/database/engine/values/values';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow, SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord, type JsonRecord } from '../../../src/shared/json';
import { toReminderNotice } from '../../../src/shared/reminderNotice';
import { storableText } from '../../../src/shared/storableJson';
import { extractTitle, isTemplatePage } from '../../../src/shared/titles';
import {
  DatabaseBusyError,
  DiskFullError,
  databaseFault,
  isUnstorable,
  type Sql,
  type Transact,
} from '../../database/database';
import { enqueueJob } from '../../jobs/job';
import type { Log } from '../../log';
import { Turns, WorkLimitError } from '../../workers/turns';
import { isOnWeekdays, nextOccurrence } from './recurrence';

/** What decides when a reminder fires and what it says. */
export interface ReminderTimes {
  target_block_id: string | null;
  source_property_id: string | null;
  due_at: string;
  remind_at: string;
  timezone: string;
  message: string;
  recurrence_rule: string | null;
  metadata: JsonRecord;
}

export interface StoredReminder extends ReminderTimes, JsonRecord {
  id: string;
  user_id: string;
}

export const FIRE_REMINDERS_JOB = 'fire-reminders';
export const PUSH_REMINDER_JOB = 'push-reminder';

/** A reply can get lost, so an occurrence stays on a device's list for a moment; the device shows it once. */
const REPEAT_MS = 45_000;
/**
 * For so long after the first device has fetched an occurrence, the user's other devices get it too: those that they had
 * by then, as a new browser would bring back what was seen and closed.
 */
const OTHER_DEVICES_MS = 24 * 60 * 60_000;
/** So many of an account's reminders are fired or listed at once. The others come next time, or after other accounts. */
const SLICE = 50;
/** The devices used last come first. */
const PUSHED_DEVICES = 20;
/** The jobs for everybody's reminders read them whole, so a title of megabytes is not copied into one. */
const LONGEST_TITLE = 1000;

/** Neither the target of `reminder` nor any page or database above it lies in the trash. */
const IS_LIVE = `not exists (
  with recursive above as (
    select id, coalesce(parent_id, database_id) as parent, in_trash or archived as gone
      from talvo_mindra.blocks where id = reminder.target_block_id
    union
    select block.id, coalesce(block.parent_id, block.database_id), block.in_trash or block.archived
      from talvo_mindra.blocks block join above on block.id = above.parent
  ) select from above where gone)`;

type DateProperty = Pick<SchemaProperty, 'property_name' | 'property_config'>;

async function findDateProperty(sql: Sql, reminder: ReminderTimes): Promise<DateProperty | undefined> {
  const [property] = await sql.query<DateProperty>(
    `select property_name, property_config from talvo_mindra.database_schemas
     where property_id = $2 and database_id = (select database_id from talvo_mindra.blocks where id = $1)`,
    [reminder.target_block_id, reminder.source_property_id],
  );
  return property;
}

/** The text of a date's reminder names the date, so each repeat needs its own. */
function messageOfOccurrence(reminder: ReminderTimes, due: Date, property: DateProperty | undefined): string {
  const name = property?.property_name ?? reminder.metadata.property_name;
  if (!name || reminder.metadata.source !== 'database_date_property') return reminder.message;
  const config = normalizeDateConfig(property?.property_config);
  // The reminder of a day rings by the clocks where it was set, which may show another day than those of UTC.
  const shown = config.include_time ? config : { ...config, timezone: 'local' };
  const date = formatDateForConfig({ start: due.toISOString() }, shown, { zone: zoneNamed(reminder.timezone) });
  return `${name}: ${date}`;
}

/** What a reminder says where it is read: a time as the clocks there show it. A day is the same day everywhere. */
async function messageIn(sql: Sql, reminder: StoredReminder, timezone: string | null): Promise<string> {
  // With a time of its own, the reminder is due at another one than its date says.
  if (!timezone || timezone === reminder.timezone || reminder.metadata.reminder_time) return reminder.message;
  const property = await findDateProperty(sql, reminder);
  if (!normalizeDateConfig(property?.property_config).include_time) return reminder.message;
  return messageOfOccurrence({ ...reminder, timezone }, new Date(reminder.due_at), property);
}

/** A reminder may be limited to some of the days on which its date falls. */
const weekdaysOf = ({ metadata }: ReminderTimes) => normalizeDaysOfWeek(metadata.reminder_days_of_week);

/** Moves a series to its first occurrence whose event lies after `after`; null when there is none. */
export async function repeatAfter(
  sql: Sql,
  reminder: ReminderTimes,
  after: Date,
  property?: DateProperty,
): Promise<ReminderTimes | null> {
  const due = new Date(reminder.due_at);
  const next = nextOccurrence(reminder.recurrence_rule, due, reminder.timezone, after, weekdaysOf(reminder));
  if (!next) return null;
  return {
    ...reminder,
    due_at: next.due.toISOString(),
    remind_at: new Date(next.due.getTime() - leadOf(reminder)).toISOString(),
    recurrence_rule: next.rule,
    message: messageOfOccurrence(reminder, next.due, property ?? (await findDateProperty(sql, reminder))),
  };
}

const leadOf = ({ due_at, remind_at }: ReminderTimes) => Date.parse(due_at) - Date.parse(remind_at);

/** A repeating reminder moves to its next occurrence; any other gets the status `ended`. */
export async function advanceReminder(sql: Sql, reminder: StoredReminder, ended: string, now: Date): Promise<void> {
  const next = await repeatAfter(sql, reminder, new Date(now.getTime() + leadOf(reminder)));
  const { due_at, remind_at, recurrence_rule, message } = next ?? reminder;
  await sql.query(
    `update talvo_mindra.reminders set status = $2, due_at = $3, remind_at = $4, recurrence_rule = $5, message = $6,
       sent_at = $7, updated_at = now() where id = $1`,
    [
      reminder.id,
      next ? 'scheduled' : ended,
      due_at,
      remind_at,
      recurrence_rule,
      message,
      next ? null : now.toISOString(),
    ],
  );
}

/** An account, and its transactions. Each of these is short: others wait for it. */
export interface ReminderOwner {
  userId: string;
  transact: Transact;
}

/** The ids that a query finds for an account, in slices: whether something lies in the trash takes long to find out. */
async function findIds({ userId, transact }: ReminderOwner, text: string, ...params: unknown[]): Promise<string[][]> {
  const found = await transact((sql) => sql.query<{ id: string }>(text, [userId, ...params]));
  return chunksOf(
    found.map(({ id }) => id),
    SLICE,
  );
}

/**
 * Records an occurrence of an account's reminders whose time has come, and queues their push messages. Each one is stored
 * by itself. Says whether more may be due.
 */
export async function fireDueReminders(owner: ReminderOwner, until: Date, now: Date, log: Log): Promise<boolean> {
  const slices = await findIds(
    owner,
    `select id from talvo_mindra.reminders where user_id = $1 and status = 'scheduled' and remind_at <= $2
     order by remind_at`,
    until.toISOString(),
  );
  for (const ids of slices) {
    const due = await owner.transact((sql) =>
      sql.query<StoredReminder>(
        `select * from talvo_mindra.reminders reminder where id = any($1::text[]) and ${IS_LIVE} order by remind_at`,
        [ids],
      ),
    );
    for (const reminder of due) await fireOrCancel(owner, reminder, until, now > until ? now : until, log);
    if (due.length > 0) return ids !== slices.at(-1);
  }
  return false;
}

async function fireOrCancel(owner: ReminderOwner, reminder: StoredReminder, until: Date, now: Date, log: Log) {
  try {
    const task = await readTask(owner, reminder);
    await owner.transact(async (sql) => {
      const [due] = await sql.query<StoredReminder>(
        `select * from talvo_mindra.reminders where id = $1 and status = 'scheduled' and remind_at <= $2 for update`,
        [reminder.id, until.toISOString()],
      );
      // Another device or process may have been faster.
      if (due) await fireReminder(sql, due, task, now);
    });
  } catch (error) {
    const isOutage = error instanceof DatabaseBusyError || error instanceof DiskFullError || databaseFault(error);
    if (isOutage && !isUnstorable(error)) throw error;
    log.error('A reminder cannot be fired, and is canceled', error);
    await owner.transact((sql) =>
      sql.query(`update talvo_mindra.reminders set status = 'cancelled', updated_at = now() where id = $1`, [
        reminder.id,
      ]),
    );
  }
}

interface Task {
  row: Pick<DatabaseRow, 'id' | 'database_id' | 'properties'>;
  isFinished: boolean;
}

/** Exact names: "Not done" and "Almost complete" are still to do. */
const FINISHED = new Set(['done', 'complete', 'completed', 'closed', 'resolved']);

/** Whether a status says that its row is finished. The option that was called "Done" does so under its new name too. */
function isFinished(status: SchemaProperty, row: DatabaseRow): boolean {
  const { id, name } = asRecord(getPropertyValue(row, status));
  const names = namesOfOption(id, normalizeSelectOptions(status.property_config.options));
  return [String(name), ...names].some((text) => FINISHED.has(normalizeOptionName(text)));
}

/**
 * The user's own row whose date made the reminder; none for the reminders of automations. It is finished when every
 * status says so.
 */
async function readTask({ userId, transact }: ReminderOwner, reminder: StoredReminder): Promise<Task | null> {
  if (reminder.metadata.source !== 'database_date_property') return null;
  const { row, columns } = await transact(async (sql) => {
    const [row] = await sql.query<Task['row']>(
      `select id, database_id, properties from talvo_mindra.blocks where id = $1 and created_by = $2`,
      [reminder.target_block_id, userId],
    );
    // A series goes on: nothing reopens its task for the next time.
    if (!row?.database_id || reminder.recurrence_rule) return { row, columns: [] };
    const columns = await sql.query(
      `select property_id, property_name, property_type, property_config from talvo_mindra.database_schemas
       where database_id = $1 and property_type = 'status'`,
      [row.database_id],
    );
    return { row, columns };
  });
  if (!row) return null;
  // Older versions made reminders of templates, which are no tasks.
  if (isTemplatePage(row)) return { row, isFinished: true };
  const isDone = (status: SchemaProperty) => isFinished(status, row);
  const statuses = normalizeSchemaProperties(columns);
  const finished = await Turns.run(userId, (turns) => turns.filter(statuses, () => isDone)).catch((error) => {
    // On a busy machine, one reminder too many is better than none.
    if (error instanceof WorkLimitError) return [];
    throw error;
  });
  return { row, isFinished: statuses.length > 0 && finished.length === statuses.length };
}

/**
 * The names of the task and of its date are stored when the date is set. Both may have been given or changed since.
 */
async function refreshNames(sql: Sql, reminder: StoredReminder, { row }: Task): Promise<StoredReminder> {
  const title = storableText(extractTitle(row).slice(0, LONGEST_TITLE)) || reminder.title;
  const property = await findDateProperty(sql, reminder);
  const date = reminder.message.slice(reminder.message.lastIndexOf(': '));
  const message = property && date.startsWith(': ') ? `${property.property_name}${date}` : reminder.message;
  if (title === reminder.title && message === reminder.message) return reminder;
  const metadata = { ...reminder.metadata, task_title: title };
  await sql.query('update talvo_mindra.reminders set title = $2, message = $3, metadata = $4::jsonb where id = $1', [
    reminder.id,
    title,
    message,
    JSON.stringify(metadata),
  ]);
  return { ...reminder, title, message, metadata };
}

async function fireReminder(sql: Sql, stored: StoredReminder, task: Task | null, now: Date): Promise<void> {
  if (!isOnWeekdays(weekdaysOf(stored), new Date(stored.due_at), stored.timezone)) {
    // The occurrence after this one may be due as well by now.
    return advanceReminder(sql, stored, 'sent', new Date(stored.remind_at));
  }
  if (task?.isFinished) return advanceReminder(sql, stored, 'sent', now);
  const reminder = task ? await refreshNames(sql, stored, task) : stored;
  // Saving a date again can bring back an occurrence that has fired already.
  const [isNew] = await sql.query(
    `insert into talvo_mindra.reminder_occurrences as fired (reminder_id, user_id, due_at, remind_at, message)
       values ($1, $2, $3, $4, $5)
       on conflict (reminder_id) do update set due_at = $3, remind_at = $4, message = $5, fetched_at = null, fetched_by = '{}'
         where fired.remind_at <> $4
       returning 1`,
    [reminder.id, reminder.user_id, reminder.due_at, reminder.remind_at, reminder.message],
  );
  if (isNew) await queuePushes(sql, reminder);
  await advanceReminder(sql, reminder, 'sent', now);
}

async function queuePushes(sql: Sql, reminder: StoredReminder): Promise<void> {
  const devices = await sql.query<{ id: string; timezone: string }>(
    `select id, timezone from talvo_mindra.notification_devices where user_id = $1 and enabled and push_subscription is not null
     order by updated_at desc limit ${PUSHED_DEVICES}`,
    [reminder.user_id],
  );
  for (const { id, timezone } of devices) {
    const message = await messageIn(sql, reminder, timezone);
    const { title, body, reminderId, remindAt, deepLink } = toReminderNotice({ ...reminder, message });
    // Push services take about 4,000 bytes.
    const notice = { title: title.slice(0, 200), body: body.slice(0, 600), reminderId, remindAt, deepLink };
    await enqueueJob(sql, PUSH_REMINDER_JOB, { payload: { userId: reminder.user_id, deviceId: id, notice } });
  }
}

interface DueListing {
  deviceId: string;
  /** Where the device is. */
  timezone: string | null;
  includeRecentlySent: boolean;
  now: Date;
}

/** The caller's fired occurrences that this device has not been given yet. Of very many, some come the next time. */
export async function takeDueReminders(
  owner: ReminderOwner,
  { deviceId, timezone, includeRecentlySent, now }: DueListing,
): Promise<StoredReminder[]> {
  const ago = (milliseconds: number) => new Date(now.getTime() - milliseconds).toISOString();
  const slices = await findIds(
    owner,
    `select reminder_id as id from talvo_mindra.reminder_occurrences fired
     where user_id = $1 and (fetched_at is null or fetched_at > $3)
       and ($5 or fetched_at is null or coalesce((fetched_by ->> $2::text)::timestamptz, fetched_at) > $4
         or (not fetched_by ? $2 and exists (
           select from talvo_mindra.notification_devices device
           where device.user_id = fired.user_id and device_id = $2 and device.created_at < fetched_at)))
     order by fetched_by ? $2, remind_at`,
    deviceId,
    ago(OTHER_DEVICES_MS),
    ago(REPEAT_MS),
    includeRecentlySent,
  );
  for (const ids of slices) {
    const open: StoredReminder[] = [];
    const taken = await owner.transact((sql) =>
      sql.query<StoredReminder>(
        `with taken as (
           update talvo_mindra.reminder_occurrences fired
           set fetched_at = coalesce(fetched_at, $2::timestamptz),
             fetched_by = jsonb_build_object($1::text, $2::timestamptz) || fetched_by
           from talvo_mindra.reminders reminder
           where reminder.id = reminder_id and reminder_id = any($3::text[]) and status in ('scheduled', 'sent')
             and ${IS_LIVE}
           returning reminder.id, target_block_id, source_property_id, fired.due_at, fired.remind_at, timezone, channel,
             status, title, fired.message, recurrence_rule, metadata, fetched_at as sent_at, created_at, updated_at
         ) select * from taken order by remind_at`,
        [deviceId, now.toISOString(), ids],
      ),
    );
    for (const reminder of taken) {
      // The task may have been finished on the device that reminded first.
      if ((await readTask(owner, reminder))?.isFinished) continue;
      open.push({ ...reminder, message: await owner.transact((sql) => messageIn(sql, reminder, timezone)) });
    }
    if (open.length > 0) return open;
  }
  return [];
}
