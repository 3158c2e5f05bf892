// @vitest-environment jsdom
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest';
import { startTestServer, TEST_PASSWORD, type TestServer } from '../../../server/testing';
import { repeatFailedRequests } from '../../kit/failedRequests';
import type { AuthSession, Backend } from './types';

let server: TestServer;
let backend: Backend;
let api: typeof import('./apiRequest');
let userId = '';
let signedInUser: () => string | undefined;

beforeAll(async () => {
  // The server comes first because both stubbed addresses are taken from it. `BackendClient` and
  // `apiRequest` are then imported here, not at the top, so an address read while they load is
  // already the test server's.
  server = await startTestServer();
  vi.stubEnv('VITE_BACKEND_URL', server.address);
  vi.stubEnv('VITE_API_BASE_URL', server.address);
  backend = (await import('./BackendClient')).BackendClient;
  api = await import('./apiRequest');
  ({ signedInUser } = await import('../accountCaches'));
  ({ id: userId } = await server.signUp('ada@example.org'));
  await backend.auth.signInWithPassword({ email: 'ada@example.org', password: TEST_PASSWORD });
  // Vitest runs a function returned from `beforeAll` once the tests are over, which closes the
  // server without a separate hook.
  return () => server.close();
}, 60_000);
afterAll(() => vi.unstubAllEnvs());

it('reads and writes tables under their old and new names as the signed-in user', async () => {
  const settings = { theme: 'dark' };
  // `onConflict` lets this overwrite a row that the user may already have, so the test does not
  // depend on whether signing up created one.
  const stored = await backend
    .from<{ settings: object }>('user_settings')
    .upsert({ user_id: userId, settings }, { onConflict: 'user_id' })
    .select()
    .single();
  expect([stored.data?.settings, stored.error]).toEqual([settings, null]);
  const { data } = await backend.schema('shared').from('app_memberships').select('role').eq('user_id', userId);
  expect(data).toEqual([{ role: 'owner' }]);
  // `single` turns a result without exactly one row into an error. An address is nobody's user id,
  // so no row can come back and `error` must be set.
  const missing = await backend.schema('core').from('user_settings').select('*').eq('user_id', server.address).single();
  expect(missing.error).not.toBeNull();
});

it('calls functions by their short names, and reports a failure instead of throwing it', async () => {
  const sent = vi.spyOn(globalThis, 'fetch');
  await backend.functions.invoke('admin-operations/list-users', { method: 'GET', body: { page: 2 } });
  // The spy passes calls on to the real `fetch` and may see others too, so the call is picked by
  // its address, not by its position.
  const [address, request] = sent.mock.calls.find(([url]) => String(url).includes('/functions/')) ?? [];
  expect(String(address)).toMatch(/\/functions\/v1\/talvo-mindra-admin-operations$/);
  // The part after the slash moves into the body: 'admin-operations/list-users' with `{ page: 2 }`
  // calls the function for admin-operations with `{ action: 'list-users', page: 2 }`. The body is
  // why a GET goes out as a POST. Texts are compared, so `action` has to come first.
  expect([request?.method, request?.body]).toEqual(['POST', JSON.stringify({ action: 'list-users', page: 2 })]);
  expect((await backend.rpc('no_such_procedure')).error).not.toBeNull();
});

it('asks the REST API with the session, and gives its sentence when it refuses', async () => {
  // `sendAsUser` drops `parentId` because it is undefined; otherwise the server would receive the
  // word "undefined". Only `limit=5` is left in the query.
  const pages = await api.apiRequest<unknown[]>('/v1/pages', { query: { limit: 5, parentId: undefined } });
  expect(Array.isArray(pages)).toBe(true);
  const refused = api.apiRequest('/v1/pages/00000000-0000-4000-8000-000000000000', { fallbackMessage: 'No page' });
  await expect(refused).rejects.toMatchObject({ name: 'ApiError', status: 404 });
});

it('makes no change as somebody who was signed in by another window meanwhile', async () => {
  const { data } = await backend.auth.getSession();
  const other = { ...data.session, user: { id: 'ben' } } as AuthSession;
  // Only the next call gets this session, and that is the one in `sendAsUser`. Its user 'ben'
  // differs from the account that this window still holds, so the request ends in an `ApiError`
  // with status 0.
  vi.spyOn(backend.auth, 'getSession').mockResolvedValueOnce({ data: { session: other }, error: null });
  const sent = vi.spyOn(globalThis, 'fetch');
  const change = api.apiRequest('/v1/pages/plan', { method: 'PUT', body: { title: 'Plan' }, isSave: true });
  await expect(change).rejects.toThrow('User not authenticated');
  // The error alone would not prove enough: the accounts must be compared before anything is sent.
  expect(sent).not.toHaveBeenCalled();
});

