// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { repeatFailedRequests } from '../../kit/failedRequests';
import { FakeMobileShell } from '../../platform/fakes/mobile';
import type { AuthSession } from '../backend/types';
import { chooseAccount, getActiveSession, setActiveSession } from './activeSession';
import { createAuthState } from './authState';
import { markLogoutInProgress } from './logoutFlag';
import { dispatchAuthSessionUpdated } from './sessionEvents';

const sessionOf = (id: string): AuthSession => ({
  access_token: `${id}-access`,
  refresh_token: `${id}-refresh`,
  user: { id, email: `${id}@example.org` },
});
/** Answers as the session layer does, whose answer is the active session. */
const find = (session: AuthSession | null) => {
  // Subscribers run inside this call, so the state has followed the session before the answer
  // arrives. Setting null over null notifies nobody, which keeps a failed recovery from starting
  // another one.
  setActiveSession(session);
  return { data: { session }, error: null };
};
const settle = () => new Promise((resolve) => setTimeout(resolve, 5));

/** Answers the role lookups in the order in which a test wants them answered. */
let roles: Map<string, (role: string | null, error?: Error) => void>;
/**
 * What a recovery finds; null means that the session cannot be brought back. It is read at the
 * time of the recovery, so a test may change it after the start.
 */
let recovered: AuthSession | null;
let stop: () => void;
let isSigningOut: boolean;
const onAccountReplaced = vi.fn();

function startWith(session: AuthSession | null) {
  // Each step of the chain hands on the user id, and the filters on other columns leave it as it
  // is, so that maybeSingle knows whose lookup it is.
  const query = (userId = '') => ({
    select: () => query(userId),
    eq: (column: string, value: string) => query(column === 'user_id' ? value : userId),
    maybeSingle: () =>
      new Promise((resolve) => {
        // A repeated lookup for the same user replaces the entry, so a test has to fetch the
        // function anew before it answers again.
        roles.set(userId, (role, error) => resolve({ data: role && { role }, error: error ?? null }));
      }),
  });
  const backend: unknown = {
    schema: () => ({ from: () => query() }),
    auth: {
      getSession: async () => find(session),
      recoverNativeForegroundSession: async () => find(recovered),
    },
  };
  const auth = createAuthState({
    backend: backend as Parameters<typeof createAuthState>[0]['backend'],
    bootstrapNativeAuthStorage: async () => {},
    isSigningOut: () => isSigningOut,
    onAccountReplaced: (earlier, current, hasEnded) => onAccountReplaced(earlier.id, current.id, hasEnded),
  });
  stop = auth.start();
  return auth.store;
}

beforeEach(() => {
  sessionStorage.clear();
  setActiveSession(null);
  isSigningOut = false;
  roles = new Map();
  recovered = null;
  onAccountReplaced.mockClear();
});
// The active session is shared by all tests here. A state still subscribed would take the reset in
// beforeEach for an unexpected end and start a recovery.
afterEach(() => stop());

it('gives the role of the newest user, however late an older answer comes', async () => {
  const store = startWith(sessionOf('ada'));
  await settle();
  setActiveSession(sessionOf('bob'));
  // The lookup is already waiting, because following a session starts it synchronously. A role
  // other than owner or admin, such as viewer, counts as user.
  roles.get('bob')?.('viewer');
  await settle();
  // Ada's lookup was generation 1 and Bob's made it 2, so her late answer is dropped.
  roles.get('ada')?.('owner');
  await settle();
  expect(store.getState()).toMatchObject({ user: { id: 'bob' }, role: 'user', loading: false, roleLoading: false });
});

it('takes over a session that is announced to the window, and leaves it at an announcement without one', async () => {
  const store = startWith(null);
  await settle();
  for (const session of [sessionOf('ada'), null]) dispatchAuthSessionUpdated(session, 'shell');
  expect(store.getState().user?.id).toBe('ada');
  // This is the check that would notice an applied null: the store keeps its user until the
  // recovery has run, but the active session would be empty at once.
  expect(getActiveSession()?.user.id).toBe('ada');
});

