/*
 * Runs the row query route, and the routes that write rows and schemas, against a real test server
 * whose clock stands still. The server and the two users last for the whole run, while each test
 * gets a new database, so that rows of one test do not turn up in another. A test usually adds
 * rows through the API, or changes them by SQL past the routes, then asks the query route and
 * compares the titles, ids or computed values in the answer. The access tests depend on which of
 * the two users asks.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { ON_DEVICE } from '../../../src/database/engine/dates/calendar';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { Turns } from '../../workers/turns';
import { computeContext } from './computedRows';

/**
 * At this moment it is Tuesday 10 March in UTC, but still Monday 9 March for a caller more than
 * two hours behind it. The test of the caller's day needs an hour like this one.
 */
const NOW = new Date('2026-03-10T02:00:00Z');

let server: TestServer;
let anna: TestUser;
let ben: TestUser;
/**
 * Id of the database of the running test. The helpers read it when they are called, so they must
 * not be used before the hook below has set it.
 */
let database: string;

// The hook gets 60 seconds instead of the default time, as it starts a whole server and signs up
// two users.
beforeAll(async () => {
  server = await startTestServer({ now: () => NOW });
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
}, 60_000);
afterAll(() => server.close());

/**
 * The part of the answer that the tests look at. The route also sends the limit back.
 */
interface Answer {
  rows: DatabaseRow[];
  pageInfo: { hasMore: boolean; endCursor: string | null; totalCount: number };
}
/**
 * The query is spread last, so a test can replace the scope or the database id. A refused request
 * rejects, with the status in the message.
 */
const ask = (query: object, user = anna) =>
  user.send<Answer>('POST', '/v1/database-query', { scope: 'database', databaseId: database, ...query });
const titles = (answer: Answer) => answer.rows.map((row) => row.properties.title);

/**
 * Sends the values as they are, under their property ids, including ids that the schema does not
 * know yet.
 */
const addRow = (properties: object, user = anna) =>
  user.send<DatabaseRow>('POST', '/v1/blocks', { type: 'database_row', database_id: database, properties });
/**
 * Changes the tables with the rights of the user but past the route handlers, so a test can prove
 * that the answers do not depend on how a row was written.
 */
const write = (text: string, values: unknown[], user = anna) =>
  server.context.database.asUser({ userId: user.id, email: null }, (sql) => sql.query(text, values));

beforeEach(async () => {
  database = (await anna.send<{ id: string }>('POST', '/v1/pages', { title: 'Tasks', type: 'database' })).id;
  // The id of an option is its name in lower case: rows store "open", people see "Open". This lets
  // a test tell the stored value from the shown one.
  const options = ['Open', 'Done'].map((name) => ({ id: name.toLowerCase(), name }));
  const properties = [
    { property_id: 'title', property_name: 'Name', property_type: 'title', property_position: 0 },
    { property_id: 'status', property_type: 'status', property_config: { options }, property_position: 1 },
    { property_id: 'due', property_type: 'date', property_position: 2 },
    { property_id: 'number', property_type: 'number', property_position: 3 },
  ];
  // Defines all four properties in one call, although the route is named after the order.
  await anna.send('PUT', `/database-schema/${database}/reorder`, { properties });
});

it('filters by the names of options, searches, sorts and groups', async () => {
  await addRow({ title: 'Write', status: 'open', number: 2 });
  await addRow({ title: 'Test', status: 'done', number: 1 });
  await addRow({ title: 'Ship', status: 'open', number: 3 });
  // The filter names the option "Open" while the rows hold "open", so the query has to connect the
  // name with the id.
  const open = { operator: 'and', filters: [{ property: 'status', condition: 'equals', value: 'Open' }] };
  const byNumber = [{ property_id: 'number', direction: 'desc' }];
  expect(titles(await ask({}))).toEqual(['Write', 'Test', 'Ship']);
  expect(titles(await ask({ filters: open, sorts: byNumber }))).toEqual(['Ship', 'Write']);
  // Spaces around the text and its case must not matter.
  expect(titles(await ask({ search: ' DONE ' }))).toEqual(['Test']);
  // Descending groups follow the order of the options, not the alphabet: Done is the second option
  // and so comes first. Within Open the numbers 3 and 2 give Ship, then Write.
  expect(titles(await ask({ groups: [{ property_id: 'status', direction: 'desc' }], sorts: byNumber }))).toEqual([
    'Test',
    'Ship',
    'Write',
  ]);
});

