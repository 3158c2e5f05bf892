/*
 * Tests databases with many or very large rows against a running server: queries, paging, export,
 * bulk inserts and deletion. The tests share one server, one user and that user's memory account,
 * so a test that holds memory must release it, even when it fails. Scarce memory is simulated by
 * holding nearly all of the account, and the size of transactions is measured by listening to
 * commits. Rows are mostly written by SQL, while the behaviour under test goes through the API or
 * the table client.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { accountMemory, memoryOf } from '../../shares/held';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { beginDeletion } from '../pages/deleteBlocks';
import { ROW_SLICE, readAllRows } from './rowSlices';

let server: TestServer;
let ada: TestUser;
/**
 * Milliseconds that the server's time runs ahead of the real time. Raising it makes later work due
 * without waiting.
 */
let clock = 0;
/**
 * Created by the first case that needs it and reused by the other cases of the same test, since
 * filling it is slow.
 */
let large: string | undefined;

beforeAll(async () => {
  server = await startTestServer({ now: () => new Date(Date.now() + clock) });
  ada = await server.signUp('ada@example.com');
});
afterAll(() => server.close());

/**
 * A function, because `ada` has no value until beforeAll has run.
 */
const caller = () => ({ userId: ada.id, email: null });

/** Row number n has the amount n and the note "note n"; the first one stores its amount under the property's name. */
async function createDatabase(rows: number): Promise<string> {
  const { id } = await ada.send<{ id: string }>('POST', '/v1/pages', { type: 'database' });
  const properties = [
    { property_id: 'p1', property_name: 'Amount', property_type: 'number' },
    { property_id: 'p2', property_name: 'Note', property_type: 'text' },
  ];
  await ada.send('PUT', `/database-schema/${id}/reorder`, { properties });
  // One insert straight into the table, so thousands of rows need no request of their own. For n =
  // 2 the properties are p1: 2 and p2: "note 2".
  await server.context.database.asUser(caller(), (sql) =>
    sql.query(
      `insert into talvo_mindra.blocks (type, database_id, parent_id, properties)
       select 'database_row', $1, $1, jsonb_build_object(case n when 1 then 'AMOUNT' else 'p1' end, n, 'p2', 'note ' || n)
       from generate_series(1, $2::int) n`,
      [id, rows],
    ),
  );
  return id;
}
/**
 * Counts the block of the database along with its rows, so a database with 3 rows gives 4, and one
 * that is gone gives 0.
 */
const countRows = async (id: string) =>
  (await ada.client.from('blocks').select('id', { count: 'exact', head: true }).or(`id.eq.${id},database_id.eq.${id}`))
    .count;

interface Reply {
  rows: { id: string; properties: Record<string, unknown> }[];
  pageInfo: { totalCount: number; endCursor: string | null };
}
/**
 * Pages have 3 rows unless `fields` says otherwise: it is spread last, so its limit wins.
 */
const query = (databaseId: string, fields: object) =>
  ada.send<Reply>('POST', '/v1/database-query', { databaseId, limit: 3, ...fields });
const by = (property_id: string, direction = 'asc') => ({ property_id, direction });

test.each<[string, object]>([
  ['no sort', {}],
  ['a value that one row stores under its name', { sorts: [by('p1')] }],
  ['the order in which rows come, reversed', { sorts: [by('p1', 'desc')] }],
  ['a first sort that ties all rows', { sorts: [by('created_time'), by('p2', 'desc')] }],
  [
    'a filter on another value',
    { filters: [{ property: 'p2', condition: 'contains', value: '77' }], sorts: [by('p1')] },
  ],
  ['no match', { filters: [{ property: 'p2', condition: 'equals', value: 'none' }] }],
])(
  'the first page, from the disk or from memory, is the start of the sorted whole: %s',
  async (_, fields) => {
    large ??= await createDatabase(ROW_SLICE + 10);
    // A change of who may see the rows empties the cache.
    const database_access = { access_level: 'workspace', changed: Math.random() };
    await ada.client.from('blocks').update({ properties: { database_access } }).eq('id', large);
    // The order of these queries matters: the first must directly follow the update that empties
    // the cache, and the last repeats it once other queries have read the rows.
    const cold = await query(large, fields);
    const sorted = await query(large, { ...fields, limit: 1000 });
    const warm = await query(large, fields);
    for (const { rows, pageInfo } of [cold, warm]) {
      // The total must agree as well, since a first page that is found without sorting the rest
      // still has to count the whole result.
      expect([rows, pageInfo.totalCount]).toEqual([sorted.rows.slice(0, 3), sorted.pageInfo.totalCount]);
    }
  },
  60_000,
);

