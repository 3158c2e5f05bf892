/*
 * Drives the routes for databases, rows, views, automations and comments over HTTP against one
 * test server with two signed-in users. `send` gives the parsed answer, `api` the raw reply for
 * tests that check a status, and `sql` reaches stored data that the routes do not show. The server
 * and the users are shared, while `beforeEach` makes a fresh `tasks` and `projects` for each test.
 * What earlier tests stored stays, so queries have to narrow down to their own database or
 * property.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { JsonRecord } from '../../../src/shared/records';
import type { Sql } from '../../database/database';
import { startTestServer, type TestServer, type TestUser } from '../../testing';

let server: TestServer;
let anna: TestUser;
let ben: TestUser;
/** Two databases of Anna's. */
let tasks: string;
let projects: string;

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
}, 60_000);
afterAll(() => server.close());

/**
 * One loose type for the answers of all routes. A route returns only some of the named fields, and
 * others are unknown through the index signature, which is why some tests cast a part to `Answer`.
 */
interface Answer {
  [key: string]: unknown;
  id: string;
  schema: { property_id: string; property_name: string; property_config: JsonRecord };
  schemas: Answer['schema'][];
}

/**
 * Acts as the first user unless told otherwise. It rejects when a request is refused, as the test
 * on the size limit relies on.
 */
const send = (method: string, path: string, body?: unknown, user = anna) => user.send<Answer>(method, path, body);
const sql = <T>(work: (sql: Sql) => Promise<T>, user = anna) =>
  server.context.database.asUser({ userId: user.id, email: user.email }, work);

const createDatabase = async (title: string) => (await send('POST', '/v1/pages', { title, type: 'database' })).id;
/**
 * Sends one request after the other, not all at once, so that the ids come back in the order in
 * which the rows were made. The test that numbers existing rows, oldest first, depends on it.
 */
async function createRows(database: string, count: number): Promise<string[]> {
  const ids: string[] = [];
  for (let index = 0; index < count; index++) {
    const id = crypto.randomUUID();
    const properties = { title: [{ type: 'text', plain_text: `Row ${index}` }] };
    const record = { id, type: 'database_row', database_id: database, parent_id: database, properties };
    ids.push((await send('POST', '/v1/blocks', record)).id);
  }
  return ids;
}
/**
 * Makes a property of `tasks` that points to `projects`. `config` is laid over the default target,
 * and the random id keeps the relations of different tests apart.
 */
const createRelation = async (config: object) =>
  send('POST', '/database-schema/', {
    database_id: tasks,
    property_id: `relation_${crypto.randomUUID()}`,
    property_name: 'Project',
    property_type: 'relation',
    property_config: { database_id: projects, ...config },
  });
/**
 * Gives the links as one property sees them, oldest first. For the reverse property of a two-way
 * relation the same link comes with `from` and `to` exchanged.
 */
const linked = async (propertyId: string) =>
  sql((query) =>
    query.query<{ from: string; to: string }>(
      `select from_page_id as from, to_page_id as to from talvo_mindra.relation_links link
       join talvo_mindra.relations relation on relation.id = relation_id where from_property_id = $1 order by created_time`,
      [propertyId],
    ),
  );

beforeEach(async () => {
  tasks = await createDatabase('Tasks');
  projects = await createDatabase('Projects');
});

// The record has no parent, so the row takes the database as its parent. `_uiState` is dropped on
// the way in, and a second request with the same id gets the first row back, still with `a: 1`,
// instead of being stored over it.
it('stores a row under the id that its maker gave it, once', async () => {
  const record = {
    id: crypto.randomUUID(),
    type: 'database_row',
    database_id: tasks,
    properties: { a: 1, _uiState: {} },
  };
  const row = await send('POST', '/v1/blocks', { ...record, content: [{ id: 'b', type: 'paragraph' }] });
  expect(row).toMatchObject({ id: record.id, parent_id: tasks, properties: { a: 1 }, created_by: anna.id });
  expect(row.properties).not.toHaveProperty('_uiState');
  expect(await send('POST', '/v1/blocks', { ...record, properties: { a: 2 } })).toEqual(row);
  // Another user who sends the same id gets a conflict and not the row. The database is left out,
  // so the answer is about the id and not about access to `tasks`.
  expect((await ben.api('/v1/blocks', { method: 'POST', body: { ...record, database_id: null } })).status).toBe(409);
});

// `Due` is the name and `prop_1` the id of the column. Values sent under the name, in either case
// and through the three routes used here, must end up under the id. The description holds `Due` as
// a value, which has to stay.
it('keeps what a script stores under the name of a column when that gets another name', async () => {
  const column = { database_id: tasks, property_id: 'prop_1', property_name: 'Due', property_type: 'text' };
  await send('POST', '/database-schema/', column);
  const read = async (id: string) => (await send('GET', `/v1/pages/${id}`)).properties as JsonRecord;
  const record = { type: 'database_row', database_id: tasks, parent_id: tasks };
  const made = await send('POST', '/v1/pages', { ...record, properties: { due: 'Monday', description: 'Due' } });
  await send('POST', '/v1/database-rows', { databaseId: tasks, rows: [{ Due: 'Friday' }] });
  const rows = await sql((query) =>
    query.query<{ properties: JsonRecord }>(
      `select properties from talvo_mindra.blocks where database_id = $1 and type = 'database_row' order by created_at`,
      [tasks],
    ),
  );
  expect(rows.map(({ properties }) => properties.prop_1)).toEqual(['Monday', 'Friday']);
  const edit = { Due: 'Tuesday' };
  // One id exists and one does not. The known row is changed all the same, while the answer lists
  // the other as missing and is no success.
  const answer = await send('PATCH', '/v1/database-rows', { changes: { [made.id]: edit, gone: edit } });
  expect(answer).toEqual({ success: false, missing: ['gone'] });
  expect(await read(made.id)).toMatchObject({ prop_1: 'Tuesday', description: 'Due' });
  expect(await read(made.id)).not.toHaveProperty('Due');
});

// Of the 67 rows 63 get a reminder: the 61 with the date in 2039, the one in 2040, and the weekly
// series, which gets a single one for its next date. The past date, the empty text, the year of
// five digits and the series that ended in 2002 get none.
it('reminds of the dates to come of many new rows, in the zone of the latest device', async () => {
  const due = { property_id: 'due', property_name: 'Due', property_type: 'date' };
  const property_config = { reminder: 'at_time' };
  await send('POST', '/database-schema', { database_id: tasks, ...due, property_config });
  // Dates without a time need a zone to become a moment. Tokyo is nine hours ahead of UTC, so nine
  // in the morning there is midnight in the expected values.
  await send('POST', '/v1/notification-devices', { device_id: 'phone', timezone: 'Asia/Tokyo' });
  const weekly = { start: '2001-01-01', recurrence: 'weekly' };
  const ended = { ...weekly, recurrence_end_type: 'on_date', recurrence_end_date: '2002-01-01' };
  const dates = ['2040-05-01', '2001-05-01', '', '20400-05-01', weekly, ended];
  const rows = [...Array.from({ length: 60 }, () => '2039-05-01'), ...dates].map((date) => ({ due: date }));
  await send('POST', '/v1/database-rows', {
    databaseId: tasks,
    rows: [...rows, { title: 'x'.repeat(50_000), ...rows[0] }],
  });
  const stored = await sql((query) =>
    query.query<{ due: string; count: number }>(
      `select to_char(due_at at time zone 'UTC', 'YYYY-MM-DD HH24:MI') as due, count(*)::int from talvo_mindra.reminders
       where target_block_id in (select id from talvo_mindra.blocks where database_id = $1)
       group by due_at order by due_at`,
      [tasks],
    ),
  );
  // Nine in the morning in Tokyo.
  const [repeated, ...others] = stored;
  // The next date of the weekly series lies before 2039 and therefore sorts first. It depends on
  // the day of the run, so only the time is compared.
  expect(repeated).toEqual({ due: expect.stringMatching(/00:00$/), count: 1 });
  expect(others).toEqual([
    { due: '2039-05-01 00:00', count: 61 },
    { due: '2040-05-01 00:00', count: 1 },
  ]);
});