it('shows a formula that is too much work as an error in its cells, and refuses to filter by it', async () => {
  const twenty = `"${'a'.repeat(20)}"`;
  // Each of the two inner replacements puts 20 letters in place of one, so 20 letters grow to 400
  // and then 8,000. The outer one doubles them to 16,000.
  const slow = `length(replace(replace(replace(${twenty}, "a", ${twenty}), "a", ${twenty}), "a", "bb"))`;
  // The array turns into text joined by commas, which makes 20,000 arguments for the sum. The
  // formula stays valid and is merely far too much work.
  const formulas = { slow: `sum(${Array(20_000).fill(slow)})`, double: 'number * 2' };
  const properties = Object.entries(formulas).map(([property_id, expression]) => ({
    property_id,
    property_type: 'formula',
    property_config: { expression },
  }));
  await anna.send('PUT', `/database-schema/${database}/reorder`, { properties });
  await addRow({ number: 2 });
  // The limit fails the one cell and not the row: the other formula still gives 2 * 2 = 4.
  expect((await ask({})).rows[0]?.computed).toEqual({
    slow: { error: expect.stringContaining('takes too long') },
    double: { value: 4 },
  });
  // A cell can show an error, but a filter needs a value to decide about the row, so the whole
  // query fails.
  await expect(ask({ filters: [{ property: 'slow', condition: 'is_empty' }] })).rejects.toThrow('422');
});

it('gives the same order when the sort is too long for the main thread', async () => {
  await addRow({ title: 'Write', status: 'open', number: 2 });
  await addRow({ title: 'Test', status: 'done', number: 1 });
  await addRow({ title: 'Ship', status: 'open', number: 3 });
  // An attempt that resolves to undefined stands for a sort that did not get done in its turn,
  // which sends the query down its other path. The mock is removed even when the query fails,
  // since it sits on the prototype that the whole server shares.
  const attempt = vi.spyOn(Turns.prototype, 'attempt').mockResolvedValue(undefined);
  const answer = await ask({
    groups: [{ property_id: 'status', direction: 'desc' }],
    sorts: [{ property_id: 'number', direction: 'desc' }],
  }).finally(() => attempt.mockRestore());
  // This must equal the order that the first test expects for the same rows, groups and sorts.
  expect(titles(answer)).toEqual(['Test', 'Ship', 'Write']);
});

it('finds what a row shows, and nothing that only the storage knows', async () => {
  await addRow({
    title: 'Write',
    due: { start: '2026-03-09T10:30:00.000Z', reminder: 'none' },
    number: 12,
    price: 1234.5,
  });
  await addRow({
    title: 'Ship',
    files: [{ id: 'f1', name: 'Plan.pdf', url: 'https://example.com/media/77.pdf', mime_type: 'application/pdf' }],
  });
  // The files and the price get their definitions after the rows were written. From then on the
  // price is found both as "$1,234.50", the way its format shows it, and as the plain number.
  await anna.send('PUT', `/database-schema/${database}/reorder`, {
    properties: [
      { property_id: 'files', property_type: 'files', property_position: 9 },
      { property_id: 'price', property_type: 'number', property_config: { format: 'dollar', precision: 2 } },
    ],
  });
  const find = async (search: string) => titles(await ask({ search }));
  expect(await find('plan')).toEqual(['Ship']);
  expect(await find('12')).toEqual(['Write']);
  expect(await find('march 9')).toEqual(['Write']);
  // The second argument of expect names the text that failed, as the loop would hide it otherwise.
  for (const shown of ['2026-03-09', '10:30:00 AM', '$1,234.50', '1234.5'])
    expect(await find(shown), shown).toEqual(['Write']);
  // Times and ids of the row itself, reminders, addresses of files.
  for (const hidden of [anna.id, 'none', 'application', '77']) expect(await find(hidden), hidden).toEqual([]);
});

