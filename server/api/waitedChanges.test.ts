/*
 * Checks against a running test server when a change that waited in its window is refused for the
 * sake of another one, and when it is still made. A test builds things of its own with
 * `makeThings`, takes requests from there and sends them with `change`, which names the window and
 * how many milliseconds the change has waited. The order of sending is the order of arrival, while
 * the wait sets back the time at which a change counts as made. Snapshots from `read` show whether
 * anything was really stored.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { JsonRecord } from '../../src/shared/json';
import { startTestServer, type TestServer, type TestUser } from '../testing';

/**
 * Both are shared by all tests here, so a test may only rely on the things it has made itself, not
 * on an empty workspace.
 */
let server: TestServer;
let anna: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
}, 60_000);
afterAll(() => server.close());

type Request = [method: string, path: string, body?: JsonRecord];

/** Sends a change from a window, where it may have waited for a while. */
async function change(window: string, [method, path, body]: Request, waited = 0): Promise<number> {
  // A new key for each call makes a repeated request count as a new one: the first test sends the
  // same change twice and expects different answers. Without a wait the header is missing
  // altogether, rather than 0.
  const reply = await fetch(server.address + path, {
    method,
    headers: {
      Authorization: `Bearer ${anna.accessToken}`,
      'Content-Type': 'application/json',
      'Idempotency-Key': crypto.randomUUID(),
      'X-TalvoMindra-Window': window,
      ...(waited > 0 && { 'X-TalvoMindra-Waited': String(waited) }),
    },
    body: body && JSON.stringify(body),
  });
  // A refusal such as 409 is a result that the tests compare. A failure of the server is none, so
  // it ends the test with the reply's text as the reason.
  if (reply.status >= 500) throw new Error(await reply.text());
  return reply.status;
}

const newPage = async (fields: JsonRecord) => (await anna.send<{ id: string }>('POST', '/v1/pages', fields)).id;

/** A database with a column, a view and a row, and two pages beside it; `read` gives all that the cases change. */
async function makeThings() {
  // The pages are made one after the other, as each `await` ends before the next begins. The first
  // is the database, whose id the column, the view and the row below need.
  const [id, page, other] = [
    await newPage({ title: 'Stock', type: 'database' }),
    await newPage({ title: 'Plan' }),
    await newPage({ title: 'House' }),
  ];
  const row = await newPage({ title: 'Chairs', type: 'database_row', database_id: id, parent_id: id });
  // Two options, so that one can be renamed while another window renames its neighbor in the same
  // column.
  const options = [
    { id: 'a', name: 'Oak', color: 'blue' },
    { id: 'b', name: 'Pine', color: 'blue' },
  ];
  const property = { database_id: id, property_id: 'kind', property_name: 'Kind', property_type: 'select' };
  await anna.send('POST', '/database-schema/', { ...property, property_config: { options } });
  const { view } = await anna.send<{ view: { id: string } }>('POST', `/database-views/${id}`, { name: 'All' });
  const column = `/api/database-schema/${id}/kind`;
  const viewPath = `/api/database-views/view/${view.id}`;
  const subpage = await newPage({ title: 'Rooms', parent_id: page });
  // Nothing is sent here. These are descriptions for `change`, so that a case can choose which of
  // two requests arrives first.
  const requests = {
    column: (name: string): Request => ['PATCH', column, { name }],
    option: (option: string, name: string): Request => ['PATCH', column, { options: { [option]: { name } } }],
    view: (name: string): Request => ['PUT', viewPath, { name }],
    layout: (wrap: string): Request => ['PUT', viewPath, { format: { wrap }, changed_keys: ['wrap'] }],
    move: (parent_id: string | null): Request => ['PUT', `/api/v1/pages/${page}`, { parent_id }],
    // Changes a title only, which `read` does not fetch for pages. It can be aimed at the page,
    // its subpage or the row.
    write: (target: string): Request => ['PUT', `/api/v1/pages/${target}`, { title: 'Written in' }],
    trashPage: ['DELETE', `/api/v1/pages/${page}`] satisfies Request,
    trashRow: ['PATCH', `/rest/v1/blocks?id=in.(${row})`, { in_trash: true }] satisfies Request,
    deleteColumn: ['DELETE', column] satisfies Request,
    deleteView: ['DELETE', viewPath] satisfies Request,
  };
  const read = async () => {
    const { schemas } = await anna.send<{ schemas: JsonRecord[] }>('GET', `/database-schema/${id}`);
    const { views } = await anna.send<{ views: JsonRecord[] }>('GET', `/database-views/${id}`);
    const { data: blocks } = await anna.client.from('blocks').select('id, parent_id, in_trash').in('id', [page, row]);
    // The replacer sees the keys at any depth, so no `updated_at` gets into the text. Two
    // snapshots are then equal when a request has left the rest as it was, even if it has touched
    // a date.
    return JSON.stringify([schemas, views, blocks], (key, value) => (key === 'updated_at' ? undefined : value));
  };
  return { page, other, row, subpage, requests, read };
}
type Things = Awaited<ReturnType<typeof makeThings>>;

