// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { FakeDesktopShell } from '../../platform/fakes/desktop';
import { FakeMobileShell } from '../../platform/fakes/mobile';
import { localStore } from '../safeStorage';
import { AUTH_TOKEN_KEY, AUTH_USER_KEY, CODE_VERIFIER_KEY, REMEMBERED_ACCOUNTS_KEY } from './keys';
import { createAuthMirror } from './mirror';

/**
 * One id fills every field that can identify the account, so an assertion on the id is enough.
 */
const account = (id: string, savedAt = 1) => ({ accountId: id, user: { id }, tokens: { refresh_token: id }, savedAt });
/**
 * Tokens and user carry the same id, which shows whose session survived a merge; expires_at
 * decides which one lasts longer.
 */
const session = (id: string, expires_at = 1000) => ({ access_token: id, refresh_token: id, expires_at, user: { id } });
/**
 * A stored value that is not a list comes back as it is, so a missing list is not mistaken for an
 * empty one.
 */
const rememberedIds = () => {
  const accounts = localStore.getJson(REMEMBERED_ACCOUNTS_KEY);
  return Array.isArray(accounts) ? accounts.map(({ accountId }) => accountId) : accounts;
};

beforeEach(() => localStorage.clear());

describe('in the desktop shell', () => {
  let shell: FakeDesktopShell;
  beforeEach(() => {
    shell = new FakeDesktopShell().install();
  });
  // Without this, the next group would start with a desktop shell still installed.
  afterEach(() => shell.remove());

  it('keeps only the accounts that the shell still knows', async () => {
    localStore.setJson(REMEMBERED_ACCOUNTS_KEY, [account('a'), account('b')]);
    localStore.setJson(AUTH_TOKEN_KEY, session('b'));
    localStore.setJson(CODE_VERIFIER_KEY, 'verifier');
    // Session b belongs to nobody in this list, so it has to go along with account b. Its verifier
    // goes too, since the session has its tokens.
    shell.membership = ['a'];
    await createAuthMirror().bootstrap();
    expect(rememberedIds()).toEqual(['a']);
    expect([AUTH_TOKEN_KEY, CODE_VERIFIER_KEY].map(localStore.getText)).toEqual([null, null]);
  });

  // No membership is set here: null means that the shell has no record yet, which differs from an
  // empty list that would remove the session.
  it('leaves everything as it is before the shell has stored anything', async () => {
    localStore.setJson(AUTH_TOKEN_KEY, session('b'));
    await createAuthMirror().bootstrap();
    expect(localStore.getJson(AUTH_TOKEN_KEY)).toEqual(session('b'));
  });

  // Six ids are one more than allowed, an id must not be empty, and 129 characters are one too
  // many. The last row passes the bare string "a" instead of a list.
  it.each([[['a', 'b', 'c', 'd', 'e', 'f']], [['']], [['x'.repeat(129)]], ['a']])(
    'refuses a record that cannot be one: %j',
    async (membership) => {
      shell.membership = membership;
      const mirror = createAuthMirror();
      await expect(mirror.bootstrap()).rejects.toThrow('Desktop account membership could not be read.');
      shell.membership = null;
      // The same mirror is asked again: a failed bootstrap is not remembered, so the second call
      // reads anew.
      await expect(mirror.bootstrap()).resolves.toBeUndefined();
    },
  );

  it('tells the shell which accounts remain, one write after the other', async () => {
    const written: unknown[] = [];
    shell.writeAccountMembership = async (ids) => {
      // The longer list takes 20 ms and the shorter 10 ms, so writes running side by side would
      // land in the wrong order.
      await new Promise((resolve) => setTimeout(resolve, ids.length * 10));
      written.push(ids);
    };
    const mirror = createAuthMirror();
    // The middle value is not JSON. Its failure is traced and not thrown, so Promise.all still
    // resolves and the shell never sees that write.
    await Promise.all([
      mirror.mirrorAuthItemSet(REMEMBERED_ACCOUNTS_KEY, [account('a'), account('b')]),
      mirror.mirrorAuthItemSet(REMEMBERED_ACCOUNTS_KEY, 'no list'),
      mirror.mirrorAuthItemSet(REMEMBERED_ACCOUNTS_KEY, [account('a')]),
    ]);
    expect(written).toEqual([['a', 'b'], ['a']]);
  });
});

