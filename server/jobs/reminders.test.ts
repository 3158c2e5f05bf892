/*
 * Runs reminders end to end: a local HTTP server plays the push service, and a sandbox runs the
 * service worker file that shows the notification. What reaches the HTTP server is decrypted with
 * a key pair made here and added to `received`, which the tests share, so the last test picks out
 * its own messages by path. The first and last tests let the server's own jobs do the work. Those
 * in between that are about odd, numerous or long reminders call `fireReminders.run` directly and
 * read back what the database then holds.
 */
import { createDecipheriv, createECDH, hkdfSync, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { runInNewContext } from 'node:vm';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { ensurePushKeys } from '../api/reminders/pushKeys';
import { InnerAddressError, isPublicAddress, postToPublicUrl } from '../http/publicRequest';
import { createSecrets } from '../secrets';
import { startTestServer, type TestServer } from '../testing';
import { fireReminders } from './reminders';

const browserKey = createECDH('prime256v1');
const authSecret = randomBytes(16);
const keys = { p256dh: browserKey.generateKeys('base64url'), auth: authSecret.toString('base64url') };

/** Opens a push message as a browser does (RFC 8291). */
function decrypt(message: Buffer): string {
  // The header is 16 bytes of salt, 4 of record size, 1 of key length and 65 of sender key, so the
  // key runs from 21 to 86 and the sealed text follows.
  const [salt, senderKey, sealed] = [message.subarray(0, 16), message.subarray(21, 86), message.subarray(86)];
  // The receiver's key must come before the sender's. The other order derives another secret, and
  // decryption then fails.
  const info = Buffer.concat([Buffer.from('WebPush: info\0'), browserKey.getPublicKey(), senderKey]);
  const secret = Buffer.from(hkdfSync('sha256', browserKey.computeSecret(senderKey), authSecret, info, 32));
  const derive = (name: string, length: number) =>
    Buffer.from(hkdfSync('sha256', secret, salt, `Content-Encoding: ${name}\0`, length));
  const cipher = createDecipheriv('aes-128-gcm', derive('aes128gcm', 16), derive('nonce', 12)).setAuthTag(
    sealed.subarray(-16),
  );
  // The last 16 bytes are the tag, not text. `final` throws if it does not match, so a wrong key
  // never yields garbled text.
  const padded = Buffer.concat([cipher.update(sealed.subarray(0, -16)), cipher.final()]);
  // A byte of value 2 ends the text of the last record and only zeros may follow it, so the last 2
  // is where to cut.
  return padded.subarray(0, padded.lastIndexOf(2)).toString();
}

const received: { path?: string; authorization?: string; text: string }[] = [];
const receiver = createServer(async (request, response) => {
  // The message is recorded before the answer goes out. A test that sees it here still has to wait
  // for the job to act on the status.
  received.push({
    path: request.url,
    authorization: request.headers.authorization,
    text: decrypt(await buffer(request)),
  });
  response.writeHead(request.url === '/gone' ? 410 : 201).end();
});
let port = 0;
let server: TestServer;

beforeAll(async () => {
  // The port is picked by the system, so the receiver must listen before the test server starts:
  // its settings name that port.
  await once(receiver.listen(0, '127.0.0.1'), 'listening');
  const address = receiver.address();
  port = typeof address === 'object' && address ? address.port : 0;
  // Only this spelling of the address is trusted. The same receiver under `localhost` still counts
  // as inner, which the first test relies on.
  server = await startTestServer({ settings: { PUSH_TRUSTED_HOSTS: `127.0.0.1:${port}` } });
});
afterAll(async () => {
  await server.close();
  receiver.close();
});

async function showInWorker(text: string) {
  const listeners: Record<string, (event: object) => void> = {};
  const showNotification = vi.fn();
  const self = {
    addEventListener: (name: string, listener: (event: object) => void) =>
      Object.assign(listeners, { [name]: listener }),
    registration: { showNotification },
    clients: { matchAll: async () => [] },
  };
  runInNewContext(await readFile('public/talvo-reminder-sw.js', 'utf8'), { self });
  // `waitUntil` is the promise's own resolve function, so handing it the worker's promise makes
  // this line wait until the worker has finished. Without a push listener it would never resolve
  // and the test would time out.
  await new Promise((waitUntil) => listeners.push?.({ data: { json: () => JSON.parse(text) }, waitUntil }));
  return showNotification.mock.calls;
}

it('pushes a reminder when it falls due, with no window open, and drops subscriptions that are dead, inner or unusable', async () => {
  // Read before any device registers, to show below that the keys already exist once the server
  // has started.
  const keysAtStart = await server.context.database.asService((sql) =>
    sql.query('select public_key from talvo_mindra.push_keys'),
  );
  const anna = await server.signUp('anna@example.com');
  const endpoints = {
    alive: `http://127.0.0.1:${port}/alive`,
    gone: `http://127.0.0.1:${port}/gone`,
    inner: `http://localhost:${port}/inner`,
  };
  for (const [device_id, endpoint] of Object.entries(endpoints)) {
    await anna.send('POST', '/v1/notification-devices', { device_id, push_subscription: { endpoint, keys } });
  }
  // Inserts past the API, so the statuses below show what the database itself refuses: a
  // subscription without an endpoint or keys, but not one whose key merely cannot be used.
  const storeRow = async (device_id: string, push_subscription: object | null) =>
    (await anna.client.from('notification_devices').insert({ device_id, push_subscription })).status;
  // Has the length of a proper key but is no point on the curve, so it is found out only when a
  // message is to be encrypted.
  const unusableKey = 'A'.repeat(keys.p256dh.length);
  expect([
    await storeRow('without push', null),
    await storeRow('empty', {}),
    await storeRow('without keys', { endpoint: endpoints.alive }),
    await storeRow('unusable', { endpoint: endpoints.alive, keys: { ...keys, p256dh: unusableKey } }),
  ]).toEqual([201, 400, 400, 201]);
  const broken = { device_id: 'broken', push_subscription: { endpoint: endpoints.alive } };
  expect((await anna.api('/v1/notification-devices', { method: 'POST', body: broken })).status).toBe(400);
  // This device subscribes and is then switched off. It must get no message, and its subscription
  // must be gone at the end.
  const left = { device_id: 'left', push_subscription: { endpoint: `http://127.0.0.1:${port}/left`, keys } };
  for (const device of [left, { device_id: 'left', enabled: false }]) {
    await anna.send('POST', '/v1/notification-devices', device);
  }
  const { webPush } = await anna.send<{ webPush: { vapidPublicKey: string } }>(
    'GET',
    '/v1/notification-devices/public-config',
  );
  expect(keysAtStart).toEqual([{ public_key: webPush.vapidPublicKey }]);
  const page = await anna.send<{ id: string }>('POST', '/v1/pages', { title: 'Rent' });
  const soon = new Date(Date.now() + 500).toISOString();
  await anna.send('POST', '/v1/reminders', {
    due_at: soon,
    remind_at: soon,
    title: 'Pay rent',
    message: 'Today',
    target_block_id: page.id,
  });

  // Only two requests can arrive: the inner address is never called, and nothing can be encrypted
  // for the unusable key. The limit of 15 seconds is shorter than the minute between recurring
  // runs.
  await expect.poll(() => received.length, { timeout: 15_000 }).toBe(2);
  // Lets the push runs finish, as they clear dead subscriptions only after the answer has come.
  await server.jobs.drain();
  // Sorted because several pushes may run at once and arrive in either order.
  expect(received.map(({ path }) => path).sort()).toEqual(['/alive', '/gone']);
  expect(received[0]?.authorization).toContain(`k=${webPush.vapidPublicKey}`);
  expect(await showInWorker(received[0]?.text ?? '')).toMatchObject([
    ['Pay rent', { body: 'Today', data: { deepLink: `/files/editor/${page.id}` } }],
  ]);
  const { data } = await anna.client
    .from('notification_devices')
    .select('device_id')
    .not('push_subscription', 'is', null);
  expect(data).toEqual([{ device_id: 'alive' }]);
  // Users must not see the server's keys, whether the query is refused, which leaves no data, or
  // finds no rows.
  expect((await anna.client.from('push_keys').select()).data ?? []).toEqual([]);
});

it('keeps the keys that devices are subscribed to when a process starts with another secret', async () => {
  const { context } = server;
  const keys = await ensurePushKeys(context);
  // The second secret gets keys of its own. Asking again with the first must return the first
  // pair, not the newer one, or existing subscriptions would stop working.
  const others = await ensurePushKeys({ ...context, secrets: createSecrets('another secret') });
  expect(others.publicKey).not.toBe(keys.publicKey);
  expect(await ensurePushKeys(context)).toEqual(keys);
});

it.each(['localhost', '127.0.0.1', '2130706433', '[::1]', '[::ffff:127.0.0.1]'])('does not call %s', async (host) => {
  const post = postToPublicUrl(`https://${host}:${port}/`, {
    headers: {},
    body: null,
    signal: AbortSignal.timeout(5000),
  });
  await expect(post).rejects.toThrow(InnerAddressError);
});

it('tells public addresses from inner ones', () => {
  const addresses = [
    '10.1.2.3',
    '169.254.169.254',
    '172.20.0.1',
    '192.168.1.1',
    'fd00::1',
    'fe80::1',
    '203.0.114.7',
    '2a00::1',
  ];
  expect(addresses.filter(isPublicAddress)).toEqual(['203.0.114.7', '2a00::1']);
});

it('fires the reminders of everybody else when one account has stored impossible ones', async () => {
  const [eve, ben] = [await server.signUp('eve@example.com'), await server.signUp('ben@example.com')];
  const daily = {
    due_at: '2001-01-01Z',
    remind_at: '2001-01-01Z',
    recurrence_rule: '{"preset":"daily"}',
    metadata: {},
  };
  // Each is overdue, with a `remind_at` in 2001 or long before, so this account comes ahead of the
  // other one, whose reminder is from 2002.
  const impossible = [
    { due_at: '9999-12-31Z' },
    { due_at: '0001-01-01Z', remind_at: '0100-01-01 BC' },
    { due_at: 'infinity' },
  ];
  await eve.client
    .from('reminders')
    .insert(impossible.map((times) => ({ ...daily, ...times })))
    .throwOnError();
  await server.context.database.asService((sql) =>
    sql.query(
      `insert into talvo_mindra.reminders (user_id, due_at, remind_at, recurrence_rule, metadata) values ($1, $2, $2, $3, 'null')`,
      [eve.id, daily.due_at, daily.recurrence_rule],
    ),
  );
  await ben.client.from('reminders').insert({ due_at: '2002-01-01Z', remind_at: '2002-01-01Z' }).throwOnError();
  // A rejected run would fail the test here, so the impossible reminders must not end up among the
  // run's failures either.
  await fireReminders.run(server.context, { payload: {}, attempt: 1, signal: new AbortController().signal });
  expect((await ben.client.from('reminders').select('status')).data).toEqual([{ status: 'sent' }]);
});

it('fires all of an account that has very many, some of them in the trash', async () => {
  const busy = await server.signUp('busy@example.com');
  await busy.client.from('blocks').insert({ id: 'gone', type: 'page', in_trash: true }).throwOnError();
  // The first 120 point to the page in the trash. They stay scheduled and overdue, so the run must
  // not take them for work left to do, or it would never end.
  const reminders = Array.from({ length: 240 }, (_, index) => ({
    due_at: '2001-01-01Z',
    remind_at: '2001-01-01Z',
    target_block_id: index < 120 ? 'gone' : null,
  }));
  await busy.client.from('reminders').insert(reminders).throwOnError();
  await fireReminders.run(server.context, { payload: {}, attempt: 1, signal: new AbortController().signal });
  const { data } = await busy.client.from('reminders').select('target_block_id').eq('status', 'scheduled');
  expect(data?.map(({ target_block_id }) => target_block_id)).toEqual(Array(120).fill('gone'));
});

it('fires the reminder of somebody whose time comes while those of an account that has very many are fired', async () => {
  const [busy, ben] = [await server.signUp('busier@example.com'), await server.signUp('punctual@example.com')];
  const remindAt = (time: string) => ({ due_at: time, remind_at: time });
  await busy.client
    .from('reminders')
    .insert(Array(120).fill(remindAt('2001-01-01Z')))
    .throwOnError();
  await ben.client.from('reminders').insert(remindAt('2002-01-01T00:00:02Z')).throwOnError();
  let seconds = 0;
  // Each call moves the clock on by a second. The first round therefore looks up to 00:00:01 and
  // misses the reminder due at 00:00:02, which only a later round can find.
  const now = () => {
    seconds += 1;
    return new Date(Date.UTC(2002, 0, 1, 0, 0, seconds));
  };
  await fireReminders.run(
    { ...server.context, now },
    { payload: {}, attempt: 1, signal: new AbortController().signal },
  );
  const sentAt = async ({ client }: typeof ben) =>
    (await client.from('reminders').select('sent_at').order('sent_at', { ascending: false }).limit(1)).data?.[0]
      ?.sent_at;
  expect(await sentAt(ben)).toBeTruthy();
  // The busy account's latest reminder must be sent after the other's, so its whole backlog was
  // not worked off first.
  expect(Date.parse(await sentAt(ben))).toBeLessThan(Date.parse(await sentAt(busy)));
});

it('fires reminders that are as long as they may be, and those of tasks with a very long title', async () => {
  const [eve, ben] = [await server.signUp('long@example.com'), await server.signUp('patient@example.com')];
  const times = { due_at: '2001-01-01Z', remind_at: '2001-01-01Z' };
  const store = (title: string) => eve.client.from('reminders').insert({ ...times, title, metadata: {} });
  // Searches for the longest title the database accepts: `shortest` moves up to lengths that were
  // stored, `longest` down to ones that were refused. If 50,000 is refused, 25,000 comes next.
  // Every accepted try stays stored and due, so the run below also meets one at the very limit.
  let [shortest, longest] = [0, 100_000];
  while (longest - shortest > 1) {
    const length = Math.floor((shortest + longest) / 2);
    if ((await store('x'.repeat(length))).error) longest = length;
    else shortest = length;
  }
  // This title belongs to the page, not to the reminder, so the limit found above does not hold
  // for it.
  await eve.client
    .from('blocks')
    .insert({ id: 'novel', type: 'page', properties: { title: 'x'.repeat(200_000) } })
    .throwOnError();
  await eve.client
    .from('reminders')
    .insert({ ...times, target_block_id: 'novel', metadata: { source: 'database_date_property' } })
    .throwOnError();
  await ben.client.from('reminders').insert({ due_at: '2002-01-01Z', remind_at: '2002-01-01Z' }).throwOnError();
  await fireReminders.run(server.context, { payload: {}, attempt: 1, signal: new AbortController().signal });
  for (const { client } of [eve, ben]) {
    const { data } = await client.from('reminders').select('status');
    expect(new Set(data?.map(({ status }) => status))).toEqual(new Set(['sent']));
  }
});

it('sends one reminder to the twenty devices used last, however many an account has registered', async () => {
  const collector = await server.signUp('collector@example.com');
  // Device n was last used n seconds from now, so of 22 devices the twenty latest are 3 to 22.
  await server.context.database.asUser({ userId: collector.id, email: null }, (sql) =>
    sql.query(
      `insert into talvo_mindra.notification_devices (device_id, push_subscription, updated_at)
       select n, jsonb_build_object('endpoint', $1 || n, 'keys', $2::jsonb), now() + n * interval '1 second'
       from generate_series(1, 22) n`,
      [`http://127.0.0.1:${port}/device-`, JSON.stringify(keys)],
    ),
  );
  const now = new Date().toISOString();
  await collector.send('POST', '/v1/reminders', { due_at: now, remind_at: now, title: 'Hello' });
  const reached = () => received.flatMap(({ path = '' }) => /device-(\d+)/.exec(path)?.[1] ?? []).map(Number);
  await expect.poll(() => reached().length, { timeout: 15_000 }).toBe(20);
  // Gives a twenty-first message, if one was queued, the time to arrive before the list is
  // compared.
  await server.jobs.drain();
  expect(reached().sort((one, other) => one - other)).toEqual(Array.from({ length: 20 }, (_, index) => index + 3));
});
