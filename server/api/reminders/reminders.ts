import { Hono } from 'hono';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { nextOccurrence } from './recurrence';

interface Reminder {
  id: string;
  due_at: string;
  remind_at: string;
  timezone: string;
  status: string;
  recurrence_rule: string | null;
}

const COLUMNS = `id, target_block_id, source_property_id, due_at, remind_at, timezone, channel, status, title, message,
  recurrence_rule, metadata, sent_at, created_at, updated_at`;

/**
 * Every open window polls for itself, and a reply can get lost. So a reminder stays on the list for a moment after it was
 * first handed out; windows show it once.
 */
const HAND_OUT_MS = 45_000;
const RECENT_MS = 24 * 60 * 60_000;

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
    const due = new Date(Number.isNaN(before) ? now().getTime() : before);
    const withRecent = c.req.query('include_recently_sent') === '1';
    const listed = await database.asUser(c.get('caller'), (sql) => takeDueReminders(sql, due, withRecent, now()));
    return c.json({ reminders: listed });
  });

  api.post('/v1/reminders', async (c) => {
    const body = await readBody(c);
    const reminder = await database.asUser(c.get('caller'), (sql) => saveReminder(sql, null, body, now()));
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
      const isSeries = scope === undefined || scope === 'series';
      return isSeries ? endReminder(sql, current.id, 'dismissed') : advanceReminder(sql, current, 'dismissed', now());
    });
    return c.json({ reminder });
  });

  api.post('/v1/reminders/:id/cancel', async (c) => {
    const reminder = await database.asUser(c.get('caller'), async (sql) =>
      endReminder(sql, (await findReminder(sql, c.req.param('id'))).id, 'cancelled'),
    );
    return c.json({ reminder });
  });

  return api;
}

async function findReminder(sql: Sql, id: string): Promise<Reminder> {
  const [found] = await sql.query<Reminder>(`select ${COLUMNS} from talvo_mindra.reminders where id = $1`, [id]);
  if (!found) throw new ApiFailure(404, 'This reminder does not exist.', 'not_found');
  return found;
}

async function endReminder(sql: Sql, id: string, status: string): Promise<Reminder | undefined> {
  const [ended] = await sql.query<Reminder>(
    `update talvo_mindra.reminders set status = $2, updated_at = now() where id = $1 returning ${COLUMNS}`,
    [id, status],
  );
  return ended;
}

/** The next occurrence of a repeating reminder takes its place; any other has had its time. */
async function advanceReminder(sql: Sql, reminder: Reminder, ended: string, now: Date): Promise<Reminder | undefined> {
  const due = new Date(reminder.due_at);
  const next = nextOccurrence(reminder.recurrence_rule, due, reminder.timezone, now);
  if (!next) return endReminder(sql, reminder.id, ended);
  const lead = due.getTime() - Date.parse(reminder.remind_at);
  const [moved] = await sql.query<Reminder>(
    `update talvo_mindra.reminders set due_at = $2, remind_at = $3, recurrence_rule = $4, sent_at = null, updated_at = now()
     where id = $1 returning ${COLUMNS}`,
    [reminder.id, next.due.toISOString(), new Date(next.due.getTime() - lead).toISOString(), next.rule],
  );
  return moved;
}

/** Gives the reminders whose time has come; first, those that were handed out before move on. */
async function takeDueReminders(sql: Sql, due: Date, withRecent: boolean, now: Date): Promise<Reminder[]> {
  const handedOut = new Date(now.getTime() - HAND_OUT_MS).toISOString();
  const done = await sql.query<Reminder>(
    `select ${COLUMNS} from talvo_mindra.reminders where status = 'scheduled' and sent_at <= $1`,
    [handedOut],
  );
  for (const reminder of done) await advanceReminder(sql, reminder, 'sent', now);

  return sql.query<Reminder>(
    `with due as (
       update talvo_mindra.reminders reminder set sent_at = coalesce(sent_at, $2)
       where status = 'scheduled' and remind_at <= $1 and (target_block_id is null
         or exists (select from talvo_mindra.blocks target where target.id = target_block_id and not target.in_trash))
       returning ${COLUMNS}
     )
     select * from due
     union all
     select ${COLUMNS} from talvo_mindra.reminders where $3 and status = 'sent' and sent_at > $4
     order by remind_at`,
    [due.toISOString(), now.toISOString(), withRecent, new Date(now.getTime() - RECENT_MS).toISOString()],
  );
}

function readTime(value: unknown, name: string): Date {
  const time = new Date(String(value));
  if (Number.isNaN(time.getTime())) throw new ApiFailure(400, `The reminder has no valid ${name}.`, 'invalid_time');
  return time;
}

/**
 * Stores what a client derived from a date. Clients know the first occurrence only, so a series that began earlier goes on
 * with the next one, and a reminder that was shown already is not shown again unless its time has changed.
 */
async function saveReminder(sql: Sql, id: string | null, body: JsonRecord, now: Date): Promise<Reminder | undefined> {
  let due = readTime(body.due_at, 'due time');
  const lead = due.getTime() - readTime(body.remind_at, 'time').getTime();
  const zone = nonEmptyText(body.timezone) ?? 'UTC';
  let rule = nonEmptyText(body.recurrence_rule);
  const next = due <= now ? nextOccurrence(rule, due, zone, now) : null;
  if (next) ({ due, rule } = next);

  const values = [
    nonEmptyText(body.target_block_id),
    nonEmptyText(body.source_property_id),
    due.toISOString(),
    new Date(due.getTime() - lead).toISOString(),
    zone,
    nonEmptyText(body.channel) ?? 'in_app',
    nonEmptyText(body.title) ?? '',
    nonEmptyText(body.message) ?? '',
    rule,
    storedJson(asRecord(body.metadata)),
  ];
  const [saved] = id
    ? await sql.query<Reminder>(
        `update talvo_mindra.reminders set target_block_id = $1, source_property_id = $2, due_at = $3, timezone = $5,
           channel = $6, title = $7, message = $8, recurrence_rule = $9, metadata = $10::jsonb, updated_at = now(),
           status = case when remind_at = $4 then status else 'scheduled' end,
           sent_at = case when remind_at = $4 then sent_at end, remind_at = $4
         where id = $11 returning ${COLUMNS}`,
        [...values, id],
      )
    : await sql.query<Reminder>(
        `insert into talvo_mindra.reminders (target_block_id, source_property_id, due_at, remind_at, timezone, channel,
           title, message, recurrence_rule, metadata)
         values ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10::jsonb) returning ${COLUMNS}`,
        values,
      );
  if (!saved) throw new ApiFailure(404, 'This reminder does not exist.', 'not_found');
  return saved;
}