// Both windows propose 7 at once. One request keeps it and the other is moved on to 8, so the test
// puts the two answers in order before comparing them.
it('gives rows that two windows number alike numbers of their own', async () => {
  const number = { property_id: 'number', property_name: 'No.', property_type: 'unique_id' };
  await send('POST', '/database-schema', { database_id: tasks, ...number, property_config: { prefix: 'T-' } });
  const create = (value: unknown) =>
    send('POST', '/v1/blocks', { type: 'database_row', database_id: tasks, properties: { number: value } });
  const seventh = { type: 'unique_id', prefix: 'T-', number: 7, display: 'T-7' };
  const created = await Promise.all([create(seventh), create(seventh)]);
  // Either request may arrive first.
  const [first, second] = JSON.stringify(created[0].properties).includes('T-7') ? created : created.reverse();
  const eighth = { type: 'unique_id', prefix: 'T-', number: 8, display: 'T-8' };
  expect([first?.properties, second?.properties]).toEqual([{ number: seventh }, { number: eighth }]);
  // The row with number 8 is deleted, yet a new row that asks for 8 gets 9: a number given once is
  // not given again. The unused 3 further down is accepted as sent.
  await send('DELETE', `/v1/pages/${second?.id}`);
  expect((await create(eighth)).properties).toMatchObject({ number: { display: 'T-9' } });
  expect((await create({ ...seventh, number: 3, display: 'T-3' })).properties).toMatchObject({ number: { number: 3 } });
});

// Traced through: `cost` is 9 from the row over 5 from the template, `status` is `planned` from
// the template over `new` from the defaults, and `place` comes from the defaults, as neither of
// the others has it.
it('begins a row with its own values, then with those of its template, then with the defaults, and numbers it', async () => {
  const key = { property_id: 'key', property_name: 'Key', property_type: 'unique_id' };
  await send('POST', '/database-schema', { database_id: tasks, ...key, property_config: { start_number: 7 } });
  const properties = { status: 'planned', cost: 5, key: { type: 'unique_id', number: 3 } };
  const content = [{ id: 'a', type: 'paragraph', children: [{ text: 'Agenda' }] }];
  const template = await send('POST', '/v1/templates', {
    ...{ name: 'Meeting', template_type: 'database_row', database_id: tasks, properties, content },
  });
  const row = { type: 'database_row', database_id: tasks, template_id: template.id, properties: { cost: 9 } };
  const created = await send('POST', '/v1/blocks', { ...row, defaults: { status: 'new', place: 'Oslo' } });
  // The template's own number 3 is not passed on. The new row is numbered from `start_number`,
  // here 7.
  expect(created.properties).toMatchObject({ cost: 9, status: 'planned', place: 'Oslo', key: { number: 7 } });
  expect(JSON.stringify([created.properties, created.content])).toMatch(/Meeting.*Agenda/);
});

// The statement replaces all of `properties` in SQL, which would lose a body that was kept only
// there. The page must still answer with its content afterwards.
it('keeps the body of a row when its values are written as a whole', async () => {
  const [row] = await createRows(tasks, 1);
  await send('PUT', `/v1/pages/${row}`, { content: '[{"id":"text"}]' });
  await sql((query) =>
    query.query(`update talvo_mindra.blocks set properties = '{"status":"done"}' where id = $1`, [row]),
  );
  expect(await send('GET', `/v1/pages/${row}`)).toMatchObject({
    content: '[{"id":"text"}]',
    properties: { status: 'done' },
  });
});

