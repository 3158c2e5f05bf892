import { once } from 'node:events';
import { readdir, stat } from 'node:fs/promises';
import { Agent, request } from 'node:http';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { isPassword } from './backend/auth/passwords';
import { MEGABYTE } from './http/body';
import { createSmtpMail } from './mail';
import { startTestServer, TEST_PASSWORD, type TestServer, type TestUser } from './testing';

const settings: Record<string, string> = {};
let server: TestServer;
let ada: TestUser;
let clock = 0;

beforeAll(async () => {
  server = await startTestServer({ settings, now: () => new Date(Date.now() + clock) });
  ada = await server.signUp('ada@example.com');
});
afterAll(() => server.close());

/** Unlike `fetch`, this sends any `Host`, and a body without announcing its size. */
function post(path: string, body: unknown, headers: Record<string, string> = {}): Promise<number | undefined> {
  return new Promise((resolve, reject) => {
    const sent = request(server.address + path, { method: 'POST', headers, agent: false }, (reply) =>
      resolve(reply.resume().statusCode),
    );
    sent.on('error', reject);
    sent.write(Buffer.isBuffer(body) ? body : JSON.stringify(body));
    sent.end();
  });
}

test('sign-up is refused from a foreign page, under a foreign name, and when it is closed', async () => {
  const signUp = (headers?: Record<string, string>) =>
    post('/auth/v1/signup', { email: 'eve@example.com', password: TEST_PASSWORD }, headers);
  expect(await signUp({ Origin: 'https://evil.example' })).toBe(403);
  expect(await signUp({ Host: 'evil.example' })).toBe(421);
  expect(await signUp({ Host: 'localhost:9' })).toBe(421);
  settings.SIGN_UP = 'closed';
  await expect(server.signUp('eve@example.com')).rejects.toThrow('does not take new accounts');
  delete settings.SIGN_UP;
  expect(await server.context.database.asService((sql) => sql.query('select id from auth.users'))).toHaveLength(1);
  expect(await signUp({ Origin: 'tauri://localhost' })).toBe(200);
});

test('a script is the same for every origin, so that a browser needs to load it only once', async () => {
  const variesByOrigin = async (path: string) =>
    /origin/i.test((await fetch(server.address + path)).headers.get('Vary') ?? '');
  expect([await variesByOrigin('/assets/main.js'), await variesByOrigin('/auth/v1/settings')]).toEqual([false, true]);
});

test('browsers store nothing that was said to one person, and public files for as long as they may', async () => {
  const avatars = ada.client.storage.from('talvo-mindra-avatars');
  await avatars.upload(`${ada.id}/me.png`, 'me', { cacheControl: '3600' });
  const storageOf = async (path: string) => {
    const reply = await fetch(server.address + path, { headers: { Authorization: `Bearer ${ada.accessToken}` } });
    return [reply.status, reply.headers.get('Cache-Control')];
  };
  const personal = [
    '/api/v1/pages',
    '/api/v1/reminders/due',
    '/auth/v1/user',
    '/rest/v1/profiles',
    '/storage/v1/bucket',
  ];
  for (const path of personal) expect(await storageOf(path), path).toEqual([200, 'no-store']);
  const file = `talvo-mindra-avatars/${ada.id}/me.png`;
  expect(await storageOf(`/storage/v1/object/authenticated/${file}`)).toEqual([200, 'private, no-store']);
  expect(await storageOf(`/storage/v1/object/public/${file}`)).toEqual([200, 'public, max-age=3600']);
});

test('guesses at a password and recovery emails are limited, also when sent at once, and only for a while', async () => {
  const signIn = (password: string) => post('/auth/v1/token?grant_type=password', { email: ada.email, password });
  const guesses = await Promise.all(Array.from({ length: 12 }, (_, index) => signIn(`guess ${index}`)));
  expect(guesses.sort()).toEqual([...Array(10).fill(400), 429, 429]);
  expect(await signIn(TEST_PASSWORD)).toBe(429);
  clock += 16 * 60_000;
  expect(await signIn(TEST_PASSWORD)).toBe(200);

  const recovery = { email: ada.email, code_challenge: 'x', code_challenge_method: 's256' };
  const asked = await Promise.all(Array.from({ length: 6 }, () => post('/auth/v1/recover', recovery)));
  expect(asked.sort()).toEqual([200, 200, 200, 200, 200, 429]);
  expect(await readdir(join(server.dataDir, 'mail'))).toHaveLength(5);
});

test("behind the operator's proxy a guesser locks out only themselves; nobody else can name their own address", async () => {
  const signIn = (password: string, forwarded: string) =>
    post('/auth/v1/token?grant_type=password', { email: ada.email, password }, { 'X-Forwarded-For': forwarded });
  const guess = (forwarded: (index: number) => string) =>
    Promise.all(Array.from({ length: 11 }, (_, index) => signIn('a guess', forwarded(index))));
  expect(await guess((index) => `192.0.2.${index}`)).toContain(429);
  settings.TRUSTED_PROXIES = '1';
  expect(await guess((index) => `192.0.2.${index}, 198.51.100.7:${5000 + index}`)).toContain(429);
  expect(await signIn(TEST_PASSWORD, '198.51.100.7')).toBe(429);
  expect(await signIn(TEST_PASSWORD, '2001:db8::1')).toBe(200);
  delete settings.TRUSTED_PROXIES;
});

