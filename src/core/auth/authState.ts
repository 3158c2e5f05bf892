import { createStore } from 'zustand/vanilla';
import { holdFailedRequest } from '../../kit/failedRequests';
import { mobileShell } from '../../platform/mobile';
import { isMobileNativeShell } from '../../platform/shells';
import { errorText } from '../../shared/errorText';
import type { AuthSession, AuthUser, Backend } from '../backend/types';
import { authTrace } from './authTrace';
import { isLogoutInProgress } from './logoutFlag';
import { AUTH_BROWSER_FINISHED_EVENT, AUTH_SESSION_UPDATED_EVENT } from './sessionEvents';
import { accountIdOfUser } from './sessionRules';
import type { AuthRole, AuthState } from './useAuth';

const APP_ID = 'talvo_mindra';

/** The console tells which source of a session started the role lookup that failed. */
const REPORT_ROLE_FAILURE = {
  start: (error: unknown) => console.warn("[Auth] Background role fetch failed. Defaulting to 'user'.", error),
  authEvent: (error: unknown) => console.error('[Auth] Background role fetch failed:', error),
  sessionUpdate: (error: unknown) => console.warn('[Auth] Background role fetch failed after session update.', error),
};
type SessionSource = keyof typeof REPORT_ROLE_FAILURE;

interface AppMembership {
  user_id: string;
  app_id: string;
  status: string;
  role: string;
}

export interface AuthStateParts {
  backend: Pick<Backend, 'auth' | 'schema'>;
  getActiveSession: () => AuthSession | null;
  loadStoredSession: () => AuthSession | null;
  bootstrapNativeAuthStorage: () => Promise<void>;
  /** Another account has taken the place of one whose session ended, and nobody chose it in this window. */
  onAccountReplaced: (ended: AuthUser, current: AuthUser) => void;
}

/** A session without a user id counts as signed out. */
const userOf = (session: AuthSession | null | undefined): AuthUser | null =>
  session && accountIdOfUser(session.user) ? session.user : null;