describe('properties', () => {
  it('are created once each, changed, put in order and deleted', async () => {
    const status = { database_id: tasks, property_id: 'status', property_name: 'Status', property_type: 'status' };
    // Three equal requests run at once, and each answers with the one stored property, as the
    // insert gives way on a conflict.
    const answers = await Promise.all([1, 2, 3].map(() => send('POST', '/database-schema', status)));
    expect(answers.map((answer) => answer.schema.property_id)).toEqual(['status', 'status', 'status']);
    await send('PUT', `/database-schema/${tasks}/status`, { property_name: 'State', property_config: { options: [] } });
    const legacy = { property_id: 'legacy', property_name: 'Old', property_type: 'text', property_position: 0 };
    // `legacy` does not exist yet. It comes with a name and a type, so the reorder route creates
    // it, and its position 0 puts it before `status` at 1.
    await send('PUT', `/database-schema/${tasks}/reorder`, {
      properties: [{ ...status, property_name: 'Phase', property_config: {}, property_position: 1 }, legacy],
    });
    const { schemas } = await send('GET', `/database-schema/${tasks}`);
    expect(schemas.map((property) => property.property_name)).toEqual(['Old', 'Phase']);
    await send('DELETE', `/database-schema/${tasks}/legacy`);
    expect((await send('GET', `/database-schema/${tasks}`)).schemas).toHaveLength(1);
  });

  it('take several changes at once, each of what it names', async () => {
    const size = { database_id: tasks, property_id: 'size', property_name: 'Size', property_type: 'select' };
    const option = (name: string) => ({ id: name.toLowerCase(), name, color: 'gray' });
    await send('POST', '/database-schema', { ...size, property_config: { options: [option('High')] } });
    const change = (body: object) => send('PATCH', `/database-schema/${tasks}/size`, body);
    // Six requests touch the same property at the same time, and none may undo another. The last
    // one gives places only: `size` moves to 7, and the second entry must not bring back a
    // property that is gone.
    await Promise.all([
      ...['Low', 'Medium', 'Tall'].map((name) => change({ options: { [name.toLowerCase()]: option(name) } })),
      change({ name: 'Height' }),
      change({ options: { high: { name: 'Highest' } } }),
      send('PUT', `/database-schema/${tasks}/reorder`, {
        properties: [
          { property_id: 'size', property_position: 7 },
          { property_id: 'deleted elsewhere', property_position: 8 },
        ],
      }),
    ]);
    const { schemas } = await send('GET', `/database-schema/${tasks}`);
    // The requests can finish in any order, so the options are compared without regard to theirs.
    const named = ['Highest', 'Low', 'Medium', 'Tall'].map((name) => expect.objectContaining({ name }));
    const config = { options: expect.arrayContaining(named) };
    expect(schemas).toMatchObject([{ property_name: 'Height', property_position: 7, property_config: config }]);
  });

  // A row can hold an option as its id, as a record with its name, in a list, or as a bare number
  // left from an earlier type. The rows below cover these forms, and the deleted option has to go
  // from each.
  it('take a deleted option out of every row, whichever way it is stored there', async () => {
    const options = ['Low', 'High', '1.5'].map((name) => ({ id: name.toLowerCase(), name }));
    const size = { database_id: tasks, property_name: 'Size', property_config: { options } };
    await send('POST', '/database-schema', { ...size, property_id: 'size', property_type: 'select' });
    await send('POST', '/database-schema', { ...size, property_id: 'sizes', property_type: 'multi_select' });
    await sql((query) =>
      query.query(
        `insert into talvo_mindra.blocks (type, database_id, parent_id, properties)
         select 'database_row', $1, $1, '{"size": "low", "sizes": ["low", {"name": "High"}], "other": 1}'
         from generate_series(1, 250)`,
        [tasks],
      ),
    );
    const [named] = await createRows(tasks, 1);
    await send('PUT', `/v1/pages/${named}`, { properties: { size: { name: 'Low' }, sizes: ['high'] } });
    // The mark says that the column had another type, so a row may hold 1.5 as a number where the
    // option has the id `1.5`.
    const amount = { ...size, property_config: { options, had_other_type: true } };
    await send('POST', '/database-schema', { ...amount, property_id: 'amount', property_type: 'status' });
    await send('PUT', `/v1/pages/${(await createRows(tasks, 1))[0]}`, { properties: { amount: 1.5 } });
    // The same change goes to all three columns. A single value becomes null, while a list only
    // loses the entry: `low` beside the record for High leaves that record, and `other` is not
    // touched.
    for (const id of ['size', 'sizes', 'amount'])
      await send('PATCH', `/database-schema/${tasks}/${id}`, { options: { low: null, '1.5': null } });
    const values = await sql((query) =>
      query.query(
        `select properties - 'title' - 'metadata' as values, count(*)::int from talvo_mindra.blocks where database_id = $1
         group by 1 order by 2 desc, 1`,
        [tasks],
      ),
    );
    expect(values).toEqual([
      { values: { size: null, sizes: [{ name: 'High' }], other: 1 }, count: 250 },
      { values: { amount: null }, count: 1 },
      { values: { size: null, sizes: ['high'] }, count: 1 },
    ]);
  });

  // A new name adds no mark. The type change adds it, and it stays even when a client sends whole
  // settings without it, because the rows may still hold texts.
  it('remember that they had another type, whose values their rows still hold', async () => {
    const note = { database_id: tasks, property_id: 'note', property_name: 'Note', property_type: 'text' };
    await send('POST', '/database-schema', note);
    const change = async (body: object) =>
      (await send('PUT', `/database-schema/${tasks}/note`, body)).schema.property_config;
    expect(await change({ property_name: 'Notes', property_config: { a: 1 } })).toEqual({ a: 1 });
    expect(await change({ property_type: 'number' })).toEqual({ a: 1, had_other_type: true });
    expect(await change({ property_config: { b: 1 } })).toEqual({ b: 1, had_other_type: true });
  });

  // `taken_keys` lists ids that match the name of a property in lower case but belong to another
  // one, stored or deleted. Values under such a key are not this property's, although its name
  // would fit.
  it('leave the values of another or a deleted property alone that has their name as its id', async () => {
    const add = async (property_id: string | undefined, property_name: string) =>
      (await send('POST', '/database-schema/', { database_id: tasks, property_id, property_name })).schema;
    const takenKeys = async () =>
      (await send('GET', `/database-schema/${tasks}`)).schemas.map(({ property_name: name, property_config }) => [
        name,
        property_config.taken_keys,
      ]);
    await add('title', 'Name');
    await add('status', 'Status');
    await send('DELETE', `/database-schema/${tasks}/status`);
    // With no id sent, the server makes one, and the name `Title` meets the id of the property
    // called Name.
    expect((await add(undefined, 'Title')).property_config).toEqual({ taken_keys: ['title'] });
    const { property_id: id } = await add(undefined, 'Status');
    await add(undefined, 'Amount');
    // Here the collision comes later: `Amount` is there first, and the property with the id
    // `amount` arrives after it. `Amount` has to learn of it then.
    await add('amount', 'Sum');
    expect(await takenKeys()).toEqual([
      ['Name', undefined],
      ['Title', ['title']],
      ['Status', ['status']],
      ['Amount', ['amount']],
      ['Sum', undefined],
    ]);
    // An older client sends whole settings, which do not say this.
    const renamed = { property_name: 'State', property_config: {} };
    // The name State collides with nothing, so the list is gone. Going back to Status restores it,
    // although the client sends empty settings both times.
    expect((await send('PUT', `/database-schema/${tasks}/${id}`, renamed)).schema.property_config).toEqual({});
    const again = { property_name: 'Status', property_config: {} };
    expect((await send('PUT', `/database-schema/${tasks}/${id}`, again)).schema.property_config).toEqual({
      taken_keys: ['status'],
    });
  });

  // Option `a` goes from High to Highest to Urgent and keeps both earlier names. Option `b` goes
  // from Medium to High to Normal but keeps only Medium: High belonged to `a` first, so a row that
  // holds High means `a`. Option `c` keeps its name and gets no list.
  it('remember which option had a name first, as rows may hold it', async () => {
    const option = (id: string, name: string) => ({ id, name, color: 'gray' });
    const save = async (options: object[]) => {
      const body = { property_name: 'Priority', property_type: 'select', property_config: { options } };
      const { schema } = await send('PUT', `/database-schema/${tasks}/priority`, body);
      return schema.property_config.options;
    };
    await send('POST', '/database-schema/', { database_id: tasks, property_id: 'priority' });
    await save([option('a', 'High'), option('b', 'Medium')]);
    await save([option('a', 'Highest'), option('b', 'High'), option('c', 'Low')]);
    expect(await save([option('b', 'Normal'), option('c', 'Low'), option('a', 'Urgent')])).toEqual([
      { ...option('b', 'Normal'), earlier_names: ['Medium'] },
      option('c', 'Low'),
      { ...option('a', 'Urgent'), earlier_names: ['High', 'Highest'] },
    ]);
  });

  // Four properties of 2.5 million characters make about 10 million in all, over the limit. The
  // first may shrink to 2.4 million but not grow to 2.6. Once the second is down to ten characters
  // there is room, and the same 2.6 million pass.
  it('that held too much before there was a limit can be shortened one by one, but not grow', async () => {
    const options = (length: number) => ({ property_config: { options: [{ id: 'one', name: 'x'.repeat(length) }] } });
    await server.context.database.asService(async (sql) => {
      // Triggers are off only while the rows go in, as the check on the size would refuse them.
      // `user` leaves out the triggers that Postgres itself uses for foreign keys.
      await sql.query('alter table talvo_mindra.database_schemas disable trigger user');
      await sql.query(
        `insert into talvo_mindra.database_schemas (database_id, property_id, property_name, property_config)
         select $1, 'long ' || place, 'Long', $2::jsonb from generate_series(1, 4) place`,
        [tasks, JSON.stringify(options(2_500_000).property_config)],
      );
      await sql.query('alter table talvo_mindra.database_schemas enable trigger user');
    });
    const change = (place: number, body: object) => send('PUT', `/database-schema/${tasks}/long%20${place}`, body);
    await change(1, options(2_400_000));
    await expect(change(1, options(2_600_000))).rejects.toThrow('hold too much');
    await change(2, options(10));
    await change(1, options(2_600_000));
  });

  it('of a one-way relation get their stored relation; linked rows count once', async () => {
    const { schema, related_database_ids } = await createRelation({});
    expect(related_database_ids).toEqual([]);
    const [task] = await createRows(tasks, 1);
    // Reversed, so that the order of the links differs from the age of the rows. `linked` sorts by
    // creation, and the comparison with it shows that links keep the order in which the pairs were
    // sent.
    const rows = (await createRows(projects, 25)).toReversed();
    const pairs = rows.map((row) => ({ from_page_id: task, to_page_id: row }));
    const change = { property_id: schema.property_id, action: 'add', pairs };
    // Sends the same 25 pairs twice. After one is removed 24 must be left, which shows that the
    // second round added nothing.
    for (let attempt = 0; attempt < 2; attempt++) {
      const answer = await send('POST', '/database-schema/relations/links', change);
      expect(answer).toEqual({ success: 25, failed: 0, errors: [] });
    }
    await send('POST', '/database-schema/relations/links', { ...change, action: 'remove', pairs: pairs.slice(0, 1) });
    expect((await linked(schema.property_id)).map((link) => link.to)).toEqual(rows.slice(1));

    // A task is no row of `projects`, so this pair cannot be linked. The whole request fails with
    // it: the valid pair beside it is not stored, and the count stays at 24.
    const stranger = { from_page_id: task, to_page_id: task };
    const refused = await anna.api('/database-schema/relations/links', {
      method: 'POST',
      body: { ...change, pairs: [pairs[0], stranger] },
    });
    expect(refused.status).toBe(400);
    expect(await linked(schema.property_id)).toHaveLength(24);

    // A link to a page in the trash shows nowhere.
    await send('DELETE', `/v1/pages/${rows[0]}`);
    const hidden = { method: 'POST', body: { ...change, pairs: pairs.slice(0, 1) } };
    expect((await anna.api('/database-schema/relations/links', hidden)).status).toBe(409);
  });

  it('of a unique id number the rows that are there already, oldest first', async () => {
    const ids = await createRows(tasks, 3);
    const key = { property_id: 'key', property_type: 'unique_id', property_config: { prefix: 'T-', start_number: 7 } };
    await send('POST', '/database-schema/', { database_id: tasks, ...key });
    const rows = await Promise.all(ids.map((id) => send('GET', `/v1/pages/${id}`)));
    // The numbers start at `start_number` and follow the age of the rows. Deleting the row with 9
    // afterwards does not free its number, so the next one is 10.
    expect(rows).toMatchObject(['T-7', 'T-8', 'T-9'].map((display) => ({ properties: { key: { display } } })));
    await send('DELETE', `/v1/pages/${ids[2]}`);
    expect(await send('GET', `/database-schema/${tasks}/key/next-number`)).toEqual({ next_number: 10 });

    // A text that becomes a unique id keeps the numbers that were written by hand.
    await send('POST', '/database-schema/', { database_id: tasks, property_id: 'code', property_type: 'text' });
    await send('PUT', `/v1/pages/${ids[0]}`, { properties: { code: 'T-1' } });
    await send('PUT', `/v1/pages/${ids[1]}`, { properties: { code: '' } });
    // The three rows differ: `T-1` stays as the text it was, and the emptied value and the missing
    // one get numbers from 7 on. `property_id` is undefined to drop it from the body, as JSON
    // leaves such keys out.
    await send('PUT', `/database-schema/${tasks}/code`, { ...key, property_id: undefined });
    const later = await Promise.all(ids.map((id) => send('GET', `/v1/pages/${id}`)));
    expect(later).toMatchObject(
      ['T-1', { display: 'T-7' }, { display: 'T-8' }].map((code) => ({ properties: { code } })),
    );
  });

  it('of a two-way relation bring the reverse property with the same links', async () => {
    const config = { visible_properties: ['title'] };
    // A view that lists its columns has to exist before the relation, as the reverse property is
    // added to that list.
    await send('POST', `/database-views/${projects}`, { name: 'Table', view_type: 'table', config });
    const { schema, related_database_ids } = await createRelation({ two_way: true, synced_property_name: 'Its tasks' });
    expect(related_database_ids).toEqual([projects]);
    // `projects` had no properties before, so the first entry is the reverse one. Each side names
    // the other in `to_property_id`.
    const reverse = (await send('GET', `/database-schema/${projects}`)).schemas[0];
    expect(reverse).toMatchObject({
      property_name: 'Its tasks',
      property_config: { database_id: tasks, two_way: true, to_property_id: schema.property_id },
    });
    const reverseId = reverse?.property_id ?? '';
    expect(schema.property_config).toMatchObject({ to_property_id: reverseId, synced_property_id: reverseId });
    expect((await send('GET', `/database-views/${projects}`)).views).toMatchObject([
      { config: { visible_properties: ['title', reverseId] } },
    ]);

    const [task] = await createRows(tasks, 1);
    const [project] = await createRows(projects, 1);
    const link = { property_id: schema.property_id, pairs: [{ from_page_id: task, to_page_id: project }] };
    await send('POST', '/database-schema/relations/links', { ...link, action: 'add' });
    // The link was added from the side of the tasks. The reverse property shows it the other way
    // round, and removing it there removes it here as well.
    expect(await linked(reverseId)).toEqual([{ from: project, to: task }]);
    const back = { property_id: reverseId, pairs: [{ from_page_id: project, to_page_id: task }] };
    await send('POST', '/database-schema/relations/links', { ...back, action: 'remove' });
    expect(await linked(schema.property_id)).toEqual([]);
    await send('POST', '/database-schema/relations/links', { ...link, action: 'add' });

    // Deleting one side leaves the other with its links.
    const { receipt } = await send('DELETE', `/database-schema/${tasks}/${schema.property_id}`);
    expect(receipt).toMatchObject({ related_database_ids: [projects] });
    expect((await send('GET', `/database-schema/${projects}`)).schemas[0]?.property_config.two_way).toBe(false);
    expect(await linked(reverseId)).toEqual([{ from: project, to: task }]);
  });

  // The first formula names the column bare, the second in quotes. The new name `Part of` has a
  // space, so the bare form turns into `prop("Part of")`, while the quoted one only gets another
  // text. The reverse property is renamed through `synced_property_name` on this side.
  it('are followed by the formulas that name them when they get another name, also from the other side', async () => {
    const { schema } = await createRelation({ two_way: true, synced_property_name: 'Tasks' });
    const formulas = [
      [tasks, 'length(Project)'],
      [projects, 'count("Tasks")'],
    ];
    for (const [database_id, expression] of formulas) {
      const formula = { property_id: 'size', property_type: 'formula', property_config: { expression } };
      await send('POST', '/database-schema/', { database_id, ...formula });
    }
    await send('PUT', `/database-schema/${tasks}/${schema.property_id}`, {
      property_name: 'Part of',
      property_config: { ...schema.property_config, synced_property_name: 'Steps' },
    });
    const expressionIn = async (database: string) =>
      (await send('GET', `/database-schema/${database}`)).schemas.at(-1)?.property_config.expression;
    expect(await expressionIn(tasks)).toBe('length(prop("Part of"))');
    expect(await expressionIn(projects)).toBe('count("Steps")');
  });

  it('of a relation pass their links from a row to its copy and its template, and on to the rows made from that', async () => {
    const { property_id } = (await createRelation({ two_way: true })).schema;
    const [[task], [project]] = [await createRows(tasks, 1), await createRows(projects, 1)];
    const pairs = [{ from_page_id: task, to_page_id: project }];
    await send('POST', '/database-schema/relations/links', { property_id, action: 'add', pairs });
    // `duplicated_from` marks the new page as a copy of the task; no link is sent along.
    const copied = { type: 'database_row', database_id: tasks, properties: { metadata: { duplicated_from: task } } };
    await send('POST', '/v1/pages', copied);
    const template = await send('POST', `/v1/templates/${task}/create-template`);
    await send('POST', `/v1/templates/${template.id}/instantiate`, { parentId: tasks });
    await send('POST', '/v1/database-rows', { databaseId: tasks, rows: [{}, {}], templateId: template.id });
    const linkCounts = async (databaseId: string) => {
      type Rows = { rows: Array<{ computed: Record<string, { value: unknown[] }> }> };
      const { rows } = await anna.send<Rows>('POST', '/v1/database-query', { scope: 'database', databaseId });
      return rows.flatMap(({ computed }) => Object.values(computed).map(({ value }) => value.length));
    };
    // Five tasks hold one link each: the original, its copy, the page made from the template and
    // the two rows of the batch. The template itself is not among the rows of the query. The
    // project sees the same five links from its side.
    expect(await linkCounts(tasks)).toEqual([1, 1, 1, 1, 1]);
    expect(await linkCounts(projects)).toEqual([5]);
  });

  // While the property is a text, its reverse goes on working: the link to `task` is taken away,
  // one to `other` is added and the column is called Work. Turning the property back into a
  // relation must pick up that column with its links and its new name, not make a second one from
  // `synced_property_name`.
  it('of a relation that was a text for a while have one column on the other side, with the links that it shows', async () => {
    const { schema } = await createRelation({ two_way: true });
    const place = `/database-schema/${tasks}/${schema.property_id}`;
    const reverseId = String(schema.property_config.to_property_id);
    const [[task, other], [project]] = [await createRows(tasks, 2), await createRows(projects, 1)];
    const change = (action: string, to: string | undefined) =>
      send('POST', '/database-schema/relations/links', {
        property_id: reverseId,
        action,
        pairs: [{ from_page_id: project, to_page_id: to }],
      });
    await change('add', task);
    await send('PUT', place, { property_type: 'text', property_config: {} });
    await change('remove', task);
    await change('add', other);
    await send('PATCH', `/database-schema/${projects}/${reverseId}`, { name: 'Work' });
    const relation = { database_id: projects, two_way: true, synced_property_name: 'Its tasks' };
    await send('PUT', place, { property_type: 'relation', property_config: relation });
    await send('PATCH', place, { name: 'Goal' });
    expect((await send('GET', `/database-schema/${projects}`)).schemas).toMatchObject([
      {
        property_id: reverseId,
        property_name: 'Work',
        property_config: { two_way: true, to_property_id: schema.property_id, synced_property_name: 'Goal' },
      },
    ]);
    expect(await linked(schema.property_id)).toEqual([{ from: other, to: project }]);
    await change('remove', other);
    expect(await linked(schema.property_id)).toEqual([]);
  });

  it('of a relation become two-way later, one-way again, and can point elsewhere', async () => {
    const { schema } = await createRelation({});
    const [task] = await createRows(tasks, 1);
    const [project] = await createRows(projects, 1);
    const pairs = [{ from_page_id: task, to_page_id: project }];
    await send('POST', '/database-schema/relations/links', { property_id: schema.property_id, action: 'add', pairs });
    const save = (config: object) =>
      send('PUT', `/database-schema/${tasks}/${schema.property_id}`, {
        property_name: 'Project',
        property_type: 'relation',
        property_config: { database_id: projects, ...config },
      });

    // The link existed before there was another side, and the new reverse property shows it at
    // once. With no name given for it, it is called like the database, Tasks.
    const saved = await save({ two_way: true });
    expect(await linked(String(saved.schema.property_config.to_property_id))).toEqual([{ from: project, to: task }]);
    expect((await send('GET', `/database-schema/${projects}`)).schemas[0]?.property_name).toBe('Tasks');
    // Going back to one way removes the reverse property but keeps the link on this side.
    await save({ two_way: false });
    expect((await send('GET', `/database-schema/${projects}`)).schemas).toEqual([]);
    expect(await linked(schema.property_id)).toHaveLength(1);
    // What refers to the other side finds it again when it comes back.
    const change = (two_way: boolean) =>
      send('PATCH', `/database-schema/${tasks}/${schema.property_id}`, { config: { two_way, relation_type: null } });
    const { to_property_id } = (await change(true)).schema.property_config;
    await change(false);
    expect((await change(true)).schema.property_config).toMatchObject({ to_property_id });
    await save({ database_id: tasks });
    expect(await linked(schema.property_id)).toEqual([]);
  });
});

