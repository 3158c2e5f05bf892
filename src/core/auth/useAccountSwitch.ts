import { useCallback, useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { isMobileNativeShell } from '../../platform/shells';
import { errorText } from '../../shared/errorText';
import { registerAccountCache } from '../accountCaches';
import { currentPath, navigateHistory } from '../app/historyNavigation';
import { type TextNotice, useNotification } from '../notices/NotificationProvider';
import { isAuthBrowserOpen } from './authBrowser';
import { authTrace } from './authTrace';
import { AUTH_BROWSER_FINISHED_EVENT, AUTH_SESSION_UPDATED_EVENT, isRecoveredSession } from './sessionEvents';
import { isCodeExchangeInProgress, nativeAuthWritesSettled } from './sessionLayer';
import { useAuth } from './useAuth';

/** A switch that hangs frees the menu after this long. */
const ACCOUNT_SWITCH_UNLOCK_MS = 12_000;

/** Failures that are fixed by signing in again. */
export const REAUTH_REQUIRED_PATTERN = /session expired|sign in again|no usable refresh|did not match/i;

export const SWITCHED_NOTICE: TextNotice = { type: 'success', message: 'Switched account', duration: 2500 };

function resetUrlToDashboard(): void {
  if (currentPath() === '/dashboard') return;
  if (isMobileNativeShell()) window.location.replace('/dashboard');
  else navigateHistory('/dashboard', { replace: true });
}

/** The other account starts at its own dashboard: at a page of this one, the app would switch back to open it. */
export async function switchToDashboard(switching: () => Promise<void>): Promise<void> {
  // The address changes with the user, before anything of the page is asked for. A phone's reload must wait for the end.
  const stopFollowing = isMobileNativeShell() ? undefined : registerAccountCache(resetUrlToDashboard);
  await switching().finally(stopFollowing);
  // After its reload, a phone reads from its own storage who is signed in.
  if (isMobileNativeShell()) await nativeAuthWritesSettled();
  resetUrlToDashboard();
}

export interface AccountSwitch {
  isSwitching: boolean;
  switchAccount: (accountId: string, email: string | undefined) => Promise<void>;
  /** Leads to the sign-in screen for a further account. */
  addAccount: () => Promise<void>;
}

interface AccountSwitchOptions {
  /** Shows how it goes; in a notice unless given. */
  report?: (notice: TextNotice) => void;
  /** For failures that carry no sentence of their own. */
  fallbacks?: typeof FALLBACKS;
  traces?: typeof TRACES;
  /** A new switch is refused only during a sign-in, not while an earlier one merely hangs. */
  overridesStaleLock?: boolean;
  /** The account's session is over, and a sign-in is about to open. */
  onSignInNeeded?: () => void;
}

const FALLBACKS = { switching: 'Could not switch accounts.', signingIn: 'Could not start sign-in.' };

const TRACES = {
  requested: 'Account switch requested',
  succeeded: 'Account switch completed from remembered tokens',
  failed: 'Account switch failed',
};

const isSigningIn = () => isAuthBrowserOpen() || isCodeExchangeInProgress();

/** Changes to another remembered account, by a new sign-in when its session is over. One switch at a time. */
export function useAccountSwitch({
  report,
  fallbacks = FALLBACKS,
  traces = TRACES,
  overridesStaleLock,
  onSignInNeeded,
}: AccountSwitchOptions = {}): AccountSwitch {
  const { user, switchToAccount, reauthenticateAccount, addAccount: beginAddingAccount } = useAuth();
  const { showNotification } = useNotification();
  const show = report ?? showNotification;
  const navigate = useNavigate();
  const isLocked = useRef(false);
  const [isSwitching, setSwitching] = useState(false);

  const setLock = useCallback((locked: boolean, reason: string) => {
    if (isLocked.current !== locked) authTrace(`Account switch UI ${locked ? 'locked' : 'unlocked'}`, { reason });
    isLocked.current = locked;
    setSwitching(locked);
  }, []);

  useEffect(() => {
    if (!isSwitching) return;
    const timer = setTimeout(() => !isSigningIn() && setLock(false, 'switch-timeout'), ACCOUNT_SWITCH_UNLOCK_MS);
    const onSession = ({ detail }: WindowEventMap[typeof AUTH_SESSION_UPDATED_EVENT]) => {
      if (!isRecoveredSession(detail.source)) setLock(false, 'auth-session-updated');
    };
    const onBrowserFinished = () => !isCodeExchangeInProgress() && setLock(false, 'auth-browser-finished');
    window.addEventListener(AUTH_SESSION_UPDATED_EVENT, onSession);
    window.addEventListener(AUTH_BROWSER_FINISHED_EVENT, onBrowserFinished);
    return () => {
      clearTimeout(timer);
      window.removeEventListener(AUTH_SESSION_UPDATED_EVENT, onSession);
      window.removeEventListener(AUTH_BROWSER_FINISHED_EVENT, onBrowserFinished);
    };
  }, [isSwitching, setLock]);

  const signInAgain = async (accountId: string, email: string | undefined) => {
    onSignInNeeded?.();
    show({ type: 'info', message: 'Sign in again to finish switching accounts.', duration: 3500 });
    try {
      await reauthenticateAccount(accountId, email, { forceNew: true });
      if (!isAuthBrowserOpen()) throw new Error('Could not open secure sign-in. Please try again.');
      authTrace('Account switch reauth browser opened', { accountId });
      show({ type: 'info', message: 'Complete sign-in in the browser to switch accounts.', duration: 4000 });
      setLock(false, 'reauth-browser-opened');
    } catch (error) {
      const message = errorText(error, fallbacks.signingIn);
      authTrace('Account switch reauth failed', { accountId, message });
      show({ message });
      setLock(false, 'reauth-failed');
    }
  };

  const switchAccount = async (accountId: string, email: string | undefined) => {
    if (isLocked.current && (!overridesStaleLock || isSigningIn())) {
      authTrace('Account switch ignored because another switch is in flight', { accountId });
      show({ type: 'info', message: 'Account switch is already in progress.', duration: 3500 });
      return;
    }
    setLock(true, 'switch-started');
    const target = { accountId, expectedEmail: email ?? null };
    const detail = { ...target, currentEmail: user?.email ?? null };
    authTrace(traces.requested, detail);
    try {
      await switchToDashboard(() => switchToAccount(accountId, email));
      authTrace(traces.succeeded, detail);
      show(SWITCHED_NOTICE);
      setLock(false, 'switch-succeeded');
    } catch (error) {
      const message = errorText(error, fallbacks.switching);
      authTrace(traces.failed, { ...target, message });
      if (REAUTH_REQUIRED_PATTERN.test(message)) return signInAgain(accountId, email);
      show({ message });
      setLock(false, 'switch-failed');
    }
  };

  const addAccount = async () => {
    try {
      await beginAddingAccount();
      navigate('/login?add_account=1');
    } catch (error) {
      show({ message: errorText(error, fallbacks.signingIn) });
    }
  };

  return { isSwitching, switchAccount, addAccount };
}
