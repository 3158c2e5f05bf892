import { isDesktopShell, isInShell } from '../../platform/shells';
import { errorText } from '../../shared/errorText';
import { singleFlight } from '../../shared/singleFlight';
import { TimeoutError, withTimeout } from '../../shared/withTimeout';
import type { AuthSession, BackendError, SessionOptions, SessionResult } from '../backend/types';
import { localStore } from '../safeStorage';
import type { AccountStore } from './accountStore';
import { getActiveSession, setActiveSession } from './activeSession';
import { authTrace } from './authTrace';
import type { HostedAuth } from './hostedAuth';
import { AUTH_TOKEN_KEY, AUTH_USER_KEY } from './keys';
import { isLogoutInProgress, markLogoutInProgress } from './logoutFlag';
import type { AuthMirror } from './mirror';
import {
  hasSessionTokens,
  isNewerSession,
  isSessionStale,
  isTerminalRefreshError,
  parseStoredSession,
  secondsLeft,
} from './sessionRules';

/**
 * The backend's client retries a refresh for half a minute when the backend is down. While the access token is still
 * valid, callers wait no longer than this.
 */
const REFRESH_PATIENCE_MS = 3000;
const USABLE_SECONDS = 10;

const found = (session: AuthSession | null): SessionResult => ({ data: { session }, error: null });
const failed = (error: BackendError): SessionResult => ({ data: { session: null }, error });

/** Anything that was thrown, in the shape in which backend calls report it. */
export function asBackendError(error: unknown): BackendError {
  if (error instanceof Error) return error;
  return { message: errorText(error, 'The request failed.') };
}

export interface SessionParts {
  client: Pick<HostedAuth, 'getSession' | 'refreshSession' | 'signOut' | 'onAuthStateChange'>;
  mirror: Pick<AuthMirror, 'bootstrap' | 'storage'>;
  accounts: Pick<AccountStore, 'rememberSession' | 'findRememberedAccount'>;
  /** Asks the remembered accounts for a session when there is none left; null when they have no answer. */
  recover: () => Promise<SessionResult | null>;
}

