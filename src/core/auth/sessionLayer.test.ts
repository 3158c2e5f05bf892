// @vitest-environment jsdom
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { startTestServer, TEST_PASSWORD, type TestServer } from '../../../server/testing';
import type { Backend } from '../backend/types';

let server: TestServer;
/** Seconds by which the server's clock is off: an early clock gives tokens that have little time left. */
let serverClock = 0;

beforeAll(async () => {
  // The clock is read anew at each request, so a test can move serverClock between two steps
  // without starting another server.
  server = await startTestServer({ now: () => new Date(Date.now() + serverClock * 1000) });
}, 60_000);
afterAll(() => server.close());

/**
 * Holds what follows /auth/v1/ in each requested address, such as
 * "token?grant_type=refresh_token", in the order of the requests.
 */
const calls: string[] = [];
/** A reply in place of the server's own. */
let intercept: (call: string) => Response | null;

beforeEach(() => {
  serverClock = 0;
  calls.length = 0;
  intercept = () => null;
  localStorage.clear();
  sessionStorage.clear();
  // The addresses must be in place before openPage, because the client's modules are evaluated
  // when it imports them.
  vi.stubEnv('VITE_BACKEND_URL', server.address);
  vi.stubEnv('VITE_SITE_URL', server.address);
  // The client warns of its siblings: each page of a test has one.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.stubGlobal('BroadcastChannel', undefined);
  // Taken before the stub goes in; inside the stub, the global fetch would be the stub itself.
  const send = globalThis.fetch;
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const call = String(request[0]).replace(`${server.address}/auth/v1/`, '');
    // Recorded before intercept runs, so an attempt that is answered with an error or made to
    // throw counts as well.
    calls.push(call);
    return intercept(call) ?? send(...request);
  });
  // The spy still registers the listeners and merely keeps their arguments, which the cleanup
  // needs to remove them.
  const listen = vi.spyOn(window, 'addEventListener');
  return () => {
    // The pages of a test that is over hear nothing any more.
    for (const [type, listener] of listen.mock.calls) window.removeEventListener(type, listener);
    listen.mockRestore();
    vi.unstubAllGlobals();
    vi.unstubAllEnvs();
  };
});

/** The page, loaded anew over what is stored. */
async function openPage(): Promise<Backend['auth']> {
  // The next import evaluates the modules again with empty memory, while localStorage stays as it
  // is. A page opened earlier keeps its own modules, so a test can hold two pages over one
  // storage.
  vi.resetModules();
  return (await import('../backend/BackendClient')).BackendClient.auth;
}

/** The addresses of those who are signed in from now on, one after the other. */
async function watchUsers(): Promise<(string | undefined)[]> {
  const emails: (string | undefined)[] = [];
  // The import gives the module of the page opened last, so openPage has to come first. Earlier
  // sign-ins are not in the list.
  (await import('./activeSession')).activeSession.subscribe((session) => emails.push(session?.user.email));
  return emails;
}

/**
 * Never set back between tests, because the server and its accounts last for the whole run and
 * each address must be new.
 */
let people = 0;
async function signIn(auth: Pick<Backend['auth'], 'signInWithPassword'>) {
  people += 1;
  const email = `person-${people}@example.org`;
  const { id } = await server.signUp(email);
  const { error } = await auth.signInWithPassword({ email, password: TEST_PASSWORD });
  expect(error).toBeNull();
  return { id, email };
}

/** Leaves a session in storage as an earlier visit did. */
async function storeSession({ secondsLeft }: { secondsLeft: number }): Promise<string> {
  people += 1;
  const email = `person-${people}@example.org`;
  // A token lasts 3600 seconds from the server's time. For 299 seconds left the server's clock
  // goes to -3301, and -3301 + 3600 leaves 299 by the real clock.
  serverClock = secondsLeft - 3600;
  await server.signUp(email);
  // Asks the server directly, so no open page learns of this session except through storage.
  const reply = await fetch(`${server.address}/auth/v1/token?grant_type=password`, {
    method: 'POST',
    body: JSON.stringify({ email, password: TEST_PASSWORD }),
  });
  localStorage.setItem((await import('./keys')).AUTH_TOKEN_KEY, await reply.text());
  // Back to the real time, or a later refresh would again give a token that is nearly over.
  serverClock = 0;
  return email;
}

