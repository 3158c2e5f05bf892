/*
 * Drives the reminder routes of a running test server through the days by moving its clock. The
 * tests share one server, two users and the variable `now`, which the server reads at each call.
 * Asking for `/due` also fires what is due, so the order of clock changes and listings is part of
 * what a test checks. Several tests cancel or delete what they made at their end, because a
 * reminder left behind could turn up in a later list.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';

let now = new Date('2026-03-27T07:00:00Z');
let server: TestServer;
let anna: TestUser;
let ben: TestUser;

beforeAll(async () => {
  // The server gets a function and not a date, so assigning `now` is enough to move its clock.
  server = await startTestServer({ now: () => now });
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
}, 60_000);
afterAll(() => server.close());
// The clock goes back between these tests: a background run that began before would fire what the next one plans.
beforeEach(() => {
  now = new Date('2026-03-27T07:00:00Z');
  // Vitest waits for the returned promise, so a test starts only when the drain is done.
  return server.jobs.drain();
});

interface Reminder {
  id: string;
  due_at: string;
  remind_at: string;
  status: string;
  message: string;
  title: string;
}
/** The clock of these tests jumps over the end of any session. */
function freshToken({ accessToken }: TestUser): Promise<string> {
  // The middle part of the token holds its claims. They are signed again unchanged, so the new
  // token speaks for the same user.
  const claims = JSON.parse(Buffer.from(accessToken.split('.')[1] ?? '', 'base64url').toString());
  return server.context.tokens.sign(claims, 3600);
}

/**
 * Sends a request as anna and fails the test on any status from 300 up, with the server's answer
 * as the message. Tests that expect a refusal therefore call `api` directly. The result type names
 * both fields, though a route answers with one of them.
 */
async function send(
  method: string,
  path: string,
  body?: object,
): Promise<{ reminder: Reminder; reminders: Reminder[] }> {
  const headers = { Authorization: `Bearer ${await freshToken(anna)}` };
  const reply = await anna.api(`/v1/reminders${path}`, { method, body, headers });
  const answer = await reply.json();
  expect(reply.status, JSON.stringify(answer)).toBeLessThan(300);
  return answer;
}
/**
 * Brings times to one spelling, so that a time with another offset or without milliseconds
 * compares equal to the same instant in the payload.
 */
const time = (text: string) => new Date(text).toISOString();
/**
 * Not a plain read: the route first fires all that is due by `now` and then lists it. It names no
 * device, so these calls all count as the same unnamed one.
 */
const listDue = async () => {
  const { reminders } = await send('GET', `/due?before=${now.toISOString()}&include_recently_sent=0`);
  return reminders.map((reminder) => [reminder.id, time(reminder.remind_at)]);
};

/**
 * Due at 9:00 in Berlin, which is still on winter time, with the reminder half an hour before.
 */
const payload = {
  due_at: '2026-03-27T08:00:00.000Z',
  remind_at: '2026-03-27T07:30:00.000Z',
  timezone: 'Europe/Berlin',
  title: 'Water the plants',
};

it('hands a reminder out when its time has come, to every window, and then no more', async () => {
  now = new Date('2026-03-27T07:00:00Z');
  const { reminder } = await send('POST', '', payload);
  expect(await listDue()).toEqual([]);
  // Five seconds after the reminder's time, the first listing fires it and the second still gets
  // it. By 07:31:00 it is no longer handed out.
  now = new Date('2026-03-27T07:30:05Z');
  const expected = [[reminder.id, payload.remind_at]];
  expect(await listDue()).toEqual(expected);
  expect(await listDue()).toEqual(expected);
  now = new Date('2026-03-27T07:31:00Z');
  expect(await listDue()).toEqual([]);

  // Saving the same date again does not remind again; another time does.
  await send('PUT', `/${reminder.id}`, { ...payload, title: 'Water all plants' });
  expect(await listDue()).toEqual([]);
  // The stored time changes from 07:30 to 07:31, which puts the status back to scheduled. As 07:31
  // is also the present time, the next listing fires it at once.
  await send('PUT', `/${reminder.id}`, { ...payload, remind_at: '2026-03-27T07:31:00.000Z' });
  expect(await listDue()).toHaveLength(1);
  await send('POST', `/${reminder.id}/cancel`);
  expect(await listDue()).toEqual([]);
});

