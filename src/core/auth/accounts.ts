import { errorText } from '../../shared/errorText';
import { runSerially } from '../../shared/runSerially';
import { singleFlight } from '../../shared/singleFlight';
import { finishAccountSaves } from '../accountSaves';
import type {
  AuthSession,
  BackendResult,
  ListedAccount,
  OAuthOptions,
  ReauthenticateOptions,
  SessionResult,
  SignInResult,
} from '../backend/types';
import { type AccountStore, normalizeAccountUser, type RememberedAccount } from './accountStore';
import { chooseAccount, getActiveSession, setActiveSession } from './activeSession';
import { authTrace } from './authTrace';
import { forgetSession, type HostedAuth } from './hostedAuth';
import { clearLogoutInProgress, isLogoutInProgress } from './logoutFlag';
import { dispatchAuthSessionUpdated } from './sessionEvents';
import { accountIdOfUser, isSessionStale, isTerminalRefreshError, isTransientAuthError } from './sessionRules';
import { asBackendError, type Sessions } from './sessions';

const ACCOUNT_EXPIRED = 'Account session expired. Sign in again to add it.';
const ACCOUNT_GONE = 'Account is no longer available. Sign in again to add it.';
const ACCOUNT_MISMATCH =
  'The selected sign-in account did not match the account you chose. Please choose the matching account.';
const BACKEND_UNREACHABLE = 'The account could not be reached right now. Check your connection and try again.';

/** After a recovery that could not reach the backend, the restored session is used unchanged for this long. */
const RECOVERY_PAUSE_MS = 5000;

/** How long a page still runs after a sign-in elsewhere was opened. */
const LEAVING_MS = 5000;

/** Switching, recovering, renewing and forgetting run one after the other: each rewrites the stored accounts. */
const ACCOUNTS_QUEUE = 'remembered accounts';

export interface AccountParts {
  client: Pick<HostedAuth, 'getSession' | 'setSession' | 'signOut'>;
  /** A client that stores nothing, used to check an account before switching to it. */
  passingClient: () => Pick<HostedAuth, 'setSession' | 'refreshSession'>;
  sessions: Pick<Sessions, 'refreshSessionOnce'>;
  store: AccountStore;
  startOAuth: (options: OAuthOptions) => Promise<BackendResult<unknown>>;
}

/** The session that an account's stored tokens stand for. */
const rememberedAccountToSession = ({ tokens, user, accountId }: RememberedAccount): AuthSession => ({
  access_token: tokens.access_token ?? '',
  refresh_token: tokens.refresh_token ?? '',
  expires_at: tokens.expires_at,
  user: {
    id: user.id ?? accountId,
    email: user.email,
    user_metadata: { full_name: user.full_name, name: user.name, ...user.user_metadata },
  },
});

/** Runs an operation whose failure is reported, not thrown. */
async function reported<Data>(work: () => Promise<Data>): Promise<BackendResult<Data | null>> {
  try {
    return { data: await work(), error: null };
  } catch (error) {
    return { data: null, error: asBackendError(error) };
  }
}

/** A sign-in is about to finish here. Restoring another account would delete the code's PKCE verifier. */
function isReturningWithCode(): boolean {
  const { pathname, search } = window.location;
  return pathname === '/login' && new URLSearchParams(search).has('code');
}

