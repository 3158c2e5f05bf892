import { Suspense, useEffect } from 'react';
import { useLocation } from 'react-router';
import { returnLostFocus } from '../../kit/hand/focusHandover';
import { ignoreStraySecondPresses } from '../../kit/hand/secondPress';
import { keepWordsFromButtons, keepWritingPlace } from '../../kit/hand/writingPlace';
import { registerAccountCache } from '../accountCaches';
import { answerOtherWindows } from '../accountSaves';
import { getActiveSession, isAccountChosenHere } from '../auth/activeSession';
import { authTrace } from '../auth/authTrace';
import { useAuth } from '../auth/useAuth';
import type { AuthUser } from '../backend/types';
import { AppPart, createPart, type LoadablePart } from './AppPart';
import { navigateHistory } from './historyNavigation';
import { installDesktopLinkInterceptor } from './startUp/desktopLinks';
import { WaitingScreen } from './WaitingScreen';

export const signedOutApp = createPart(async () => (await import('../signIn/SignedOutRoutes')).SignedOutRoutes);
const WAITING_FOR_PART = <WaitingScreen title="Loading your workspace" text="Preparing TalvoMindra..." />;

/** A React key for each user, so that switching accounts remounts the application and drops its state. */
export function shellKeyOf(user: Partial<AuthUser> | null | undefined): string {
  return user?.id || user?.providerSubject || user?.sub || user?.email || 'anonymous';
}

/** Addresses that belong to signing in, also for somebody who is signed in. */
export function isSignInAddress({ pathname, search }: { pathname: string; search: string }): boolean {
  if (pathname === '/auth/desktop-callback') return true;
  const query = new URLSearchParams(search);
  if (pathname !== '/login') return false;
  return query.has('error') || ['recovery', 'add_account', 'choose_account'].some((key) => query.get(key) === '1');
}

/**
 * Another window has changed the account. A page of the earlier one must not stay open here: it would be found in that
 * account, and take every window back to it.
 */
export function leaveEarlierAccount(userId?: string, earlierId?: string): void {
  if (userId && earlierId && !isAccountChosenHere() && !isSignInAddress(window.location)) {
    navigateHistory('/dashboard', { replace: true });
  }
}

/** Shows the signed-out or the signed-in application. */
export function AppRouter({ signedInApp }: { signedInApp: LoadablePart }) {
  const { user, loading } = useAuth();
  const location = useLocation();
  const isSignedIn = user !== null;
  const shellKey = shellKeyOf(user);

  useEffect(installDesktopLinkInterceptor, []);
  useEffect(returnLostFocus, []);
  useEffect(keepWritingPlace, []);
  useEffect(keepWordsFromButtons, []);
  useEffect(ignoreStraySecondPresses, []);
  useEffect(answerOtherWindows, []);
  useEffect(() => registerAccountCache(leaveEarlierAccount), []);
  useEffect(() => {
    if (isSignedIn) return;
    // Preload the workspace while the sign-in form is being filled in.
    const prepare = () => void signedInApp.load().catch(() => {});
    window.addEventListener('input', prepare, { once: true });
    return () => window.removeEventListener('input', prepare);
  }, [isSignedIn, signedInApp]);
  const authEmail = user?.email;
  useEffect(() => {
    const path = window.location.pathname;
    authTrace('AppRouter shell state', {
      loading,
      hasAuthenticatedShell: isSignedIn,
      activeShellKey: shellKey,
      authEmail,
      cachedEmail: getActiveSession()?.user.email,
      path,
    });
  }, [loading, isSignedIn, shellKey, authEmail]);

  if (loading && !isSignedIn) {
    return <WaitingScreen title="Starting TalvoMindra" text="Checking your secure session..." />;
  }
  return (
    <Suspense fallback={WAITING_FOR_PART}>
      {isSignedIn && !isSignInAddress(location) ? (
        <AppPart key={shellKey} part={signedInApp} props={{}} waiting={WAITING_FOR_PART} />
      ) : (
        <AppPart key="signed-out" part={signedOutApp} props={{}} waiting={WAITING_FOR_PART} />
      )}
    </Suspense>
  );
}