test('a stranger who guesses from many networks keeps out neither the browsers of the owner nor a new password', async () => {
  settings.TRUSTED_PROXIES = '1';
  const { email, accessToken } = await server.signUp('joan@example.com');
  const signIn = (password: string, from: string, headers = {}) =>
    fetch(`${server.address}/auth/v1/token?grant_type=password`, {
      method: 'POST',
      headers: { 'X-Forwarded-For': from, ...headers },
      body: JSON.stringify({ email, password }),
    });
  const [cookie = ''] = (await signIn(TEST_PASSWORD, '198.51.100.8')).headers.getSetCookie();
  const ownBrowser = { Cookie: cookie.split(';')[0] ?? '' };

  const guesses = Array.from({ length: 12 }, (_, index) => signIn('a guess', `2001:db8:0:1:${index}::1`));
  const answers = (await Promise.all(guesses)).map(({ status }) => status);
  expect(answers.sort(), 'one home has all addresses of its network').toEqual([...Array(10).fill(400), 429, 429]);
  // What a hundred guesses from other networks leave behind.
  await server.context.database.asService((sql) => sql.query('update auth.attempts set count = 100'));
  expect((await signIn(TEST_PASSWORD, '198.51.100.8')).status).toBe(429);
  expect((await signIn(TEST_PASSWORD, '198.51.100.8', { Cookie: 'talvomindra-device=a-guess' })).status).toBe(429);
  expect((await signIn(TEST_PASSWORD, '198.51.100.9', ownBrowser)).status).toBe(200);

  const password = 'another long password';
  const changed = await fetch(`${server.address}/auth/v1/user`, {
    method: 'PUT',
    headers: { Authorization: `Bearer ${accessToken}` },
    body: JSON.stringify({ password, current_password: TEST_PASSWORD }),
  });
  expect(changed.status).toBe(200);
  expect((await signIn(password, '198.51.100.8')).status).toBe(200);
  delete settings.TRUSTED_PROXIES;
});

test('reading a file does not wait for the password checks of a flood of guesses', async () => {
  let answered = 0;
  const guesses = Array.from({ length: 16 }, (_, index) =>
    isPassword(`guess ${index}`, null, '').then(() => answered++),
  );
  await stat(server.dataDir);
  expect(answered).toBeLessThan(8);
  await Promise.all(guesses);
});

test('a sign-in whose sender has left is not checked any more, and keeps nobody waiting', async () => {
  const { hostname, port } = new URL(server.address);
  const body = (index: number) => JSON.stringify({ email: `guess${index}@example.com`, password: TEST_PASSWORD });
  const guesses = Array.from({ length: 100 }, (_, index) =>
    request({ method: 'POST', hostname, port, path: '/auth/v1/token?grant_type=password', agent: false })
      .on('error', () => {})
      .end(body(index)),
  );
  const countGuesses = async () =>
    (await server.context.database.asService((sql) => sql.query('select 1 from auth.attempts'))).length;
  const before = await countGuesses();
  await vi.waitFor(async () => expect(await countGuesses()).toBeGreaterThan(before), 10_000);
  for (const guess of guesses) guess.destroy();
  await server.signUp('grace@example.com');
  // Each checked guess counts twice: for its account, and for its sender.
  expect(await countGuesses()).toBeLessThan(before + 100);
});

test('a sign-in does not wait behind the guesses that were sent from its address before', async () => {
  const signIn = (email: string) => post('/auth/v1/token?grant_type=password', { email, password: TEST_PASSWORD });
  const { email } = await server.signUp('hedy@example.com');
  let answered = 0;
  const guesses = Array.from({ length: 30 }, (_, index) =>
    signIn(`stranger${index}@example.com`).then(() => answered++),
  );
  await vi.waitFor(() => expect(answered).toBeGreaterThan(0), 10_000);
  expect(await signIn(email)).toBe(200);
  expect(answered).toBeLessThan(15);
  await Promise.all(guesses);
});

test('requests that are sent ahead are answered in order, and thousands of them hold up nobody', async () => {
  const { host, hostname, port } = new URL(server.address);
  const ask = (path: string) => `GET ${path} HTTP/1.1\r\nHost: ${host}\r\n\r\n`;
  const visitor = connect(Number(port), hostname).on('error', () => {});
  let replies = '';
  visitor.on('data', (data) => {
    replies += data;
  });
  visitor.write(ask('/health') + ask('/auth/v1/settings') + ask('/health'));
  await vi.waitFor(() => expect(replies).toMatch(/"ok".*"external".*"ok"/s));

  visitor.write(ask('/health').repeat(20_000));
  await new Promise((resolve) => visitor.once('close', resolve));
  expect(replies.split('"ok"').length).toBeLessThan(1000);
  expect((await fetch(`${server.address}/health`)).status).toBe(200);
});

