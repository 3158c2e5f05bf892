/*
 * Tests the chart export over HTTP against a running test server. The setup builds one database
 * with a chart view and several rows, and keeps a valid export request in `request`; each test
 * sends it with a few fields changed. The tests share this state, and the last one switches export
 * off for the database, so it has to stay last.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';

let server: TestServer;
let anna: TestUser;
let request: { databaseId: string; viewId: string; rowIds: string[]; format: string };

const exportChart = (changes: object = {}, user = anna) =>
  user.api('/v1/database-query/chart-export', { method: 'POST', body: { ...request, ...changes } });
const addDatabase = async () => (await anna.send<{ id: string }>('POST', '/v1/pages', { type: 'database' })).id;
const addRow = async (database_id: string, properties: object) =>
  (await anna.send<{ id: string }>('POST', '/v1/blocks', { type: 'database_row', database_id, properties })).id;

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
  const databaseId = await addDatabase();
  const properties = [
    { property_id: 'title', property_name: 'Name', property_type: 'title', property_position: 0 },
    { property_id: 'cost', property_name: 'Cost', property_type: 'number', property_position: 1 },
  ];
  // The columns have to exist before the view, whose format names `cost` as its y-axis.
  await anna.send('PUT', `/database-schema/${databaseId}/reorder`, { properties });
  const chart = { name: 'Costs & more', view_type: 'chart', format: { y_axis_property: 'cost' } };
  const { view } = await anna.send<{ view: { id: string } }>('POST', `/database-views/${databaseId}`, chart);
  // The two "Rent" rows fall into one group with 1200 + 34.5 = 1234.5. The third title carries
  // markup and a control character, and the fourth row belongs to another database although its id
  // is requested.
  const rowIds = [
    await addRow(databaseId, { title: 'Rent', cost: 1200 }),
    await addRow(databaseId, { title: 'Rent', cost: 34.5 }),
    await addRow(databaseId, { title: '"><script>\u0007', cost: -5 }),
    await addRow(await addDatabase(), { title: 'Elsewhere', cost: 1 }),
  ];
  // Lies in the right database, but its id is left out of `rowIds`.
  await addRow(databaseId, { title: 'Filtered out', cost: 1 });
  request = { databaseId, viewId: view.id, rowIds, format: 'svg' };
}, 60_000);
afterAll(() => server.close());

it('draws the saved view over the named rows of its database, with names as text only', async () => {
  const reply = await exportChart();
  const svg = await reply.text();
  expect(reply.headers.get('content-type')).toMatch(/^image\/svg\+xml/);
  for (const text of ['Costs &#38; more', 'Sum of Cost by Name', '>Rent: 1234.5<']) expect(svg).toContain(text);
  for (const text of ['<script', '\u0007', 'Elsewhere', 'Filtered out']) expect(svg).not.toContain(text);
});

it('draws the labels into a PNG', { timeout: 60_000 }, async () => {
  const draw = async (rowIds: string[]) =>
    Buffer.from(await (await exportChart({ format: 'png', rowIds })).arrayBuffer());
  const [one, other] = [await draw(request.rowIds.slice(0, 1)), await draw(request.rowIds.slice(1, 2))];
  // Bytes 1 to 3 of a PNG file spell its name, and the image width is a big-endian number at byte
  // 16.
  expect([one.toString('latin1', 1, 4), one.readUInt32BE(16)]).toEqual(['PNG', 1920]);
  // A single bar always fills the height: the two differ in their numbers alone.
  expect(one.equals(other)).toBe(false);
});

it('refuses what may not be exported', async () => {
  const statusOf = async (...args: Parameters<typeof exportChart>) => (await exportChart(...args)).status;
  expect(await statusOf({ format: 'gif' })).toBe(400);
  // Goes over the limit on rows, so the request is refused before the ids are looked up.
  expect(await statusOf({ rowIds: Array(101).fill('row') })).toBe(400);
  expect(await statusOf({ viewId: crypto.randomUUID() })).toBe(404);
  expect(await statusOf({}, await server.signUp('ben@example.com'))).toBe(404);
  // Comes after the other checks, which would otherwise get this 403 as well.
  await anna.send('PUT', `/v1/pages/${request.databaseId}`, { metadata: { database_access: { can_export: false } } });
  expect(await statusOf()).toBe(403);
});