it('moves a repeating reminder on, at the same time of its own day', async () => {
  now = new Date('2026-03-27T07:30:00Z');
  // The anchor is the first due time; later occurrences take their time of day from it, read on
  // Berlin's clocks.
  const rule = { preset: 'daily', anchor_at: payload.due_at, occurrence_count: 0 };
  const daily = { ...payload, recurrence_rule: JSON.stringify(rule) };
  const { reminder } = await send('POST', '', daily);
  expect(await listDue()).toEqual([[reminder.id, payload.remind_at]]);
  now = new Date('2026-03-28T12:00:00Z');
  // No window was open this morning, so the reminder waits.
  expect(await listDue()).toEqual([[reminder.id, '2026-03-28T07:30:00.000Z']]);
  // Summer time begins: 9 o'clock in Berlin is an hour earlier.
  now = new Date('2026-03-29T06:40:00Z');
  // 9:00 in Berlin is now 07:00 UTC, and the reminder keeps its distance of half an hour, which
  // gives 06:30.
  expect(await listDue()).toEqual([[reminder.id, '2026-03-29T06:30:00.000Z']]);

  // A client that saves the date again knows its first occurrence only.
  await send('PUT', `/${reminder.id}`, daily);
  now = new Date('2026-03-29T08:00:00Z');
  expect(await listDue()).toEqual([]);
  // With the scope `series` the reminder itself is ended, not just today's occurrence, so the list
  // is still empty four days later.
  await send('POST', `/${reminder.id}/dismiss`, { scope: 'series' });
  now = new Date('2026-04-02T08:00:00Z');
  expect(await listDue()).toEqual([]);
});

it('reminds once of a repeating day that is picked on that day, as of one that does not repeat', async () => {
  now = new Date('2026-03-30T10:00:00Z');
  // Midnight at the start of March 30 in Berlin, where summer time began the day before. The clock
  // above stands at noon of that same day, so this midnight has already passed.
  const midnight = '2026-03-29T22:00:00.000Z';
  const daily = {
    ...payload,
    due_at: midnight,
    remind_at: midnight,
    recurrence_rule: JSON.stringify({ preset: 'daily', anchor_at: midnight }),
  };
  // One millisecond before the reminder's time. The server takes a reminder as over only if it is
  // not later than this moment, so the first occurrence is kept although it lies twelve hours
  // back.
  const picked = { ...daily, remind_since: '2026-03-29T21:59:59.999Z' };
  // A copied row, or a column whose settings change, asks for what is still to come.
  const copy = await send('POST', '', daily);
  // Only the picked reminder is due at once. The copy gives no start, is measured against the
  // present and goes on to the next midnight.
  const { reminder } = await send('POST', '', picked);
  expect(await listDue()).toEqual([[reminder.id, midnight]]);
  now = new Date('2026-03-30T11:00:00Z');
  // The client sends the same first occurrence again, and what was shown an hour ago must not come
  // back.
  await send('PUT', `/${reminder.id}`, picked);
  expect(await listDue()).toEqual([]);
  // Five seconds after the next midnight in Berlin, the copy and the picked reminder are both due.
  now = new Date('2026-03-30T22:00:05Z');
  expect(await listDue()).toHaveLength(2);
  for (const { id } of [copy.reminder, reminder]) await send('POST', `/${id}/cancel`);
});

it('reminds only on the weekdays that were chosen, also when the date begins on another one', async () => {
  now = new Date('2026-03-30T07:00:00Z');
  // The event begins at 00:30 on Tuesday, March 31, in Berlin, and its reminder comes at 00:00.
  // Tuesday is not among the chosen days, so the first one to be shown is that of Wednesday.
  const { reminder } = await send('POST', '', {
    ...payload,
    due_at: '2026-03-30T22:30:00.000Z',
    remind_at: '2026-03-30T22:00:00.000Z',
    recurrence_rule: JSON.stringify({ preset: 'daily' }),
    // Wednesday begins in Berlin while it is still Tuesday in UTC.
    metadata: { reminder_days_of_week: [3] },
  });
  const shown = [];
  // In Berlin these are Tuesday 00:05, Tuesday 23:55 and Wednesday 00:05. Only the last lies on a
  // chosen day.
  for (const time of ['30T22:05', '31T21:55', '31T22:05']) {
    now = new Date(`2026-03-${time}:00Z`);
    shown.push(await listDue());
  }
  // Tuesday 23:55 in Berlin, five minutes before the next Wednesday: the daily rule has brought up
  // nothing new from the days in between.
  now = new Date('2026-04-07T21:55:00Z');
  shown.push(await listDue());
  expect(shown).toEqual([[], [], [[reminder.id, '2026-03-31T22:00:00.000Z']], []]);
  await send('POST', `/${reminder.id}/cancel`);
});

