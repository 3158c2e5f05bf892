/*
 * Sends page operations through a test server and checks both ends: the prompt that a page turns
 * into and the blocks that the model's answer turns into. The mock answers are set once and
 * requests are never cleared, so the tests look at the last request with `at(-1)`.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { type MockProviders, startMockProviders } from './testing';

let providers: MockProviders;
let server: TestServer;
let anna: TestUser;

beforeAll(async () => {
  providers = await startMockProviders();
  // Each prompt contains `<page>`, so the narrower pattern has to stand first to win for the
  // passage that mentions Zoe.
  providers.mock
    .onMessage('@Zoe', { content: 'Ask [@Zoe](https://page.invalid/p1).' })
    .onMessage('<page>', { content: 'Better.' });
  server = await startTestServer({ settings: providers.settings });
  anna = await server.signUp('anna@example.com');
  await anna.send('PUT', '/v1/ai/provider-credentials/openrouter', { credential: 'key' });
}, 60_000);
afterAll(() => Promise.all([server.close(), providers.close()]));

// The doubled backslash matches the escaped line break inside the JSON body. Text in the focused
// block makes it the passage; an empty block leaves the task for the whole page.
it.each([
  ['only the block with the menu', 'Me went home', /First.*<passage>\\nMe went home\\n<\/passage>.*only this passage/],
  ['the page from an empty block', '', /First.*Rewrite the text of the page/],
])('improves %s', { timeout: 30_000 }, async (_name, text, asked) => {
  const blocks = ['First', text].map((line) => ({ type: 'paragraph', children: [{ text: line }] }));
  const context = { blocks, focus: { blockIndex: 1, text } };
  const reply = await anna.send('POST', '/v1/talvodocs/ai/operations', { operation: 'improve_writing', context });
  expect(providers.requests.at(-1)?.body).toMatch(asked);
  expect(reply).toMatchObject({ blockOps: [{ blocks: [{ children: [{ text: 'Better.' }] }] }] });
});

it('rewrites a passage with the links to its pages', { timeout: 30_000 }, async () => {
  const passage = [{ type: 'paragraph', children: [{ text: 'ask ' }, { text: '@Zoe', page_id: 'p1', href: '/x' }] }];
  // The focus points past the only block and has no text, so the passage can only come from
  // `passage`.
  const context = { blocks: passage, focus: { blockIndex: 1, text: '' }, passage };
  const reply = await anna.send('POST', '/v1/talvodocs/ai/operations', { operation: 'improve_writing', context });
  // The link is built from `page_id`; the span's own `/x` must not reach the model.
  expect(providers.requests.at(-1)?.body).toContain('<passage>\\nask [@Zoe](https://page.invalid/p1)\\n</passage>');
  expect(reply).toMatchObject({
    blockOps: [{ blocks: [{ children: [{ text: 'Ask ' }, { text: '@Zoe', page_id: 'p1' }, { text: '.' }] }] }],
  });
});

it('asks the provider that there is a key for while no model was chosen', async () => {
  const ben = await server.signUp('ben@example.com');
  await ben.send('PUT', '/v1/ai/provider-credentials/claude', { credential: 'key' });
  const request = { operation: 'summarize_page', context: { blocks: [] } };
  // `openrouter/auto` counts as no choice, so `resolveTarget` looks for a provider with a key and
  // finds Claude. The named model further down is a choice: it stays with OpenRouter and fails for
  // want of a key.
  const automatic = { ...request, provider: 'openrouter', model: 'openrouter/auto' };
  await ben.send('POST', '/v1/talvodocs/ai/operations', automatic);
  expect(providers.requests.at(-1)).toMatchObject({ path: '/v1/messages', body: expect.stringContaining('claude-') });
  const chosen = { ...request, provider: 'openrouter', model: 'mistralai/mistral-small' };
  await expect(ben.send('POST', '/v1/talvodocs/ai/operations', chosen)).rejects.toThrow('OpenRouter');
});
