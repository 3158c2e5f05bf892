/*
 * Answers the requests that list, save, dismiss and cancel reminders. Each route works in a
 * transaction opened for the caller; the queries name no user themselves, so they must not be run
 * outside `asUser`. Saving goes through `storeReminder`, which may move a series on to its next
 * occurrence, and then wakes the job that fires reminders. A repeating reminder's row holds the
 * occurrence to come, while those that have fired stand in `reminder_occurrences`.
 */
import { Hono } from 'hono';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import { lock, type Sql } from '../../database/database';
import { wakeJob } from '../../jobs/job';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import {
  advanceReminder,
  FIRE_REMINDERS_JOB,
  fireDueReminders,
  type ReminderOwner,
  type ReminderTimes,
  repeatAfter,
  type StoredReminder,
  takeDueReminders,
} from './dueReminders';

const COLUMNS = `id, user_id, target_block_id, source_property_id, due_at, remind_at, timezone, channel, status, title, message,
  recurrence_rule, metadata, sent_at, created_at, updated_at`;

/** How far a device's clock may be ahead and still decide what is due. */
const CLOCK_SKEW_MS = 60_000;

export function reminders(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database, now } = context;

  api.get('/v1/reminders', async (c) => {
    const target = c.req.query('target_block_id') || null;
    const found = await database.asUser(c.get('caller'), (sql) =>
      sql.query(
        `select ${COLUMNS} from talvo_mindra.reminders where $1::text is null or target_block_id = $1
         order by remind_at, created_at`,
        [target],
      ),
    );
    return c.json({ reminders: found });
  });

  api.get('/v1/reminders/due', async (c) => {
    const before = Date.parse(c.req.query('before') ?? '');
    // A missing or unreadable `before` means the present. A later one is cut off: at 07:30:00, a
    // device that asks for 09:00 gets what is due by 07:31:00.
    const until = new Date(Math.min(Number.isNaN(before) ? now().getTime() : before, now().getTime() + CLOCK_SKEW_MS));
    const includeRecentlySent = c.req.query('include_recently_sent') === '1';
    const deviceId = (c.req.query('device_id') ?? '').slice(0, 100);
    const timezone = nonEmptyText(c.req.query('timezone'));
    const caller = c.get('caller');
    // Lets the functions for due reminders open transactions of their own, still as this caller.
    const owner: ReminderOwner = { userId: caller.userId, transact: (work) => database.asUser(caller, work) };
    // Must come before the reading below, which would otherwise miss what became due since the
    // last run of the job.
    await fireDueReminders(owner, until, now(), context.log);
    return c.json({
      reminders: await takeDueReminders(owner, { deviceId, timezone, includeRecentlySent, now: now() }),
    });
  });

  api.post('/v1/reminders', async (c) => {
    const body = await readBody(c);
    const reminder = await database.asUser(c.get('caller'), async (sql) => {
      // Runs in the transaction that saves, so the lock and the search belong to the same unit as
      // the insert they protect. A found id turns the request into an update.
      const id = await findRepeated(sql, body);
      return saveReminder(sql, id, body, now());
    });
    return c.json({ reminder }, 201);
  });

  api.put('/v1/reminders/:id', async (c) => {
    const body = await readBody(c);
    const id = c.req.param('id');
    return c.json({ reminder: await database.asUser(c.get('caller'), (sql) => saveReminder(sql, id, body, now())) });
  });

  api.post('/v1/reminders/:id/dismiss', async (c) => {
    const { scope } = await readBody(c);
    const reminder = await database.asUser(c.get('caller'), async (sql) => {
      const current = await findReminder(sql, c.req.param('id'));
      // A request without a scope ends the whole series; any other value than `series` dismisses
      // one occurrence.
      const isSeries = scope === undefined || scope === 'series';
      if (isSeries) return endReminder(sql, current.id, 'dismissed');
      // An occurrence that has fired has moved the series on already.
      const fired = await sql.query(
        'delete from talvo_mindra.reminder_occurrences where reminder_id = $1 returning 1',
        [current.id],
      );
      // Only an occurrence that has not fired is passed over here. Advancing after a delete as
      // well would skip one that nobody has seen.
      if (fired.length === 0) await advanceReminder(sql, current, 'dismissed', now());
      // Read again, since `current` dates from before the series moved on.
      return findReminder(sql, current.id);
    });
    return c.json({ reminder });
  });

  api.post('/v1/reminders/:id/cancel', async (c) => {
    // The search comes first because it answers an unknown id with 404, while `endReminder` would
    // just return undefined.
    const reminder = await database.asUser(c.get('caller'), async (sql) =>
      endReminder(sql, (await findReminder(sql, c.req.param('id'))).id, 'cancelled'),
    );
    return c.json({ reminder });
  });

  return api;
}

async function findReminder(sql: Sql, id: string): Promise<StoredReminder> {
  const [found] = await sql.query<StoredReminder>(`select ${COLUMNS} from talvo_mindra.reminders where id = $1`, [id]);
  if (!found) throw new ApiFailure(404, 'This reminder does not exist.', 'not_found');
  return found;
}

