import { createStore } from 'zustand/vanilla';
import { holdFailedRequest } from '../../kit/failedRequests';
import { mobileShell } from '../../platform/mobile';
import { isMobileNativeShell } from '../../platform/shells';
import { errorText } from '../../shared/errorText';
import { forgetAccount } from '../accountCaches';
import type { AuthSession, AuthUser, Backend } from '../backend/types';
import { activeSession, getActiveSession, isAccountChosenHere, setActiveSession } from './activeSession';
import { authTrace } from './authTrace';
import { isLogoutInProgress } from './logoutFlag';
import { AUTH_BROWSER_FINISHED_EVENT, AUTH_SESSION_UPDATED_EVENT } from './sessionEvents';
import { accountIdOfUser } from './sessionRules';
import type { AuthRole, AuthState } from './useAuth';

const APP_ID = 'talvo_mindra';

interface AppMembership {
  user_id: string;
  app_id: string;
  status: string;
  role: string;
}

export interface AuthStateParts {
  backend: Pick<Backend, 'auth' | 'schema'>;
  bootstrapNativeAuthStorage: () => Promise<void>;
  isSigningOut: () => boolean;
  /** Another account has taken the place of the one at work, and nobody chose it in this window. */
  onAccountReplaced: (earlier: AuthUser, current: AuthUser, hasEnded: boolean) => void;
}

/** A session without a user id counts as signed out. */
const userOf = (session: AuthSession | null | undefined): AuthUser | null =>
  session && accountIdOfUser(session.user) ? session.user : null;

/** What the screens know of the active session: its user, and their role. */
export function createAuthState({
  backend,
  bootstrapNativeAuthStorage,
  isSigningOut,
  onAccountReplaced,
}: AuthStateParts) {
  const store = createStore<AuthState>(() => ({
    user: userOf(getActiveSession()),
    role: 'user',
    loading: true,
    roleLoading: true,
  }));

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
  const loadMembershipRole = async (userId: string): Promise<void> => {
    roleGeneration += 1;
    forgetFailedLookup();
    const generation = roleGeneration;
    store.setState({ role: 'user', roleLoading: true });
    const role = await readRole(userId).catch((error: unknown) => {
      console.warn("[Auth] Background role fetch failed. Defaulting to 'user'.", error);
      return null;
    });
    if (generation !== roleGeneration) return;
    if (role) store.setState({ role, roleLoading: false });
    else forgetFailedLookup = holdFailedRequest(() => loadMembershipRole(userId));
  };

  const resetMembershipRole = (): void => {
    roleGeneration += 1;
    forgetFailedLookup();
    store.setState({ role: 'user', roleLoading: false });
  };

  /** The same user keeps the same object and role, and nothing is drawn anew, however often a session brings a copy. */
  const setUser = (user: AuthUser | null): void => {
    const { user: known, loading } = store.getState();
    const isSame = JSON.stringify(known) === JSON.stringify(user);
    if (isSame && !loading) return;
    if (!user) forgetAccount();
    store.setState({ user: isSame ? known : user, loading: false });
    const accountId = accountIdOfUser(user);
    if (!accountId) resetMembershipRole();
    else if (accountId !== accountIdOfUser(known) || roleGeneration === 0) void loadMembershipRole(accountId);
  };

  const findSession = async (): Promise<void> => {
    const { auth } = backend;
    if (isMobileNativeShell()) {
      await bootstrapNativeAuthStorage().catch((error: unknown) =>
        console.warn('[Auth] Native auth storage bootstrap failed. Falling back to WebView storage.', error),
      );
    }
    const { data, error } = await auth.getSession();
    // A session that was stored without its user gets one with a refresh.
    if (data.session && !userOf(data.session)) await auth.getSession({ forceRefresh: true }).catch(() => {});
    if (store.getState().user) return;
    if (error) console.error('[Auth] Error during initial session fetch:', error);
    setUser(null);
  };

  /** Who was at work here when the session ended by itself; until somebody is signed in again. */
  let ended: AuthUser | null = null;

  const recoverFromSignOut = async (): Promise<void> => {
    await backend.auth.recoverNativeForegroundSession().catch(() => {});
    const user = userOf(getActiveSession());
    if (user) {
      const detail = { email: user.email, userId: user.id };
      authTrace('AuthContext recovered session after unexpected SIGNED_OUT', detail);
    }
    setUser(user);
  };

  const followSession = (session: AuthSession | null): void => {
    const user = userOf(session);
    if (user) {
      const earlier = ended ?? store.getState().user;
      const isOther = earlier && accountIdOfUser(earlier) !== accountIdOfUser(user);
      setUser(user);
      if (isOther && !isAccountChosenHere()) onAccountReplaced(earlier, user, ended !== null);
      ended = null;
    } else if (!isLogoutInProgress()) {
      ended = store.getState().user ?? ended;
      // Only when all others have heard of the end: the next session may be found at once.
      queueMicrotask(recoverFromSignOut);
    } else if (!isSigningOut()) {
      setUser(null);
    }
  };

  /** A shell announces a session that it has got in the same way as the sign-in does. */
  const applyAnnounced = ({ detail }: WindowEventMap[typeof AUTH_SESSION_UPDATED_EVENT]): void => {
    if (userOf(detail.session)) setActiveSession(detail.session);
  };

  const recoverInForeground = (reason: string): void => {
    authTrace('AuthContext recovering auth on foreground', { reason, optimisticEmail: getActiveSession()?.user.email });
    backend.auth.recoverNativeForegroundSession().catch((error: unknown) => {
      authTrace('AuthContext foreground auth recovery failed', { reason, message: errorText(error, 'unknown error') });
    });
  };

  const watchForeground = (): (() => void) => {
    const onBrowserFinished = () => recoverInForeground('auth-browser-finished');
    const onVisibility = () => {
      if (document.visibilityState === 'visible') recoverInForeground('visibility-visible');
    };
    window.addEventListener(AUTH_BROWSER_FINISHED_EVENT, onBrowserFinished);
    document.addEventListener('visibilitychange', onVisibility);
    const appState = mobileShell().then((shell) =>
      shell.onAppState((isActive) => {
        if (isActive) recoverInForeground('app-resume');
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
    /** Looks for the session and follows it until the returned function is called. */
    start(): () => void {
      const stopFollowing = activeSession.subscribe(followSession);
      if (store.getState().user) followSession(getActiveSession());
      window.addEventListener(AUTH_SESSION_UPDATED_EVENT, applyAnnounced);
      const stopForeground = isMobileNativeShell() ? watchForeground() : () => {};
      findSession().catch((error: unknown) => {
        console.error('[Auth] Error during initial session fetch:', error);
        if (!store.getState().user) setUser(null);
      });
      return () => {
        stopFollowing();
        window.removeEventListener(AUTH_SESSION_UPDATED_EVENT, applyAnnounced);
        stopForeground();
      };
    },
  };
}