it('reminds of nothing that lies in the trash, and nobody of the tasks of others', async () => {
  now = new Date('2026-03-27T07:30:00Z');
  const page = await (await anna.api('/v1/pages', { method: 'POST', body: { title: 'Task' } })).json();
  const { reminder } = await send('POST', '', { ...payload, target_block_id: page.id });
  expect((await send('GET', `?target_block_id=${page.id}`)).reminders).toHaveLength(1);
  // The page goes to the trash at the very moment at which its reminder is due, so the empty list
  // is due to the trash and not to the clock.
  await anna.api(`/v1/pages/${page.id}`, { method: 'DELETE' });
  expect(await listDue()).toEqual([]);

  const { reminders } = await (await ben.api('/v1/reminders')).json();
  expect(reminders).toEqual([]);
  // Another user's reminder gives the same 404 as an id that does not exist, so the answer does
  // not reveal that it is there.
  for (const [method, path] of [
    ['PUT', `/v1/reminders/${reminder.id}`],
    ['POST', `/v1/reminders/${reminder.id}/cancel`],
    ['POST', `/v1/reminders/${reminder.id}/dismiss`],
  ]) {
    expect((await ben.api(path ?? '', { method, body: payload })).status).toBe(404);
  }
});

it('gives a due reminder to each device, also to one that asks hours later, but not to one that is new by then', async () => {
  const dueOn = async (device: string) => (await send('GET', `/due?device_id=${device}`)).reminders.map(({ id }) => id);
  // The devices are written straight into the table to choose when each became known: two on the
  // day before the reminder, one on the day after. The laptop is left out, so the test also covers
  // a device without an entry.
  for (const [device_id, day] of Object.entries({ phone: 26, tablet: 26, 'new-browser': 28 })) {
    const created_at = `2026-03-${day}T12:00:00Z`;
    expect((await anna.client.from('notification_devices').insert({ device_id, created_at })).error).toBeNull();
  }
  now = new Date('2026-03-27T07:30:00Z');
  const { reminder } = await send('POST', '', payload);
  expect(await dueOn('laptop')).toEqual([reminder.id]);
  now = new Date('2026-03-27T15:00:00Z');
  // Hours later, the laptop has had the reminder already and the new browser is younger than it.
  // The phone was known in time and asks for the first time, so it still gets it.
  expect([await dueOn('laptop'), await dueOn('new-browser'), await dueOn('phone')]).toEqual([[], [], [reminder.id]]);
  // Two days later it is too late, even for a tablet that was known in time and has never asked.
  now = new Date('2026-03-29T07:30:00Z');
  expect(await dueOn('tablet')).toEqual([]);
  await send('POST', `/${reminder.id}/cancel`);
});

it('announces a task under its present name, and ends its series on the day that was named', async () => {
  now = new Date('2026-03-27T07:00:00Z');
  const sentence = { text: 'Stretch every day at 9am until March 28', timezone: 'Europe/Berlin' };
  const { task } = await anna.send<{ task: { id: string } }>('POST', '/v1/tasks/from-natural-language', sentence);
  await anna.send('PUT', `/v1/pages/${task.id}`, { title: 'Yoga' });
  const titles = [];
  // At 08:30 UTC the 9:00 of Berlin has passed on all three days. The 28th is named as the end and
  // still belongs to the series; the 29th does not.
  for (const day of [27, 28, 29]) {
    now = new Date(`2026-03-${day}T08:30:00Z`);
    titles.push((await send('GET', '/due')).reminders.map(({ title }) => title));
  }
  expect(titles).toEqual([['Yoga'], ['Yoga'], []]);
  // `anna.send` is given no fresh token here, so the clock returns to the time of her session
  // before the call.
  now = new Date('2026-03-27T07:00:00Z');
  await anna.send('DELETE', `/v1/pages/${task.id}`);
});