test('after the refusal of a long body the connection takes the next request', async () => {
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const send = (method: string, path: string, body: Buffer) =>
    new Promise((resolve, reject) => {
      const sent = request(
        server.address + path,
        { method, agent, headers: { Authorization: 'Bearer old' } },
        (reply) => reply.resume().on('end', () => resolve(reply.statusCode)),
      );
      sent.on('error', reject).end(body);
    });
  expect(await send('PUT', '/api/v1/pages/plan', Buffer.alloc(MEGABYTE))).toBe(401);
  expect(await send('GET', '/health', Buffer.alloc(0))).toBe(200);
  agent.destroy();
});

test('a body beyond its limit is refused, announced or not, and nothing of it stays', async () => {
  const megabytes = (count: number) => Buffer.alloc(count * 2 ** 20 + 1, ' ');
  const avatar = `talvo-mindra-avatars/${ada.id}/me.png`;
  expect(await post('/auth/v1/signup', megabytes(1))).toBe(413);
  expect(await post('/rest/v1/blocks', megabytes(1))).toBe(413);
  expect(
    await post(`/storage/v1/object/${avatar}`, megabytes(10), { Authorization: `Bearer ${ada.accessToken}` }),
  ).toBe(413);
  const form = await ada.client.storage
    .from('talvo-mindra-avatars')
    .upload(`${ada.id}/me.png`, new Blob([megabytes(10)]));
  expect(form.error?.message).toContain('the limit is 10 MB');
  expect(await readdir(join(server.dataDir, 'uploads'))).toEqual([]);
});

test.each([
  ['image/png', false],
  ['audio/webm;codecs=opus', false],
  ['application/pdf', false],
  ['text/xsl', true],
  ['image/svg+xml', true],
  ['image/png, text/html', true],
  ['multipart/x-mixed-replace', true],
])('a public file of the type %s is sandboxed: %s', async (contentType, isSandboxed) => {
  const avatars = ada.client.storage.from('talvo-mindra-avatars');
  await avatars.upload(`${ada.id}/any`, '<script/>', { contentType, upsert: true });
  const { status, headers } = await fetch(avatars.getPublicUrl(`${ada.id}/any`).data.publicUrl);
  expect([status, /sandbox$/.test(headers.get('Content-Security-Policy') ?? '')]).toEqual([200, isSandboxed]);
});

test('with a mail server, an email goes to its one recipient', async () => {
  const lines: string[] = [];
  const smtp = createServer((socket) => {
    let isInData = false;
    socket.write('220 ready\r\n');
    createInterface({ input: socket }).on('line', (line) => {
      lines.push(line);
      if (isInData && line !== '.') return;
      isInData = line === 'DATA';
      socket.write(isInData ? '354 go on\r\n' : '250 ok\r\n');
    });
  }).listen(0, '127.0.0.1');
  await once(smtp, 'listening');
  const mail = await createSmtpMail(`smtp://127.0.0.1:${Object(smtp.address()).port}`, 'notes@example.org');
  await mail.send({ to: 'ada@example.com', subject: 'Hello', text: 'Open this:', link: 'https://example.org/x' });
  smtp.close();
  expect(lines).toEqual(
    expect.arrayContaining(['RCPT TO:<ada@example.com>', 'Subject: Hello', 'https://example.org/x']),
  );
});

test('a mail server that is away fails the request, and costs the log one sentence', async () => {
  const { mail, log } = server.context;
  const send = vi.spyOn(mail, 'send').mockImplementation((await createSmtpMail('smtp://127.0.0.1:1', 'a@b.org')).send);
  const logged = vi.spyOn(log, 'error');
  const { email } = await server.signUp('forgetful@example.com');
  const reply = await fetch(`${server.address}/auth/v1/recover`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ email, code_challenge: 'challenge', code_challenge_method: 's256' }),
  });
  send.mockRestore();
  expect(reply.status).toBe(500);
  expect(logged.mock.calls).toEqual([[expect.stringMatching(/^An email could not be sent .*ECONNREFUSED.*$/)]]);
});

test('the health check does not wait for the requests of visitors', async () => {
  let answered = 0;
  const reads = Array.from({ length: 200 }, () =>
    server.context.database.asVisitor((sql) => sql.query('select pg_sleep(0.02)')).then(() => answered++),
  );
  expect((await fetch(`${server.address}/health`)).status).toBe(200);
  expect(answered).toBeLessThan(100);
  await Promise.all(reads);
});

test('the health check fails when the database does not answer', async () => {
  expect((await fetch(`${server.address}/health`)).status).toBe(200);
  await server.jobs.close();
  await server.context.database.close();
  expect((await fetch(`${server.address}/health`)).status).toBe(503);
});
