/*
 * Runs a test server with two users and checks who hears of which row changes, over the client
 * library's channels and over the REST API's event stream. `follow` and `stream` hand back arrays
 * that go on filling in the background, so a test changes rows and then polls the arrays with
 * `vi.waitFor`. The tests share one server, and rows such as `one` and `before` stay behind, so a
 * new test needs ids of its own. Two tests build a separate change feed on the same database to
 * control what it is told.
 */
import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { createChangeFeed } from '../../database/changeFeed';
import type { RowChange } from '../../database/database';
import { silentLog } from '../../log';
import { askAndLeave, startTestServer, type TestServer, type TestUser } from '../../testing';

let server: TestServer;
let ada: TestUser;
let bob: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  ada = await server.signUp('ada@example.com');
  bob = await server.signUp('bob@example.com');
}, 60_000);
afterAll(() => server.close());

interface Change {
  eventType: string;
  table: string;
  new: Record<string, unknown>;
  old: Record<string, unknown>;
}

/** Follows tables through a channel; resolves when the server has confirmed it. */
async function follow(user: TestUser, name: string, tables: Record<string, string | undefined>): Promise<Change[]> {
  const seen: Change[] = [];
  const channel = user.client.channel(name);
  for (const [table, filter] of Object.entries(tables)) {
    const wanted = { event: '*', schema: 'talvo_mindra', table, ...(filter ? { filter } : {}) } as const;
    channel.on('postgres_changes', wanted, ({ eventType, table, ...rows }) => seen.push({ eventType, table, ...rows }));
  }
  // Waiting for the confirmation matters, since a change made before it could be missed. Any other
  // status rejects, which the test of the refused channel depends on.
  await new Promise<void>((resolve, reject) => {
    channel.subscribe((status, error) => (status === 'SUBSCRIBED' ? resolve() : reject(error ?? new Error(status))));
  });
  return seen;
}

/** Follows the event stream of the REST API. */
async function stream(user: TestUser, channel = `workspace:${user.id}`) {
  const reply = await user.api(`/platform/realtime?channel=${encodeURIComponent(channel)}`);
  const seen: Change[] = [];
  const decoder = new TextDecoder();
  // Not awaited here, because the stream stays open: `seen` grows while the test goes on, and
  // `reading` settles when the stream ends.
  const reading = (async () => {
    let text = '';
    for await (const chunk of reply.body ?? []) {
      // With `stream: true` the decoder holds back a character whose bytes are split between two
      // chunks.
      text += decoder.decode(chunk, { stream: true });
      const frames = text.split('\n\n');
      // The last piece may be half a frame and waits for the next chunk: "a\n\nb" handles a and
      // keeps b.
      text = frames.pop() ?? '';
      // A frame that begins with a colon is a comment in the event stream format and carries no
      // change.
      for (const frame of frames.filter((one) => !one.startsWith(':'))) {
        expect(frame).toMatch(/^event: postgres_changes\ndata: /);
        seen.push(JSON.parse(frame.slice(frame.indexOf('data: ') + 6)));
      }
    }
  })().catch(() => {});
  return { status: reply.status, seen, reading };
}

/**
 * A deleted row has its id in `old`, since `new` holds no row then.
 */
const summary = (changes: Change[]) => changes.map((one) => [one.eventType, one.table, one.new.id ?? one.old.id]);

test('both feeds show a user their own changes, whichever protocol made them, and nobody else any', async () => {
  const tables = { blocks: undefined, teamspaces: undefined };
  // Everybody follows before the first write, so the lists can be compared whole, from the first
  // change on.
  const live = [await follow(ada, `workspace:${ada.id}`, tables), (await stream(ada)).seen];
  const others = [await follow(bob, `workspace:${bob.id}`, tables), (await stream(bob)).seen];

  await ada.client.from('blocks').insert({ id: 'plan', type: 'page', properties: { title: 'Plan' } });
  await bob.client.from('blocks').insert({ id: 'secret', type: 'page', properties: { title: 'Secret' } });
  // This edit goes through the REST API and the others through the client library, yet both feeds
  // must show all three.
  expect((await ada.api('/v1/pages/plan', { method: 'PUT', body: { title: 'Better plan' } })).status).toBe(200);
  await ada.client.from('blocks').delete().eq('id', 'plan');

  for (const seen of live) {
    await vi.waitFor(() =>
      expect(summary(seen)).toEqual([
        ['INSERT', 'blocks', 'plan'],
        ['UPDATE', 'blocks', 'plan'],
        ['DELETE', 'blocks', 'plan'],
      ]),
    );
    // The old row must come with its other columns too, not just with its key.
    expect(seen[2]?.old).toMatchObject({ type: 'page', created_by: ada.id });
  }
  for (const seen of others) await vi.waitFor(() => expect(summary(seen)).toEqual([['INSERT', 'blocks', 'secret']]));
});