it('knows which day it is for the caller', async () => {
  await addRow({ title: 'Monday', due: { start: '2026-03-09' } });
  await addRow({ title: 'Tuesday', due: { start: '2026-03-10' } });
  const today = { operator: 'and', filters: [{ property: 'due', condition: 'today' }] };
  // The offset counts minutes behind UTC, as in JavaScript dates. 300 means UTC-5, where the clock
  // shows 21:00 on Monday 9 March.
  expect(titles(await ask({ filters: today, timezoneOffsetMinutes: 300 }))).toEqual(['Monday']);
  // -60 means UTC+1, where it is already 03:00 on Tuesday 10 March.
  expect(titles(await ask({ filters: today, timezoneOffsetMinutes: -60 }))).toEqual(['Tuesday']);
});

describe('page by page', () => {
  // Follows the cursors in pages of ten until no more rows are promised, and returns the ids in
  // the order read. The callback runs between two pages, but not after the last.
  const readAll = async (query: object, between: (read: string[]) => Promise<unknown>) => {
    const read: string[] = [];
    for (let cursor: string | null = null; ; ) {
      const answer: Answer = await ask({ ...query, limit: 10, cursor });
      read.push(...answer.rows.map((row) => row.id));
      if (!answer.pageInfo.hasMore) return read;
      // A page that promises more must be full, even if rows in its range were deleted meanwhile.
      expect(answer.rows).toHaveLength(10);
      cursor = answer.pageInfo.endCursor;
      await between(read);
    }
  };

  it('gives each row once while rows are added, edited, moved and deleted', async () => {
    const ids: string[] = [];
    for (let index = 0; index < 45; index++) ids.push((await addRow({ title: `Row ${index}`, number: index % 7 })).id);
    const deleted = new Set<string>();
    // Sorting by the last edit makes each write below move a row, which is the hardest case for
    // paging.
    const query = { sorts: [{ property_id: 'last_edited_time', direction: 'desc' }] };
    const read = await readAll(query, async (known) => {
      // Rows added during the reading are not in this list, so the edits and deletions touch only
      // the first 45.
      const unread = ids.filter((id) => !known.includes(id) && !deleted.has(id));
      // An edited row moves to the front of this order, where it was read already.
      for (const id of [known[0], unread[0]]) {
        await write(`update talvo_mindra.blocks set properties = properties || '{"number": 99}' where id = $1`, [id]);
      }
      // The ids are in order of creation and the query starts with the newest edit, so the last
      // unread id is close to being read next. Deleting it tests the very next page.
      const [gone = ''] = unread.slice(-1);
      deleted.add(gone);
      await write('update talvo_mindra.blocks set in_trash = true where id = $1', [gone]);
      await addRow({ title: 'New' });
    });
    // Guards the test itself: with fewer deletions it would prove little.
    expect(deleted.size).toBeGreaterThan(2);
    expect(new Set(read).size).toBe(read.length);
    // The rows named New are not among these ids, so this also demands that rows added later do
    // not join a reading that has begun.
    expect([...read].sort()).toEqual(ids.filter((id) => !deleted.has(id)).sort());
  });

  it('goes on after a restart of the server', async () => {
    // The numbers 0, 1 and 2 fall on 9, 8 and 8 rows. The first page of ten therefore ends inside
    // the rows that share number 1, where an unstable order of equal values would lose or repeat
    // rows.
    for (let index = 0; index < 25; index++) await addRow({ title: `Row ${index}`, number: index % 3 });
    const query = { sorts: [{ property_id: 'number', direction: 'asc' }] };
    const forgotten = (cursor: string) => {
      const place = JSON.parse(Buffer.from(cursor, 'base64url').toString());
      return Buffer.from(JSON.stringify({ ...place, answer: 'of an earlier run' })).toString('base64url');
    };
    const first = await ask({ ...query, limit: 10 });
    const second = await ask({ ...query, limit: 100, cursor: forgotten(first.pageInfo.endCursor ?? '') });
    // 25 different ids from 10 and 15 rows mean that none came twice and none is missing.
    expect(new Set([...first.rows, ...second.rows].map((row) => row.id)).size).toBe(25);
    expect(second.rows).toHaveLength(15);
  });
});