// Three views: two tables with a list of columns and a board without one. `budget` joins both
// lists, while `made` has a system type and stays out.
it('adds a new property to the tables that list their columns, and to them alone', async () => {
  const config = { visible_properties: ['title'] };
  for (const view_type of ['table', 'board', 'table']) {
    await send('POST', `/database-views/${tasks}`, { view_type, ...(view_type === 'table' && { config }) });
  }
  for (const [property_id, property_type] of Object.entries({ budget: 'number', made: 'created_time' }))
    await send('POST', '/database-schema/', { database_id: tasks, property_id, property_type });
  const listing = (shown?: string[]) => ({
    config: expect.objectContaining(shown ? { visible_properties: shown } : {}),
  });
  const { views } = await send('GET', `/database-views/${tasks}`);
  expect(views).toMatchObject([listing(['title', 'budget']), listing(), listing(['title', 'budget'])]);
});

// The second view has the lower `view_order`, 10 against 20, so it is listed first although it is
// newer. It also takes the default from the first one.
it('keeps the views of a database: merged settings, one default, in their order', async () => {
  const create = async (body: object) => (await send('POST', `/database-views/${tasks}`, body)).view as Answer;
  const first = await create({ name: 'All', config: { view_order: 20, icon: '📋' }, is_default: true });
  const second = await create({ name: 'Board', view_type: 'board', config: { view_order: 10 }, is_default: true });
  // Only one key of `config` is sent; `icon` and `view_order` must stay beside it. The empty lists
  // of `query` were filled in on creation.
  const { view } = await send('PUT', `/database-views/view/${first.id}`, { config: { visible_properties: ['title'] } });
  expect(view).toMatchObject({
    config: { icon: '📋', view_order: 20, visible_properties: ['title'] },
    query: { filter: [], sorts: [], groups: [] },
  });
  expect((await send('GET', `/database-views/${tasks}`)).views).toMatchObject([
    { id: second.id, is_default: true },
    { id: first.id, is_default: false },
  ]);
  const unknown = { name: 'Cards', view_type: 'kanban' };
  for (const [method, path] of [
    ['POST', tasks],
    ['PUT', `view/${second.id}`],
  ])
    expect((await anna.api(`/database-views/${path}`, { method, body: unknown })).status).toBe(400);
  await send('DELETE', `/database-views/view/${second.id}`);
  expect((await send('GET', `/database-views/${tasks}`)).views).toHaveLength(1);
});