test('a row of megabytes comes whole, in its order among the others', async () => {
  const live = [await follow(ada, 'poems', { blocks: undefined }), (await stream(ada)).seen];
  // "ä" takes two bytes in UTF-8, so the verses alone are 2 MiB.
  const properties = { title: 'Poem', verses: 'ä'.repeat(2 ** 20) };
  await ada.client.from('blocks').insert({ id: 'before', type: 'page' });
  await ada.client.from('blocks').insert({ id: 'poem', type: 'code', content: 'Unheard', properties });
  // Touches only the position, yet the change must still bring the large properties along, as the
  // check of `seen[2]` demands.
  await ada.client.from('blocks').update({ position: 7 }).eq('id', 'poem');
  await ada.client.from('blocks').insert({ id: 'after', type: 'page' });
  for (const seen of live) {
    const ids = () => seen.map((one) => one.new.id);
    await vi.waitFor(() => expect(ids()).toEqual(['before', 'poem', 'poem', 'after']), { timeout: 10_000 });
    expect(seen[2]?.new).toMatchObject({ position: 7, created_by: ada.id, properties });
    // The update of the large row must have the same columns as the insert of a small one, with
    // none left out for its size.
    expect(Object.keys(seen[2]?.new ?? {}).sort()).toEqual(Object.keys(seen[0]?.new ?? {}).sort());
  }
  await ada.client.from('blocks').delete().eq('id', 'poem');
  for (const seen of live) {
    // Four changes came before, so the deletion is the fifth, at index 4.
    await vi.waitFor(() => expect(seen[4]?.old).toMatchObject({ id: 'poem', type: 'code' }), { timeout: 10_000 });
  }
});

test('a column filter lets through only its rows, deleted ones too', async () => {
  await ada.client.from('blocks').insert(['one', 'two'].map((id) => ({ id, type: 'page', properties: {} })));
  const seen = await follow(ada, 'comments-one', { comments: 'page_id=eq.one' });
  const comment = (page: string) => ({ block_id: `cell:${page}`, page_id: page, content: 'Hi', created_by: ada.id });
  const { data, error } = await ada.client
    .from('comments')
    .insert([comment('two'), comment('one')])
    .select('id');
  expect(error).toBeNull();
  await ada.client
    .from('comments')
    .delete()
    .in('id', data?.map(({ id }) => id) ?? []);
  // Two comments are inserted and two deleted, but one of each belongs to page "one". The deletion
  // can pass the filter only if the old row still has its `page_id`.
  await vi.waitFor(() => expect(seen.map(({ eventType }) => eventType)).toEqual(['INSERT', 'DELETE']));
  expect(seen[1]?.old.block_id).toBe('cell:one');
});