test('the first page is in order around zero, and with a value that is missing', async () => {
  const id = await createDatabase(6);
  // Takes 4 from the amounts and turns -1 into null: rows 3 to 6 get null, 0, 1 and 2. Descending,
  // the page must be 2, 1, 0, so zero may not be taken for a missing value.
  await server.context.database.asUser(caller(), (sql) =>
    sql.query(
      `update talvo_mindra.blocks set properties = jsonb_build_object('p1', nullif((properties ->> 'p1')::int - 4, -1))
       where database_id = $1 and properties ? 'p1'`,
      [id],
    ),
  );
  const { rows } = await query(id, { sorts: [by('p1', 'desc')] });
  expect(rows.map(({ properties }) => properties.p1)).toEqual([2, 1, 0]);
});

test.each<[string, object]>([
  ['a search', { search: '7' }],
  ['groups', { groups: [{ property_id: 'p1' }] }],
  [
    'a computed value',
    { sorts: [by('p3', 'desc')], filters: [{ property: 'p3', condition: 'greater_than', value: 9 }] },
  ],
])('rows without room in memory give the same pages: %s', async (_, fields) => {
  const id = await createDatabase(300);
  const formula = { property_id: 'p3', property_name: 'Double', property_type: 'formula' };
  const property_config = { expression: 'Amount * 2' };
  await ada.send('POST', '/database-schema', { database_id: id, ...formula, property_config });
  // Repeats each note 10,000 times. The 300 notes have 2,292 characters together, which makes
  // about 22.9 million, far more than the 9 million that the hold below leaves free.
  await server.context.database.asUser(caller(), (sql) =>
    sql.query(
      `update talvo_mindra.blocks set properties = properties || jsonb_build_object('p2', repeat(properties ->> 'p2', 10000))
       where database_id = $1`,
      [id],
    ),
  );
  const readAll = async () => {
    const pages = [await query(id, { limit: 40, ...fields })];
    // Follows the cursor of the newest page until a page comes without one. With 40 rows a page,
    // 300 rows would take several rounds.
    for (let next = pages[0]?.pageInfo.endCursor; next; next = pages.at(-1)?.pageInfo.endCursor)
      pages.push(await query(id, { limit: 40, ...fields, cursor: next }));
    return pages.flatMap(({ rows }) => rows);
  };
  const expected = await readAll();
  // Keeps the comparison from passing on two empty or nearly empty lists.
  expect(expected.length).toBeGreaterThan(2);
  // Taken after the expected rows were read with the room still free. The release sits in
  // `finally`, as the account is shared with the tests that follow.
  const others = accountMemory.hold(ada.id, accountMemory.most - 9_000_000);
  expect(await readAll().finally(() => others?.release())).toEqual(expected);
});

test('rows that just have room in memory are read from the disk when the work with them needs more', async () => {
  const id = await createDatabase(300);
  const fields = { search: 'note', sorts: [by('p1', 'desc')] };
  const { rows: expected } = await query(id, fields);
  let bytes = 0;
  await readAllRows({ database: server.context.database, caller: caller(), databaseId: id }, (rows) => {
    bytes += memoryOf(rows);
  });
  // Leaves room for exactly the rows as measured, plus 10,000 bytes, so that loading them fits but
  // searching and sorting them does not.
  const others = accountMemory.hold(ada.id, accountMemory.most - bytes - 10_000);
  // Without a granted hold the second query would have plenty of room, and the test would pass
  // without showing anything.
  expect(others).not.toBeNull();
  const { rows } = await query(id, fields).finally(() => others?.release());
  expect(rows).toEqual(expected);
});

test('a table with more rows than have room in memory is exported whole', async () => {
  const count = 3 * ROW_SLICE;
  const id = await createDatabase(count);
  // Leaves 1000 * ROW_SLICE for 3 * ROW_SLICE rows, about 333 bytes for each.
  const others = accountMemory.hold(ada.id, accountMemory.most - 1000 * ROW_SLICE);
  const reply = await ada.api(`/v1/pages/${id}/export?format=csv`).finally(() => others?.release());
  const notes = (await reply.text()).match(/note \d+/g)?.map((note) => Number(note.slice(5)));
  expect(reply.status).toBe(200);
  // The set shows that no row is missing, and the length below that none was exported twice.
  expect(new Set(notes).size).toBe(count);
  expect(notes).toHaveLength(count);
}, 60_000);

