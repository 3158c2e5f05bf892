/*
 * Signs up two users on one test server and checks what a restricted database lets each of them
 * read, write, search and receive over the live change feed. The tests share the blocks inserted
 * in beforeAll and depend on their order: the first leaves 'shared' restricted by anna, the second
 * starts from that and lifts it, and the third restricts it again and deletes rows.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { startTestServer, type TestServer, type TestUser } from '../../testing';

let server: TestServer;
let anna: TestUser;
let ben: TestUser;

/**
 * `who` is the person property that ties a row to a user: anna's row holds her id there, ben's row
 * his.
 */
const RESTRICTED = { access_level: 'restricted', person_property_access_enabled: true, person_property_id: 'who' };
/**
 * Replaces the whole `properties` value of the database block, not just its access part.
 */
const setAccess = (user: TestUser, database_access: object) =>
  user.client
    .from('blocks')
    .update({ properties: { metadata: { database_access } } })
    .eq('id', 'shared');
const readIds = async (user: TestUser) =>
  (await user.client.from('blocks').select('id').neq('id', 'shared').order('id')).data?.map(({ id }) => id);

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
  // No block has a creator, so neither user counts as the author of a row. The two rows store a
  // person in both forms, as an object with an id and as a bare id.
  await server.context.database.asService((sql) =>
    sql.query(
      `insert into talvo_mindra.blocks (id, type, database_id, parent_id, properties, created_by) values
         ('shared', 'database', null, null, '{}', null),
         ('annas', 'database_row', 'shared', 'shared', $1::jsonb, null),
         ('annas-text', 'paragraph', null, 'annas', '{}', null),
         ('bens', 'database_row', 'shared', 'shared', $2::jsonb, null)`,
      [JSON.stringify({ title: 'Salary', who: [{ id: anna.id }] }), JSON.stringify({ who: [ben.id] })],
    ),
  );
}, 60_000);
afterAll(() => server.close());

it('hides restricted rows and their pages from reads, writes and searches', async () => {
  expect(await readIds(ben)).toEqual(['annas', 'annas-text', 'bens']);
  expect((await setAccess(anna, RESTRICTED)).error).toBeNull();
  expect(await readIds(ben)).toEqual(['bens']);
  expect((await ben.api('/v1/pages/annas')).status).toBe(404);
  const found = await ben.send<{ rows: DatabaseRow[] }>('POST', '/v1/database-query', {
    scope: 'workspace',
    search: 'Salary',
  });
  expect(found.rows).toEqual([]);
  // The reply is not checked, because anna's read below shows whether the row survived.
  await ben.client.from('blocks').delete().eq('id', 'annas');
  expect(await readIds(anna)).toEqual(['annas', 'annas-text', 'bens']);
});

it('lets only the person who restricted a database lift that', async () => {
  expect((await setAccess(ben, {})).error?.code).toBe('42501');
  // Taking over `created_by` must fail too, or ben could make himself the owner.
  expect((await ben.client.from('blocks').update({ created_by: ben.id }).eq('id', 'shared')).error?.code).toBe('42501');
  expect(await readIds(ben)).toEqual(['bens']);
  const ask = () => ben.send<{ rows: DatabaseRow[] }>('POST', '/v1/database-query', { databaseId: 'shared' });
  expect((await ask()).rows).toHaveLength(1);
  await setAccess(anna, {});
  expect((await ask()).rows).toHaveLength(2);
});

it('tells nobody what stood in a deleted row that was hidden from them, not even when it was written just before', async () => {
  await setAccess(anna, RESTRICTED);
  const seen: unknown[] = [];
  await new Promise((resolve) =>
    ben.client
      .channel('deletions')
      .on('postgres_changes', { event: '*', schema: 'talvo_mindra', table: 'blocks' }, (change) => seen.push(change))
      .subscribe(resolve),
  );
  await server.context.database.asService((sql) =>
    sql.query(
      `insert into talvo_mindra.blocks (id, type, parent_id, properties, created_by)
         values ('annas-note', 'paragraph', 'annas', '{"text": "raise"}', null);
       update talvo_mindra.blocks set properties = '{"text": "raised"}' where id = 'annas-note';
       delete from talvo_mindra.blocks where id = 'annas'`,
    ),
  );
  // This deletion is a marker: once it shows up in `seen`, the earlier changes have had their
  // chance to arrive.
  await ben.client.from('blocks').delete().eq('id', 'bens');
  await vi.waitFor(() => expect(JSON.stringify(seen)).toContain('bens'));
  // `raise` also matches `raised`, so both versions of the note are covered.
  expect(JSON.stringify(seen)).not.toMatch(/raise|Salary/);
});
