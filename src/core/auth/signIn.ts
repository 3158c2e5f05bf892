/*
 * Carries out sign-in, sign-up, sign-out and password changes on top of the hosted auth client.
 * Sign-ins that can yield a session pass through settleSignIn, which makes that session the active
 * one and hands it to the account store. Thrown failures are turned into results with an `error`,
 * so callers check the result. Sign-out runs in the opposite direction: it waits for running work,
 * forgets the account, ends the session at the backend and then tidies this device. The closure
 * holds what must be known between calls: the running sign-out, the number of code exchanges and
 * an account whose sign-out is incomplete.
 */
import { isDesktopShell, isInShell, isMobileNativeShell } from '../../platform/shells';
import { singleFlight } from '../../shared/singleFlight';
import { finishAccountSaves } from '../accountSaves';
import type { AuthSession, AuthUser, BackendAuth, BackendResult, OAuthOptions, SignInResult } from '../backend/types';
import { config } from '../config';
import { deployment } from '../deployment';
import { localStore } from '../safeStorage';
import type { AccountStore } from './accountStore';
import type { Accounts } from './accounts';
import { chooseAccount, getActiveSession, setActiveSession } from './activeSession';
import { openAuthBrowser } from './authBrowser';
import { authTrace } from './authTrace';
import type { HostedAuth } from './hostedAuth';
import { AUTH_TOKEN_KEY } from './keys';
import { clearLogoutInProgress, isLogoutInProgress, markLogoutInProgress } from './logoutFlag';
import type { AuthMirror } from './mirror';
import { clearRecoverySession, isRecoverySession, markRecoverySession } from './recoverySession';
import { accountIdOfUser, parseStoredSession } from './sessionRules';
import { asBackendError, type Sessions } from './sessions';

export interface SignInParts {
  client: HostedAuth;
  passingClient: () => HostedAuth;
  sessions: Sessions;
  accounts: Accounts;
  store: AccountStore;
  mirror: Pick<AuthMirror, 'finishNativeSignOutStorage'>;
}

/** Where the provider sends the user back to. */
function resolveAuthRedirectUrl(): string {
  if (isMobileNativeShell()) return config.backendAndroidRedirectUri;
  // An empty callback URL counts as not set, because `||` passes over it to the redirect URI.
  if (isDesktopShell()) return config.backendDesktopCallbackUrl || config.backendDesktopRedirectUri;
  return `${window.location.origin}/login`;
}

/** The parts of an authorization URL that are safe to log. */
function describeOAuthUrl(address: string): object {
  // Must come before `new URL`, which throws on an address it cannot parse. The code challenge and
  // the state are reported by presence only, so their values stay out of the trace.
  if (!URL.canParse(address)) return { parseable: false };
  const url = new URL(address);
  const query = url.searchParams;
  const redirectTo = query.get('redirect_to');
  // Null stands for both a missing and an unparseable target. The last field of the result tells
  // them apart: a missing one gives null, an unparseable one gives { parseable: false }.
  const redirect = redirectTo && URL.canParse(redirectTo) ? new URL(redirectTo) : null;
  return {
    host: url.host,
    path: url.pathname,
    provider: query.get('provider'),
    hasCodeChallenge: query.has('code_challenge'),
    codeChallengeMethod: query.get('code_challenge_method'),
    hasRedirectTo: query.has('redirect_to'),
    hasState: query.has('state'),
    redirect: redirect
      ? { scheme: redirect.protocol.replace(':', ''), host: redirect.host || null, path: redirect.pathname || null }
      : redirectTo && { parseable: false },
  };
}

/** Runs a call to the backend's client; a thrown failure becomes an `error` like any other. */
async function reported<Result extends BackendResult<unknown>, Empty>(
  work: () => Promise<Result>,
  empty: Empty,
): Promise<BackendResult<Result['data'] | Empty>> {
  try {
    // The `await` matters: returning the bare promise would let its rejection pass by this catch.
    return await work();
  } catch (error) {
    return { data: empty, error: asBackendError(error) };
  }
}