test('many rows with large defaults are added in short transactions, and once when the request comes twice', async () => {
  const databaseId = await createDatabase(1);
  // 100 rows with 100,000 characters each come to 10 million, though the request carries the
  // default once.
  const defaults = { p2: 'x'.repeat(100_000) };
  const rows = Array.from({ length: 100 }, (_, p1) => ({ p1 }));
  const sizes: number[] = [];
  const stop = server.context.database.onCommit((changes) =>
    sizes.push(changes.filter(({ table }) => table === 'blocks').length),
  );
  const batch = { databaseId, rows, defaults, request_id: 'large batch' };
  // The same request_id goes out twice, and the second request must add nothing.
  for (let times = 0; times < 2; times += 1) await ada.send('POST', '/v1/database-rows', batch);
  await server.context.database.catchUp();
  stop();
  // With fewer than 50 blocks in a commit, 100 rows need at least three.
  expect(Math.max(...sizes)).toBeLessThan(50);
  const stored = await query(databaseId, { limit: 500, sorts: [by('created_time')] });
  // Skips the row that createDatabase made, which is the oldest. The others must be in the order
  // of the request, 0 to 99.
  expect(stored.rows.slice(1).map(({ properties }) => properties.p1)).toEqual(rows.map(({ p1 }) => p1));
  // A body of about a megabyte that would grow to a billion characters in the table. It is
  // refused, and the count stays at 102: the database, its first row and the 100 added ones.
  const tooMany = await ada.api('/v1/database-rows', {
    method: 'POST',
    body: { databaseId, rows: Array(1000).fill({}), defaults: { p2: 'x'.repeat(1_000_000) } },
  });
  expect([tooMany.status, await countRows(databaseId)]).toEqual([413, 102]);
}, 60_000);

test('after a first page from the disk no row comes twice or never, though rows move meanwhile', async () => {
  const databaseId = await createDatabase(6);
  const sorts = [by('p1')];
  const first = await query(databaseId, { sorts });
  expect(first.rows.map(({ properties }) => properties.p2)).toEqual(['note 1', 'note 2', 'note 3']);
  // Moves a row that was already shown to the end of the order. It must not turn up again after
  // note 6.
  await ada.send('PUT', `/v1/pages/${first.rows[2]?.id}`, { properties: { p1: 99, p2: 'note 3' } });
  const rest = await query(databaseId, { sorts, limit: 10, cursor: first.pageInfo.endCursor });
  expect(rest.rows.map(({ properties }) => properties.p2)).toEqual(['note 4', 'note 5', 'note 6']);
});

test.each<[string, (id: string) => PromiseLike<unknown>]>([
  ['the page API', (id) => ada.send('DELETE', `/v1/pages/${id}?permanent=true`)],
  ['the table interface', (id) => ada.client.from('blocks').delete().eq('id', id)],
])(
  'deleted through %s, a large database goes in short transactions, and a window hears of each row',
  async (name, remove) => {
    const id = await createDatabase(350);
    let deleted = 0;
    // A client that has just left its last channel is closing its socket, and would never join the next one.
    const client = server.clientWith(ada.accessToken);
    const channel = client
      .channel(name)
      .on('postgres_changes', { event: 'DELETE', schema: 'talvo_mindra', table: 'blocks' }, () => deleted++);
    // Deleting must wait for the subscription, or the first events could be missed.
    await new Promise((resolve) => channel.subscribe(resolve));
    const sizes: number[] = [];
    const stop = server.context.database.onCommit((changes) =>
      sizes.push(changes.filter(({ type }) => type === 'DELETE').length),
    );
    await remove(id);
    // 350 rows and the database itself. Events arrive over the socket, possibly after the request
    // has been answered, hence the wait.
    await vi.waitFor(() => expect(deleted).toBe(351), 10_000);
    stop();
    await client.removeChannel(channel);
    expect(Math.max(...sizes)).toBeLessThanOrEqual(100);
    expect(await countRows(id)).toBe(0);
  },
);

test('pages of many megabytes are deleted in several transactions, as the log of each takes room on the disk', async () => {
  const id = await createDatabase(3);
  // Each hash has 32 characters, so 500,000 of them give every row 16 million.
  await server.context.database.asService((sql) =>
    sql.query(
      `update talvo_mindra.blocks set content = (select string_agg(md5(n::text), '') from generate_series(1, 500000) n)
       where database_id = $1`,
      [id],
    ),
  );
  const sizes: number[] = [];
  const stop = server.context.database.onCommit((changes) =>
    sizes.push(changes.filter(({ type, table }) => type === 'DELETE' && table === 'blocks').length),
  );
  await ada.send('DELETE', `/v1/pages/${id}?permanent=true`);
  // Commits that delete no block count as 0 and are dropped. The rest add up to 4, the three rows
  // and the database.
  await vi.waitFor(() => expect(sizes.filter(Boolean)).toEqual([2, 1, 1]), 10_000);
  stop();
  expect(await countRows(id)).toBe(0);
}, 60_000);

test('a deletion that was cut off is finished later, unless the page was restored', async () => {
  const [gone, restored] = [await createDatabase(3), await createDatabase(3)];
  for (const id of [gone, restored]) {
    // Starts the deletion and leaves it there, as if the server had stopped before the rows were
    // gone.
    await server.context.database.asUser(caller(), (sql) => beginDeletion(sql, caller(), id, server.context.now()));
  }
  await ada.client.from('blocks').update({ in_trash: false }).eq('id', restored);
  // Six minutes on, the job takes up what was left. The restored database keeps its block and
  // three rows.
  clock += 6 * 60_000;
  await server.jobs.drain();
  expect([await countRows(gone), await countRows(restored)]).toEqual([0, 4]);
}, 60_000);