it('never answers with old rows, whichever way they were written', async () => {
  // Each step below changes the row in another way and asks again at once, so any rows kept from
  // the step before would show.
  const row = await addRow({ title: 'First' });
  const seen = async () => titles(await ask({}));
  expect(await seen()).toEqual(['First']);
  await anna.send('PUT', `/v1/pages/${row.id}`, { properties: { title: 'Second' } });
  expect(await seen()).toEqual(['Second']);
  // This replaces all the values of the row in the table itself, without a request to the server.
  await write(`update talvo_mindra.blocks set properties = '{"title": "Third"}' where id = $1`, [row.id]);
  expect(await seen()).toEqual(['Third']);
  await anna.send('DELETE', `/v1/pages/${row.id}`);
  expect(await seen()).toEqual([]);
  // Back from the trash, the row must have the title it had when it went there.
  await write('update talvo_mindra.blocks set in_trash = false where id = $1', [row.id]);
  expect(await seen()).toEqual(['Third']);
  await anna.send('DELETE', `/v1/pages/${row.id}?permanent=true`);
  expect(await seen()).toEqual([]);
});

it('keeps all rows in their places while many are moved, added and deleted', async () => {
  const ids: string[] = [];
  for (let index = 0; index < 20; index++) ids.push((await addRow({ title: `Row ${index}` })).id);
  // NaN and Infinity are passed as text, which the cast turns into the special values of the
  // column.
  const place = (id: string | undefined, position: number | string | null) =>
    write('update talvo_mindra.blocks set position = $2::double precision where id = $1', [id, position]);
  const expectOrder = async (limit = 1000) => {
    // The database works out the expected order by itself. NaN and Infinity become null, nulls
    // come last, and equal positions go by time of creation and then id. The slice keeps the first
    // rows up to the limit.
    const [order] = await write(
      `select (array_agg(id order by nullif(nullif(position, 'NaN'), 'Infinity'), created_at, id))[:$2::int] as ids
       from talvo_mindra.blocks where database_id = $1 and type = 'database_row' and not in_trash`,
      [database, limit],
    );
    expect((await ask({ limit })).rows.map((row) => row.id)).toEqual(order?.ids);
  };
  for (const [index, position] of ['NaN', 5, 'NaN', 4].entries()) await place(ids[index], position);
  // The first page comes from the disk, and so many rows at once from memory.
  await expectOrder(2);
  await expectOrder();
  // Moves every third row from the first to the sixteenth. Two of them get position 1, so the time
  // of creation has to decide, and the others cover a negative, a fraction and NaN.
  for (const [index, position] of [3, 1, 'NaN', -2, 1, 0.5].entries()) await place(ids[3 * index], position);
  await expectOrder();
  // Moves rows again that were moved before, now also to null and Infinity, which must sort like
  // NaN.
  for (const [index, position] of [2, null, 'Infinity', 'NaN', 1].entries()) await place(ids[3 * index], position);
  await write('update talvo_mindra.blocks set in_trash = true where id = any($1)', [[ids[6], ids[7], ids[19]]]);
  await addRow({ title: 'Last' });
  await expectOrder();
});

