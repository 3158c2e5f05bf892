/*
 * Runs the AI routes end to end through a real test server whose providers are local mocks. One
 * server, one set of mocks and two accounts serve the whole run: anna stores a key for each
 * provider used here, ben stores none. The mock answers, routes and recorded requests are cleared
 * before each test, so `providers.requests[0]` is the first request of the current test. Accounts,
 * settings and log entries are not cleared and carry over to later tests. A typical test sets a
 * mock answer, calls a route, then checks both the reply and what reached the provider.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { type MockProviders, PIXEL_BASE64, readAnswer, startMockProviders } from './testing';

const MODELS = {
  openai: 'gpt-4o',
  claude: 'claude-sonnet-4-20250514',
  gemini: 'gemini-2.5-flash',
  mistral: 'mistral-small-latest',
  groq: 'llama-3.1-8b-instant',
  openrouter: 'openrouter/auto',
  xai: 'grok-3',
};
/**
 * Ends in the provider's name, so the masked form can be foreseen, and starts with `test-key`,
 * which the leak checks search for.
 */
const keyOf = (provider: string) => `test-key-of-anna-for-${provider}`;

let providers: MockProviders;
let server: TestServer;
let anna: TestUser;
let ben: TestUser;

beforeAll(async () => {
  providers = await startMockProviders();
  // The mocks have to run first, because the server is started with their settings.
  server = await startTestServer({ settings: providers.settings });
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
  // ElevenLabs only speaks and has no chat model in `MODELS`, so it is added by hand.
  for (const provider of [...Object.keys(MODELS), 'elevenlabs']) {
    await anna.send('PUT', `/v1/ai/provider-credentials/${provider}`, { credential: keyOf(provider) });
  }
}, 60_000);
afterAll(() => Promise.all([server.close(), providers.close()]));
beforeEach(() => {
  providers.mock.reset();
  providers.routes.clear();
  // Emptied in place, so whoever already holds this array goes on seeing the same one.
  providers.requests.length = 0;
});

/**
 * The body is spread last, so a test can replace the prompt `Hello`. The raw response is returned,
 * which lets a test check its status or cancel it halfway.
 */
const stream = (user: TestUser, provider: string, body: object) =>
  user.api(`/v1/ai/${provider}/stream`, { method: 'POST', body: { prompt: 'Hello', ...body } });
/**
 * Relies on the newest entry coming first. Anna reads it because ben is refused the logs with a
 * 403.
 */
const lastLog = async (provider: string) =>
  (await anna.send<{ logs: object[] }>('GET', `/v1/ai/providers/${provider}/logs?pageSize=1`)).logs[0];

describe.each(Object.entries(MODELS))('%s', { timeout: 30_000 }, (provider, model) => {
  const ask = async (body: object = {}) => readAnswer(await stream(anna, provider, { model, ...body }));

  it("streams an answer whose letters arrive split, with the user's key and the history", async () => {
    const content = 'Grüße, 世界! Привет 🌍🌍 fin';
    // Counted in UTF-16 units, the second emoji takes places 20 and 21, so pieces of three units
    // (18 to 20, then 21 to 23) part its halves.
    providers.mock.onMessage('Hello', { content }, { chunkSize: 3, latency: 1 });
    const messages = [
      { role: 'user', content: 'Earlier question' },
      { role: 'assistant', content: 'Earlier answer' },
    ];
    expect(await ask({ messages })).toEqual({ text: content, isDone: true });
    expect(JSON.stringify(providers.requests[0]?.headers)).toContain(keyOf(provider));
    // Checks the order too: history first, prompt last. The dot can span the whole body because
    // JSON escapes line breaks.
    expect(providers.requests[0]?.body).toMatch(/Earlier question.*Earlier answer.*Hello/);
    expect(await lastLog(provider)).toMatchObject({ model, status: 'success' });
  });

  it('sends an image with the prompt', async () => {
    providers.mock.onMessage('What is this', { content: 'A dot.' });
    const images = [{ type: 'image', data: `data:image/png;base64,${PIXEL_BASE64}` }];
    expect((await ask({ prompt: { text: 'What is this?', images } })).text).toBe('A dot.');
    // Only the bare base64 is looked for, because some providers take a data URL and others take
    // the bytes and the media type apart.
    expect(providers.requests[0]?.body).toContain(PIXEL_BASE64);
  });

  it.each([
    [401, 'credential_rejected', 'error'],
    [429, 'rate_limited', 'throttled'],
  ])('reports a %i as an error, once, without the key', async (status, code, logged) => {
    // The provider's own message repeats the key, so the check below fails if that text is passed
    // on unchanged.
    providers.mock.nextRequestError(status, { message: `No good: ${keyOf(provider)}` });
    const answer = await ask();
    expect(answer).toMatchObject({ text: '', failure: { code }, isDone: false });
    expect(answer.failure?.error).not.toContain(keyOf(provider));
    // The AI package retries a 429 by itself unless told otherwise; `maxRetries: 0` in
    // `streamAnswer` keeps this at one request.
    expect(providers.requests).toHaveLength(1);
    expect(await lastLog(provider)).toMatchObject({ status: logged });
  });

  it('reports a cut connection as an error', async () => {
    providers.mock.onMessage('Hello', { content: 'word '.repeat(50) }, { latency: 10, truncateAfterChunks: 6 });
    expect(await ask()).toMatchObject({ failure: { code: 'connection' }, isDone: false });
  });

  it("cancels the provider's request when the client goes", async () => {
    // Long enough that the provider is still sending when the client leaves after its first read.
    providers.mock.onMessage('Hello', { content: 'word '.repeat(4000) }, { latency: 30 });
    const reader = (await stream(anna, provider, { model })).body?.getReader();
    await reader?.read();
    await reader?.cancel();
    // The cancellation travels through the server, so it has to be waited for. The log entry comes
    // later still: `streamAnswer` aborts the provider's request before it writes the entry.
    await vi.waitFor(() => expect(providers.requests[0]?.wasCanceled).toBe(true), 5000);
    await vi.waitFor(async () => expect(await lastLog(provider)).toMatchObject({ status: 'canceled' }), 5000);
  });
});

