/*
 * Checks against a running PostgreSQL that two servers can serve one workspace together, and that
 * a workspace kept in a folder can be moved there. The first part runs one server inside the test
 * and another beside it, on the same database and data folder, and lets one account act at both.
 * Its tests share these servers and that account, so the one that signs the account out has to
 * stay last. The second part stands alone, with a folder and servers of its own. Without
 * TEST_POSTGRES both parts are skipped.
 */
import { mkdtemp, readdir, readFile, rm, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import pg from 'pg';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { moveToPostgres } from './moveToPostgres';
import { startServer } from './server';
import {
  actAt,
  postgresSettings,
  type ServerProcess,
  startServerProcess,
  startTestServer,
  TEST_POSTGRES,
  type TestServer,
  type TestUser,
} from './testing';

interface Page {
  id: string;
  properties: Record<string, { number: number }>;
}

describe.skipIf(!TEST_POSTGRES)('two processes on one PostgreSQL', () => {
  let dataDir: string;
  let first: TestServer;
  let second: ServerProcess;
  let here: TestUser;
  // The same account as `here`, signed in once at the first server, but sending its requests to
  // the second.
  let there: TestUser;

  beforeAll(async () => {
    dataDir = await mkdtemp(join(tmpdir(), 'workspace-shared-'));
    const settings = await postgresSettings(dataDir, TEST_POSTGRES ?? '');
    // Together, so that both find an empty database.
    [second, first] = await Promise.all([
      startServerProcess({ ...settings, DATA_DIR: dataDir }),
      startTestServer({ dataDir, settings }),
    ]);
    here = await first.signUp('ada@example.com');
    there = actAt(second.address, here);
  });
  afterAll(async () => {
    await Promise.all([first.close(), second.stop()]);
    await rm(dataDir, { recursive: true, force: true });
  });

  // Even indexes go to the second server and odd ones to the first, so four requests race at each.
  // None waits for the reply to another.
  const eightAtOnce = <T>(request: (user: TestUser) => Promise<T>) =>
    Promise.all(Array.from({ length: 8 }, (_, index) => request(index % 2 ? here : there)));
  const createPage = (fields: object) => here.send<Page>('POST', '/v1/pages', fields);

  test('a change made at one reaches a window at the other, also while its listener was cut off', async () => {
    const seen: unknown[] = [];
    await new Promise((resolve) =>
      there.client
        .channel(`workspace:${there.id}`)
        .on('postgres_changes', { event: 'INSERT', schema: 'talvo_mindra', table: 'blocks' }, (change) =>
          seen.push(change.new.properties.title),
        )
        .subscribe(resolve),
    );
    await createPage({ title: 'Before' });
    // Seeing this title proves that the listener worked before it is cut off below.
    await vi.waitFor(() => expect(seen).toEqual(['Before']), 5000);
    // Ends the connections whose latest statement contains this text. The query contains the text
    // itself, so it has to leave out its own connection, or it would end that too.
    const cut = await first.context.database.asService((sql) =>
      sql.query(
        `select pg_terminate_backend(pid) from pg_stat_activity
         where datname = current_database() and pid <> pg_backend_pid() and query like '%notices.log on%'`,
      ),
    );
    // Had no connection matched, the rest would pass without any cut.
    expect(cut.length).toBeGreaterThan(0);
    await createPage({ title: 'During' });
    // Comparing the whole list also shows that the first title did not come a second time after
    // the cut.
    await vi.waitFor(() => expect(seen).toEqual(['Before', 'During']), 5000);
    await there.client.removeAllChannels();
  });

  test('the rows that one has cached follow a write at the other at once, and files are shared', async () => {
    const { id } = await createPage({ type: 'database' });
    // The second server reads before each insert at the first, so it can have cached what the
    // insert makes stale. It has to find 0, 1, 2, 3 and then 4 rows, without a retry: one late
    // answer fails the test.
    for (let count = 0; count < 5; count++) {
      expect((await there.send<{ rows: [] }>('POST', '/v1/database-query', { databaseId: id })).rows).toHaveLength(
        count,
      );
      await here.send('POST', '/v1/blocks', { database_id: id });
    }
    await here.client.storage.from('talvo-mindra-media').upload(`${here.id}/note.txt`, 'shared');
    const { data } = await there.client.storage.from('talvo-mindra-media').download(`${here.id}/note.txt`);
    expect(await data?.text()).toBe('shared');
  });

  test('a server that starts on the same folder with another database leaves the files of the others', async () => {
    const media = there.client.storage.from('talvo-mindra-media');
    await media.upload(`${here.id}/old.txt`, 'still there');
    const files = join(dataDir, 'files');
    // Time 0 is the start of 1970, so being new cannot be what keeps these files.
    for (const name of await readdir(files)) await utimes(join(files, name), 0, 0);
    // The other folder name goes into the settings alone. The server below still starts on the
    // shared folder.
    const settings = await postgresSettings(`${dataDir}-restored`, TEST_POSTGRES ?? '');
    await (await startTestServer({ dataDir, settings })).close();
    expect(await (await media.download(`${here.id}/old.txt`)).data?.text()).toBe('still there');
  });

  test('eight requests at once make one home, one page for one request id, one first view and eight unique ids', async () => {
    const homes = await eightAtOnce((user) => user.send<{ database: Page }>('POST', '/v1/talvodocs/home/ensure'));
    expect(new Set(homes.map(({ database }) => database.id)).size).toBe(1);
    const pages = await eightAtOnce((user) => user.send<Page>('POST', '/v1/pages', { request_id: 'once' }));
    expect(new Set(pages.map(({ id }) => id)).size).toBe(1);
    // All eight ask for the same new id. Nothing is compared afterwards: it is enough that none of
    // the requests rejects.
    const named = { id: crypto.randomUUID() };
    await eightAtOnce((user) => user.send<Page>('POST', `/v1/templates/${pages[0]?.id}/instantiate`, named));

    const { id: database_id } = await createPage({ type: 'database' });
    const views = await eightAtOnce((user) =>
      user.send<{ view: Page }>('POST', `/database-views/${database_id}`, { if_none: true }),
    );
    expect(new Set(views.map(({ view }) => view.id)).size).toBe(1);

    const property = { property_id: 'key', property_name: 'Key', property_type: 'unique_id' };
    await here.send('POST', '/database-schema', { database_id, ...property });
    // Every request sends number 1, yet the rows must end up with 1 to 8, so the numbers have to
    // be given out by the servers.
    const row = { database_id, properties: { key: { type: 'unique_id', number: 1 } } };
    const rows = await eightAtOnce((user) => user.send<Page>('POST', '/v1/blocks', row));
    // Without a comparator, sort() compares as text. That suits single digits; a 10 would come
    // before the 2.
    expect(rows.map(({ properties }) => properties.key?.number).sort()).toEqual([1, 2, 3, 4, 5, 6, 7, 8]);
  });

  test('of two pages moved into each other at once, one stays out', async () => {
    // One round may happen to run one after the other, so the race is tried ten times with new
    // pages.
    for (let round = 0; round < 10; round++) {
      const [one, other] = [await createPage({}), await createPage({})];
      const replies = await Promise.all([
        here.api(`/v1/pages/${one.id}`, { method: 'PUT', body: { parent_id: other.id } }),
        there.api(`/v1/pages/${other.id}`, { method: 'PUT', body: { parent_id: one.id } }),
      ]);
      // Were both accepted, each page would be inside the other and neither reachable from the
      // top. Which one wins is open, hence the sorting.
      expect(replies.map(({ status }) => status).sort()).toEqual([200, 400]);
    }
  });

  test('databases are moved to and fro between pages at both at once, without a refusal', async () => {
    const pages = await Promise.all(Array.from({ length: 3 }, () => createPage({})));
    const databases = await Promise.all(
      Array.from({ length: 3 }, () => createPage({ type: 'database', parent_id: pages[0]?.id })),
    );
    for (let round = 0; round < 5; round++) {
      // Three databases times three pages give nine moves a round. Neighbours in the list go to
      // different servers, so each database is pulled to three pages from both sides at once.
      // Where it ends up is left open; only the statuses count.
      const moves = databases.flatMap(({ id }) => pages.map((page) => [id, page.id] as const));
      const replies = await Promise.all(
        moves.map(([id, parent_id], index) =>
          (index % 2 ? here : there).api(`/v1/pages/${id}`, { method: 'PUT', body: { parent_id } }),
        ),
      );
      expect(replies.map(({ status }) => status)).toEqual(moves.map(() => 200));
    }
  });

  test('a token refreshed at both at once has one successor, and a sign-out holds at the other within a second', async () => {
    const post = (address: string, path: string, body?: object) =>
      fetch(`${address}/auth/v1/${path}`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${here.accessToken}` },
        body: JSON.stringify(body),
      });
    const refreshed = await eightAtOnce(async (user) => {
      const address = user === here ? first.address : second.address;
      return (await post(address, 'token?grant_type=refresh_token', { refresh_token: here.refreshToken })).json();
    });
    // Replies without a token would also leave one distinct value, undefined. Asking for a string
    // rules that out.
    expect([...new Set(refreshed.map((session) => session.refresh_token))]).toEqual([expect.any(String)]);

    // Makes the second server look up the session just before the sign-out, so that it may still
    // have it cached as open.
    expect((await there.api('/v1/pages')).status).toBe(200);
    await post(first.address, 'logout');
    // Longer than the 750 ms for which a session lookup is cached. The sign-out clears the cache
    // of its own process at once, but the other has to let its entry run out.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    expect((await there.api('/v1/pages')).status).toBe(401);
  });
});

test.skipIf(!TEST_POSTGRES)(
  'a workspace moves from its folder to PostgreSQL with its sessions, pages and files',
  async () => {
    const dataDir = await mkdtemp(join(tmpdir(), 'workspace-moved-'));
    const before = await startTestServer({ dataDir, settings: { DATABASE_URL: '' } });
    const ada = await before.signUp('ada@example.com');
    // The quotes, the umlaut and the backslash have to survive the copying. The word in the
    // content is searched for after the move.
    const parent = await ada.send<Page>('POST', '/v1/pages', { title: 'Plan "ä"\\', content: '[{"text":"a zebra"}]' });
    await ada.send('POST', '/v1/pages', { title: 'Below', parent_id: parent.id });
    await ada.client.storage.from('talvo-mindra-media').upload(`${ada.id}/note.txt`, 'kept');
    const pages = await ada.send('GET', '/v1/pages');
    await before.close();

    const { DATABASE_URL } = await postgresSettings(dataDir, TEST_POSTGRES ?? '');
    await moveToPostgres(dataDir, DATABASE_URL);
    await expect(moveToPostgres(dataDir, DATABASE_URL)).rejects.toThrow('has accounts already');
    await expect(startServer({ port: 0, host: '127.0.0.1', dataDir })).rejects.toThrow('was moved to PostgreSQL');
    const target = new pg.Client(DATABASE_URL);
    await target.connect();
    // PostgreSQL marks with 'A' the triggers that fire in every replication role, while ordinary
    // ones are marked 'O'. After the move exactly these two may be of that kind.
    const always = await target.query("select tgname from pg_trigger where tgenabled = 'A' order by tgname");
    await target.end();
    expect(always.rows).toEqual([{ tgname: 'announce_delete' }, { tgname: 'search_delete' }]);
    // A server with a DATABASE_URL takes its secret from the settings and does not read this file.
    // It gets the old secret here because ada goes on with the session from before the move.
    const SERVER_SECRET = await readFile(join(dataDir, 'token-secret'), 'utf8');
    const after = await startTestServer({ dataDir, settings: { DATABASE_URL, SERVER_SECRET } });
    const moved = actAt(after.address, ada);
    expect(await moved.send('GET', '/v1/pages')).toEqual(pages);
    await moved.send('PUT', `/v1/pages/${parent.id}`, { title: 'Moved' });
    // The old content finds the page under its new title, so search covers moved rows and later
    // changes. The list must match in length too: the page below it is not found.
    expect(await moved.send('POST', '/v1/database-query', { scope: 'workspace', search: 'zebra' })).toMatchObject({
      rows: [{ title: 'Moved' }],
    });
    expect(
      await (await moved.client.storage.from('talvo-mindra-media').download(`${ada.id}/note.txt`)).data?.text(),
    ).toBe('kept');
    await after.close();
    await rm(dataDir, { recursive: true, force: true });
  },
  90_000,
);