it('shows no row that stops matching while the query runs', async () => {
  const first = await addRow({ title: 'One', number: 1 });
  await addRow({ title: 'Two', number: 2 });
  const all = { limit: 1000 };
  // A limit above that of a quick first page brings the rows into memory, where the later steps
  // need them.
  await ask(all);
  const { map } = Turns.prototype;
  // The replacement serves one call. It lets the real work finish, changes a row that has just
  // matched, and then returns the outdated result. The query inside it gets the real method again.
  vi.spyOn(Turns.prototype, 'map').mockImplementationOnce(async function (this: Turns, items, prepare) {
    const results = await map.call(this, items, prepare);
    await write(`update talvo_mindra.blocks set properties = properties || '{"number": 9}' where id = $1`, [first.id]);
    // Proves that the rows in memory already hold the new number before the outer query goes on.
    expect((await ask(all)).rows[0]?.properties.number).toBe(9);
    return results;
  });
  const filters = [{ property: 'number', condition: 'less_than', value: 5 }];
  // Row One matched with 1 but has 9 when the page is read, so the check at reading must drop it.
  expect(titles(await ask({ filters }))).toEqual(['Two']);
});

it('gives each user only rows that user may see', async () => {
  // Without a creator, the database gives neither user the rights of its owner, and each of them
  // sees their own rows.
  await server.context.database.asService((sql) =>
    sql.query('update talvo_mindra.blocks set created_by = null where id = $1', [database]),
  );
  // Naming Ben in a row gives him nothing until access by person is turned on further down.
  await addRow({ title: 'Of Anna', people: [{ id: ben.id }] });
  await addRow({ title: 'Of Ben' }, ben);
  expect(titles(await ask({}))).toEqual(['Of Anna']);
  const forBen = await ask({}, ben);
  expect(titles(forBen)).toEqual(['Of Ben']);
  // The count must leave out hidden rows too, or it would reveal that they exist.
  expect(forBen.pageInfo.totalCount).toBe(1);

  await anna.send('PUT', `/v1/pages/${database}`, { metadata: { database_access: { access_level: 'restricted' } } });
  expect(titles(await ask({}))).toEqual([]);
  await anna.send('PUT', `/v1/pages/${database}`, {
    metadata: { database_access: { person_property_access_enabled: true, person_property_id: 'people' } },
  });
  await addRow({ title: 'Of nobody yet' });
  // With access by person, Anna's first row belongs to Ben, whom it names. A row that names nobody
  // is still shown to her.
  expect(titles(await ask({}))).toEqual(['Of nobody yet']);

  const own = (await anna.send<{ id: string }>('POST', '/v1/pages', { type: 'database' })).id;
  // Ben gets the same status as for a database that does not exist, and so does not learn that it
  // does.
  expect((await ben.api('/v1/database-query', { method: 'POST', body: { databaseId: own } })).status).toBe(404);
});