it('does not remind of a task that is done by then, on any device, but goes on with a series', async () => {
  // Each text ends in 8:30am, which is 07:30 UTC on this day in Berlin.
  const tasks = ['Pay rent', 'Buy milk', 'Call Bo', 'Stretch every day'].map((name) => `${name} at 8:30am`);
  now = new Date('2026-03-27T07:00:00Z');
  const ids: string[] = [];
  let databaseId = '';
  for (const text of tasks) {
    const body = { text, timezone: 'Europe/Berlin' };
    const answer = await anna.send<Record<'task' | 'database', { id: string }>>(
      'POST',
      '/v1/tasks/from-natural-language',
      body,
    );
    ids.push(answer.task.id);
    databaseId = answer.database.id;
  }
  // The third task is skipped because it stays open throughout and must appear in both lists.
  const [rent, milk, , stretch] = ids;
  const finish = (id = '') => anna.send('PUT', `/v1/pages/${id}`, { properties: { status: 'status_done' } });
  const dueOn = async (device: string) =>
    (await send('GET', `/due?device_id=${device}`)).reminders.map(({ title }) => title).sort();
  await finish(rent);
  // Done as well, but a repeating task has further dates, so it stays in the lists below while the
  // rent drops out.
  await finish(stretch);
  now = new Date('2026-03-27T07:30:00Z');
  expect(await dueOn('laptop')).toEqual(['Buy milk', 'Call Bo', 'Stretch']);
  // The laptop has been told of the milk by now. Finishing it must keep it from the phone, which
  // has not asked yet.
  await finish(milk);
  // Only the name of the option changes, not its id, so finished tasks must still count as done.
  const renaming = { options: { status_done: { name: 'Ready' } } };
  await anna.send('PATCH', `/database-schema/${databaseId}/status`, renaming);
  expect(await dueOn('phone')).toEqual(['Call Bo', 'Stretch']);
  now = new Date('2026-03-27T07:00:00Z');
  for (const id of ids) await anna.send('DELETE', `/v1/pages/${id}`);
});

it("names each repeat's own date, and is silent once its database is in the trash or its column is deleted", async () => {
  now = new Date('2026-03-27T07:00:00Z');
  const ask = async (method: string, path: string, body?: object) =>
    (await anna.api(path, { method, body, headers: { Authorization: `Bearer ${await freshToken(anna)}` } })).json();
  const task = { text: 'Water the plants every day at 9am', timezone: 'Europe/Berlin' };
  const { database } = await ask('POST', '/v1/tasks/from-natural-language', task);
  // Moves the clock to half an hour or more after 9:00 in Berlin and returns the messages. The
  // time zone is that of the asking device: 9:00 in Berlin on March 30 is 07:00 UTC, which a
  // device in New York shows as 3:00.
  const messagesOn = async (day: number, timezone = 'Europe/Berlin') => {
    now = new Date(`2026-03-${day}T08:30:00Z`);
    return (await send('GET', `/due?timezone=${timezone}`)).reminders.map(({ message }) => message);
  };
  expect(await messagesOn(27)).toEqual([expect.stringMatching(/^Due: .*March 27, 2026.* 9:00/)]);
  expect(await messagesOn(28)).toEqual([expect.stringMatching(/^Due: .*March 28, 2026.* 9:00/)]);

  await ask('DELETE', `/v1/pages/${database.id}`);
  expect(await messagesOn(29)).toEqual([]);
  await server.jobs.drain();
  // Takes the database out of the trash directly in its table, to see whether the series has
  // survived the day on which it was silent.
  await server.context.database.asService((sql) =>
    sql.query('update talvo_mindra.blocks set in_trash = false where id = $1', [database.id]),
  );
  // The server looks for due reminders every minute, and then goes on with the series by itself.
  now = new Date('2026-03-29T08:32:00Z');
  await server.jobs.drain();
  // On a journey, the clocks show another time.
  expect(await messagesOn(30, 'America/New_York')).toEqual([expect.stringMatching(/^Due: .*March 30, 2026.* 3:00/)]);
  // The row and its database are still there; removing the column that held the date is enough to
  // end the messages.
  await ask('DELETE', `/database-schema/${database.id}/due`);
  expect(await messagesOn(31)).toEqual([]);
});

it('knows each device once', async () => {
  now = new Date('2026-03-27T07:00:00Z');
  const device = { device_id: 'web-1', platform: 'web', capabilities: ['open_app'], channels: ['in_app'] };
  const register = async (body: object) => {
    const reply = await anna.api('/v1/notification-devices', { method: 'POST', body });
    return (await reply.json()).device;
  };
  const first = await register(device);
  // The same `device_id` leads to the same entry, which takes on the new permission and keeps its
  // other values.
  const again = await register({ ...device, notification_permission: 'granted' });
  expect(again).toMatchObject({ id: first.id, user_id: anna.id, ...device, notification_permission: 'granted' });
});