const refreshes = () => calls.filter((call) => call === 'token?grant_type=refresh_token').length;
/**
 * Undefined once no session is stored, which is how the tests check that one is gone.
 */
const storedToken = () => Object.keys(localStorage).find((key) => key.endsWith('-auth-token'));

describe('a session', () => {
  // The margin is 300 seconds: 299 lies just inside it, and 330 leaves half a minute for the test
  // to run without slipping under it.
  it.each([
    { left: 299, expected: 1 },
    { left: 330, expected: 0 },
  ])('with $left seconds left is refreshed $expected times for all who ask after a reload', async (scene) => {
    const email = await storeSession({ secondsLeft: scene.left });
    const auth = await openPage();
    // All four ask before the first has an answer, so they have to share one refresh. A second one
    // would show in the count.
    const answers = await Promise.all([
      auth.getSession(),
      auth.ensureFreshSession(),
      auth.getSession({ refreshIfNeeded: true }),
      auth.ensureFreshSession(),
    ]);
    expect(answers.map(({ data, error }) => [data.session?.user.email, error])).toEqual(Array(4).fill([email, null]));
    expect(refreshes()).toBe(scene.expected);
  });

  // With the device ahead, an end kept by the server's clock is 3600 - 7200 = -3600 seconds away
  // and looks expired, which costs one refresh. With the device behind it is 3600 + 7200 = 10800
  // seconds away and costs none.
  it.each([
    { clock: 'two hours ahead', serverOff: -7200, ofEarlierVersion: 1 },
    { clock: 'two hours behind', serverOff: 7200, ofEarlierVersion: 0 },
  ])('lasts its hour on a device whose clock is $clock', async ({ serverOff, ofEarlierVersion }) => {
    serverClock = serverOff;
    // Gives the minutes left by the device's own clock, whatever the server's clock says.
    const read = async (auth: Backend['auth']) => {
      const { expires_at = 0 } = (await auth.ensureFreshSession()).data.session ?? {};
      return Math.round((expires_at - Date.now() / 1000) / 60);
    };
    const auth = await openPage();
    await signIn(auth);
    // The elements are evaluated in order, so the count is taken after both the live page and a
    // reloaded one have read the session.
    expect([await read(auth), await read(await openPage()), refreshes()]).toEqual([60, 60, 0]);
    await auth.refreshSession();
    expect([await read(auth), refreshes()]).toEqual([60, 1]);

    // Earlier versions stored the end by the server's clock.
    const key = storedToken() ?? '';
    const stored = JSON.parse(localStorage.getItem(key) ?? '{}');
    localStorage.setItem(key, JSON.stringify({ ...stored, expires_at: stored.expires_at + serverOff }));
    // The first page may need a refresh, but it must store the corrected end, so that the second
    // finds nothing to do.
    for (const _page of ['first', 'second']) await read(await openPage());
    expect(refreshes()).toBe(1 + ofEarlierVersion);
  });

  it('goes on while the backend cannot refresh it, without keeping anybody waiting for long', async () => {
    const email = await storeSession({ secondsLeft: 299 });
    // A 503 says nothing about the session itself, so the token with its 299 seconds has to stay
    // in use.
    intercept = (call) => (call.includes('refresh_token') ? new Response('{}', { status: 503 }) : null);

    const auth = await openPage();
    const startedAt = Date.now();
    const { data, error } = await auth.ensureFreshSession();
    expect([data.session?.user.email, error]).toEqual([email, null]);
    // Callers with a usable token wait 3000 milliseconds for a refresh; the rest is slack for a
    // slow machine.
    expect(Date.now() - startedAt).toBeLessThan(4500);
    expect(storedToken()).toBeDefined();

    intercept = () => null;
    // The old token has at most 299 seconds left and a new one about 3600, so more than 3000
    // proves a refresh. The long timeout leaves room for the pause before the next attempt.
    await vi.waitFor(
      async () => {
        const { expires_at = 0 } = (await auth.ensureFreshSession()).data.session ?? {};
        expect(expires_at - Date.now() / 1000).toBeGreaterThan(3000);
      },
      { timeout: 15_000 },
    );
  });

  it('that has expired is refreshed soon after the backend returns, however long it was away', async () => {
    const email = await storeSession({ secondsLeft: -60 });
    let isAway = true;
    intercept = (call) => {
      // A rejected fetch with a TypeError is what a browser gives when there is no connection,
      // unlike the 503 above, which is a reply.
      if (isAway && call.includes('refresh_token')) throw new TypeError('Failed to fetch');
      return null;
    };
    vi.useFakeTimers();
    try {
      const auth = await openPage();
      // Not awaited: an expired token is of no use to the caller, so this answer stays open until
      // the refresh succeeds.
      const answer = auth.ensureFreshSession();
      await vi.advanceTimersByTimeAsync(15_000);
      isAway = false;
      // Counted after the connection is back but before time moves on, so the difference is what
      // happens within the next 2.5 seconds.
      const attempts = refreshes();
      await vi.advanceTimersByTimeAsync(2500);
      expect(refreshes()).toBe(attempts + 1);
      vi.useRealTimers();
      const { session } = (await answer).data;
      expect([session?.user.email, (session?.expires_at ?? 0) > Date.now() / 1000]).toEqual([email, true]);
    } finally {
      // Needed when an expectation above fails, since fake timers would otherwise carry over into
      // the next tests.
      vi.useRealTimers();
    }
  });

  it.each([
    ['has ended', null],
    // After a restore, or with another secret.
    [
      'does not know',
      new Map([
        ['user', 'bad_jwt'],
        ['token?grant_type=refresh_token', 'refresh_token_not_found'],
      ]),
    ],
  ])('that the backend %s is gone from memory, storage and the remembered accounts', async (_, refusals) => {
    const first = await openPage();
    await signIn(first);
    const { access_token } = (await first.getSession()).data.session ?? {};
    if (refusals) {
      // Set only after the sign-in, which has to succeed. Calls that are not in the map still
      // reach the server.
      intercept = (call) => {
        const code = refusals.get(call);
        return code ? new Response(JSON.stringify({ code, msg: code }), { status: 400 }) : null;
      };
    } else {
      // Sent past the client, so the page and its storage still hold the session that the server
      // has ended.
      await fetch(`${server.address}/auth/v1/logout?scope=global`, {
        method: 'POST',
        headers: { Authorization: `Bearer ${access_token}` },
      });
    }

    // The reloaded page starts from the stored session, so the refusal has to clear storage too,
    // not just memory.
    const auth = await openPage();
    expect((await auth.refreshSession()).data.session).toBeNull();
    expect((await auth.getSession()).data.session).toBeNull();
    expect(storedToken()).toBeUndefined();
    expect((await auth.getRememberedAccounts()).data.accounts).toEqual([]);
  });
});

