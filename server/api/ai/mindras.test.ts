/*
 * Runs the Mindra routes against a real test server whose AI providers are mocked, and checks the
 * passage splitter directly. Two users share the server across all tests, so that one can try to
 * reach what the other owns. What a model would see is judged by the request that the mock
 * provider received, not by its canned answer. Tests leave their Mindras behind unless they delete
 * them, so counts depend on the order of the tests.
 */
import { buffer } from 'node:stream/consumers';
import { strToU8, zipSync } from 'fflate';
import PDFDocument from 'pdfkit';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { splitIntoPassages } from './passages';
import { type MockProviders, readAnswer, startMockProviders } from './testing';

interface Mindra {
  id: string;
  name: string;
  files: { name: string; extractionStatus: string }[];
}

let providers: MockProviders;
let server: TestServer;
let anna: TestUser;
let ben: TestUser;

beforeAll(async () => {
  providers = await startMockProviders();
  server = await startTestServer({ settings: providers.settings });
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
  // Both users store a key, so that either can ask the mock provider in `sentWith`.
  for (const user of [anna, ben])
    await user.send('PUT', '/v1/ai/provider-credentials/openrouter', { credential: 'key' });
}, 60_000);
afterAll(() => Promise.all([server.close(), providers.close()]));

const create = async (user: TestUser, name: string, scopes = {}) =>
  (await user.send<{ mindra: Mindra }>('POST', '/v1/mindras', { name, instructions: `Be ${name}.`, scopes })).mindra;

function upload(user: TestUser, id: string, files: Record<string, string | Uint8Array>) {
  const body = new FormData();
  for (const [name, content] of Object.entries(files)) {
    body.append('files', new Blob([typeof content === 'string' ? content : new Uint8Array(content)]), name);
  }
  // The content type is left out on purpose: `fetch` derives it from the form, together with the
  // boundary that the server needs to split the parts.
  const headers = { Authorization: `Bearer ${user.accessToken}` };
  return fetch(`${server.address}/api/v1/mindras/${id}/files`, { method: 'POST', headers, body });
}

/**
 * Returns the body of the latest request that the mock received. The answer is read to its end
 * first, and calls must not overlap, or the last request could belong to another prompt.
 */
async function sentWith(user: TestUser, id: string, prompt: string) {
  providers.mock.onMessage(prompt, { content: 'Fine' });
  const body = { prompt, selectedMindraIds: [id] };
  expect((await readAnswer(await user.api('/v1/ai/openrouter/stream', { method: 'POST', body }))).text).toBe('Fine');
  return providers.requests.at(-1)?.body;
}

/**
 * Without `end` the stream would never finish, and `buffer` would wait forever.
 */
function pdf(text: string) {
  const document = new PDFDocument().text(text);
  document.end();
  return buffer(document);
}

const docx = (text: string) =>
  zipSync({
    'word/document.xml': strToU8(
      `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:body></w:document>`,
    ),
  });

it('indexes the files it can read, and sends the passages that fit the prompt for their owner only', async () => {
  const { id } = await create(anna, 'brief');
  // Two fillers of 400 lines put more than 40,000 characters around the one sentence about
  // lighthouses, so the diary cannot travel whole.
  const filler = (from: number) =>
    Array.from({ length: 400 }, (_, at) => `The weather of day ${from + at} was mild and nothing happened.`).join('\n');
  // The price list is encoded in Latin-1, where "é" is a byte that is not valid UTF-8 here, so the
  // reader has to cope with both encodings. The last two files fail differently: `broken.pdf` has
  // a known format but cannot be parsed, while `photo.png` has no format to try.
  const reply = await upload(anna, id, {
    'diary.md': `${filler(0)}\nThe lighthouses were painted turquoise.\n${filler(400)}`,
    'prices.csv': Buffer.from('item,price\ncafé,3', 'latin1'),
    'terms.pdf': await pdf('Refunds take eleven days.'),
    'staff.docx': docx('Marta keeps the keys.'),
    'broken.pdf': 'no PDF',
    'photo.png': 'bytes',
  });
  const { mindra }: { mindra: Mindra } = await reply.json();
  const stored = mindra.files.filter((file) => file.extractionStatus === 'stored').map(({ name }) => name);
  expect([mindra.files.length, stored]).toEqual([6, ['broken.pdf', 'photo.png']]);

  // "Weather" occurs throughout the diary and so weighs little, while the words found in few
  // passages must bring up theirs. The prompt says "refund" and "lighthouse's" where the files
  // have "Refunds" and "lighthouses", so word forms must match too.
  const sent = await sentWith(anna, id, "What's the weather, the lighthouse's color, a refund, café & Marta's job?");
  for (const text of ['Be brief.', 'turquoise', 'eleven days', 'café,3', 'keeps the keys'])
    expect(sent).toContain(text);
  // Eight passages of up to 1200 characters come to 9600, which leaves room for the instructions
  // and the rest of the request.
  expect(sent?.length).toBeLessThan(12_000);

  // Ben names Anna's Mindra by its real id. His question is still answered, but without her
  // instructions or passages, and the routes below treat the Mindra as missing.
  expect(await sentWith(ben, id, 'Lighthouse?')).not.toMatch(/Be brief|turquoise/);
  expect((await upload(ben, id, { 'a.txt': 'a' })).status).toBe(404);
  expect((await ben.api(`/v1/mindras/${id}`, { method: 'DELETE' })).status).toBe(404);

  await anna.send('DELETE', `/v1/mindras/${id}`);
  // Deleting the Mindra must also empty the folder of its stored files, including those that could
  // not be read.
  expect((await anna.client.storage.from('talvo-mindra-media').list(`${anna.id}/mindras`)).data).toEqual([]);
}, 60_000);