it('searches the whole workspace: titles first, then values and page text', async () => {
  const page = (fields: object) => anna.send<{ id: string }>('POST', '/v1/pages', fields);
  // The quotes are escaped in the stored text, so a search for "crossing" with its quotes has to
  // look at the text as read, not as stored.
  await page({
    title: 'Notes',
    content: '[{"id":"1","type":"paragraph","children":[{"text":"About the Zebra \\"crossing\\""}]}]',
  });
  await page({ title: 'Zebra' });
  await page({ title: 'Hidden zebra', metadata: { is_template: true } });
  const gone = await page({ title: 'Old zebra' });
  // This page is not deleted itself, but lies below one that is, and must not be found either.
  await page({ title: 'Zebra below', parent_id: gone.id });
  await anna.send('DELETE', `/v1/pages/${gone.id}`);
  await addRow({ title: 'Animal', note: 'zebra' });

  const find = async (search: string, user = anna, limit = 100) => {
    const { rows } = await user.send<Answer>('POST', '/v1/database-query', { scope: 'workspace', search, limit });
    return rows.map((row) => row.title);
  };
  expect(await find('zebra')).toEqual(['Zebra', 'Animal', 'Notes']);
  expect(await find('"crossing"')).toEqual(['Notes']);
  // The word is a type in the stored content and not something the page says.
  expect(await find('paragraph')).toEqual([]);

  // What the storage adds to a page is no text of it, and takes no place among the answers.
  const text = '[{"id":"2","type":"paragraph","children":[{"text":"This content counts."}]}]';
  await page({ title: 'Older', content: text });
  const edited = await page({ title: 'Newer' });
  // The new text lacks the word "content", which is left only as a key in the storage. As this
  // page is newer, a false match would take the one place that the limit of 1 allows.
  await anna.send('PUT', `/v1/pages/${edited.id}`, { content: text.replace('content counts', 'text matters') });
  await addRow({ title: [{ type: 'text', text: { content: 'Runs' }, plain_text: 'Runs' }] });
  expect(await find('content', anna, 1)).toEqual(['Older']);
  expect(await find('anna@example.com')).toEqual([]);
  // The percent sign is searched for as a character and must not work as a wildcard that matches
  // everything.
  expect(await find('%')).toEqual([]);
  expect(await find('zebra', ben)).toEqual([]);
});

it('reads days in the caller’s zone on the other side of a clock change', async () => {
  await addRow({ title: 'Late', due: '2026-01-15T22:30:00.000Z' });
  await anna.send('PUT', `/database-schema/${database}/due`, { property_config: { include_time: true } });
  const filters = [{ property: 'due', condition: 'equals', value: '2026-01-15' }];
  // Berlin is at UTC+1 in January, which makes 22:30 UTC 23:30 on the 15th. The offset sent along
  // means UTC+2 and would give 00:30 on the 16th, so the name of the zone has to win.
  expect(titles(await ask({ filters, timezoneOffsetMinutes: -120, timeZone: 'Europe/Berlin' }))).toEqual(['Late']);
});

it('answers with computed values, and filters and sorts by them as the related rows change', async () => {
  const define = (property_id: string, property_type: string, property_config: object) =>
    anna.send('POST', '/database-schema', {
      database_id: database,
      property_id,
      property_name: property_id,
      property_type,
      property_config,
    });
  // The relation points back to its own database. The rollup reads it and the formula reads the
  // rollup, so a value has to pass through two steps.
  await define('parts', 'relation', { database_id: database });
  await define('sum', 'rollup', { relation_property_id: 'parts', rollup_property_id: 'number', function: 'sum' });
  await define('more', 'formula', { expression: 'sum + 1' });
  const [desk, leg] = [await addRow({ title: 'Desk' }), await addRow({ title: 'Leg', number: 9 })];
  const pairs = [{ from_page_id: desk.id, to_page_id: leg.id }];
  await anna.send('POST', '/database-schema/relations/links', { property_id: 'parts', action: 'add', pairs });

  const { rows } = await ask({ sorts: [{ property_id: 'more', direction: 'asc' }] });
  // Leg has no links, so its sum is 0 and its formula 1. Desk is linked to Leg and gets 9 + 1 =
  // 10.
  expect(rows.map(({ computed }) => computed?.more?.value)).toEqual([1, 10]);
  expect(rows[1]?.computed?.parts).toEqual({ value: [{ id: leg.id, name: 'Leg' }] });
  // The value is sent as text and has to match the number 9.
  const filters = [{ property: 'sum', condition: 'equals', value: '9' }];
  expect(titles(await ask({ filters }))).toEqual(['Desk']);
  await write('update talvo_mindra.blocks set in_trash = true where id = $1', [leg.id]);
  // Desk itself did not change, but its only linked row is in the trash and no longer counts.
  expect(titles(await ask({ filters }))).toEqual([]);
});