// Neither request has an id, so it is the lock and the check behind `if_none` that keep a second
// view from being made.
it('gives two windows that open a database without views the same first view', async () => {
  const open = () => send('POST', `/database-views/${tasks}`, { if_none: true, is_default: true });
  const [one, other] = await Promise.all([open(), open()]);
  expect(other).toEqual(one);
  expect((await send('GET', `/database-views/${tasks}`)).views).toEqual([one.view]);
});

// The same id for the same database gives the stored view again. For another database it is a
// conflict, since one id cannot stand for two views.
it('makes one view of a request that is sent again because its reply got lost', async () => {
  const body = { id: crypto.randomUUID(), name: 'All' };
  const { view } = await send('POST', `/database-views/${tasks}`, body);
  expect((await send('POST', `/database-views/${tasks}`, body)).view).toEqual(view);
  const reply = await anna.api(`/database-views/${projects}`, { method: 'POST', body });
  expect(reply.status).toBe(409);
});

it('keeps the settings of a view that another window has changed meanwhile', async () => {
  const { view } = await send('POST', `/database-views/${tasks}`, { name: 'All', format: { row_height: 'medium' } });
  const save = async (body: object) => (await send('PUT', `/database-views/view/${(view as Answer).id}`, body)).view;
  // Both windows started from the medium height.
  await save({ format: { row_height: 'tall' }, changed_keys: ['row_height'] });
  const sorts = [{ property_id: 'title', direction: 'desc' }];
  // This window still holds the medium height and sends it, but names only `wrap_cells` and
  // `sorts` as changed, so the tall height stays. One list of keys serves `format` and `query`
  // together.
  const second = { format: { row_height: 'medium', wrap_cells: true }, query: { filter: [], sorts, groups: [] } };
  expect(await save({ ...second, changed_keys: ['wrap_cells', 'sorts'] })).toMatchObject({
    format: { row_height: 'tall', wrap_cells: true },
    query: { sorts },
  });
  // Each has made another column wide, and hidden another one.
  await save({ format: { column_widths: { title: 300 } }, visible_properties: ['note', 'area', 'due'] });
  const changed_from = {
    column_widths: { from: { title: 300 }, sent: [] },
    visible_properties: { from: ['note', 'area', 'due'], sent: [] },
  };
  const change = async (own: object, visible_properties: string[]) =>
    save({
      format: { column_widths: { title: 300, ...own } },
      ...{ visible_properties, changed_keys: ['column_widths'], changed_from },
    });
  // The first window widens `note` and hides `due`; the second widens `area` and hides `note`.
  // Both started from note, area and due, so only `area` is left visible, and `due` in the second
  // list does not bring it back. All three widths are kept.
  await change({ note: 90 }, ['note', 'area']);
  expect(await change({ area: 80 }, ['area', 'due'])).toMatchObject({
    format: { column_widths: { title: 300, note: 90, area: 80 } },
    config: { visible_properties: ['area'] },
  });
  // Without `changed_keys` a sent `format` replaces the stored one whole, so the widths are gone.
  // A save of only the name leaves it alone.
  expect(await save({ format: { card_size: 'large' } })).toMatchObject({ format: { card_size: 'large' } });
  expect(((await save({ name: 'Whole' })) as Answer).format).toEqual({ card_size: 'large' });
});