/** Changing between the accounts that this device remembers. */
export function createAccounts({ client, passingClient, sessions, store, startOAuth }: AccountParts) {
  /** The session that this page has now, so that its account can be come back to. */
  const rememberCurrent = (): void => {
    const session = getActiveSession();
    if (session?.access_token) store.rememberSession(session);
  };

  const applySession = (session: AuthSession, source: string, options?: { keepsAttempt: boolean }): void => {
    clearLogoutInProgress();
    setActiveSession(session);
    store.adoptSignedInSession(session, options);
    dispatchAuthSessionUpdated(session, source);
  };

  /**
   * Checks whose session an account's tokens are before switching, because screens and other tabs follow the main
   * client at once. Tokens refreshed by the check are stored, as the old ones no longer work.
   */
  const verifyAccount = async (
    account: RememberedAccount,
  ): Promise<{ session: AuthSession | null; error: unknown }> => {
    const { access_token = '', refresh_token = '' } = account.tokens;
    const passing = passingClient();
    const refresh = () => passing.refreshSession({ refresh_token });
    let { data, error } = access_token ? await passing.setSession({ access_token, refresh_token }) : await refresh();
    // The client's error for a session that the backend no longer knows.
    const isGone = error?.name === 'AuthSessionMissingError';
    // With another secret it refuses a token that has not expired. Whether the session is over, a refresh tells.
    if (access_token && error && !isGone && !isTransientAuthError(error)) ({ data, error } = await refresh());
    const { session } = data;
    if (session && session.refresh_token !== refresh_token) renewStored(account, session);
    return { session, error: isGone ? new Error('Session not found') : error };
  };

  /** Whether a stored entry is still the one that was read: the store may have changed meanwhile. */
  const isUnchanged = (read: RememberedAccount) => (stored: RememberedAccount) =>
    stored.accountId === read.accountId && stored.tokens.refresh_token === read.tokens.refresh_token;

  const renewStored = (account: RememberedAccount, session: AuthSession): void => {
    const { access_token, refresh_token, expires_at } = session;
    const user = normalizeAccountUser(session.user) ?? account.user;
    const renewed = { user, tokens: { access_token, refresh_token, expires_at } };
    const isRead = isUnchanged(account);
    store.writeRememberedAccounts(
      store.readRememberedAccounts().map((other) => (isRead(other) ? { ...other, ...renewed } : other)),
    );
  };

  /** Forgets an account whose tokens were refused. Another window may have done so already: the others must stay. */
  const forgetRefused = (account: RememberedAccount): void => {
    const isRead = isUnchanged(account);
    store.writeRememberedAccounts(store.readRememberedAccounts().filter((other) => !isRead(other)));
    authTrace('Removed terminal remembered backend session', {
      accountId: account.accountId,
      email: account.user.email,
    });
  };

  const enter = async (session: AuthSession): Promise<AuthSession> => {
    const { data, error } = await client.setSession(session);
    if (error || !data.session) throw error ?? new Error(ACCOUNT_EXPIRED);
    return data.session;
  };

  const switchTo = async (accountId: string, expectedEmail?: string | null) => {
    rememberCurrent();
    const account = store.findRememberedAccount(accountId, expectedEmail);
    if (!account) throw new Error(ACCOUNT_GONE);
    const { session, error } = await verifyAccount(account);
    if (isTransientAuthError(error)) throw new Error(BACKEND_UNREACHABLE);
    if (error || !session?.access_token) throw new Error(ACCOUNT_EXPIRED);
    const sameEmail = !expectedEmail || session.user.email?.toLowerCase() === expectedEmail.toLowerCase();
    if (accountIdOfUser(session.user) !== account.accountId || !sameEmail) throw new Error(ACCOUNT_MISMATCH);
    await finishAccountSaves();
    const entered = await enter(session);
    applySession(entered, 'backendAccountAuth.switchToAccount');
    return { session: entered, user: entered.user };
  };

  /** Callers that want the same account share one switch; another account waits for its turn. */
  const switchToAccount = singleFlight(
    async (accountId: string, expectedEmail?: string | null): Promise<SignInResult> => {
      authTrace('switchToAccount started', { accountId, expectedEmail });
      const result = await reported(() =>
        runSerially(ACCOUNTS_QUEUE, () => chooseAccount(() => switchTo(accountId, expectedEmail))),
      );
      if (result.error) {
        authTrace('switchToAccount failed', { accountId, expectedEmail, message: result.error.message });
      } else {
        authTrace('switchToAccount succeeded', { accountId, email: result.data?.user.email });
      }
      return result;
    },
    (accountId, _expectedEmail) => accountId,
  );

  /** This page leaves for a provider's sign-in. Restoring an account now would delete its PKCE verifier. */
  let isLeavingToSignIn = false;

  const recoverRememberedSession = async (newest?: RememberedAccount): Promise<SessionResult> => {
    try {
      const held = (await client.getSession()).data.session ?? getActiveSession();
      if (held?.access_token && held.refresh_token && (held.expires_at ?? 0) * 1000 > Date.now()) {
        store.rememberSession(held);
        setActiveSession(held);
        return { data: { session: held }, error: null };
      }
      if (!newest) return { data: { session: null }, error: null };
      const { accountId, user } = newest;
      authTrace('Remembered backend session recovery started', { accountId, email: user.email });
      const { session, error } = await verifyAccount(newest);
      if (error) return { data: { session: rememberedAccountToSession(newest) }, error: asBackendError(error) };
      if (!session) throw new Error('Remembered account session could not be restored.');
      if (accountIdOfUser(session.user) !== accountId) {
        return {
          data: { session: null },
          error: new Error('The restored account did not match the remembered account.'),
        };
      }
      if (isLeavingToSignIn) return { data: { session: null }, error: null };
      const entered = await enter(session);
      // Nobody signed in here, and the sign-in screen still needs to know which account was wanted.
      applySession(entered, 'backendAccountAuth.recoverRememberedSession', { keepsAttempt: true });
      authTrace('Remembered backend session recovery succeeded', { accountId, email: user.email });
      return { data: { session: entered }, error: null };
    } catch (error) {
      const session = getActiveSession() ?? (newest ? rememberedAccountToSession(newest) : null);
      return { data: { session }, error: asBackendError(error) };
    }
  };

  let pausedUntil = 0;
  const restore = async (): Promise<SessionResult | null> => {
    const [newest] = store.readRememberedAccounts();
    const { data, error } = await recoverRememberedSession(newest);
    if (error && isTerminalRefreshError(error)) {
      pausedUntil = 0;
      setActiveSession(null);
      if (newest) forgetRefused(newest);
      return { data: { session: null }, error };
    }
    if (data.session) {
      setActiveSession(data.session);
      pausedUntil = error ? Date.now() + RECOVERY_PAUSE_MS : 0;
      if (error) {
        const { status = null, code = null } = error;
        authTrace('Remembered backend session recovery deferred', { status, code });
      }
      return { data, error: null };
    }
    return error ? { data: { session: null }, error } : null;
  };
  const recovering = singleFlight(() => runSerially(ACCOUNTS_QUEUE, restore));

  /** A session of the newest remembered account, when no other can be found; null when there is nothing to say. */
  const recoverRememberedSessionOnce = async (): Promise<SessionResult | null> => {
    if (store.readRememberedAccounts().length === 0) return null;
    if (isLogoutInProgress() || isLeavingToSignIn || isReturningWithCode()) return null;
    const session = getActiveSession();
    if (Date.now() < pausedUntil && session?.access_token) return { data: { session }, error: null };
    return recovering();
  };

  const refreshRememberedSession = async (
    account: RememberedAccount,
  ): Promise<{ session: AuthSession | null; error: unknown }> => {
    const current = getActiveSession();
    if (current && accountIdOfUser(current.user) === account.accountId) {
      if (!isSessionStale(current)) return { session: current, error: null };
      const { data, error } = await sessions.refreshSessionOnce();
      return { session: data.session, error };
    }
    const { refresh_token = '' } = account.tokens;
    const { data, error } = await passingClient().refreshSession({ refresh_token });
    return { session: data.session, error };
  };

  /** The accounts with tokens that work; accounts whose refresh token is dead leave the store. */
  const renew = async (): Promise<RememberedAccount[]> => {
    const usable: RememberedAccount[] = [];
    for (const account of store.readRememberedAccounts()) {
      if (!isSessionStale(rememberedAccountToSession(account))) {
        usable.push(account);
        continue;
      }
      const { session, error } = await refreshRememberedSession(account).catch((thrown: unknown) => ({
        session: null,
        error: thrown,
      }));
      if (session && accountIdOfUser(session.user) === account.accountId) {
        renewStored(account, session);
        const stored = store.findRememberedAccount(account.accountId);
        if (stored) usable.push(stored);
      } else if (isTerminalRefreshError(error)) {
        forgetRefused(account);
      } else {
        authTrace('Remembered account left out of the list', {
          accountId: account.accountId,
          message: errorText(error, 'Refreshed session did not match the saved account.'),
        });
      }
    }
    return usable;
  };
  const renewing = singleFlight(() => runSerially(ACCOUNTS_QUEUE, renew));

  const listRememberedAccounts = async ({
    includeTokens = false,
    refreshTokens = false,
  } = {}): Promise<ListedAccount[]> => {
    const accounts = includeTokens && refreshTokens ? await renewing() : store.readRememberedAccounts();
    const currentId = accountIdOfUser(getActiveSession()?.user);
    return accounts.map(({ accountId, user, savedAt, tokens }) => ({
      accountId,
      user,
      savedAt,
      isCurrent: accountId === currentId,
      ...(includeTokens && { token: tokens }),
    }));
  };

  const startAccountOAuth = async (options: { forceNew?: boolean; loginHint?: string; prompt: string }) => {
    const { forceNew = true, loginHint, prompt } = options;
    const { error } = await startOAuth({
      forceNew,
      queryParams: { prompt, ...(loginHint && { login_hint: loginHint }) },
    });
    if (error) throw error;
  };

  return {
    listRememberedAccounts,
    recoverRememberedSessionOnce,
    settled: () => recovering.settled(),
    switchToAccount,

    switchAccount: () =>
      reported(async () => {
        rememberCurrent();
        return { chooseAccount: true as const };
      }),

    /** Forgets an account on this device; gives the accounts that remain. */
    async removeRememberedAccount(accountId: string | null): Promise<RememberedAccount[]> {
      if (!accountId) throw new Error('Could not identify the account to sign out. Reload and try again.');
      return runSerially(ACCOUNTS_QUEUE, async () => {
        const remaining = store.readRememberedAccounts().filter((account) => account.accountId !== accountId);
        store.writeRememberedAccounts(remaining);
        return remaining;
      });
    },

    addAccount: ({ startOAuth: startsNow = false, forceNew = true } = {}) =>
      reported(async () => {
        if (startsNow) {
          await startAccountOAuth({ forceNew, prompt: 'select_account' });
          return { addAccountPending: true as const };
        }
        rememberCurrent();
        store.noteAddAccount();
        return { addAccountPending: true as const, awaitUserChoice: true };
      }),

    reauthenticateAccount: (
      accountId: string,
      expectedEmail?: string | null,
      { afterCentralLogout = false, forceNew = true }: ReauthenticateOptions = {},
    ) =>
      reported(async () => {
        const account = store.findRememberedAccount(accountId, expectedEmail);
        if (!account) throw new Error(ACCOUNT_GONE);
        const loginHint = expectedEmail || account.user.email;
        store.noteReauthentication(account, loginHint, { resumed: afterCentralLogout });
        if (!afterCentralLogout) {
          rememberCurrent();
          await finishAccountSaves();
          isLeavingToSignIn = true;
          await forgetSession(client);
          setActiveSession(null);
        }
        await startAccountOAuth({ forceNew, loginHint, prompt: 'login' });
        return { reauthPending: true as const };
      }).finally(() => {
        setTimeout(() => {
          isLeavingToSignIn = false;
        }, LEAVING_MS);
      }),
  };
}

export type Accounts = ReturnType<typeof createAccounts>;