it('a new account is still signed in when the desktop shell starts again', async () => {
  const start = async (membership: unknown) => {
    vi.resetModules();
    const { FakeDesktopShell } = await import('../../platform/fakes/desktop');
    // The shell has to be installed before the client is imported, because the session layer
    // checks for a shell while it is being built.
    const shell = new FakeDesktopShell().install();
    shell.membership = membership;
    return { shell, auth: (await import('../backend/BackendClient')).BackendClient.auth };
  };
  const first = await start(null);
  try {
    const { data } = await first.auth.signUp({ email: 'desk@example.org', password: TEST_PASSWORD });
    // The shell's record may be written after signUp has answered, so the test waits for it before
    // it starts again.
    await vi.waitFor(() => expect(first.shell.membership).toEqual([data?.user?.id]));
    const second = await start(first.shell.membership);
    expect((await second.auth.getSession()).data.session?.user.email).toBe('desk@example.org');

    // Signed out elsewhere in the shell: its record decides.
    const third = await start([]);
    // Local storage still holds the session here; the shell's empty list overrules it.
    expect((await third.auth.getSession()).data.session).toBeNull();
  } finally {
    first.shell.remove();
  }
});

describe('remembered accounts', () => {
  it('can be switched between, and each caller gets the account it asked for', async () => {
    const auth = await openPage();
    // The sign-ins run one after the other, which leaves Eve as the current account.
    const [ada, bob, eve] = [await signIn(auth), await signIn(auth), await signIn(auth)];
    const updates: string[] = [];
    window.addEventListener('talvoMindraAuthSessionUpdated', ({ detail }) =>
      updates.push(detail.session?.user.email ?? 'nobody'),
    );

    // The third call asks for Ada while the first is still under way and gets her as its answer,
    // although Bob is current in the end. The two updates below show that it made no switch of its
    // own.
    const switches = await Promise.all([
      auth.switchToAccount(ada.id),
      auth.switchToAccount(bob.id, bob.email.toUpperCase()),
      auth.switchToAccount(ada.id),
    ]);
    expect(switches.map(({ data }) => data?.user?.email)).toEqual([ada.email, bob.email, ada.email]);
    expect(updates).toEqual([ada.email, bob.email]);
    const { accounts } = (await auth.getRememberedAccounts()).data;
    expect(accounts.map(({ user, isCurrent }) => [user.email, isCurrent])).toEqual([
      [bob.email, true],
      [ada.email, false],
      [eve.email, false],
    ]);
  });

  it('leave the session alone when the account turns out to be another one', async () => {
    const auth = await openPage();
    const [ada, bob] = [await signIn(auth), await signIn(auth)];
    const users = await watchUsers();

    // The id is Ada's but the address is not, so the switch must fail before any screen is told of
    // her.
    const { error } = await auth.switchToAccount(ada.id, 'old-address@example.org');
    expect(error?.message).toMatch(/did not match the account you chose/);
    expect((await auth.getSession()).data.session?.user.email).toBe(bob.email);
    expect(users).not.toContain(ada.email);
  });

  it('are left only when the newest edits are stored', async () => {
    const auth = await openPage();
    const { registerUnsaved } = await import('../accountSaves');
    const ada = await signIn(auth);
    const savedBy: (string | undefined)[] = [];
    const flush = async () => {
      // The pause gives a switch that does not wait for the flush time to change the session, and
      // the wrong address would then be recorded.
      await new Promise((resolve) => setTimeout(resolve, 50));
      savedBy.push((await auth.getSession()).data.session?.user.email);
    };
    // Registered after Ada's sign-in, so the three entries come from Bob's sign-in, the switch and
    // the sign-out, each naming the account being left.
    registerUnsaved({ flush, list: () => [] });
    const bob = await signIn(auth);
    await auth.switchToAccount(ada.id);
    await auth.signOut();
    expect(savedBy).toEqual([ada.email, bob.email, ada.email]);
  });

  it('are not come back to while a sign-in opens, which would lose its verifier', async () => {
    const auth = await openPage();
    const [ada] = [await signIn(auth), await signIn(auth)];
    const { error } = await auth.reauthenticateAccount(ada.id, ada.email);
    expect(error).toBeNull();
    // The second person is left and Ada is not signed in yet, so neither remembered account may
    // fill the gap.
    expect((await auth.getSession()).data.session).toBeNull();
    expect(Object.keys(localStorage).some((key) => key.endsWith('-code-verifier'))).toBe(true);
    // The account that was left can come back.
    expect(calls.filter((call) => call.startsWith('logout'))).toEqual([]);
  });

  it('lose only the one whose session has ended, however many windows find that out', async () => {
    const auth = await openPage();
    const [ada] = [await signIn(auth), await signIn(auth)];
    // Both pages share storage but keep their own memory, so each has to find out by itself that
    // the session is over.
    const windows = [auth, await openPage()];
    const token = (await auth.getSession()).data.session?.access_token;
    const headers = { Authorization: `Bearer ${token}` };
    await fetch(`${server.address}/auth/v1/logout?scope=global`, { method: 'POST', headers });

    await Promise.all(windows.map((one) => one.getSession({ forceRefresh: true })));
    const { accounts } = (await auth.getRememberedAccounts()).data;
    expect(accounts.map(({ user }) => user.email)).toEqual([ada.email]);
    for (const one of windows) expect((await one.getSession()).data.session?.user.email).toBe(ada.email);
  });

  it('outlive signing out of one of them, which no late event undoes', async () => {
    const auth = await openPage();
    const [ada, bob] = [await signIn(auth), await signIn(auth)];
    const users = await watchUsers();
    await auth.addAccount();

    // The second call joins the first and gets the very same result object, with one logout
    // request for both.
    const [one, other] = await Promise.all([auth.signOut(), auth.signOut()]);
    expect(one).toBe(other);
    expect(one.error).toBeNull();
    expect(calls.filter((call) => call.startsWith('logout'))).toHaveLength(1);
    expect((await auth.getSession()).data.session).toBeNull();
    expect((await auth.getRememberedAccounts()).data.accounts.map(({ user }) => user.email)).toEqual([ada.email]);
    // A single update to nobody: neither Bob's old session nor Ada's remembered one comes back
    // afterwards.
    expect(users).toEqual([undefined]);
    // Adding an account is over as well, or the next person would be asked for "another" one.
    expect((await auth.getPendingAddAccount()).data.pending).toBeNull();
    expect((await auth.getLastAccountAuthAttempt()).data.attempt).toBeNull();

    // Signing in again must work at once, so nothing left from signing out may hold back the new
    // session.
    await auth.signInWithPassword({ email: bob.email, password: TEST_PASSWORD });
    expect(users.at(-1)).toBe(bob.email);
    expect((await auth.getSession()).data.session?.user.email).toBe(bob.email);
  });
});