it('lists the Mindras of a scope page by page', async () => {
  await create(ben, 'first');
  const second = await create(ben, 'second');
  await create(ben, 'mail only', { app: false });
  await ben.send('PUT', `/v1/mindras/${second.id}`, { name: 'renamed', instructions: 'New.' });
  const list = (query: string) => ben.send<{ mindras: Mindra[] }>('GET', `/v1/mindras?${query}`);
  // Ben owns just these three at this point; the test below adds another, so it has to stay below.
  expect((await list('')).mindras).toHaveLength(3);
  // The renamed Mindra still comes first, because the order follows creation and not the last
  // change. The one with `app` set to false is left out here, though the unscoped list above holds
  // it.
  expect(await list('scope=app&limit=1')).toMatchObject({
    mindras: [{ name: 'renamed' }],
    hasMore: true,
    nextOffset: 1,
  });
  expect(await list('scope=app&limit=1&offset=1')).toMatchObject({ mindras: [{ name: 'first' }], hasMore: false });
});

it('changes what is named of a Mindra, and leaves the rest to other windows', async () => {
  const { id } = await create(ben, 'letters', { app: false });
  // Each call sends a single field. The final reply must hold all earlier changes, and `app` must
  // stay false although the second call names `outlook` alone.
  const put = async (fields: object) => (await ben.send<{ mindra: Mindra }>('PUT', `/v1/mindras/${id}`, fields)).mindra;
  await put({ instructions: 'Be clear.' });
  await put({ scopes: { outlook: false } });
  expect(await put({ description: 'For clients' })).toMatchObject({
    name: 'letters',
    description: 'For clients',
    instructions: 'Be clear.',
    scopes: { app: false, outlook: false },
  });
});

it('drafts a Mindra, and refuses an answer of another shape', async () => {
  const draft = { name: 'Poet', description: 'Rhymes', instructions: 'Rhyme.' };
  // A draft may come wrapped in prose and a code fence. Valid JSON with a wrong field type is
  // refused with 502, as the fault lies with the provider's answer.
  providers.mock.onMessage('a poet', { content: `Sure:\n\`\`\`json\n${JSON.stringify(draft)}\n\`\`\`` });
  providers.mock.onMessage('a cook', { content: '{"name": 1}' });
  expect(await anna.send('POST', '/v1/mindras/generate-draft', { prompt: 'a poet' })).toEqual({ draft });
  expect((await anna.api('/v1/mindras/generate-draft', { method: 'POST', body: { prompt: 'a cook' } })).status).toBe(
    502,
  );
});

it('loses no word between passages, and ends on a text without spaces', () => {
  const words = Array.from({ length: 2000 }, (_, at) => `w${at}`);
  // Sets ignore the words that overlapping passages repeat. A word cut in two would add a fragment
  // and fail the comparison, just as a lost one would.
  expect(new Set(splitIntoPassages(words.join(' ')).flatMap((passage) => passage.split(' ')))).toEqual(new Set(words));
  // The lengths add up to 3300 for 3000 characters, which fits an overlap of 150 at each of the
  // two cuts.
  expect(splitIntoPassages('字'.repeat(3000)).map(({ length }) => length)).toEqual([1200, 1200, 900]);
});
