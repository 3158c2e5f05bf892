import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { beginDeletion } from '../pages/deleteBlocks';
import { ROW_SLICE } from './rowSlices';

let server: TestServer;
let ada: TestUser;
let clock = 0;

beforeAll(async () => {
  server = await startTestServer({ now: () => new Date(Date.now() + clock) });
  ada = await server.signUp('ada@example.com');
});
afterAll(() => server.close());

const caller = () => ({ userId: ada.id, email: null });

/** Row number n has the amount n and the note "note n"; the first one stores its amount under the property's name. */
async function createDatabase(rows: number): Promise<string> {
  const { id } = await ada.send<{ id: string }>('POST', '/v1/pages', { type: 'database' });
  const properties = [
    { property_id: 'p1', property_name: 'Amount', property_type: 'number' },
    { property_id: 'p2', property_name: 'Note', property_type: 'text' },
  ];
  await ada.send('PUT', `/database-schema/${id}/reorder`, { properties });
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
const countRows = async (id: string) =>
  (await ada.client.from('blocks').select('id', { count: 'exact', head: true }).or(`id.eq.${id},database_id.eq.${id}`))
    .count;

test('the first query reads every slice and gives whole rows; the next one finds values that the first left out', async () => {
  const databaseId = await createDatabase(ROW_SLICE + 10);
  const query = (fields: object) => ada.send('POST', '/v1/database-query', { databaseId, limit: 2, ...fields });
  expect(await query({ sorts: [{ property_id: 'p1', direction: 'asc' }] })).toMatchObject({
    rows: [{ properties: { p2: 'note 1' } }, { properties: { p1: 2, p2: 'note 2' } }],
    pageInfo: { totalCount: ROW_SLICE + 10 },
  });
  expect(await query({ filters: [{ property: 'p2', condition: 'equals', value: 'note 77' }] })).toMatchObject({
    rows: [{ properties: { p1: 77 } }],
  });
}, 60_000);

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
    await new Promise((resolve) => channel.subscribe(resolve));
    const sizes: number[] = [];
    const stop = server.context.database.onCommit((changes) =>
      sizes.push(changes.filter(({ type }) => type === 'DELETE').length),
    );
    await remove(id);
    await vi.waitFor(() => expect(deleted).toBe(351), 10_000);
    stop();
    await client.removeChannel(channel);
    expect(Math.max(...sizes)).toBeLessThanOrEqual(100);
    expect(await countRows(id)).toBe(0);
  },
);

test('a deletion that was cut off is finished later, unless the page was restored', async () => {
  const [gone, restored] = [await createDatabase(3), await createDatabase(3)];
  for (const id of [gone, restored]) {
    await server.context.database.asUser(caller(), (sql) => beginDeletion(sql, caller(), id, server.context.now()));
  }
  await ada.client.from('blocks').update({ in_trash: false }).eq('id', restored);
  clock += 6 * 60_000;
  await server.jobs.drain();
  expect([await countRows(gone), await countRows(restored)]).toEqual([0, 4]);
}, 60_000);