/** The reminder that a date has already: a request that is sent again, after a lost reply, must not remind twice. */
async function findRepeated(sql: Sql, body: JsonRecord): Promise<string | null> {
  // Page, column and schedule id together name a date. If one is missing or empty, the request
  // cannot be recognised and makes a new reminder.
  const schedule = [body.target_block_id, body.source_property_id, asRecord(body.metadata).schedule_id].map(
    nonEmptyText,
  );
  if (schedule.includes(null)) return null;
  // Taken before the search, so that two copies of a request arriving together do not both find
  // nothing and both insert.
  await lock(sql, `reminder ${schedule.join(' ')}`);
  // Only a reminder that is still scheduled is reused; one that was cancelled or dismissed stays
  // as it is, and a new one is made.
  const [found] = await sql.query<{ id: string }>(
    `select id from talvo_mindra.reminders where target_block_id = $1 and source_property_id = $2
       and metadata ->> 'schedule_id' = $3 and status = 'scheduled' limit 1`,
    schedule,
  );
  return found?.id ?? null;
}

async function endReminder(sql: Sql, id: string, status: string): Promise<StoredReminder | undefined> {
  const [ended] = await sql.query<StoredReminder>(
    `update talvo_mindra.reminders set status = $2, updated_at = now() where id = $1 returning ${COLUMNS}`,
    [id, status],
  );
  return ended;
}

function readTime(value: unknown, name: string): Date {
  const time = new Date(String(value));
  const year = time.getUTCFullYear();
  // Text that is no date gives NaN as its year, and every comparison with NaN is false. The
  // negated form refuses it along with years outside 1 to 9999.
  if (!(year >= 1 && year <= 9999)) throw new ApiFailure(400, `The reminder has no valid ${name}.`, 'invalid_time');
  return time;
}

export async function saveReminder(sql: Sql, id: string | null, body: JsonRecord, now: Date): Promise<StoredReminder> {
  const saved = await storeReminder(sql, id, body, now);
  // Uses the stored time and not that of the request, because a series may have moved on while it
  // was saved.
  await wakeJob(sql, FIRE_REMINDERS_JOB, new Date(saved.remind_at));
  return saved;
}

/**
 * Stores what a client derived from a date. Clients know the first occurrence only, so a series that began earlier goes on
 * with the next one, and a reminder that was shown already is not shown again unless its time has changed. The caller
 * wakes the job that shows it.
 */
export async function storeReminder(sql: Sql, id: string | null, body: JsonRecord, now: Date): Promise<StoredReminder> {
  const first: ReminderTimes = {
    target_block_id: nonEmptyText(body.target_block_id),
    source_property_id: nonEmptyText(body.source_property_id),
    due_at: readTime(body.due_at, 'due time').toISOString(),
    remind_at: readTime(body.remind_at, 'time').toISOString(),
    timezone: nonEmptyText(body.timezone) ?? 'UTC',
    message: nonEmptyText(body.message) ?? '',
    recurrence_rule: nonEmptyText(body.recurrence_rule),
    metadata: asRecord(body.metadata),
  };
  // A day without a time began at midnight: who picks today is still reminded of it, so devices say since when.
  const since = body.remind_since === undefined ? now : readTime(body.remind_since, 'start');
  // Both times must have passed. With a reminder at 07:30 and the event at 08:00, saving at 07:45
  // keeps this occurrence, and its reminder fires late instead of being skipped.
  const isOver = new Date(first.due_at) <= now && new Date(first.remind_at) <= since;
  // Falls back to the first occurrence when it is not over or when `repeatAfter` finds no further
  // one.
  const current = (isOver && (await repeatAfter(sql, first, now))) || first;
  const values = [
    current.target_block_id,
    current.source_property_id,
    current.due_at,
    current.remind_at,
    current.timezone,
    nonEmptyText(body.channel) ?? 'in_app',
    nonEmptyText(body.title) ?? '',
    current.message,
    current.recurrence_rule,
    storedJson(current.metadata),
  ];
  // The conditions compare with the time stored before the update, although the same statement
  // replaces it. An unchanged time thus keeps the status, also a cancelled one; a new time makes
  // the reminder scheduled again and clears `sent_at`.
  const [saved] = id
    ? await sql.query<StoredReminder>(
        `update talvo_mindra.reminders set target_block_id = $1, source_property_id = $2, due_at = $3, timezone = $5,
           channel = $6, title = $7, message = $8, recurrence_rule = $9, metadata = $10::jsonb, updated_at = now(),
           status = case when remind_at = $4 then status else 'scheduled' end,
           sent_at = case when remind_at = $4 then sent_at end, remind_at = $4
         where id = $11 returning ${COLUMNS}`,
        [...values, id],
      )
    : await sql.query<StoredReminder>(
        `insert into talvo_mindra.reminders (target_block_id, source_property_id, due_at, remind_at, timezone, channel,
           title, message, recurrence_rule, metadata)
         values ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10::jsonb) returning ${COLUMNS}`,
        values,
      );
  // Reached when an update matches no row that the caller can change.
  if (!saved) throw new ApiFailure(404, 'This reminder does not exist.', 'not_found');
  // A task that was moved to another time is no longer due at the old one.
  if (id && !saved.recurrence_rule) {
    // For a single date, what fired at another time is outdated. A series keeps its entries, since
    // its past occurrences rightly differ from the next time stored here.
    await sql.query('delete from talvo_mindra.reminder_occurrences where reminder_id = $1 and remind_at <> $2', [
      id,
      saved.remind_at,
    ]);
  }
  return saved;
}