test("somebody else's channel is refused, and signing out everywhere ends the own ones", async () => {
  await expect(follow(bob, `workspace:${ada.id}`, { blocks: undefined })).rejects.toThrow('somebody else');
  expect((await stream(bob, `workspace:${ada.id}`)).status).toBe(403);

  // A user of her own, so that signing out everywhere leaves the sessions of Ada and Bob alone.
  const carol = await server.signUp('carol@example.com');
  const { reading } = await stream(carol);
  await fetch(`${server.address}/auth/v1/logout?scope=global`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${carol.accessToken}` },
  });
  // Written directly to the database, as Carol has just been signed out. The row is a change of
  // hers that comes after the sign-out.
  await server.context.database.asUser({ userId: carol.id, email: null }, (sql) =>
    sql.query("insert into talvo_mindra.blocks (id, type) values ('later', 'page')"),
  );
  // Settles only once the stream has ended; a stream that stayed open would run the test into its
  // timeout.
  await reading;
});

// An error that nobody hears would end the server for everybody; the test run reports one by itself.
test.each(['//', '/elsewhere'])('a live connection to %s that breaks off harms nobody', async (path) => {
  const { hostname, port } = new URL(server.address);
  const socket = connect(Number(port), hostname);
  // Node throws an `error` event that has no listener, so this end of the connection needs one as
  // well.
  socket.on('error', () => {});
  // Asks for an upgrade but leaves out the WebSocket key, so no live connection comes about on
  // either path.
  socket.write(`GET ${path} HTTP/1.1\r\nHost: ${hostname}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`);
  await sleep(100);
  // Sends a reset instead of a normal close, which the other side meets as an error on its socket.
  socket.resetAndDestroy();
  await sleep(100);
  expect((await fetch(`${server.address}/health`)).status).toBe(200);
});

test('rows of a table that is new tell their owners of their changes', async () => {
  const { database } = server.context;
  await database.asService((sql) =>
    sql.query(`create table talvo_mindra.notes (id text primary key, user_id uuid default auth.uid());
      alter table talvo_mindra.notes enable row level security;
      create policy own on talvo_mindra.notes using (user_id = auth.uid());
      select notices.follow('talvo_mindra.notes')`),
  );
  // A separate feed, created after the table exists and used without any web server in between.
  const feed = await createChangeFeed(database, silentLog);
  const seen: unknown[] = [];
  const wishes = [{ event: '*', schema: 'talvo_mindra', table: 'notes' }];
  const left = [ada, bob].map(({ id }) =>
    feed.follow(
      { userId: id, email: null },
      { wishes, onChanges: (changes) => void seen.push(...changes.map(({ record }) => [id, record?.id])), onGap() {} },
    ),
  );
  // Bob writes first, so his pair is expected first. Each pair joins the follower to the row,
  // which shows that both hear of their own row and not of the other's.
  for (const { id } of [bob, ada]) {
    await database.asUser({ userId: id, email: null }, (sql) =>
      sql.query('insert into talvo_mindra.notes (id) values ($1)', [`of ${id}`]),
    );
  }
  await vi.waitFor(() => expect(seen).toEqual([bob, ada].map(({ id }) => [id, `of ${id}`])));
  for (const leave of left) leave();
});

test('event streams whose readers leave at once are forgotten', async () => {
  // Spying on `follow` catches the followers that the abandoned streams register, as nothing else
  // gives the test access to them.
  const followed = vi.spyOn(server.context.changes, 'follow');
  await askAndLeave(server.address, `/api/platform/realtime?channel=workspace:${ada.id}`, ada);
  const left = followed.mock.calls.map(([, follower]) => vi.spyOn(follower, 'onChanges'));
  followed.mockRestore();
  // Without this, a run in which no stream got as far as following would pass the last check with
  // nothing to look at.
  expect(left).not.toEqual([]);
  const { seen } = await stream(ada);
  await ada.client.from('blocks').insert({ id: 'unheard', type: 'page' });
  // The change reaching a stream that is still open is the sign that it has been handed out, so
  // silence from the others now means something.
  await vi.waitFor(() => expect(seen).toHaveLength(1));
  expect(left.filter((onChanges) => onChanges.mock.calls.length > 0)).toEqual([]);
});

test('a flood of messages lets other requests pass', async () => {
  const visitor = new WebSocket(`${server.address.replace('http', 'ws')}/realtime/v1/websocket`);
  await once(visitor, 'open');
  let replies = 0;
  visitor.on('message', () => replies++);
  // Sent without waiting for replies, so that the server has a long queue of messages from one
  // connection.
  for (let sent = 0; sent < 20_000; sent++) visitor.send(JSON.stringify([null, '1', 'flood', 'heartbeat', {}]));
  await once(visitor, 'message');
  expect((await fetch(`${server.address}/health`)).status).toBe(200);
  // The health check was answered while fewer than half of the 20,000 replies had arrived, so it
  // did not have to wait for the flood to end.
  expect(replies).toBeLessThan(10_000);
  visitor.terminate();
});

test('who never reads the replies is cut off before they fill the memory', async () => {
  const visitor = new WebSocket(`${server.address.replace('http', 'ws')}/realtime/v1/websocket`);
  await once(visitor, 'open');
  // A paused socket stops reading, so what the server sends piles up on the way. The `error`
  // listener is there for the moment when the connection is cut.
  visitor.on('error', () => {}).pause();
  const heartbeat = JSON.stringify([null, '1', 'x'.repeat(100_000), 'heartbeat', {}]);
  // At most 600 messages of about 100 kB, some 60 MB in all; the loop ends early once the
  // connection is no longer open.
  for (let sent = 0; sent < 600 && visitor.readyState === WebSocket.OPEN; sent++) {
    // Waits until each message is written, and `resolve` is also called when sending fails, so the
    // loop cannot hang on a cut connection.
    await new Promise((resolve) => visitor.send(heartbeat, resolve));
  }
  expect(visitor.readyState).not.toBe(WebSocket.OPEN);
});

test('others get their turn while many are told, only the owner is asked about a change, and a backlog becomes a reload', async () => {
  const { database } = server.context;
  // Does nothing until the feed registers its listener through `onCommit`. From then on the test
  // calls `commit` to play the database's part.
  let commit = (_changes: RowChange[]) => {};
  const onCommit = (listener: typeof commit) => {
    commit = listener;
    return () => {};
  };
  const asked = new Set<string>();
  const feed = await createChangeFeed(
    {
      isEmbedded: true,
      // Passes the work on to the real database and notes for whom it was done, so the test can
      // tell whose view was asked for.
      asUser(caller, work) {
        asked.add(caller.userId);
        return database.asUser(caller, work);
      },
      asService: (work) => database.asService(work),
      onCommit,
      onGap: () => () => {},
    },
    silentLog,
  );
  // `size` is a stated number, not a measured one: a tiny record can pass for one of 512 MiB
  // without using the memory.
  const change = (size: number, table = 'blocks', row: object = { created_by: ada.id }): RowChange => {
    const record = { id: 'long', type: 'page', ...row };
    return { schema: 'talvo_mindra', table, type: 'INSERT', record, old: null, commitTimestamp: '', size };
  };
  let log: string[] = [];
  const follow = (name: string, { id: userId }: TestUser, value?: string) => {
    // Without a value the column is undefined too, and the wish has no filter.
    const column = value && 'id';
    return feed.follow(
      { userId, email: null },
      {
        wishes: ['blocks', 'database_views'].map((table) => ({
          event: '*',
          schema: 'talvo_mindra',
          table,
          column,
          value,
        })),
        onChanges() {
          // Stands in for other work that waits for the event loop. It is logged second only if
          // the feed pauses after the first follower.
          if (log.length === 0) setImmediate(() => log.push('another request'));
          log.push(name);
          // Blocks the thread for 10 ms on purpose, as a slow follower would.
          for (const start = performance.now(); performance.now() < start + 10; );
        },
        onGap: () => log.push(`${name} reloads`),
      },
    );
  };
  for (const name of ['one', 'two', 'three']) follow(name, ada);
  follow('elsewhere', ada, 'short');
  follow('here', ada, 'long');
  follow('bob', bob);
  commit([change(100)]);
  // "elsewhere" filters for another id and Bob does not own the row, so neither is told.
  await vi.waitFor(() => expect(log).toEqual(['one', 'another request', 'two', 'three', 'here']));

  log = [];
  const { id: database_id } = await ada.send<{ id: string }>('POST', '/v1/pages', { type: 'database' });
  // The row names its database instead of an owner. Nobody follows `comments`, so the enormous
  // size given for that change must not make anybody reload.
  commit([change(2 ** 20, 'database_views', { database_id }), change(2 ** 40, 'comments', { page_id: database_id })]);
  await vi.waitFor(() => expect(log).toContain('here'));
  // Covers both commits so far: the database was asked for Ada alone, and not for Bob, although he
  // follows the same tables.
  expect([...asked]).toEqual([ada.id]);

  log = [];
  // The stated 2 ** 29 bytes are too much to hold back, so Ada's followers are told to reload. Bob
  // has no part in the change and must not be.
  commit([change(2 ** 29)]);
  await vi.waitFor(() => expect(log).toContain('one reloads'));
  expect(log).not.toContain('bob reloads');
});
