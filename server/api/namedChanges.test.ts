/*
 * Checks over HTTP what a name in the Idempotency-Key header does: a change that is sent again
 * under its name must not be made again, even if others have changed the data in between. One
 * server and two accounts serve all tests, and what a test stores stays for the next. So each test
 * needs names that no other test has used for the same account, or its first request would pass
 * for a repeated one.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { forgetChanges } from '../jobs/forgetChanges';
import { startTestServer, type TestServer, type TestUser } from '../testing';

let server: TestServer;
let anna: TestUser;
let ben: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
}, 60_000);
afterAll(() => server.close());

/** Sends a request whose change has a name. */
async function change(
  name: string,
  method: string,
  path: string,
  body?: unknown,
  headers: Record<string, string> = { Prefer: 'return=representation' },
) {
  // The given headers come last, so they can replace Anna's authorization with Ben's. Passing any
  // also drops the default Prefer header.
  const reply = await fetch(server.address + path, {
    method,
    headers: {
      Authorization: `Bearer ${anna.accessToken}`,
      'Content-Type': 'application/json',
      'Idempotency-Key': name,
      ...headers,
    },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  // Read as text first, because an empty body, as with return=minimal, is not valid JSON; it
  // becomes null.
  const text = await reply.text();
  return { status: reply.status, answer: text ? JSON.parse(text) : null };
}

const newPage = (fields: object = {}, user = anna) => user.send<{ id: string }>('POST', '/v1/pages', fields);

it('a repeated request changes nothing, and is answered with what is stored now', async () => {
  const tasks = await newPage({ title: 'Tasks', type: 'database' });
  const row = { type: 'database_row', database_id: tasks.id, parent_id: tasks.id };
  const { id } = await anna.send<{ id: string }>('POST', '/v1/blocks', { ...row, properties: { state: 'open' } });
  const page = await newPage({ title: 'Plan' });
  const moved = `/rest/v1/blocks?id=eq.${page.id}`;
  // Each case has a first change, a later one by others, and what the repeated first change must
  // be answered with. For the restored page, the filter in_trash=is.false matches again after the
  // others' change, so making the first change once more would put the page back into the trash.
  const cases: [string, first: [string, string, object?], others: [string, string, object?], seen: object][] = [
    [
      'title',
      ['PUT', `/api/v1/pages/${page.id}`, { title: 'Plumer' }],
      ['PUT', `/api/v1/pages/${page.id}`, { title: 'Plumber' }],
      { title: 'Plumber' },
    ],
    [
      'value of a row',
      ['PATCH', '/api/v1/database-rows', { changes: { [id]: { state: 'done' } } }],
      ['PATCH', '/api/v1/database-rows', { changes: { [id]: { state: 'doing' } } }],
      { rows: [{ properties: { state: 'doing' } }], conflicts: [] },
    ],
    ['place in a list', ['PATCH', moved, { position: 1 }], ['PATCH', moved, { position: 2 }], [{ position: 2 }]],
    [
      'restored page',
      ['PATCH', `${moved}&in_trash=is.false`, { in_trash: true }],
      ['PATCH', moved, { in_trash: false }],
      [{ id: page.id, in_trash: false }],
    ],
    [
      'row by its id',
      ['POST', '/rest/v1/teamspaces', { id: 'home', name: 'Home' }],
      ['PATCH', '/rest/v1/teamspaces?id=eq.home', { name: 'Family' }],
      [{ id: 'home', name: 'Family' }],
    ],
  ];
  for (const [what, first, others, seen] of cases) {
    expect((await change(what, ...first)).status, what).toBeLessThan(300);
    expect((await change(`${what} by others`, ...others)).status, what).toBeLessThan(300);
    // The same name and request as the first: for the title, Plumer is sent again, and the answer
    // must say Plumber.
    const repeated = await change(what, ...first);
    expect(repeated.status, what).toBeLessThan(300);
    expect(repeated.answer, what).toMatchObject(seen);
  }
});

it('a deletion that is repeated is no failure, and deletes nothing that came since', async () => {
  const { id: tasks } = await newPage({ title: 'Tasks', type: 'database' });
  const page = await newPage();
  const { view } = await anna.send<{ view: { id: string } }>('POST', `/database-views/${tasks}`, { name: 'Board' });
  const made = await anna.send<{ automation: { id: string } }>('POST', `/database-automations/${tasks}`, { name: 'A' });
  const { mindra } = await anna.send<{ mindra: { id: string } }>('POST', '/v1/mindras', {
    name: 'A',
    instructions: 'B',
  });
  const column = { database_id: tasks, property_id: 'state', property_name: 'State', property_type: 'text' };
  const addColumn = () => anna.send('POST', '/database-schema', column);
  await addColumn();
  for (const path of [
    `/v1/pages/${page.id}?permanent=true`,
    `/database-views/view/${view.id}`,
    `/database-automations/automation/${made.automation.id}`,
    `/v1/mindras/${mindra.id}`,
  ]) {
    // The path is part of the name, so "once" is a different name for each resource.
    const remove = (name: string) => change(`${name} ${path}`, 'DELETE', `/api${path}`).then(({ status }) => status);
    // The three run one after another: the first deletes, the second repeats its name and succeeds
    // as well, and the third has a new name and finds nothing left to delete.
    expect([await remove('once'), await remove('once'), await remove('again')], path).toEqual([200, 200, 404]);
  }
  // Always the same name. The column is added again between the two calls, so the second must
  // succeed and yet leave the new column in place.
  const removeColumn = () => change('column', 'DELETE', `/api/database-schema/${tasks}/state`);
  await removeColumn();
  await addColumn();
  expect((await removeColumn()).status).toBe(200);
  const { schemas } = await anna.send<{ schemas: object[] }>('GET', `/database-schema/${tasks}`);
  expect(schemas).toContainEqual(expect.objectContaining({ property_id: 'state' }));
});

it('of several tries at the same time one is stored', async () => {
  const add = () => change('add', 'POST', '/rest/v1/teamspaces', { name: 'Garden' }, { Prefer: 'return=minimal' });
  // Sent together, so the tries can overlap on the server; all must report success though only one
  // row may result.
  const replies = await Promise.all([add(), add(), add(), add()]);
  expect(replies.map(({ status }) => status)).toEqual([201, 201, 201, 201]);
  expect((await anna.client.from('teamspaces').select('id').eq('name', 'Garden')).data).toHaveLength(1);
});

it('each part of a long request is stored once, also when an earlier try broke off between them', async () => {
  const tasks = await newPage({ title: 'Tasks', type: 'database' });
  await anna.send('POST', '/v1/database-rows', { databaseId: tasks.id, rows: Array.from({ length: 60 }, () => ({})) });
  // Sorted by id, so that places in this list mean the same rows before and after the changes.
  const stored = async () => {
    const { data } = await anna.client.from('blocks').select('id, properties').eq('database_id', tasks.id).order('id');
    return data ?? [];
  };
  const ids = (await stored()).map(({ id }) => id);
  const set = (rows: string[], state: string) => ({ changes: Object.fromEntries(rows.map((id) => [id, { state }])) });
  // Stands for a try that broke off: 40 of the 60 rows are stored under the name. Others then
  // change the first row, and the full request comes again under the old name.
  await change('many', 'PATCH', '/api/v1/database-rows', set(ids.slice(0, 40), 'done'));
  await change('others', 'PATCH', '/api/v1/database-rows', set(ids.slice(0, 1), 'doing'));
  await change('many', 'PATCH', '/api/v1/database-rows', set(ids, 'done'));
  const states = (await stored()).map(({ properties }) => properties.state);
  // The first row keeps what others wrote, since its part was stored before; the last 20 are
  // stored only now. That makes 1 and 59 of 60.
  expect(states).toEqual(['doing', ...Array.from({ length: 59 }, () => 'done')]);
});

it('a refused request notes nothing, and names of other accounts do not count', async () => {
  const { id } = await newPage({ title: 'Plan' });
  const save = (fields: object) => change('name', 'PUT', `/api/v1/pages/${id}`, fields);
  // The page cannot have been updated in 1970, so this is refused as a conflict. The next save has
  // the same name and must still go through.
  expect((await save({ title: 'Old', expected_updated_at: new Date(0).toISOString() })).status).toBe(409);
  expect((await save({ title: 'New' })).answer.title).toBe('New');
  const own = await newPage({ title: 'Mine' }, ben);
  const asBen = { Authorization: `Bearer ${ben.accessToken}` };
  const saveAsBen = (page: string) => change('name', 'PUT', `/api/v1/pages/${page}`, { title: 'Yours' }, asBen);
  // Anna has used this name already, which must not keep Ben's change from being made.
  expect((await saveAsBen(own.id)).answer.title).toBe('Yours');
  // Ben's own note of the name must not give him an answer about Anna's page.
  expect((await saveAsBen(id)).status).toBe(404);
  const { data } = await ben.client.from('named_changes').select('name');
  // One note, from his successful save: he sees none of Anna's, and the refused request left none.
  expect(data).toEqual([{ name: 'name' }]);
  expect((await change('x'.repeat(101), 'PUT', `/api/v1/pages/${id}`, {})).status).toBe(400);
});

it('forgets a name after a day', async () => {
  // Asks for these two names only, as Anna's notes from the tests before are still there.
  const noted = () => anna.client.from('named_changes').select('name').in('name', ['old', 'new']);
  // One hour to either side of the limit of 24 hours.
  await anna.client.from('named_changes').insert([
    { name: 'old', noted_at: new Date(Date.now() - 25 * 3_600_000).toISOString() },
    { name: 'new', noted_at: new Date(Date.now() - 23 * 3_600_000).toISOString() },
  ]);
  // Runs the job directly instead of waiting for its schedule.
  await forgetChanges.run(server.context, { payload: {}, attempt: 1, signal: new AbortController().signal });
  expect((await noted()).data).toEqual([{ name: 'new' }]);
});
