/*
 * Runs both ChatGPT sign-in roads through a real test server against mock provider routes, from
 * the start of a login to a streamed answer. The tests share one server, two users and one
 * settings object, and they build on each other: the first needs the client id to be unset, and
 * the later ones set it. Mock routes are replaced in the middle of a test to play the sign-in
 * service's changing replies, and the recorded requests show what was sent there.
 */
import { createHash } from 'node:crypto';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { type MockProviders, readAnswer, startMockProviders } from './testing';

const OAUTH = '/v1/ai/provider-credentials/openai-codex/oauth';
/**
 * Object.assign below fills and returns this same object, so a test that sets a key here later
 * changes the settings that the server was started with.
 */
const settings: Record<string, string> = {};
let providers: MockProviders;
let server: TestServer;
let anna: TestUser;
let ben: TestUser;

/**
 * Has the three parts of a signed token, though only the middle one is read, for the account id.
 * The name in front keeps the tokens apart in assertions.
 */
const token = (name: string) =>
  `${name}.${Buffer.from(JSON.stringify({ 'https://api.openai.com/auth': { chatgpt_account_id: 'acct-1' } })).toString('base64url')}.x`;
/**
 * The token requests so far, in the order sent, as plain objects.
 */
const tokenForms = () =>
  providers.requests
    .filter(({ path }) => path === '/oauth/token')
    .map(({ body }) => Object.fromEntries(new URLSearchParams(body)));

beforeAll(async () => {
  providers = await startMockProviders();
  server = await startTestServer({ settings: Object.assign(settings, providers.settings) });
  anna = await server.signUp('anna@example.com');
  ben = await server.signUp('ben@example.com');
  providers.routes.set('/api/accounts/deviceauth/usercode', () => [
    200,
    { device_auth_id: 'device', user_code: 'ABCD1234', interval: '2' },
  ]);
  // The first token expires at once, so that its first use refreshes it.
  providers.routes.set('/oauth/token', ({ body }) =>
    body.includes('grant_type=refresh_token')
      ? [200, { access_token: token('renewed'), refresh_token: 'second', expires_in: 3600 }]
      : [200, { access_token: token('first'), refresh_token: 'first', expires_in: 1 }],
  );
}, 60_000);
afterAll(() => Promise.all([server.close(), providers.close()]));

it('says so while no client id is set', async () => {
  // This has to run before the tests below, which set the client id and leave it set.
  const reason = expect.stringContaining('CHATGPT_CLIENT_ID');
  expect(await anna.send('GET', '/v1/ai/provider-credentials')).toMatchObject({ chatGptUnavailable: reason });
  expect(await (await anna.api(`${OAUTH}/device/start`, { method: 'POST' })).json()).toMatchObject({ error: reason });
});

it('signs in by device code, and refreshes the token once for answers that start together', async () => {
  settings.CHATGPT_CLIENT_ID = 'client';
  const start = () => anna.send<{ loginId: string }>('POST', `${OAUTH}/device/start`);
  const poll = async (user: TestUser, login: object) =>
    (await user.send<{ status: string }>('POST', `${OAUTH}/device/poll`, login)).status;
  // The two starts run one after the other, and each makes its own login although the mock gives
  // both the same device id. The interval arrives as the text '2' and must come out as a number.
  const [login, canceled] = [await start(), await start()];
  expect(login).toMatchObject({ userCode: 'ABCD1234', pollIntervalSeconds: 2 });

  providers.routes.set('/api/accounts/deviceauth/token', () => [403, {}]);
  expect(await poll(anna, login)).toBe('pending');
  await anna.send('POST', `${OAUTH}/device/cancel`, canceled);
  providers.routes.set('/api/accounts/deviceauth/token', () => [200, { authorization_code: 'c', code_verifier: 'v' }]);
  // Somebody else's login and a canceled one get the same answer. Ben's poll must also leave
  // Anna's login pending, or the next line would fail.
  expect([await poll(ben, login), await poll(anna, canceled)]).toEqual(['expired', 'expired']);
  // The second poll is answered from the stored status. The token requests checked further down
  // hold just one with a code.
  expect([await poll(anna, login), await poll(anna, login)]).toEqual(['completed', 'completed']);
  expect((await anna.api(`${OAUTH}/device/cancel`, { method: 'POST', body: login })).status).toBe(409);

  providers.mock.onMessage('Hello', { content: 'Hi' });
  const ask = async () =>
    (await readAnswer(await anna.api('/v1/ai/openai-codex/stream', { method: 'POST', body: { prompt: 'Hello' } })))
      .text;
  // The first token lives for one second, well inside the refresh margin of a minute, so all three
  // answers find it due for renewal at the same time.
  expect(await Promise.all([ask(), ask(), ask()])).toEqual(['Hi', 'Hi', 'Hi']);
  // An array must match in length too, so this also proves that there was one exchange and one
  // refresh, not three.
  expect(tokenForms()).toMatchObject([
    { code: 'c', code_verifier: 'v', client_id: 'client', redirect_uri: `${providers.url}/deviceauth/callback` },
    { grant_type: 'refresh_token', refresh_token: 'first' },
  ]);
  const answer = providers.requests.at(-1);
  expect(answer?.headers).toMatchObject({
    authorization: `Bearer ${token('renewed')}`,
    'chatgpt-account-id': 'acct-1',
  });
  expect(JSON.parse(answer?.body ?? '')).toMatchObject({ store: false, instructions: expect.any(String) });
}, 30_000);

it.each(['pasted', 'returned'])('finishes a browser sign-in once, for whoever began it (%s)', async (road) => {
  settings.CHATGPT_CLIENT_ID = 'client';
  settings.CHATGPT_REDIRECT_URI = `${server.address}/oauth/chatgpt/callback`;
  const started = await ben.api(`${OAUTH}/start`, { method: 'POST' });
  const query = new URL((await started.json()).authorizationUrl).searchParams;
  const callbackUrl = `${query.get('redirect_uri')}?code=c&state=${query.get('state')}`;
  // Keeps the name and value of the cookie and drops its attributes, as a browser does when it
  // sends one back.
  const cookie = started.headers.get('Set-Cookie')?.split(';')[0] ?? '';
  // The pasted road is judged by the user's session, the returned road by the cookie alone, which
  // only Ben's request carries.
  const finish = async (user: TestUser) =>
    road === 'pasted'
      ? (await user.api(`${OAUTH}/complete`, { method: 'POST', body: { callbackUrl } })).status
      : (await fetch(callbackUrl, { headers: user === ben ? { cookie } : {} })).status;

  // Anna's refused attempt must not use up the login, since Ben succeeds after it. His second try
  // fails because the login is already completed.
  expect([await finish(anna), await finish(ben), await finish(ben)]).toEqual([400, 200, 400]);
  const verifier = tokenForms().at(-1)?.code_verifier ?? '';
  // The verifier sent with the code must hash to the challenge in the authorization address, as
  // PKCE demands.
  expect(createHash('sha256').update(verifier).digest('base64url')).toBe(query.get('code_challenge'));
  expect(await ben.send('GET', '/v1/ai/provider-credentials')).toMatchObject({
    credentials: [{ accountId: 'acct-1' }],
  });
});
