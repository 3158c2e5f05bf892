/*
 * Asks a test server many times for one long page and leaves the bodies unread, then compares the
 * memory in use with what it was before. Afterwards the bodies are read to the end and must still
 * hold the whole page, so a reply that was cut off or mixed up fails the test too.
 */
import { once } from 'node:events';
import { get, type IncomingMessage } from 'node:http';
import { text } from 'node:stream/consumers';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../testing';

const MEGABYTE = 2 ** 20;
/**
 * This letter takes two bytes in UTF-8, so the page is 8 MB and twenty replies come to 160 MB; the
 * test allows half of that, 80 MB.
 */
const PAGE = 'é'.repeat(4 * MEGABYTE);
const REPLIES = 20;

let server: TestServer;
let ada: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  ada = await server.signUp('ada@example.com');
  await ada.client.from('blocks').insert({ id: 'long', type: 'page', content: PAGE });
}, 60_000);
afterAll(() => server.close());

/** A reply of which only the beginning has been read. */
async function ask(path: string, headers = {}): Promise<IncomingMessage> {
  // Without an agent each request has its own connection, so an unread reply holds up no other.
  const request = get(server.address + path, {
    headers: { Authorization: `Bearer ${ada.accessToken}`, ...headers },
    agent: false,
  });
  const [reply] = await once(request, 'response');
  return reply;
}

function memoryInUse(): number {
  // The flag reaches contexts that are created after it, so `gc` is taken from a new one.
  setFlagsFromString('--expose-gc');
  runInNewContext('gc')();
  const { external, heapUsed } = process.memoryUsage();
  return external + heapUsed;
}

test('replies that nobody reads take little memory, and arrive whole when they are read after all', async () => {
  const before = memoryInUse();
  const replies: IncomingMessage[] = [];
  for (let count = 0; count < REPLIES; count++) {
    replies.push(
      await ask(
        count % 2 ? '/api/v1/pages/long' : '/rest/v1/blocks?id=eq.long',
        count % 3 ? { Origin: server.address } : {},
      ),
    );
  }
  // What was needed to make the replies is given back a moment later.
  const limit = (REPLIES * Buffer.byteLength(PAGE)) / 2;
  await vi.waitFor(() => expect(memoryInUse() - before).toBeLessThan(limit), { timeout: 10_000, interval: 250 });
  // The last one first: no reply waits for another.
  for (const reply of replies.reverse()) {
    const [page] = [JSON.parse(await text(reply))].flat();
    expect(page.content === PAGE).toBe(true);
  }
}, 60_000);
