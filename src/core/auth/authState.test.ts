// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { repeatFailedRequests } from '../../kit/failedRequests';
import { FakeMobileShell } from '../../platform/fakes/mobile';
import type { AuthEventListener, AuthSession } from '../backend/types';
import { createAuthState } from './authState';
import { markLogoutInProgress } from './logoutFlag';

const sessionOf = (id: string): AuthSession => ({
  access_token: `${id}-access`,
  refresh_token: `${id}-refresh`,
  user: { id, email: `${id}@example.org` },
});
const found = (session: AuthSession | null) => ({ data: { session }, error: null });
const settle = () => new Promise((resolve) => setTimeout(resolve, 5));

let send: AuthEventListener;
/** Answers the role lookups in the order in which a test wants them answered. */
let roles: Map<string, (role: string | null, error?: Error) => void>;
let recovered: AuthSession | null;
let stop: () => void;
let chooseAccount: () => void;
const onAccountReplaced = vi.fn();

function startWith(session: AuthSession | null) {
  const query = (userId = '') => ({
    select: () => query(userId),
    eq: (column: string, value: string) => query(column === 'user_id' ? value : userId),
    maybeSingle: () =>
      new Promise((resolve) => {
        roles.set(userId, (role, error) => resolve({ data: role && { role }, error: error ?? null }));
      }),
  });
  const backend: unknown = {
    schema: () => ({ from: () => query() }),
    auth: {
      getSession: async () => found(session),
      recoverNativeForegroundSession: async () => found(recovered),
      onAuthStateChange: (listener: AuthEventListener) => {
        send = listener;
        return { data: { unsubscribe: () => {} } };
      },
    },
  };
  const auth = createAuthState({
    backend: backend as Parameters<typeof createAuthState>[0]['backend'],
    getActiveSession: () => null,
    loadStoredSession: () => null,
    bootstrapNativeAuthStorage: async () => {},
    onAccountReplaced: (ended, current) => onAccountReplaced(ended.id, current.id),
  });
  stop = auth.start();
  chooseAccount = auth.expectUser;
  return auth.store;
}

beforeEach(() => {
  sessionStorage.clear();
  roles = new Map();
  recovered = null;
  onAccountReplaced.mockClear();
});
afterEach(() => stop());

it('gives the role of the newest user, however late an older answer comes', async () => {
  const store = startWith(sessionOf('ada'));
  await settle();
  send('SIGNED_IN', sessionOf('bob'));
  roles.get('bob')?.('viewer');
  await settle();
  roles.get('ada')?.('owner');
  await settle();
  expect(store.getState()).toMatchObject({ user: { id: 'bob' }, role: 'user', loading: false, roleLoading: false });
});

it('keeps user and role as they are when only the tokens are new', async () => {
  const store = startWith(sessionOf('ada'));
  await settle();
  roles.get('ada')?.('admin');
  await settle();
  const before = store.getState();
  const changed = vi.fn();
  store.subscribe(({ user, role, roleLoading }) => changed([user === before.user, role, roleLoading]));
  send('TOKEN_REFRESHED', { ...sessionOf('ada'), access_token: 'new' });
  await settle();
  expect(new Set(changed.mock.calls.map(String))).toEqual(new Set(['true,admin,false']));
});

it('asks for the role again when it could not be found out', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const store = startWith(sessionOf('ada'));
  await settle();
  roles.get('ada')?.(null, new Error('offline'));
  await settle();
  // Whoever reloads an operators' screen must not be sent away from it while the server is down.
  expect(store.getState()).toMatchObject({ role: 'user', roleLoading: true });
  repeatFailedRequests();
  roles.get('ada')?.('owner');
  await settle();
  expect(store.getState()).toMatchObject({ role: 'owner', roleLoading: false });
});

it.each([
  { name: 'an unexpected end is recovered from', recovers: true, user: 'ada' },
  { name: 'an end that cannot be recovered from signs out', recovers: false, user: undefined },
])('$name', async ({ recovers, user }) => {
  const store = startWith(sessionOf('ada'));
  await settle();
  recovered = recovers ? sessionOf('ada') : null;
  send('SIGNED_OUT', null);
  await settle();
  expect(store.getState().user?.id).toBe(user);
});

it.each([
  ['after a session that ended by itself', () => send('SIGNED_OUT', null), [['ada', 'bob']]],
  [
    'also when the earlier account was still shown meanwhile',
    () => {
      recovered = sessionOf('ada');
      send('SIGNED_OUT', null);
    },
    [['ada', 'bob']],
  ],
  ['but not after a switch', () => {}, []],
  [
    'but not after a sign-out',
    () => {
      markLogoutInProgress();
      send('SIGNED_OUT', null);
    },
    [],
  ],
  [
    'but not when the user chose it',
    () => {
      send('SIGNED_OUT', null);
      chooseAccount();
    },
    [],
  ],
])('tells that another account has taken the place of the one at work, %s', async (_name, leave, told) => {
  startWith(sessionOf('ada'));
  await settle();
  leave();
  await settle();
  send('SIGNED_IN', sessionOf('bob'));
  send('TOKEN_REFRESHED', sessionOf('bob'));
  expect(onAccountReplaced.mock.calls).toEqual(told);
});

it('an update without a session changes something only while signing out', async () => {
  const store = startWith(sessionOf('ada'));
  await settle();
  const update = () => window.dispatchEvent(new CustomEvent('talvoMindraAuthSessionUpdated', { detail: {} }));
  update();
  expect(store.getState().user?.id).toBe('ada');
  markLogoutInProgress();
  update();
  expect(store.getState().user).toBeNull();
});

it.each([
  ['the app is resumed', (shell: FakeMobileShell) => shell.appState.send(true)],
  ['the sign-in browser closes', () => window.dispatchEvent(new Event('talvoMindraAuthBrowserFinished'))],
  ['the page becomes visible', () => document.dispatchEvent(new Event('visibilitychange'))],
])('a phone finds a session that arrived meanwhile when %s', async (_name, comeBack) => {
  const shell = new FakeMobileShell().install();
  onTestFinished(() => shell.remove());
  const store = startWith(null);
  await settle();
  expect(store.getState()).toMatchObject({ user: null, loading: false });
  recovered = sessionOf('ada');
  comeBack(shell);
  await vi.waitFor(() => expect(store.getState().user?.id).toBe('ada'));
});
