/*
 * Sends each creating request twice under one request_id and expects one new thing and the same
 * answer, then sends it under a fresh id and expects another. A table pairs each request with a
 * way to count what it makes, and one loop runs through the pairs. Both tests share one server and
 * one user, so the loop compares counts before and after instead of expecting fixed totals. New
 * API keys differ in each answer, so the second test checks which of two keys works.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../testing';
import { exportId, zipOf } from './import/testing/sampleExport';

let server: TestServer;
let anna: TestUser;

beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
}, 60_000);
afterAll(() => server.close());

const send = <Answer = { id: string }>(method: string, path: string, body?: unknown) =>
  anna.send<Answer>(method, path, body);
/**
 * A missing key in the reply counts as none, so a misspelt one fails the test with a difference of
 * 0.
 */
const count = async (path: string, key: string) =>
  (await send<Record<string, unknown[]>>('GET', path))[key]?.length ?? 0;

/** Sends a file with a request id, as the client does. */
async function upload(path: string, field: string, name: string, content: string | Uint8Array, request_id: string) {
  const body = new FormData();
  body.append('request_id', request_id);
  body.append(field, new Blob([typeof content === 'string' ? content : new Uint8Array(content)]), name);
  // No Content-Type here: fetch adds it for a FormData body, with the boundary that separates the
  // parts.
  const headers = { Authorization: `Bearer ${anna.accessToken}` };
  const reply = await fetch(`${server.address}/api${path}`, { method: 'POST', headers, body });
  // A body can be read only once. The message is made even when the reply is fine, so it has to
  // read a clone and leave the original for the JSON.
  expect(reply.ok, await reply.clone().text()).toBe(true);
  return reply.json();
}

it('makes everything once when a request is sent again because its reply got lost', async () => {
  const { id: databaseId } = await send('POST', '/v1/pages', { title: 'Tasks', type: 'database' });
  const row = await send('POST', '/v1/blocks', {
    type: 'database_row',
    database_id: databaseId,
    parent_id: databaseId,
  });
  const page = await send('POST', '/v1/pages', { title: 'Trip' });
  const { mindra } = await send<{ mindra: { id: string } }>('POST', '/v1/mindras', { name: 'A', instructions: 'B' });
  const [template] = await send<{ id: string }[]>('GET', '/v1/templates');
  const countTemplates = async () => (await send<[]>('GET', `/v1/templates?databaseId=${databaseId}`)).length;
  const archive = zipOf({ [`Trip ${exportId(1)}.md`]: '# Trip' });
  // Counts may start anywhere. Both template entries share one count, so the second begins two
  // higher than the first did.
  const things: Record<string, [make: (request_id: string) => Promise<unknown>, count: () => Promise<number>]> = {
    automation: [
      (request_id) => send('POST', `/database-automations/${databaseId}`, { name: 'Tidy', request_id }),
      () => count(`/database-automations/${databaseId}`, 'automations'),
    ],
    'template from a row': [
      (request_id) => send('POST', `/v1/templates/${row.id}/create-template`, { request_id }),
      countTemplates,
    ],
    'new template of a database': [
      (request_id) =>
        send('POST', '/v1/templates', { template_type: 'database_row', database_id: databaseId, request_id }),
      countTemplates,
    ],
    'text from a template': [
      (request_id) => send('POST', `/v1/templates/${template?.id}/apply/${page.id}`, { request_id }),
      async () => {
        const { content } = await send<{ content: string }>('GET', `/v1/pages/${page.id}?include=children`);
        // Splitting gives one piece more than there are matches. This needs a first template that
        // holds the word exactly once.
        return content.split('Wednesday').length - 1;
      },
    ],
    Mindra: [
      (request_id) => send('POST', '/v1/mindras', { name: 'Packer', instructions: 'Packs bags', request_id }),
      () => count('/v1/mindras', 'mindras'),
    ],
    'file of a Mindra': [
      (request_id) => upload(`/v1/mindras/${mindra.id}/files`, 'files', 'list.txt', 'Socks', request_id),
      async () => {
        const { mindras } = await send<{ mindras: { files: [] }[] }>('GET', '/v1/mindras');
        return mindras.flatMap(({ files }) => files).length;
      },
    ],
    import: [
      async (request_id) => (await upload('/v1/import', 'file', 'Export.zip', archive, request_id)).importId,
      () => count('/v1/import/history', 'imports'),
    ],
    'API key': [
      // Each answer shows another key.
      (request_id) => send('POST', '/v1/api-keys', { name: 'Script', request_id }).then(() => 'made'),
      () => count('/v1/api-keys', 'apiKeys'),
    ],
  };
  for (const [name, [make, countMade]] of Object.entries(things)) {
    const before = await countMade();
    const id = crypto.randomUUID();
    // The second request starts after the first has been answered, so this covers repeats, not
    // simultaneous requests.
    const [first, second] = [await make(id), await make(id)];
    expect((await countMade()) - before, name).toBe(1);
    expect(second, name).toEqual(first);
    // The body is the same again, so only the id tells a new wish from a repeat: a count of 3
    // becomes 4 after the pair and 5 here.
    await make(crypto.randomUUID());
    expect((await countMade()) - before, name).toBe(2);
  }
});

it('replaces the key that nobody has seen', async () => {
  const create = () => send<{ key: string }>('POST', '/v1/api-keys', { name: 'Import', request_id: 'lost' });
  const [lost, shown] = [(await create()).key, (await create()).key];
  const status = async (key: string) =>
    (await fetch(`${server.address}/api/v1/pages`, { headers: { Authorization: `Bearer ${key}` } })).status;
  // The repeat cannot show the first key again, so it gives a new one and the first stops working.
  expect([await status(lost), await status(shown)]).toEqual([401, 200]);
});