/** The one session that this page works with: found, kept fresh, and given up only when it is over. */
export function createSessions({ client, mirror, accounts, recover }: SessionParts) {
  let ready = !isInShell();

  /** The session in local storage; in the desktop shell only once its record was compared with the shell's. */
  const stored = (): AuthSession | null => {
    if (!ready && isDesktopShell()) return null;
    const session = parseStoredSession(localStore.getJson(AUTH_TOKEN_KEY), localStore.getJson(AUTH_USER_KEY));
    return hasSessionTokens(session) ? session : null;
  };

  /** The active session. While there is none, the stored one becomes it. */
  const current = (): AuthSession | null => {
    if (!getActiveSession()) setActiveSession(stored());
    return getActiveSession();
  };
  current();

  const bootstrapOnce = singleFlight(async (force: boolean) => {
    try {
      await mirror.bootstrap({ force });
    } catch (error) {
      if (isDesktopShell()) throw error;
      authTrace(force ? 'Native foreground auth rehydrate failed' : 'Native auth storage bootstrap failed', {
        message: errorText(error, 'unknown error'),
      });
    }
    ready = true;
    setActiveSession(pickNewestLocalSession(null));
  });

  const ensureNativeAuthStorageReady = async (): Promise<void> => {
    if (!ready) await bootstrapOnce(false);
  };

  const pickNewestLocalSession = (fallback: AuthSession | null): AuthSession | null => {
    const kept = stored();
    const active = getActiveSession();
    return isNewerSession(kept, active ?? fallback) ? kept : (active ?? kept);
  };

  /** The session to keep after a failed refresh or read that began with `before`. */
  const fallbackSessionAfterError = (error: unknown, before: AuthSession | null): AuthSession | null => {
    const newest = pickNewestLocalSession(before);
    if (!newest?.access_token) return null;
    if (isTerminalRefreshError(error)) return isNewerSession(newest, before) ? newest : null;
    return newest.refresh_token ? newest : null;
  };

  /** Ends a session whose refresh token was refused, also where it is stored: a reload must not find it again. */
  const end = (refused: AuthSession | null): void => {
    if (refused && stored()?.refresh_token === refused.refresh_token) {
      mirror.storage.removeItem(AUTH_TOKEN_KEY);
      mirror.storage.removeItem(AUTH_USER_KEY);
    }
    setActiveSession(null);
  };

  const settleError = (error: BackendError, before: AuthSession | null): SessionResult => {
    const kept = fallbackSessionAfterError(error, before);
    if (kept) {
      setActiveSession(kept);
      return found(kept);
    }
    if (isTerminalRefreshError(error)) end(before);
    return failed(error);
  };

  let refreshStartedAt = 0;
  const refreshSessionOnce = singleFlight(async (): Promise<SessionResult> => {
    refreshStartedAt = Date.now();
    const before = current();
    try {
      await ensureNativeAuthStorageReady();
      // Reading comes first: the client refreshes an expired session by itself, and another tab may have been faster.
      const held = await client.getSession();
      const isNews = held.data.session && held.data.session.refresh_token !== before?.refresh_token;
      const { data, error } = isNews || held.error ? held : await client.refreshSession();
      if (data.session) {
        setActiveSession(data.session);
        return found(data.session);
      }
      return error ? settleError(error, before) : found(null);
    } catch (error) {
      const kept = fallbackSessionAfterError(error, before);
      if (kept) setActiveSession(kept);
      return kept ? found(kept) : failed(asBackendError(error));
    }
  });

  const refreshWithTimeout = async (): Promise<SessionResult> => {
    const session = current();
    const refresh = refreshSessionOnce();
    if (!session?.access_token || secondsLeft(session) < USABLE_SECONDS) return refresh;
    const patience = Math.max(0, refreshStartedAt + REFRESH_PATIENCE_MS - Date.now());
    try {
      return await withTimeout(refresh, patience, 'The session refresh takes long.');
    } catch (error) {
      if (error instanceof TimeoutError) return found(getActiveSession() ?? session);
      throw error;
    }
  };

  const refreshOrRecoverSession = async (): Promise<SessionResult> => {
    const refreshed = await refreshWithTimeout();
    return refreshed.data.session ? refreshed : ((await recover()) ?? refreshed);
  };

  /** Ends the session on the server. Whoever asks for it meanwhile waits, because the server refuses an ended one. */
  const signOutOnce = singleFlight(() => client.signOut({ scope: 'local' }));

  const needsRefresh = (session: AuthSession) => !session.access_token || isSessionStale(session);

  async function resolveSession({ force, forceRefresh, refreshIfNeeded }: SessionOptions = {}): Promise<SessionResult> {
    await ensureNativeAuthStorageReady();
    await signOutOnce.settled();
    const candidate = current();
    // The client reads the same storage: where that is empty, it would find nothing either.
    if (!candidate) return (await recover()) ?? found(null);
    if (force || forceRefresh) return refreshOrRecoverSession();
    if (refreshIfNeeded) return needsRefresh(candidate) ? refreshOrRecoverSession() : found(candidate);
    try {
      const { data, error } = await client.getSession();
      if (data.session) {
        setActiveSession(data.session);
        return isSessionStale(data.session) ? refreshOrRecoverSession() : { data: { session: data.session }, error };
      }
      if (error) {
        const settled = settleError(error, candidate);
        return settled.data.session ? settled : ((await recover()) ?? settled);
      }
      const kept = stored();
      if (kept) {
        setActiveSession(kept);
        return needsRefresh(kept) ? refreshOrRecoverSession() : found(kept);
      }
      return (await recover()) ?? found(null);
    } catch (error) {
      const kept = fallbackSessionAfterError(error, candidate);
      if (kept) {
        setActiveSession(kept);
        return found(kept);
      }
      return (await recover()) ?? failed(asBackendError(error));
    }
  }

  /** When a shell comes back to the foreground, its record may know more than local storage. */
  async function recoverNativeForegroundSession(): Promise<SessionResult> {
    if (isInShell()) {
      ready = false;
      await bootstrapOnce.settled();
      await bootstrapOnce(true);
    }
    return resolveSession({ refreshIfNeeded: true });
  }

  // The client calls its listeners while it holds its lock, so nothing here may wait for the client.
  client.onAuthStateChange((event, session) => {
    if (session) {
      if (isLogoutInProgress()) return;
      if (event === 'TOKEN_REFRESHED') accounts.rememberSession(session);
      setActiveSession(session);
    } else if (event === 'SIGNED_OUT') {
      // Signing out forgets the account before anything else, so here another tab has signed out on purpose.
      const active = getActiveSession();
      if (active && !accounts.findRememberedAccount(active.user.id)) markLogoutInProgress();
      setActiveSession(isLogoutInProgress() ? null : stored());
    }
  });

  const refreshWhenVisible = () => {
    if (document.visibilityState === 'visible') resolveSession({ refreshIfNeeded: true }).catch(() => {});
  };

  return {
    stored,
    ensureNativeAuthStorageReady,
    resolveSession,
    refreshOrRecoverSession,
    refreshSessionOnce,
    signOutOnce,
    recoverNativeForegroundSession,
    // Adding the same listener twice adds it once.
    startVisibilityRefresh: () => document.addEventListener('visibilitychange', refreshWhenVisible),
    stopVisibilityRefresh: () => document.removeEventListener('visibilitychange', refreshWhenVisible),
  };
}

export type Sessions = ReturnType<typeof createSessions>;