/** Follows every source that knows who is signed in, and looks up the user's role. */
export function createAuthState({
  backend,
  getActiveSession,
  loadStoredSession,
  bootstrapNativeAuthStorage,
  onAccountReplaced,
}: AuthStateParts) {
  const store = createStore<AuthState>(() => ({ user: null, role: 'user', loading: true, roleLoading: true }));

  const readRole = async (userId: string): Promise<AuthRole> => {
    const { data, error } = await backend
      .schema('shared')
      .from<Pick<AppMembership, 'role'>>('app_memberships')
      .select('role')
      .eq('user_id', userId)
      .eq('app_id', APP_ID)
      .eq('status', 'active')
      .maybeSingle();
    if (error) throw error;
    return data?.role === 'owner' || data?.role === 'admin' ? data.role : 'user';
  };

  /** Only the newest lookup may change the role. */
  let roleGeneration = 0;
  let forgetFailedLookup = () => {};
  const loadMembershipRole = async (userId: string, source: SessionSource): Promise<void> => {
    roleGeneration += 1;
    forgetFailedLookup();
    const generation = roleGeneration;
    store.setState({ role: 'user', roleLoading: true });
    const role = await readRole(userId).catch((error: unknown) => {
      REPORT_ROLE_FAILURE[source](error);
      return null;
    });
    if (generation !== roleGeneration) return;
    if (role) store.setState({ role, roleLoading: false });
    else forgetFailedLookup = holdFailedRequest(() => loadMembershipRole(userId, source));
  };

  const resetMembershipRole = (): void => {
    roleGeneration += 1;
    forgetFailedLookup();
    store.setState({ role: 'user', roleLoading: false });
  };

  /** The same user keeps the same object and role, however often a refreshed session brings a copy. */
  const setUser = (user: AuthUser | null, source: SessionSource = 'start'): void => {
    const known = store.getState().user;
    const isSame = user !== null && JSON.stringify(known) === JSON.stringify(user);
    store.setState({ user: isSame ? known : user, loading: false });
    const accountId = accountIdOfUser(user);
    if (!accountId) resetMembershipRole();
    else if (accountId !== accountIdOfUser(known)) void loadMembershipRole(accountId, source);
  };

  const findSession = async (): Promise<void> => {
    const { auth } = backend;
    if (isMobileNativeShell()) {
      await bootstrapNativeAuthStorage().catch((error: unknown) =>
        console.warn('[Auth] Native auth storage bootstrap failed. Falling back to WebView storage.', error),
      );
    }
    let { data, error } = await auth.getSession();
    if (!userOf(data.session) && loadStoredSession()) {
      const forced = await auth.getSession({ forceRefresh: true }).catch(() => null);
      if (userOf(forced?.data.session)) {
        data = forced?.data ?? data;
        error = null;
      }
    }
    // A sign-in may have finished meanwhile.
    if (store.getState().user) return;
    if (error) console.error('[Auth] Error during initial session fetch:', error);
    setUser(error ? null : userOf(data.session));
  };

  const recoverFromSignOut = async (): Promise<void> => {
    const recovered = await backend.auth.recoverNativeForegroundSession().catch(() => null);
    const user = userOf(recovered?.data.session);
    if (user) {
      const detail = { email: user.email, userId: user.id };
      authTrace('AuthContext recovered session after unexpected SIGNED_OUT', detail);
    }
    setUser(user);
  };

  /** Who was at work here when the session ended by itself; until the client has a session again. */
  let ended: AuthUser | null = null;

  const applyAuthEvent = async (event: string, session: AuthSession | null): Promise<void> => {
    const user = userOf(session);
    if (user) {
      setUser(user, 'authEvent');
      if (ended && accountIdOfUser(ended) !== accountIdOfUser(user)) onAccountReplaced(ended, user);
      ended = null;
    } else if (event === 'SIGNED_OUT') {
      if (isLogoutInProgress()) setUser(null);
      else {
        ended = store.getState().user ?? ended;
        await recoverFromSignOut();
      }
    } else if (event !== 'INITIAL_SESSION') {
      store.setState({ loading: false });
    }
  };

  const onAuthEvent = (event: string, session: AuthSession | null): void => {
    applyAuthEvent(event, session).catch((error: unknown) => {
      console.error('[Auth] Error on auth state change:', error);
      setUser(null);
    });
  };

  const onSessionUpdated = ({ detail }: WindowEventMap[typeof AUTH_SESSION_UPDATED_EVENT]): void => {
    const { session, source = 'unknown' } = detail ?? {};
    const user = userOf(session ?? loadStoredSession());
    authTrace('AuthContext received session update event', {
      source,
      hasEventSession: Boolean(session),
      fallbackCached: !session,
    });
    authTrace('AuthContext applying session update', {
      source,
      email: user?.email,
      userId: user?.id,
      path: window.location.pathname,
    });
    if (user || isLogoutInProgress()) setUser(user, 'sessionUpdate');
  };

  /** On returning to the foreground, show the known user at once and verify the session in the background. */
  const recoverInForeground = async (reason: string): Promise<void> => {
    try {
      const known = userOf(getActiveSession() ?? loadStoredSession());
      if (known) setUser(known);
      authTrace('AuthContext recovering auth on foreground', { reason, optimisticEmail: known?.email });
      const recovered = await backend.auth.recoverNativeForegroundSession().catch(() => null);
      const user = userOf(recovered?.data.session ?? getActiveSession() ?? loadStoredSession());
      if (user) setUser(user);
    } catch (error) {
      authTrace('AuthContext foreground auth recovery failed', { reason, message: errorText(error, 'unknown error') });
    }
  };

  const watchForeground = (): (() => void) => {
    const onBrowserFinished = () => void recoverInForeground('auth-browser-finished');
    const onVisibility = () => {
      if (document.visibilityState === 'visible') void recoverInForeground('visibility-visible');
    };
    window.addEventListener(AUTH_BROWSER_FINISHED_EVENT, onBrowserFinished);
    document.addEventListener('visibilitychange', onVisibility);
    const appState = mobileShell().then((shell) =>
      shell.onAppState((isActive) => {
        if (isActive) void recoverInForeground('app-resume');
      }),
    );
    return () => {
      window.removeEventListener(AUTH_BROWSER_FINISHED_EVENT, onBrowserFinished);
      document.removeEventListener('visibilitychange', onVisibility);
      appState.then((stop) => stop()).catch(() => {});
    };
  };

  return {
    store,
    setUser,
    /** The user is choosing an account, and need not be told which one it is. */
    expectUser: () => {
      ended = null;
    },
    /** Looks for the session and follows it until the returned function is called. */
    start(): () => void {
      const { data } = backend.auth.onAuthStateChange(onAuthEvent);
      window.addEventListener(AUTH_SESSION_UPDATED_EVENT, onSessionUpdated);
      const stopForeground = isMobileNativeShell() ? watchForeground() : () => {};
      findSession().catch((error: unknown) => {
        console.error('[Auth] Error during initial session fetch:', error);
        if (!store.getState().user) setUser(null);
      });
      return () => {
        data.unsubscribe();
        window.removeEventListener(AUTH_SESSION_UPDATED_EVENT, onSessionUpdated);
        stopForeground();
      };
    },
  };
}
