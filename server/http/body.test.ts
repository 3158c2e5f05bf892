/*
 * Checks against a running server, and on the parser alone, that large JSON bodies are read in
 * small steps without changing their meaning. The first tests share one server, account and page,
 * so each save replaces the content of the one before. The last ones cut texts at several sizes,
 * down to single bytes.
 */
import { once } from 'node:events';
import { type ClientRequest, request } from 'node:http';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../testing';
import { JsonShape } from './jsonShape';
import { parseInTurns } from './largeBody';

const MEGABYTE = 2 ** 20;

let server: TestServer;
let ada: TestUser;
let page: string;

beforeAll(async () => {
  server = await startTestServer();
  ada = await server.signUp('ada@example.com');
  page = (await ada.send<{ id: string }>('POST', '/v1/pages', {})).id;
}, 60_000);
afterAll(() => server.close());

const save = async (body: object) => {
  const headers = { Prefer: 'return=minimal' };
  return (await ada.api(`/v1/pages/${page}`, { method: 'PUT', headers, body })).status;
};

// Each repeat takes four bytes as JSON: a backslash, the quotation mark and two for the é. So the
// first body has 8 MB and the second 36 MB. The list has only some 800 kB, but its 50,000 records
// and 50,000 texts exceed the 20,000 values that may be parsed at once.
test.each([
  ['a page that is accepted', { content: '"é'.repeat(2 * MEGABYTE) }, 200],
  ['a page that is too long', { content: '"é'.repeat(9 * MEGABYTE) }, 413],
  ['a list of many blocks', { content: Array(50_000).fill({ text: 'word' }) }, 200],
])('%s is never parsed in one go, which would hold up everybody', async (_, body, status) => {
  const parse = vi.spyOn(JSON, 'parse');
  expect(await save(body)).toBe(status);
  const longest = Math.max(0, ...parse.mock.calls.map(([text]) => String(text).length));
  // Restoring also forgets the calls, so the longest text is worked out before.
  parse.mockRestore();
  expect(longest).toBeLessThan(MEGABYTE / 4);
  if (status === 200) {
    const { content } = await ada.send<{ content: unknown }>('GET', `/v1/pages/${page}`);
    expect(content === body.content || content === JSON.stringify(body.content)).toBe(true);
  }
});

test('uploads that stall do not keep the same account from saving', async () => {
  const stalled = Array.from({ length: 5 }, (): ClientRequest => {
    // Announces 12 MB while only 3 MB are sent, so the server goes on waiting for the rest.
    const headers = { Authorization: `Bearer ${ada.accessToken}`, 'Content-Length': 12 * MEGABYTE };
    const sent = request(`${server.address}/api/v1/pages/${page}`, { method: 'PUT', headers, agent: false });
    // Destroying the request may emit an error, which would be thrown if nobody listened.
    sent.on('error', () => {});
    sent.write(Buffer.alloc(3 * MEGABYTE, ' '));
    return sent;
  });
  await Promise.all(stalled.map((sent) => once(sent, 'drain')));
  expect(await save({ content: 'x'.repeat(3 * MEGABYTE) })).toBe(200);
  for (const sent of stalled) sent.destroy();
});

/**
 * Cuts between bytes, not characters, so an é can be split across two pieces.
 */
const inPieces = (text: string, size: number) => {
  const bytes = Buffer.from(text);
  return Array.from({ length: Math.ceil(bytes.length / size) }, (_, n) => bytes.subarray(n * size, (n + 1) * size));
};

test.each([
  ['{"a":[1,-2.5e3,true,null,{}],"é":"\\u00e9\\ud83d\\ude00😀\\"\\\\","a":2}', true],
  ['{"__proto__":{"x":1}}', true],
  [' [[]] ', true],
  ['"\\ud800"', true],
  ['[1,]', false],
  ['[1] 2', false],
  ['{"a":1', false],
  ['["\n"]', false],
  ['[01]', false],
])('%s means the same however it is cut', async (text, isValid) => {
  for (const size of [1, 3, 100]) {
    async function* pieces() {
      yield* inPieces(text, size);
    }
    const parsed = parseInTurns('ada', pieces(), () => {});
    if (isValid) expect(JSON.stringify(await parsed)).toBe(JSON.stringify(JSON.parse(text)));
    else await expect(parsed).rejects.toMatchObject({ status: 400 });
  }
});

test('only what stands outside of texts counts as values, however a body is cut', () => {
  const text = JSON.stringify(['[,"[,\\', '\u0001,"', { a: 1, b: [] }]);
  for (const size of [1, 5, 100]) {
    const shape = new JsonShape();
    // Latin-1 gives one character for each byte, so a split character does no harm, and no byte of
    // it looks like a quotation mark or a bracket.
    for (const piece of inPieces(text, size)) shape.add(piece.toString('latin1'));
    // The outer list, two texts, the record, the 1 and the empty list; keys do not count.
    expect(shape.values).toBe(6);
  }
});