it('does not take a reply that is no stream for an empty answer', async () => {
  providers.routes.set('/v1/chat/completions', () => [200, {}]);
  for (const provider of ['openai', 'mistral', 'xai']) {
    expect((await readAnswer(await stream(anna, provider, {}))).failure?.code).toBe('connection');
  }
});

it('sends no half of an emoji where a long message was cut', async () => {
  providers.mock.onMessage('Hello', { content: 'Hi' });
  // The emoji is two UTF-16 units, so cutting one off leaves a lone first half. Both the history
  // and the prompt must arrive with the replacement character in its place, hence two matches.
  const cut = 'Hello 🌍'.slice(0, -1);
  await readAnswer(await stream(anna, 'claude', { prompt: cut, messages: [{ role: 'user', content: cut }] }));
  expect(providers.requests[0]?.body.match(/Hello [^"]*/g)).toEqual(['Hello \ufffd', 'Hello \ufffd']);
});

it("says where to add a key, and uses neither another user's nor the environment's", async () => {
  // The OpenAI package falls back to this variable when it is given no key, so ben's request would
  // otherwise succeed with it.
  vi.stubEnv('OPENAI_API_KEY', 'from-the-environment');
  const { failure } = await readAnswer(await stream(ben, 'openai', { model: 'gpt-4o' }));
  // Undone before the expectations, so a failing one does not leave the variable set for later
  // tests.
  vi.unstubAllEnvs();
  expect(failure?.error).toBe('Add your OpenAI API key under Settings → AI Settings, then try again.');
  expect(await ben.send('GET', '/v1/ai/models/openai')).toMatchObject({ models: [] });
  expect(providers.requests).toEqual([]);
});

it('never gives a key back, by the API or by the table', async () => {
  const { credentials } = await anna.send<{ credentials: object[] }>('GET', '/v1/ai/provider-credentials');
  expect(credentials).toContainEqual({ provider: 'groq', configured: true, masked: '••••groq', accountId: null });
  // 42501 is PostgreSQL's code for a missing privilege: the column itself is refused, even for the
  // user's own row.
  expect((await anna.client.from('provider_credentials').select('encrypted_credential')).error?.code).toBe('42501');
  // `table` selects every column, so one that is added later is checked as well.
  const stored = await server.context.database.asService((sql) => sql.query('table talvo_mindra.provider_credentials'));
  expect(JSON.stringify(stored)).not.toContain('test-key');
});

it("uses the stored temperature and not the operators' prompts, and logs no text", async () => {
  // Zero is the telling value: a fallback written with `||` would replace it with the default 0.7.
  await anna.client
    .from('user_settings')
    .upsert({ user_id: anna.id, settings: { temperature: 0 } }, { onConflict: 'user_id' });
  await anna.client.from('prompt_overrides').insert({ overrides: { base: 'Speak like a sailor.' } });
  providers.mock.onMessage('Hello', { content: 'Good day' });
  await readAnswer(await stream(anna, 'openai', { model: 'gpt-4o' }));
  expect(JSON.parse(providers.requests[0]?.body ?? '')).toMatchObject({
    temperature: 0,
    messages: [
      { role: 'system', content: expect.stringContaining('personal knowledge workspace') },
      { content: 'Hello' },
    ],
  });
  // Also covers the entries of earlier tests, most of which sent `Hello`.
  expect(JSON.stringify(await anna.send('GET', '/v1/ai/logs?pageSize=100'))).not.toMatch(/Hello|Good day|test-key/);
});

it('sends a generated image as one piece, and asks a text model for its title', async () => {
  providers.mock.onImage('Hello', { image: { b64Json: PIXEL_BASE64 } }).onMessage('Name it', { content: 'A Dot' });
  const reply = await stream(anna, 'dalle', { model: 'dall-e-3', isImageGeneration: true });
  expect(await reply.text()).toContain(`![Generated image](data:image/png;base64,${PIXEL_BASE64})`);
  // Without `isImageGeneration`, `resolveTarget` swaps the image model for the provider's default
  // text model.
  expect((await readAnswer(await stream(anna, 'dalle', { model: 'dall-e-3', prompt: 'Name it' }))).text).toBe('A Dot');
});

it('lets no request steer where the server connects', async () => {
  // The address is the mock server's own, so any attempt to fetch the image would show up in
  // `providers.requests`.
  const prompt = { text: 'Look', images: [{ data: `${providers.url}/private` }] };
  expect((await stream(anna, 'openai', { prompt })).status).toBe(400);
  expect((await readAnswer(await stream(anna, 'gemini', { model: 'a/../../files' }))).failure?.code).toBe(
    'invalid_model',
  );
  expect((await anna.api('/v1/ai/speech', { method: 'POST', body: { text: 'a', voiceId: '../user' } })).status).toBe(
    400,
  );
  expect(providers.requests).toEqual([]);
});

it('lists the models that can chat, and tells a failure from an empty list', async () => {
  // The `models/` prefix is dropped from the id, and the embedding model must be missing from the
  // list.
  const models = [{ name: 'models/gemini-x', displayName: 'Gemini X' }, { name: 'models/text-embedding-004' }];
  providers.routes.set('/v1beta/models', () => [200, { models }]);
  providers.routes.set('/v1/models', () => [401, {}]);
  expect(await anna.send('GET', '/v1/ai/models/gemini')).toEqual({ models: [{ id: 'gemini-x', name: 'Gemini X' }] });
  expect((await anna.api('/v1/ai/models/openai')).status).toBe(502);
});

it('lists the models that answer with text before those that make images', async () => {
  const data = ['gpt-image-1', 'o3', 'dall-e-3', 'gpt-4o'].map((id) => ({ id }));
  providers.routes.set('/v1/models', () => [200, { data }]);
  const { models } = await anna.send<{ models: { id: string }[] }>('GET', '/v1/ai/models/openai');
  // Each group is sorted by name, whatever order the provider sent.
  expect(models.map(({ id }) => id)).toEqual(['gpt-4o', 'o3', 'dall-e-3', 'gpt-image-1']);
});

it('opens the diagnostics to operators only', async () => {
  expect(await anna.send('POST', '/v1/ai/providers/anthropic/verify')).toEqual({ latency_ms: expect.any(Number) });
  expect((await ben.api('/v1/ai/logs')).status).toBe(403);
  expect((await ben.api('/v1/ai/providers/openai/verify', { method: 'POST' })).status).toBe(403);
});

it('reads a text aloud with the key that the server holds', async () => {
  providers.mock.onElevenLabsTTS('Hello', { audio: btoa('sound') });
  // Covers what should not be read out: heading and emphasis marks, the link's address and the
  // table's divider row. Table cells become a list with commas.
  const text = '## Hello\n\n- **one** [link](https://example.com/long)\n\n|a|b|\n|-|-|\n|1|2|';
  const body = { text, voiceId: 'voice1', similarity: 0.75 };
  expect(await (await anna.api('/v1/ai/speech', { method: 'POST', body })).text()).toBe('sound');
  // The body is compared as a string, so the order of its fields counts. Stability was not sent
  // and is filled in as 0.5.
  expect(providers.requests[0]).toMatchObject({
    path: '/v1/text-to-speech/voice1',
    headers: { 'xi-api-key': keyOf('elevenlabs') },
    body: JSON.stringify({
      text: 'Hello\none link\na, b\n1, 2',
      voice_settings: { stability: 0.5, similarity_boost: 0.75 },
    }),
  });
});