describe('in the mobile shell', () => {
  let shell: FakeMobileShell;
  beforeEach(() => {
    shell = new FakeMobileShell().install();
  });
  afterEach(() => shell.remove());
  // Native values are JSON text, the form in which the mirror writes and parses them.
  const storeNatively = (key: string, value: unknown) => shell.preferences.set(key, JSON.stringify(value));

  it('brings back what the system has cleared from local storage', async () => {
    storeNatively(AUTH_TOKEN_KEY, session('a'));
    storeNatively(REMEMBERED_ACCOUNTS_KEY, [account('a')]);
    await createAuthMirror().bootstrap();
    expect([localStore.getJson(AUTH_TOKEN_KEY), rememberedIds()]).toEqual([session('a'), ['a']]);
  });

  // With 2000 against 1000 both session and user come from the native side. At 1000 each, the
  // session comparison falls to the native side and the user comparison to the local one.
  it.each([
    { name: 'the longer session wins, with its user', native: 2000, user: 'native' },
    { name: 'on a tie the native session wins and the local user stays', native: 1000, user: 'local' },
  ])('$name', async ({ native, user }) => {
    localStore.setJson(AUTH_TOKEN_KEY, session('local', 1000));
    localStore.setJson(AUTH_USER_KEY, { user: 'local' });
    storeNatively(AUTH_TOKEN_KEY, session('native', native));
    storeNatively(AUTH_USER_KEY, { user: 'native' });
    await createAuthMirror().bootstrap();
    expect(localStore.getJson(AUTH_TOKEN_KEY)).toEqual(session('native', native));
    // Both sides are checked because bootstrap also writes the merged values back to the shell.
    expect([localStore.getJson(AUTH_USER_KEY), JSON.parse(shell.preferences.get(AUTH_USER_KEY) ?? '')]).toEqual([
      { user },
      { user },
    ]);
  });

  it('forgets the accounts that the native list no longer has', async () => {
    localStore.setJson(REMEMBERED_ACCOUNTS_KEY, [account('a'), account('b')]);
    // An empty native list is an answer, not a gap: it removes a and b, whereas a missing list
    // would have kept them.
    storeNatively(REMEMBERED_ACCOUNTS_KEY, []);
    await createAuthMirror().bootstrap();
    expect(rememberedIds()).toEqual([]);
  });

  it('writes nothing when somebody signed in meanwhile', async () => {
    storeNatively(AUTH_TOKEN_KEY, session('old'));
    const read = shell.getPreference;
    shell.getPreference = async (key) => {
      // The sign-in lands while the native values are being read, so the snapshot taken before no
      // longer matches and the old session is dropped.
      localStore.setJson(AUTH_TOKEN_KEY, session('new'));
      return read(key);
    };
    await createAuthMirror().bootstrap();
    expect(localStore.getJson(AUTH_TOKEN_KEY)).toEqual(session('new'));
  });

  it('a write that hangs holds nobody up, and a sign-out that cannot finish says so', async () => {
    shell.setPreference = () => new Promise(() => {});
    // The first write gives up waiting after 20 ms but stays pending. The sign-out waits for it,
    // reaches its own limit of 5 × 20 = 100 ms and rejects.
    const mirror = createAuthMirror(20);
    await mirror.mirrorAuthItemSet(REMEMBERED_ACCOUNTS_KEY, []);
    await expect(mirror.finishNativeSignOutStorage([])).rejects.toThrow(
      'Could not finish signing out on this device. Try signing out again before closing the app.',
    );
  });
});