// The first text is no date at all. The second is the last instant that a JavaScript date can
// hold, so it parses but its year is far above 9999. With a due time in the past and a daily rule,
// such a value must be refused before the server looks for the next occurrence.
it.each(['soon', '+275760-09-13T00:00:00Z'])('refuses to repeat a reminder whose time is %s', async (remind_at) => {
  const body = { due_at: '2001-01-01T00:00:00Z', remind_at, recurrence_rule: '{"preset":"daily"}' };
  const headers = { Authorization: `Bearer ${await freshToken(anna)}` };
  expect((await anna.api('/v1/reminders', { method: 'POST', body, headers })).status).toBe(400);
});

it('reminds once of a date whose reminder is sent again because the reply got lost', async () => {
  const { id } = await anna.send<{ id: string }>('POST', '/v1/pages', { title: 'Plants' });
  const ofDate = (schedule_id: string) => ({
    ...payload,
    target_block_id: id,
    source_property_id: 'due',
    metadata: { schedule_id },
  });
  // The second `early` finds the reminder of the first and updates it. `late` has another schedule
  // id and gets its own, which makes two.
  for (const schedule of ['early', 'early', 'late']) await send('POST', '', ofDate(schedule));
  expect((await send('GET', `?target_block_id=${id}`)).reminders).toHaveLength(2);
});

it('schedules the dates of a whole column anew when its default changes', async () => {
  const database = await anna.send<{ id: string }>('POST', '/v1/pages', { type: 'database' });
  // Sends the whole list of columns, which here is the one date column with its default reminder.
  const setDefault = (reminder: string) => {
    const due = { property_id: 'due', property_name: 'Due', property_type: 'date', property_config: { reminder } };
    return anna.send('PUT', `/database-schema/${database.id}/reorder`, { properties: [due] });
  };
  await setDefault('none');
  // More than one transaction works on, one of them with a year that the database does not know.
  const rows = Array.from({ length: 120 }, (_, index) => ({ due: index === 7 ? '12999-05-01' : '2999-05-01T09:00' }));
  await anna.send('POST', '/v1/database-rows', { databaseId: database.id, rows });
  const { data } = await anna.client.from('blocks').select('id').eq('database_id', database.id);
  const row_ids = data?.map(({ id }) => id);

  const scheduled: unknown[] = [];
  for (const reminder of ['at_time', '1_hour_before', 'none']) {
    await setDefault(reminder);
    // Changing the default is followed by this explicit request, which names the rows and the time
    // zone in which their dates are read.
    await send('POST', '/column', { database_id: database.id, property_id: 'due', row_ids, timezone: 'Asia/Tokyo' });
    const { reminders } = await send('GET', '');
    // The list holds all of anna's reminders, also those of earlier tests, so only scheduled ones
    // in the year of these rows are counted.
    const ofRows = reminders.filter(({ status, remind_at }) => status === 'scheduled' && remind_at.startsWith('2999'));
    // The number of reminders and then their distinct times: one time after the number shows that
    // all rows agree.
    scheduled.push([ofRows.length, ...new Set(ofRows.map(({ remind_at }) => time(remind_at)))]);
  }
  // 120 rows less the one with the unknown year make 119. 9:00 in Tokyo is midnight UTC, and an
  // hour earlier falls on the day before. Without a reminder there are no times, so only the 0 is
  // left.
  expect(scheduled).toEqual([[119, '2999-05-01T00:00:00.000Z'], [119, '2999-04-30T23:00:00.000Z'], [0]]);
});