it('leaves no view filtered, sorted or colored by a property that is deleted', async () => {
  for (const property_id of ['area', 'note'])
    await send('POST', '/database-schema/', { database_id: tasks, property_id });
  // The value is `area` in each rule, also in the one for `note`, which shows that only the
  // property of a rule decides whether it goes.
  const rule = (property: string) => ({ property, condition: 'equals', value: 'area' });
  // The first entry is a group whose one rule is about `area`; it has to vanish with that rule and
  // not stay behind empty.
  const filters = [{ operator: 'or', filters: [rule('area')] }, rule('area'), rule('note')];
  // A color rule keeps its condition under `filter` or under `query`, and both forms have to be
  // found. The blue one is left.
  const colorRules = [
    { color: 'red', filter: rule('area') },
    { color: 'green', query: rule('area') },
    { color: 'blue', filter: rule('note') },
  ];
  await send('POST', `/database-views/${tasks}`, {
    query: { filter: { operator: 'and', filters }, sorts: [{ property_id: 'area' }, { property_id: 'note' }] },
    format: { conditional_color_rules: colorRules },
  });
  await send('DELETE', `/database-schema/${tasks}/area`);
  expect((await send('GET', `/database-views/${tasks}`)).views).toMatchObject([
    {
      query: { filter: { operator: 'and', filters: [rule('note')] }, sorts: [{ property_id: 'note' }] },
      format: { conditional_color_rules: colorRules.slice(2) },
    },
  ]);
});

it('lets formulas and the filters, color rules and groups of its views follow an option that gets another name', async () => {
  const property = { database_id: tasks, property_id: 'area', property_name: 'Area', property_type: 'select' };
  const save = (method: string, path: string, ...names: string[]) =>
    send(method, `/database-schema/${path}`, {
      ...property,
      property_config: { options: names.map((name, index) => ({ id: `option_${index}`, name, color: 'red' })) },
    });
  await save('POST', '', 'North', 'South', 'East');
  // Builds the input and, with the two names exchanged, the expected result. The rule on `title`
  // and the id `option_1` are fixed, as they must not change.
  const settings = (south: string, east: string) => {
    const one = { property: 'area', condition: 'equals', value: south };
    const several = { property: 'area', condition: 'contains_any', value: [east, 'option_1'] };
    const other = { property: 'title', condition: 'equals', value: 'South' };
    const filter = { operator: 'and', filters: [other, { operator: 'or', filters: [one, several] }] };
    // What follows depends on the property that a list belongs to: the chart groups belong to
    // `area` and change, the timeline groups belong to `title` and stay. A group key joins one
    // value per group with `|`, so in `South|South` only the second part, for `area`, is renamed.
    return {
      query: { filter, groups: [{ property_id: 'title' }, { property_id: 'area' }] },
      format: {
        conditional_color_rules: [{ color: 'red', filter: one }],
        x_axis_property: 'area',
        hidden_chart_groups: [south, 'Empty'],
        timeline_group_by_property: 'title',
        collapsed_timeline_groups: ['South'],
        collapsed_group_keys: ['South', `South|${south}`],
      },
    };
  };
  const property_config = { expression: 'if(Area = "South", 1, 0)' };
  await send('POST', '/database-schema/', {
    database_id: tasks,
    property_id: 'count',
    property_type: 'formula',
    property_config,
  });
  await send('POST', `/database-views/${tasks}`, { name: 'All', ...settings('South', 'East') });
  // Two options that change their names with each other.
  await save('PUT', `${tasks}/area`, 'North', 'East', 'South');
  // South becomes East and East becomes South in one save. Replacing one name after the other
  // would turn both into the same; each must be replaced once.
  expect((await send('GET', `/database-views/${tasks}`)).views).toMatchObject([settings('East', 'South')]);
  const { schemas } = await send('GET', `/database-schema/${tasks}`);
  expect(schemas.at(-1)?.property_config.expression).toBe('if(Area = "East", 1, 0)');
});