it('gives up a named change that gets no answer, however long the server answers others, so that it is sent again', async () => {
  // Only these two are faked, so the test decides when a wait ends while `Date` and the other
  // timers run as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const sent = vi.spyOn(globalThis, 'fetch').mockImplementation(
    (_, init) =>
      new Promise((_, reject) => {
        // Like the real `fetch`, this one fails with the signal's reason. Without an abort it
        // would stay pending forever.
        init?.signal?.addEventListener('abort', () => reject(init.signal?.reason));
      }),
  );
  const outcome = vi.fn();
  // A DELETE is neither repeatable by default nor marked `isSave`, so the name in `change` is what
  // leads it to `sendSave` with `true` as the last argument. It is not awaited, since the clock
  // has to be moved first.
  api.apiRequest('/v1/pages/plan', { method: 'DELETE', change: { name: 'a' } }).catch(outcome);
  await vi.advanceTimersByTimeAsync(40_000);
  repeatFailedRequests();
  await vi.advanceTimersByTimeAsync(10_000);
  // 40 + 10 seconds have passed: the request is still open, and `repeatFailedRequests` has not
  // caused a second one. The next 10 seconds bring it to 60, by which time it must have failed.
  expect([sent.mock.calls.length, outcome.mock.calls.length], 'while the server may be at work').toEqual([1, 0]);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(outcome).toHaveBeenCalledWith(new TypeError('Failed to fetch'));
  vi.useRealTimers();
  vi.restoreAllMocks();
});

describe('a 401', () => {
  /** Refuses the first request for data, after something else has happened. Tells what was sent. */
  function refuseFirst(meanwhile = async () => {}) {
    // Taken before the spy replaces it; calling `globalThis.fetch` inside the mock would make it
    // call itself.
    const send = globalThis.fetch;
    const sent: string[] = [];
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
      const address = String(input);
      if (address.includes('grant_type=refresh_token')) sent.push('refresh');
      // Signing in and refreshing tokens still reach the real server, so a renewed session is a
      // genuine one.
      if (!/\/(api|rest)\//.test(address)) return send(input, init);
      sent.push('request');
      // Refreshes count here as well. The first request makes the length 1 and is refused; after
      // 'refresh' the second makes it 3 and gets the page.
      if (sent.length > 1) return Response.json(['page']);
      // Runs while the request is under way, so whatever it changes has happened before the 401
      // arrives.
      await meanwhile();
      return Response.json({ error: 'Unauthorized' }, { status: 401 });
    });
    return sent;
  }
  afterEach(() => vi.restoreAllMocks());

  it.each([
    ['of the REST API', () => api.apiRequest('/v1/pages')],
    ['of a table', async () => (await backend.from('pages').select('title')).data],
  ])('%s is answered once with a new token', async (_, request) => {
    const sent = refuseFirst();
    expect(await request()).toEqual(['page']);
    expect(sent).toEqual(['request', 'refresh', 'request']);
  });

  it('stays a refusal while the session cannot be renewed, so that a save waits for it', async () => {
    const sent = refuseFirst(async () => {
      // Set only now, after `sendAsUser` has read the real session, so that the empty one goes to
      // the renewal that follows the 401.
      vi.spyOn(backend.auth, 'getSession').mockResolvedValueOnce({ data: { session: null }, error: null });
    });
    const change = api.apiRequest('/v1/pages/plan', { method: 'PUT', body: { title: 'Plan' }, isSave: true });
    await expect(change).rejects.toMatchObject({ status: 401, message: 'Unauthorized' });
    // Neither a refresh nor a second request: without a new token, the first refusal is handed on
    // as it came.
    expect(sent).toEqual(['request']);
  });

  it.each([
    ['of the REST API', 'bob', () => api.apiFetch('/v1/pages', { method: 'POST', body: {} })],
    ['of a table', 'eve', () => backend.from('pages').insert({ title: 'Plan' })],
  ])(
    '%s is not answered as somebody else who has signed in meanwhile, and only its own account hears of it',
    async (_, name, request) => {
      // Remembered so that the same account can sign in again at the end and receive its answer.
      const asker = (await backend.auth.getSession()).data.session?.user.email ?? '';
      const signIn = (email: string) => backend.auth.signInWithPassword({ email, password: TEST_PASSWORD });
      const { id } = await server.signUp(`${name}@example.org`);
      const sent = refuseFirst(async () => void (await signIn(`${name}@example.org`)));
      const hear = vi.fn();
      const heard = request().then(({ status }) => hear(status));
      await vi.waitFor(() => expect(signedInUser()).toBe(id), 5000);
      // That nothing happens cannot be waited for, so a wrongly delivered answer gets 200 ms to
      // show up.
      await new Promise((resolve) => setTimeout(resolve, 200));
      expect(hear).not.toHaveBeenCalled();
      await signIn(asker);
      await heard;
      // The reply was held back, not dropped: it arrives once its own account has returned, still
      // as the 401.
      expect(hear).toHaveBeenCalledWith(401);
      // Sending it again with the new token would have made the change in the other account.
      expect(sent.filter((call) => call === 'request')).toHaveLength(1);
    },
  );
});