it('a tab that was signed out takes up nothing from storage until another tab signs in', async () => {
  const auth = await openPage();
  await signIn(auth);
  await auth.signOut();
  // Writing to storage raises no storage event in the same window, so the page has not been told
  // of this session yet.
  const email = await storeSession({ secondsLeft: 3000 });
  const users = await watchUsers();
  expect((await auth.getSession()).data.session).toBeNull();
  // Stands for the event that a browser sends when another tab writes the key.
  window.dispatchEvent(new StorageEvent('storage', { key: storedToken() }));
  expect(users).toEqual([email]);
  expect((await auth.getSession()).data.session?.user.email).toBe(email);
});

describe('a password', () => {
  it('changes only for somebody who knows the current one', async () => {
    const auth = await openPage();
    const { email } = await signIn(auth);
    const password = 'another good password';
    expect((await auth.updatePassword({ password })).error?.message).toBe('Enter your current password.');
    expect((await auth.updatePassword({ password, currentPassword: 'a wrong password' })).error?.message).toBe(
      'The current password is not correct.',
    );
    const changed = await auth.updatePassword({ password, currentPassword: TEST_PASSWORD });
    expect([changed.data?.hadPassword, changed.error]).toEqual([true, null]);
    // Signing in with the new password shows that the server has taken it over.
    expect((await auth.signInWithPassword({ email, password })).error).toBeNull();
  });

  it('can be set anew after a reset link, whose code is exchanged once', async () => {
    const auth = await openPage();
    const { email, id } = await signIn(auth);
    await auth.resetPasswordForEmail(email);
    const folder = join(server.dataDir, 'mail');
    // Takes the last file by name, which relies on the names of the mails sorting by time.
    const [mail = ''] = (await readdir(folder)).sort().reverse();
    const [link = ''] = (await readFile(join(folder, mail), 'utf8')).match(/http\S+\/auth\/v1\/verify\S+/) ?? [];
    // The redirect is not followed, because the code is in its location header.
    const reply = await fetch(link, { redirect: 'manual' });
    const code = new URL(reply.headers.get('location') ?? '').searchParams.get('code') ?? '';

    calls.length = 0;
    // A code can be exchanged once, so the second caller must share the first exchange instead of
    // sending its own.
    const [one, other] = await Promise.all([auth.exchangeCodeForSession(code), auth.exchangeCodeForSession(code)]);
    expect(one).toBe(other);
    expect(one.data?.user?.id).toBe(id);
    expect(calls).toEqual(['token?grant_type=pkce']);
    // No current password is given: the exchange has marked this as a recovery session, which
    // stands in for it.
    expect((await auth.updatePassword({ password: 'a brand new password' })).error).toBeNull();
    // The exemption was for one change.
    expect((await auth.updatePassword({ password: 'yet another password' })).error?.message).toBe(
      'Enter your current password.',
    );
  });
});