it('lets everything that names an option follow it, also where rollups show it', async () => {
  // Customers reach the option only through a chain: the relation leads to the tasks, the rollup
  // shows their `state`, and the formula and the view compare with what the rollup shows. They
  // have to follow a new name given in the other database.
  const customers = String((await send('POST', '/v1/pages', { title: 'Customers', type: 'database' })).id);
  const add = (database_id: string, property_id: string, property_type: string, property_config: object) =>
    send('POST', '/database-schema/', {
      database_id,
      property_id,
      property_name: property_id,
      property_type,
      property_config,
    });
  const state = (name: string) => ({ options: [{ id: 'option_sent', name, color: 'red' }] });
  await add(tasks, 'state', 'select', state('Sent'));
  // The label says Sent too, but it is not the option and must stay, while the option in `value`
  // and the column in the placeholder change.
  const button = (column: string, option: string) => ({
    label: 'Sent',
    action: { type: 'set_property', target_property_id: 'state', value: option, note: `{{property.${column}}}` },
  });
  await add(tasks, 'send', 'button', button('State', 'Sent'));
  // This button becomes a text at once. Its settings are still kept up, so that it has the present
  // names when it becomes a button again further down.
  await add(tasks, 'past', 'button', button('State', 'Sent'));
  await send('PATCH', `/database-schema/${tasks}/past`, { type: 'text' });
  await add(customers, 'tasks', 'relation', { database_id: tasks });
  const rollup = { relation_property_id: 'tasks', rollup_property_id: 'state', function: 'show_unique' };
  await add(customers, 'states', 'rollup', rollup);
  await add(customers, 'owes', 'formula', { expression: 'contains(states, "Sent")' });
  const view = (value: string) => ({
    query: { filter: { operator: 'and', filters: [{ property: 'states', condition: 'equals', value }] } },
    format: {
      conditional_color_rules: [{ color: 'red', filter: { property: 'states', condition: 'contains', value } }],
    },
  });
  await send('POST', `/database-views/${customers}`, { name: 'Sent', ...view('Sent') });
  // The page that `add_page` makes has the title Sent as well, which is not the option and must
  // not be renamed.
  const automation = (value: string) => ({
    conditions: { rules: [{ property: 'state', condition: 'equals', value }] },
    actions: [
      { type: 'edit_property', config: { property_id: 'state', value } },
      { type: 'add_page', config: { properties: { title: 'Sent', state: value } } },
    ],
  });
  await send('POST', `/database-automations/${tasks}`, automation('Sent'));

  const board = { name: 'Plan', view_type: 'board', format: { group_by_property: 'state' } };
  await send('POST', `/database-views/${tasks}`, board);
  await send('POST', `/database-views/${tasks}`, { ...board, name: 'All', view_type: 'table' });
  // Readers in the same database come without `place`, those in another one carry its title.
  // `past` is missing, as it is a text at this time, and so is the table view, although it stores
  // the same grouping as the board.
  expect(await send('GET', `/database-schema/${tasks}/state/readers`)).toEqual({
    readers: [
      { type: 'button', name: 'send' },
      { type: 'rollup', name: 'states', place: 'Customers' },
      { type: 'formula', name: 'owes', place: 'Customers' },
      { type: 'automation', name: 'Untitled automation' },
      { type: 'view', name: 'Plan' },
    ],
  });
  const elsewhere = [
    { type: 'relation', name: 'tasks', place: 'Customers' },
    { type: 'rollup', name: 'states', place: 'Customers' },
    { type: 'formula', name: 'owes', place: 'Customers' },
  ];
  // For a whole database only what reads it from outside counts, so its own button, view and
  // automation are not listed.
  expect(await send('GET', `/v1/pages/${tasks}/readers`)).toEqual({ readers: elsewhere });
  expect(await send('GET', `/v1/pages/${customers}/readers`)).toEqual({ readers: [] });
  await send('PATCH', `/database-schema/${tasks}/state`, {
    name: 'Stage',
    options: { option_sent: { name: 'Posted' } },
  });
  const configOf = async (database: string, id: string) => {
    const { schemas } = await send('GET', `/database-schema/${database}`);
    return schemas.find(({ property_id }) => property_id === id)?.property_config;
  };
  expect(await configOf(tasks, 'send')).toEqual(button('Stage', 'Posted'));
  await send('PATCH', `/database-schema/${tasks}/past`, { type: 'button' });
  expect(await configOf(tasks, 'past')).toMatchObject(button('Stage', 'Posted'));
  expect(await configOf(customers, 'owes')).toEqual({ expression: 'contains(states, "Posted")' });
  expect((await send('GET', `/database-views/${customers}`)).views).toMatchObject([
    { name: 'Sent', ...view('Posted') },
  ]);
  expect((await send('GET', `/database-automations/${tasks}`)).automations).toMatchObject([automation('Posted')]);
});

