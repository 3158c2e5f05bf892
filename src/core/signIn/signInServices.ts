/*
 * Gathers the browser's address functions, the backend client's auth object and functions from the
 * auth, link, share and membership modules into the one object that a sign-in flow works through.
 * The caller supplies the account operations and navigation, and both are passed on unchanged.
 * Nothing is called while the object is built, so its functions act only when the flow uses them.
 */
import { isAuthBrowserOpen, wasAuthBrowserRecentlyFinished } from '../auth/authBrowser';
import { readWaysIn } from '../auth/hostedAuth';
import { clearLogoutInProgress, isLogoutInProgress } from '../auth/logoutFlag';
import { isRecoverySession, wasResetLinkUsedHere } from '../auth/recoverySession';
import { clearLastAccountAuthAttempt, clearPendingAccountAuth, isCodeExchangeInProgress } from '../auth/sessionLayer';
import { hasSessionTokens } from '../auth/sessionRules';
import { BackendClient } from '../backend/BackendClient';
import { consumeLastAuthBridgeError } from '../links/deepLinks/bridgeError';
import {
  fetchLaunchUrlOnce,
  hasRecentNativeAuthCallback,
  waitForNativeAuthCallback,
} from '../links/deepLinks/deepLinkRouter';
import { stashPendingAndroidShare } from '../shares/pendingShare';
import { ensureMembershipForSession } from './membership';
import type { SignInServices } from './signInFlow';

/** The application's own services for a sign-in; the account operations and the way to navigate come from React. */
export function createSignInServices({
  accounts,
  navigate,
}: Pick<SignInServices, 'accounts' | 'navigate'>): SignInServices {
  return {
    accounts,
    navigate,
    auth: BackendClient.auth,
    // Read on each call, so a query changed through rewriteAddress is seen the next time.
    search: () => window.location.search,
    // The entry's present state object is handed back, since passing null would wipe what is
    // stored there. Replacing adds no history entry, so Back does not lead to the old address.
    rewriteAddress: (path) => window.history.replaceState(window.history.state, '', path),
    readWaysIn,
    ensureMembershipForSession,
    hasSessionTokens,
    isRecoverySession,
    wasResetLinkUsedHere,
    isLogoutInProgress,
    clearLogoutInProgress,
    isAuthBrowserOpen,
    wasAuthBrowserRecentlyFinished,
    isCodeExchangeInProgress,
    clearPendingAccountAuth,
    clearLastAccountAuthAttempt,
    consumeLastAuthBridgeError,
    fetchLaunchUrlOnce,
    waitForNativeAuthCallback,
    hasRecentNativeAuthCallback,
    stashPendingAndroidShare,
  };
}
