/*
 * Finishes a sign-in whose callback address was delivered to a shell. The handler filters the
 * address, puts its query on the current path, redeems it for a session and then routes by
 * outcome. Success clears the logout flag, announces the session and leaves the login screen,
 * while failure stores an error text and goes to it. A module-wide flag keeps two redemptions from
 * overlapping, and an address is marked as consumed here only once a session came of it, so a
 * failed one is not blocked by that mark.
 */
import { isInShell } from '../../../platform/shells';
import { errorText } from '../../../shared/errorText';
import { currentPath, navigateHistory } from '../../app/historyNavigation';
import { getActiveSession } from '../../auth/activeSession';
import { authTrace } from '../../auth/authTrace';
import { clearLogoutInProgress } from '../../auth/logoutFlag';
import { dispatchAuthSessionUpdated } from '../../auth/sessionEvents';
import { isCodeExchangeInProgress } from '../../auth/sessionLayer';
import { hasSessionTokens } from '../../auth/sessionRules';
import { asBackendError } from '../../auth/sessions';
import { BackendClient } from '../../backend/BackendClient';
import type { AuthSession, BackendError } from '../../backend/types';
import { DEFAULT_DESTINATION, takeStoredPostAuthRedirect } from '../../signIn/postAuthRedirect';
import { SECURE_SIGN_IN_FAILED_MESSAGE } from '../../signIn/signInMessages';
import { storeAuthBridgeError } from './bridgeError';
import { consumeAuthCallbackRoute, isConsumedAuthCallbackRoute } from './consumedCallbacks';
import { describeUrl, hasNativeAuthCallbackSearch, parseUrl } from './nativeUrls';

/**
 * Nothing cancels this timer, so the replay goes out wherever the person has moved by then, with
 * the session that was redeemed.
 */
const ANNOUNCE_AGAIN_MS = 750;

/**
 * Redeemed comes with a session, a failure with an error. Neither of them means that the callback
 * was skipped or ended without a session.
 */
export interface RedeemResult {
  redeemed: boolean;
  session: AuthSession | null;
  error: BackendError | null;
}

/**
 * One shared object for all skips, so callers must not change it.
 */
const NOTHING: RedeemResult = { redeemed: false, session: null, error: null };

let isNativeAuthCallbackRedeemInProgress = false;

/**
 * Without a code, as when only `state` came back, it asks for the current session with a forced
 * refresh. Tokens decide the outcome: a session that has them counts as redeemed even if an error
 * came along.
 */
async function redeemNativeAuthCallbackIfPresent(search: string): Promise<RedeemResult> {
  const code = new URLSearchParams(search).get('code');
  const { auth } = BackendClient;
  const { data, error } = code
    ? await auth.exchangeCodeForSession(code)
    : await auth.getSession({ forceRefresh: true });
  const session = data?.session ?? null;
  if (!hasSessionTokens(session)) {
    if (error) authTrace('Native auth callback failed', { message: error.message });
    return { redeemed: false, session: null, error };
  }
  authTrace('Native auth callback redeemed', { email: session?.user.email, path: window.location.pathname });
  return { redeemed: true, session, error: null };
}

function announce(session: AuthSession | null, { isReplay = false } = {}): void {
  const announced = session ?? getActiveSession();
  authTrace(isReplay ? 'Replaying auth session updated event' : 'Dispatching auth session updated event', {
    email: announced?.user.email,
    path: window.location.pathname,
  });
  dispatchAuthSessionUpdated(
    announced,
    isReplay ? 'nativeAuthCallbackBridge.replay' : 'nativeAuthCallbackBridge.route',
  );
}

/**
 * Expects a redeemed result or one with an error; a result with neither would be shown as a failed
 * sign-in.
 */
function routeAfterNativeAuthCallback({ redeemed, session, error }: RedeemResult): void {
  const path = window.location.pathname;
  if (redeemed) {
    clearLogoutInProgress();
    announce(session);
    // The stored redirect is taken only on a login path. A callback handled on `/trash` stays on
    // `/trash` and leaves the stored one alone.
    const target = path.startsWith('/login') ? (takeStoredPostAuthRedirect() ?? DEFAULT_DESTINATION) : path;
    // The query alone is reason enough to navigate: `/trash?code=x` becomes `/trash`, and
    // replacing keeps the code out of the history.
    if (path !== target || window.location.search) navigateHistory(target, { replace: true });
    // Screens that were still loading hear of it as well.
    setTimeout(() => announce(session, { isReplay: true }), ANNOUNCE_AGAIN_MS);
  } else {
    storeAuthBridgeError(errorText(error, SECURE_SIGN_IN_FAILED_MESSAGE));
    // The plain address leads whoever is signed in to the workspace, which would hide the failure.
    const target = getActiveSession() ? '/login?error=server_error' : '/login';
    if (currentPath() !== target) navigateHistory(target, { replace: true });
  }
}

/** Ends a sign-in that came back to a shell from another browser: once, whatever number of times it is delivered. */
export async function handleNativeAuthCallbackRoute(address: string): Promise<RedeemResult> {
  if (!isInShell()) return NOTHING;
  const skip = (reason: string) => {
    authTrace('Native auth callback route skipped', { reason, url: describeUrl(address) });
    return NOTHING;
  };
  const search = parseUrl(address)?.search ?? '';
  if (!hasNativeAuthCallbackSearch(search)) return skip('no-inline-path');
  // Only the query is taken over: on `/trash`, an address ending in `/login?code=x` gives
  // `/trash?code=x`.
  const inlinePath = window.location.pathname + search;
  if (isConsumedAuthCallbackRoute(address)) return skip('consumed-route');
  if (isNativeAuthCallbackRedeemInProgress || isCodeExchangeInProgress()) return skip('callback-in-progress');

  authTrace('Handling native auth callback', { url: describeUrl(inlinePath) });
  // No await stands between the check above and this line, so two deliveries in a row cannot both
  // get through.
  isNativeAuthCallbackRedeemInProgress = true;
  try {
    if (currentPath() !== inlinePath) navigateHistory(inlinePath, { replace: true });
    // A rejection becomes a result with an error, so that it reaches the failure route instead of
    // the caller.
    const result = await redeemNativeAuthCallbackIfPresent(search).catch((error: unknown) => ({
      ...NOTHING,
      error: asBackendError(error),
    }));
    // Marked before routing, so a delivery repeated from then on is skipped.
    if (result.redeemed) consumeAuthCallbackRoute(address);
    if (result.redeemed || result.error) routeAfterNativeAuthCallback(result);
    else authTrace('Native auth callback route completed without session');
    return result;
  } finally {
    isNativeAuthCallbackRedeemInProgress = false;
  }
}