/** Signing in and out, and changing the account itself. */
export function createSignIn({ client, passingClient, sessions, accounts, store, mirror }: SignInParts) {
  /** Every way of signing in: the session becomes the page's, its account is remembered. Whoever adds one leaves another. */
  const settleSignIn = <Result extends BackendResult<{ session: AuthSession | null }>>(
    work: () => Promise<Result>,
  ): Promise<Result> =>
    chooseAccount(async () => {
      // Runs while the earlier account is still the active one, since `work` may replace its
      // session. With nobody signed in there is nothing to wait for.
      if (getActiveSession()) await finishAccountSaves();
      const result = await work();
      const { session } = result.data;
      // A success may come without a session, as when a sign-up still awaits confirmation by
      // email. Then the active session and the store stay as they were.
      if (!result.error && session) {
        clearLogoutInProgress();
        setActiveSession(session);
        store.adoptSignedInSession(session);
      }
      return result;
    });

  // The code is the key, so callers that bring the same code at the same time share one exchange.
  // An authorization code can be redeemed only once, and a second request would fail.
  const exchangeCode = singleFlight(
    (code: string): Promise<SignInResult> =>
      reported(
        () =>
          settleSignIn(async () => {
            const { data, error } = await client.exchangeCodeForSession(code);
            // Marked inside the work, and so before settleSignIn makes the session active. Whoever
            // reacts to the new session can already tell that it came from a recovery link, and
            // updatePassword then asks for no current password.
            if (data.session && 'redirectType' in data && data.redirectType === 'PASSWORD_RECOVERY') {
              markRecoverySession(data.session.user.id, code);
            }
            return { data: { session: data.session, user: data.user }, error };
          }),
        { session: null, user: null },
      ),
    (code) => code,
  );
  // A count and not a flag, because calls may overlap: two callers take it from 0 to 2, and the
  // first to finish leaves 1, so an exchange still counts as in progress.
  let exchanges = 0;

  async function signInWithOAuthRedirect({
    provider = 'google',
    forceNew = false,
    redirectTo = resolveAuthRedirectUrl(),
    queryParams = {},
    skipBrowserRedirect,
    scopes,
  }: OAuthOptions = {}): Promise<BackendResult<{ url: string | null; provider: string } | null>> {
    // The client only builds the URL; this module navigates, so that it knows that the page is unloading.
    const { data, error } = await reported(
      () =>
        client.signInWithOAuth({
          provider,
          options: {
            redirectTo,
            scopes,
            skipBrowserRedirect: true,
            queryParams: forceNew ? { ...queryParams, prompt: queryParams.prompt || 'select_account' } : queryParams,
          },
        }),
      null,
    );
    // `data` is null when the call threw, hence the optional access. Without a URL there is
    // nowhere to navigate.
    if (error || !data?.url) return { data, error };
    authTrace('Backend OAuth URL prepared', describeOAuthUrl(data.url));
    // `skipBrowserRedirect` is honoured only on the plain web. Inside a shell the browser opens
    // regardless of it.
    if (isInShell() || !skipBrowserRedirect) {
      try {
        await openAuthBrowser(data.url, forceNew);
      } catch (failure) {
        return { data: null, error: asBackendError(failure) };
      }
    }
    return { data, error: null };
  }

  /** Checks the current password by signing in with it. That extra session is ended at once. */
  const checkPassword = async (email: string, password: string): Promise<void> => {
    // Uses another client than the page's own, so that this sign-in does not go through the one
    // that holds the user's session.
    const passing = passingClient();
    const { data, error } = await passing.signInWithPassword({ email, password });
    // The local scope ends just the session made by this check. The default scope would sign the
    // user out on every device.
    if (data.session) await passing.signOut({ scope: 'local' });
    // Status 400 is read as a wrong password. Other failures, such as a lost connection, keep
    // their own message.
    if (error) throw error.status === 400 ? new Error('The current password is not correct.') : error;
  };

  // Either sign is enough. An account that began with Google has no email identity, but carries
  // the flag once updatePassword has set a password for it.
  const hasPassword = (user: AuthUser) =>
    user.user_metadata?.has_password === true ||
    (user.identities ?? []).some((identity) => identity.provider === 'email');

  const updatePassword: BackendAuth['updatePassword'] = ({ password, currentPassword = '' }) =>
    reported(async () => {
      const current = await client.getUser();
      if (current.error) throw current.error;
      const user: AuthUser = current.data.user;
      const hadPassword = hasPassword(user);
      // Someone who has only used a provider sets a first password without this step, and so does
      // someone who came through a recovery link and may not know the old one.
      if (hadPassword && !isRecoverySession(user.id)) {
        if (!currentPassword) throw new Error('Enter your current password.');
        await checkPassword(user.email ?? '', currentPassword);
      }
      const { data, error } = await client.updateUser({
        password,
        ...(currentPassword && { current_password: currentPassword }),
        data: { has_password: true },
      });
      if (error) throw error;
      // Cleared only after the change succeeded, so that a rejected new password can be tried
      // again within the same recovery.
      clearRecoverySession();
      return { data: { user: data.user, hadPassword }, error: null };
    }, null);

  /** The account of a sign-out that the backend has finished and this device has not. */
  let unfinishedAccountId: string | null = null;

  const endSession = async (): ReturnType<BackendAuth['signOut']> => {
    await finishAccountSaves();
    markLogoutInProgress();
    const session = getActiveSession();
    // After a sign-out that failed on the device there is no active session any more, so a repeat
    // takes the account from the earlier attempt.
    let accountId = accountIdOfUser(session?.user) ?? unfinishedAccountId;
    let isOut = false;
    try {
      await sessions.ensureNativeAuthStorageReady();
      // A refresh or account change still running could otherwise store its session after the
      // sign-out has cleared it.
      await Promise.all([sessions.refreshSessionOnce.settled(), accounts.settled()]);
      accountId ??= accountIdOfUser((await client.getSession()).data.session?.user);
      unfinishedAccountId = accountId;
      // Forgotten first: other tabs hear of the sign-out at once and must not find the account to come back to.
      const remaining = await accounts.removeRememberedAccount(accountId);
      const { error } = await sessions.signOutOnce();
      if (error) throw error;
      // From here the backend session is over. The catch uses this to choose between restoring the
      // account and leaving it signed out.
      isOut = true;
      setActiveSession(null);
      clearRecoverySession();
      store.clearPendingAccountAuth();
      store.clearLastAccountAuthAttempt();
      await mirror.finishNativeSignOutStorage(remaining);
      unfinishedAccountId = null;
      return { data: { session: null, user: null }, error: null };
    } catch (error) {
      if (!isOut) {
        clearLogoutInProgress();
        // The account was already forgotten, so it is remembered again. The active session is
        // preferred over the one read at the start, because a refresh awaited above may have
        // replaced it.
        const kept = getActiveSession() ?? session;
        if (kept) store.rememberSession(kept);
      } else {
        // The backend is done but the device is not. A token in storage now is treated as a newer
        // sign-in: its account is remembered, and the unfinished one is dropped.
        const newer = parseStoredSession(localStore.getJson(AUTH_TOKEN_KEY), null);
        if (newer?.access_token) {
          unfinishedAccountId = null;
          store.rememberSession(newer);
        }
      }
      return { data: null, error: asBackendError(error) };
    }
  };
  let signOutUnderWay: ReturnType<typeof endSession> | null = null;

  // Only other tabs cause this event. A sign-in there after a sign-out applies here too; the client's own events cannot
  // be used, as this tab still ignores them as late.
  globalThis.window?.addEventListener('storage', ({ key }) => {
    // Skips the event while this tab's own sign-out runs, and when no sign-out is marked, since
    // then there is nothing to come back from.
    if (key !== AUTH_TOKEN_KEY || signOutUnderWay || !isLogoutInProgress()) return;
    const session = sessions.stored();
    // The event also comes when the token is removed. Without a stored token the page stays signed
    // out.
    if (!session?.access_token) return;
    clearLogoutInProgress();
    setActiveSession(session);
  });

  return {
    signInWithOAuthRedirect,
    updatePassword,
    isCodeExchangeInProgress: () => exchanges > 0,
    isSigningOut: () => signOutUnderWay !== null,

    signInWithPassword: (credentials: { email: string; password: string }): Promise<SignInResult> =>
      reported(() => settleSignIn(() => client.signInWithPassword(credentials)), null),

    async exchangeCodeForSession(code: string): Promise<SignInResult> {
      if (!code) {
        return { data: { session: null, user: null }, error: new Error('Missing backend authorization code.') };
      }
      exchanges += 1;
      try {
        return await exchangeCode(code);
      } finally {
        // Runs on failure too. Otherwise isCodeExchangeInProgress would stay true for the life of
        // the page.
        exchanges -= 1;
      }
    },

    // The caller's options replace the default redirect, while `data` is merged key by key, so
    // passing other metadata does not drop app_id.
    signUp: ({ email, password, options = {} }: Parameters<BackendAuth['signUp']>[0]): Promise<SignInResult> =>
      reported(
        () =>
          settleSignIn(() =>
            client.signUp({
              email,
              password,
              options: {
                emailRedirectTo: resolveAuthRedirectUrl(),
                ...options,
                data: { app_id: config.backendAppSchema, ...options.data },
              },
            }),
          ),
        null,
      ),

    resetPasswordForEmail: (email: string): Promise<BackendResult<unknown>> => {
      // Trailing slashes go, so that the path appended below does not start with a double slash.
      const site = (config.siteUrl || deployment.webOrigin).replace(/\/+$/, '');
      return reported(() => client.resetPasswordForEmail(email, { redirectTo: `${site}/login?recovery=1` }), null);
    },

    updateUser: ({ data = {} }: Parameters<BackendAuth['updateUser']>[0]) =>
      reported(() => client.updateUser({ data }), null),

    /** One at a time: whoever asks meanwhile gets the same result. */
    signOut(): ReturnType<typeof endSession> {
      // The promise is kept until it settles and then dropped, so a later call starts a new
      // sign-out, which is how a failed one is retried.
      signOutUnderWay ??= endSession().finally(() => {
        signOutUnderWay = null;
      });
      return signOutUnderWay;
    },
  };
}