it('goes on finding and setting the same options when their column becomes one of texts', async () => {
  const add = (property_id: string, property_type: string, property_config: object) =>
    send('POST', '/database-schema/', {
      database_id: tasks,
      property_id,
      property_name: property_id,
      property_type,
      property_config,
    });
  const option = (id: string, name: string) => ({ id, name, color: 'red' });
  // The third option is called `Home, Sent`, a name with a comma that looks like two other
  // options. It must stay one value in the filters below.
  await add('tags', 'multi_select', { options: [option('a', 'Sent'), option('b', 'Home'), option('c', 'Home, Sent')] });
  const view = (sent: string, ...others: string[]) => {
    const rules = [sent, [sent, ...others]].map((value) => ({ property: 'tags', condition: 'contains_any', value }));
    return {
      query: { filter: { operator: 'and', filters: rules }, sorts: [{ property_id: 'tags' }] },
      format: { conditional_color_rules: [{ color: 'red', filter: rules[0] }] },
    };
  };
  const button = (value: string) => ({ action: { type: 'set_property', target_property_id: 'tags', value } });
  const automation = (value: string) => ({
    conditions: { rules: [{ property: 'tags', condition: 'contains', value }] },
    actions: [{ type: 'edit_property', config: { property_id: 'tags', value } }],
  });
  await send('POST', `/database-views/${tasks}`, { name: 'All', ...view('a', 'b', 'Home, Sent') });
  await send('POST', `/database-automations/${tasks}`, automation('a'));
  await add('go', 'button', button('a, b'));
  await send('PATCH', `/database-schema/${tasks}/tags`, { options: { a: { name: 'Posted' } } });
  // Made after the option was renamed to Posted, the formula still uses its earlier name, in lower
  // case. It stands untouched until the column changes its type.
  await add('isSent', 'formula', { expression: 'contains(tags, "sent")' });
  const settings = async () => {
    const { schemas } = await send('GET', `/database-schema/${tasks}`);
    const { views } = await send('GET', `/database-views/${tasks}`);
    const { automations } = await send('GET', `/database-automations/${tasks}`);
    return [views, automations, schemas.slice(-2).map(({ property_config }) => property_config)];
  };
  const expression = 'contains(tags, "sent")';
  expect(await settings()).toMatchObject([
    [view('a', 'b', 'Home, Sent')],
    [automation('a')],
    [button('a, b'), { expression }],
  ]);

  // Texts have no option ids. Each id has to give way to the present name of its option, so `a`
  // becomes Posted and `a, b` becomes `Posted, Home`, and the formula trades the earlier name for
  // the present one.
  await send('PATCH', `/database-schema/${tasks}/tags`, { type: 'text' });
  expect(await settings()).toMatchObject([
    [view('Posted', 'Home', 'Home, Sent')],
    [automation('Posted')],
    [button('Posted, Home'), { expression: 'contains(tags, "Posted")' }],
  ]);
});

it('lets the messages of automations follow a column that gets another name', async () => {
  await send('POST', '/database-schema/', { database_id: tasks, property_id: 'area', property_name: 'The "Area"' });
  // The message names the column once by its name, in other case and with quotes, and once by its
  // id. Only the name is replaced; `{{property.area}}` stays as it is.
  const draft = (name: string) => ({
    name: 'Tell',
    triggers: [{ type: 'page_added', config: {} }],
    actions: [
      { type: 'send_notification', config: { message: `{{page.title}}: {{property.${name}}}, {{property.area}}` } },
    ],
  });
  await send('POST', `/database-automations/${tasks}`, draft('the "area"'));
  await send('PUT', `/database-schema/${tasks}/area`, { property_name: 'Region' });
  expect((await send('GET', `/database-automations/${tasks}`)).automations).toMatchObject([draft('Region')]);
});

it('keeps automations, with whatever else a newer client stores in them', async () => {
  const draft = {
    name: 'Tidy up',
    status: 'active',
    triggers: [{ id: 't', type: 'page_added', config: {} }],
    color: 'red',
  };
  const created = (await send('POST', `/database-automations/${tasks}`, draft)).automation as Answer;
  expect(created).toMatchObject({ ...draft, database_id: tasks, trigger_match: 'any', execution_enabled: false });
  const path = `/database-automations/automation/${created.id}`;
  // Two windows change one field each.
  await send('PUT', path, { status: 'paused' });
  // The second request must not undo the pause of the first. The `id` in its body is ignored, as
  // the comparison with `created` shows.
  await send('PUT', path, { name: 'Tidy', id: 'other' });
  expect((await send('GET', `/database-automations/${tasks}`)).automations).toEqual([
    { ...created, name: 'Tidy', status: 'paused', updated_at: expect.any(String) },
  ]);
  expect((await send('GET', `${path}/runs`)).runs).toEqual([]);
  for (const method of ['GET', 'PUT', 'DELETE']) {
    expect((await ben.api(path, { method, ...(method === 'PUT' ? { body: draft } : {}) })).status).toBe(404);
  }
  await send('DELETE', path);
  expect((await send('GET', `/database-automations/${tasks}`)).automations).toEqual([]);
});

it('names the author of each comment to everybody who may read the page', async () => {
  const [row = ''] = await createRows(tasks, 1);
  // Done as the service, not as either user. With no creator on the row, the authors below cannot
  // come from it and have to come from the comments themselves.
  await server.context.database.asService((service) =>
    service.query('update talvo_mindra.blocks set created_by = null where id = $1', [row]),
  );
  // A comment on a cell is filed under a key made of database, row and property, while `page_id`
  // holds the row. That is why the same two comments are found by block and by page.
  const key = `database-cell:${tasks}:${row}:status`;
  const comment = `insert into talvo_mindra.comments (block_id, page_id, content) values ($1, $2, $3)`;
  await sql((query) => query.query(comment, [key, row, 'Looks good']));
  await sql((query) => query.query(comment, [key, row, 'Thanks']), ben);

  const author = (user: TestUser) => ({ id: user.id, email: user.email });
  const expected = [
    { content: 'Looks good', author: author(anna) },
    { content: 'Thanks', author: author(ben) },
  ];
  expect(await send('GET', `/v1/comments/block/${encodeURIComponent(key)}`, undefined, ben)).toMatchObject(expected);
  expect(await send('GET', `/v1/comments/page/${row}`)).toMatchObject(expected);
  // Has no `where`, and yet only the comment of the second user changes, because the statement
  // runs under that user's identity.
  await sql((query) => query.query(`update talvo_mindra.comments set content = 'Changed'`), ben);
  expect(await send('GET', `/v1/comments/page/${row}`)).toMatchObject([expected[0], { content: 'Changed' }]);
});

it('lets nobody touch the database of somebody else', async () => {
  const { schema } = await createRelation({});
  const [task] = await createRows(tasks, 1);
  const view = (await send('POST', `/database-views/${tasks}`, { name: 'All' })).view as Answer;
  const property = { property_name: 'Mine', property_type: 'text', property_id: 'mine' };
  // The link in the last attempt joins a task to itself, which is not a valid pair for the owner
  // either. The answer is still 404 and not 400, so access is decided before the pairs.
  const attempts: Array<[method: string, path: string, body?: object]> = [
    ['GET', `/database-schema/${tasks}`],
    ['POST', '/database-schema', { ...property, database_id: tasks }],
    ['PUT', `/database-schema/${tasks}/${schema.property_id}`, property],
    ['PUT', `/database-schema/${tasks}/reorder`, { properties: [property] }],
    ['DELETE', `/database-schema/${tasks}/${schema.property_id}`],
    ['GET', `/database-views/${tasks}`],
    ['POST', `/database-views/${tasks}`, { name: 'Mine' }],
    ['PUT', `/database-views/view/${view.id}`, { name: 'Mine' }],
    ['DELETE', `/database-views/view/${view.id}`],
    [
      'POST',
      '/database-schema/relations/links',
      { property_id: schema.property_id, action: 'add', pairs: [{ from_page_id: task, to_page_id: task }] },
    ],
  ];
  for (const [method, path, body] of attempts) {
    expect((await ben.api(path, { method, body })).status, `${method} ${path}`).toBe(404);
  }
  // A status alone would not show that nothing was written, so the owner's view and property are
  // read again after the attempts.
  expect((await send('GET', `/database-views/${tasks}`)).views).toMatchObject([{ name: 'All' }]);
  expect((await send('GET', `/database-schema/${tasks}`)).schemas).toEqual([schema]);
});