/**
 * Each pair names the waited request first, although the test sends the later one first. For
 * deletions the later request writes in the deleted thing itself or in a page below it.
 */
const SAME_THING: [string, (things: Things) => [waited: Request, later: Request]][] = [
  ['the name of a column', ({ requests: { column } }) => [column('Old'), column('New')]],
  ['the name of an option', ({ requests: { option } }) => [option('a', 'Old'), option('a', 'New')]],
  ['the name of a view', ({ requests: { view } }) => [view('Old'), view('New')]],
  ['a setting of a view', ({ requests: { layout } }) => [layout('old'), layout('new')]],
  ['the place of a page', ({ requests: { move }, other, row }) => [move(row), move(other)]],
  ['a page that it deletes', ({ requests: { trashPage, write }, page }) => [trashPage, write(page)]],
  ['a page in one that it deletes', ({ requests: { trashPage, write }, subpage }) => [trashPage, write(subpage)]],
  ['a row that it deletes', ({ requests: { trashRow, write }, row }) => [trashRow, write(row)]],
  ['a column that it deletes', ({ requests: { deleteColumn, column } }) => [deleteColumn, column('New')]],
  ['a view that it deletes', ({ requests: { deleteView, view } }) => [deleteView, view('New')]],
];

// The later change arrives at once from the laptop. Then the phone sends one that has waited
// 60,000 ms, so it counts as made a minute before its arrival and thus before the laptop's.
it.each(SAME_THING)('a change that has waited gives way to a later one of %s', async (_name, find) => {
  const things = await makeThings();
  const [waited, later] = find(things);
  expect(await change('laptop', later)).toBeLessThan(300);
  const stored = await things.read();
  expect(await change('phone', waited, 60_000)).toBe(409);
  expect(await things.read()).toBe(stored);
  // Whoever has seen the later one may replace it.
  expect(await change('phone', waited)).toBeLessThan(300);
  // Shows that the 409 came from the wait alone: the same request from the same window, now
  // without a wait, does change what is stored.
  expect(await things.read()).not.toBe(stored);
});

// Old counts as made 60 seconds before it arrives and New 20 seconds, so New is the later one in
// both orders. Statuses are not compared, only the name that remains.
it.each([
  ['first', ['Old', 'New']],
  ['last', ['New', 'Old']],
])('of two changes that have waited, the later one stays, also when the older arrives %s', async (_order, names) => {
  const { requests, read } = await makeThings();
  for (const name of names) {
    const isOld = name === 'Old';
    await change(isOld ? 'laptop' : 'phone', requests.column(name), isOld ? 60_000 : 20_000);
  }
  expect(await read()).toContain('"property_name":"New"');
});

/**
 * Here the first request of a pair must succeed although it has waited. The optional entries are
 * the window that sends the other request, and the wait in milliseconds; where they are left out,
 * the test takes the laptop and a minute.
 */
const OTHERS: [string, (things: Things) => [waited: Request, earlier: Request], window?: string, waited?: number][] = [
  ['another option was changed', ({ requests: { option } }) => [option('a', 'Mine'), option('b', 'Theirs')]],
  ['a column got another option', ({ requests: { option, column } }) => [column('Mine'), option('b', 'Theirs')]],
  ['a view got another setting', ({ requests: { view, layout } }) => [view('Mine'), layout('theirs')]],
  ['a page was written in', ({ requests: { move, write }, page, other }) => [move(other), write(page)]],
  ['its own window has changed the same', ({ requests: { column } }) => [column('Mine'), column('Before')], 'phone'],
  ['its own window has written there', ({ requests: { trashPage, write }, page }) => [trashPage, write(page)], 'phone'],
  ['the other change came before it', ({ requests: { column } }) => [column('Mine'), column('Before')], 'laptop', 1],
];

it.each(OTHERS)('a change that has waited is made where %s', async (_name, find, window = 'laptop', ms = 60_000) => {
  const things = await makeThings();
  const [waited, earlier] = find(things);
  // Where `window` is the phone, both requests come from one window, and its own change must not
  // stand in the way of the one that waited.
  expect(await change(window, earlier)).toBeLessThan(300);
  const stored = await things.read();
  // Needed for the case with a wait of 1 ms: after 20 ms, that change still counts as made after
  // the other one. Without the pause both could fall into the same millisecond.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(await change('phone', waited, ms)).toBeLessThan(300);
  expect(await things.read()).not.toBe(stored);
});