describe('the date of a row', () => {
  const due = {
    property_id: 'due',
    property_name: 'Due',
    property_type: 'date',
    property_config: { reminder: 'at_time' },
  };
  // Makes a new database for each row, so rows from two calls never share one.
  const addRow = async (): Promise<string> => {
    const { id: database_id } = await anna.send<{ id: string }>('POST', '/v1/pages', { type: 'database' });
    await anna.send('PUT', `/database-schema/${database_id}/reorder`, { properties: [due] });
    return (await anna.send<{ id: string }>('POST', '/v1/pages', { type: 'database_row', database_id })).id;
  };
  const remindersOf = async (id: string) =>
    (await send('GET', `?target_block_id=${id}`)).reminders.map(({ remind_at }) => time(remind_at));

  it('reminds in the time zone of the device that stores it, also as one of several databases', async () => {
    const [one = '', other = '', third = ''] = [await addRow(), await addRow(), await addRow()];
    const values = { due: { start: '2999-05-01T09:00' } };
    // One request changes rows of two databases, while the third row below is saved through its
    // page. No test in this group posts a reminder; the server derives them from the stored date.
    const changes = { [one]: values, [other]: values };
    await anna.send('PATCH', '/v1/database-rows', { changes, reminder_timezone: 'Asia/Tokyo' });
    await anna.send('PUT', `/v1/pages/${third}`, { properties: values, reminder_timezone: 'Asia/Tokyo' });
    for (const id of [one, other, third]) expect(await remindersOf(id)).toEqual(['2999-05-01T00:00:00.000Z']);
  });

  it('reminds of a page that is made from a template, and not of the template', async () => {
    const { database_id } = await anna.send<{ database_id: string }>('GET', `/v1/pages/${await addRow()}`);
    const template = { template_type: 'database_row', database_id, name: 'Weekly call' };
    const { id } = await anna.send<{ id: string }>('POST', '/v1/templates', template);
    // The date is written to the template itself, through the same route as for a row.
    const changes = { [id]: { due: { start: '2999-05-01T09:00' } } };
    await anna.send('PATCH', '/v1/database-rows', { changes, reminder_timezone: 'Asia/Tokyo' });
    const row = { type: 'database_row', database_id, template_id: id, reminder_timezone: 'Asia/Tokyo' };
    const made = await anna.send<{ id: string }>('POST', '/v1/blocks', row);
    // The template has the date but no reminder; the page made from it has both, at 9:00 in Tokyo.
    expect([await remindersOf(id), await remindersOf(made.id)]).toEqual([[], ['2999-05-01T00:00:00.000Z']]);
  });

  it('is called what it is called when its reminder comes', async () => {
    now = new Date('2026-03-27T07:00:00Z');
    const id = await addRow();
    const changes = { [id]: { due: { start: '2026-03-27T09:00' } } };
    await anna.send('PATCH', '/v1/database-rows', { changes, reminder_timezone: 'Europe/Berlin' });
    const { database_id } = await anna.send<{ database_id: string }>('GET', `/v1/pages/${id}`);
    // The column gets its new name after the reminder was made, so a message fixed at that time
    // would still show the old one.
    const renamed = { ...due, property_name: 'Deadline' };
    await anna.send('PUT', `/database-schema/${database_id}/reorder`, { properties: [renamed] });
    now = new Date('2026-03-27T08:00:00Z');
    const { reminders } = await send('GET', '/due');
    expect(reminders.map(({ message }) => message)).toContain('Deadline: March 27, 2026');
  });

  it('reminds of each day of a series at nine by the clocks of its reader, also where the days are those of UTC', async () => {
    const id = await addRow();
    const { database_id } = await anna.send<{ database_id: string }>('GET', `/v1/pages/${id}`);
    // The column counts its days in UTC, while the device that saves the row is in Auckland,
    // thirteen hours ahead on these dates.
    const ofUtc = { ...due, property_config: { reminder: 'at_time', timezone: 'UTC' } };
    await anna.send('PUT', `/database-schema/${database_id}/reorder`, { properties: [ofUtc] });
    const changes = { [id]: { due: { start: '2026-03-28', recurrence: 'daily' } } };
    await anna.send('PATCH', '/v1/database-rows', { changes, reminder_timezone: 'Pacific/Auckland' });
    const told: string[][] = [];
    // 20:00 UTC is 9:00 on the following day in Auckland, so March 28 is announced on the evening
    // of the 27th in UTC. Listing the due reminders moves the series on, and the next round finds
    // the second morning stored.
    for (const morning of ['2026-03-27T20:00:00.000Z', '2026-03-28T20:00:00.000Z']) {
      expect(await remindersOf(id)).toEqual([morning]);
      now = new Date(morning);
      const { reminders } = await send('GET', '/due');
      told.push(reminders.map(({ message }) => message));
    }
    expect(told).toEqual([
      [expect.stringMatching('Due: March 28, 2026')],
      [expect.stringMatching('Due: March 29, 2026')],
    ]);
  });

  it('is stored also when no reminder can be made of it', async () => {
    const id = await addRow();
    // Year 0 lies below the range that the server takes for reminders. The row must keep the value
    // all the same, so a failed reminder may not undo the saving of the page.
    const values = { due: { start: '0000-05-01T09:00', recurrence: 'daily' } };
    await anna.send('PATCH', '/v1/database-rows', { changes: { [id]: values }, reminder_timezone: 'Asia/Tokyo' });
    expect((await anna.send<{ properties: object }>('GET', `/v1/pages/${id}`)).properties).toMatchObject(values);
    expect(await remindersOf(id)).toEqual([]);
  });
});