it('names authors in formulas, also for a job that knows only whose rights it has', async () => {
  const by = { property_id: 'by', property_name: 'By', property_type: 'formula' };
  const property_config = { expression: 'concat("By ", Created by)' };
  await anna.send('POST', '/database-schema/', { database_id: database, ...by, property_config });
  await addRow({ title: 'Write' });
  // The shown name is the part of Anna's address before the @ sign.
  const filters = [{ property: 'by', condition: 'equals', value: 'By anna' }];
  expect(titles(await ask({ filters }))).toEqual(['Write']);
  await Turns.run(anna.id, async (turns) => {
    const { source } = computeContext(server.context.database, { userId: anna.id, email: null }, turns, ON_DEVICE);
    // If the source offered no names, String would return the bare ids and the test would fail. A
    // user whose name cannot be looked up here appears as the first eight characters of the id
    // with dots.
    expect([anna.id, ben.id].map((await source.userNames?.()) ?? String)).toEqual(['anna', `${ben.id.slice(0, 8)}...`]);
  });
});

it('shows the links of rows that have thousands, the newest first', async () => {
  const relation = { database_id: database, property_id: 'links', property_type: 'relation' };
  await anna.send('POST', '/database-schema', { ...relation, property_config: { database_id: database } });
  await anna.send('POST', '/v1/database-rows', {
    databaseId: database,
    rows: Array.from({ length: 80 }, (_, place) => ({ title: `Row ${place}` })),
  });
  // Links each of the 80 rows to the 79 others, 6,320 links in all. They go in by the age of the
  // row they point to, so the newest link leads to the newest row.
  await write(
    `insert into talvo_mindra.relation_links (relation_id, from_page_id, to_page_id)
     select relation.id, one.id, other.id from talvo_mindra.relations relation
       join talvo_mindra.blocks one on one.database_id = from_database_id
       join talvo_mindra.blocks other on other.database_id = from_database_id and other.id <> one.id
     where from_database_id = $1 order by other.created_at`,
    [database],
  );
  const { rows } = await ask({});
  const names = rows.map((row) => row.properties.title);
  for (const row of rows) {
    // A row is not linked to itself, and the others are expected from the last to the first.
    const linked = names.filter((name) => name !== row.properties.title).reverse();
    expect(row.computed?.links).toMatchObject({ value: linked.map((name) => ({ name })) });
  }
});

it('adds a batch of rows in order, over the template, with unique ids that go on from the trash', async () => {
  await anna.send('POST', '/database-schema', {
    database_id: database,
    property_id: 'key',
    property_type: 'unique_id',
  });
  // The number 7 is used up even though its row goes to the trash, so the batch must go on with 8
  // and 9.
  const trashed = await addRow({ key: { number: 7 } });
  await write('update talvo_mindra.blocks set in_trash = true where id = $1', [trashed.id]);
  const template = await addRow({ status: 'done', number: 1, metadata: { is_template: true } });
  // The default says open and the template done: the template wins over the defaults, and the
  // values of a row win over both, as the number of A shows.
  const batch = { databaseId: database, templateId: template.id, defaults: { status: 'open' } };
  await anna.send('POST', '/v1/database-rows', { ...batch, rows: [{ title: 'B' }, { title: 'A', number: 2 }] });
  expect((await ask({})).rows.map(({ properties }) => properties)).toMatchObject([
    { title: 'B', status: 'done', number: 1, key: { number: 8 } },
    { title: 'A', status: 'done', number: 2, key: { number: 9 } },
  ]);
  // Reads the bare status, because the other helper would reject on a refusal.
  const statusOf = async (user: TestUser, change: object) =>
    (await user.api('/v1/database-rows', { method: 'POST', body: { ...batch, rows: [{}], ...change } })).status;
  expect(await statusOf(ben, {})).toBe(404);
  expect(await statusOf(anna, { templateId: 'unknown' })).toBe(404);
  // The refused batches left no rows behind, and the template does not count as one.
  expect((await ask({})).rows).toHaveLength(2);
});