it('draws nothing anew when only the tokens are new', async () => {
  const store = startWith(sessionOf('ada'));
  await settle();
  roles.get('ada')?.('admin');
  await settle();
  // Subscribed after the role has come, since that answer itself changes the store. The new
  // session brings another user object with equal contents, which setUser passes over.
  const drawn = vi.fn();
  store.subscribe(drawn);
  setActiveSession({ ...sessionOf('ada'), access_token: 'new' });
  await settle();
  expect(drawn).not.toHaveBeenCalled();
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
  // No log-out is marked, so this counts as an unexpected end: the user stays in the store until
  // the recovery has answered.
  setActiveSession(null);
  await settle();
  expect(store.getState().user?.id).toBe(user);
});

const signInBob = () => setActiveSession(sessionOf('bob'));
// Each row gives how the session is left, how Bob signs in, and the expected calls as earlier id,
// current id and whether the session had ended before.
it.each([
  ['after a session that ended by itself', () => setActiveSession(null), signInBob, [['ada', 'bob', true]]],
  [
    'also when the earlier account was still shown meanwhile',
    () => {
      // The recovery first brings Ada back, which clears the remembered end. The timer then ends
      // her session for good, so she must be remembered a second time for Bob to be compared with
      // her.
      recovered = sessionOf('ada');
      setActiveSession(null);
      setTimeout(() => {
        recovered = null;
        setActiveSession(null);
      });
    },
    signInBob,
    [['ada', 'bob', true]],
  ],
  ['when another window has changed it', () => {}, signInBob, [['ada', 'bob', false]]],
  ['but not when it was chosen here', () => {}, () => chooseAccount(async () => signInBob()), []],
  [
    'but not after a sign-out',
    () => {
      // With the mark set, the end clears the user without remembering who was at work, so there
      // is no earlier account to compare Bob with.
      markLogoutInProgress();
      setActiveSession(null);
    },
    signInBob,
    [],
  ],
  [
    'but not when it was chosen after the session had ended',
    () => setActiveSession(null),
    () => chooseAccount(async () => signInBob()),
    [],
  ],
])('tells that another account has taken the place of the one at work, %s', async (_name, leave, signIn, told) => {
  startWith(sessionOf('ada'));
  await settle();
  leave();
  await settle();
  // Not awaited, and it need not be: chooseAccount raises its count and runs the work before it
  // first waits, so the session changes while the choice still counts.
  signIn();
  // The same account again must add no call, because the first sign-in has already taken Ada's
  // place and cleared the remembered end.
  signInBob();
  expect(onAccountReplaced.mock.calls).toEqual(told);
});

it.each([
  ['at once when another window has signed out', false, undefined],
  ['only when it is done when this one signs out, so that a failure can be tried again', true, 'ada'],
])('nobody is signed in %s', async (_name, isOwn, user) => {
  const store = startWith(sessionOf('ada'));
  await settle();
  // Set before the session ends, because the state asks for it while setActiveSession is still
  // running. When true, the user is left in place.
  isSigningOut = isOwn;
  markLogoutInProgress();
  setActiveSession(null);
  await settle();
  expect(store.getState().user?.id).toBe(user);
});

it.each([
  ['the app is resumed', (shell: FakeMobileShell) => shell.appState.send(true)],
  ['the sign-in browser closes', () => window.dispatchEvent(new Event('talvoMindraAuthBrowserFinished'))],
  ['the page becomes visible', () => document.dispatchEvent(new Event('visibilitychange'))],
])('a phone finds a session that arrived meanwhile when %s', async (_name, comeBack) => {
  // The shell must be there before the start, which decides once whether to watch for a return to
  // the foreground.
  const shell = new FakeMobileShell().install();
  onTestFinished(() => shell.remove());
  const store = startWith(null);
  await settle();
  expect(store.getState()).toMatchObject({ user: null, loading: false });
  // Set after the first search has come back empty, so that the session can be found by the
  // recovery alone.
  recovered = sessionOf('ada');
  comeBack(shell);
  await vi.waitFor(() => expect(store.getState().user?.id).toBe('ada'));
});
