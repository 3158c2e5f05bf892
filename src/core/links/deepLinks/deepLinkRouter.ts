/*
 * Turns addresses from the desktop and mobile shells into navigation, a quick-task dialog or a
 * completed sign-in. The window function, the custom event and the shells' listeners lead to
 * routeNativeUrl, which derives a web path and hands sign-in callbacks to routeAuthCallback.
 * Launch addresses first pass routeLaunchUrl, which skips those already listed in the tab store,
 * so a reload does not repeat them. Consumed callbacks are a second, separate record, checked for
 * sign-ins however they arrive.
 */
import { desktopShell } from '../../../platform/desktop';
import { mobileShell } from '../../../platform/mobile';
import { isDesktopShell, isMobileNativeShell } from '../../../platform/shells';
import { errorText } from '../../../shared/errorText';
import { currentPath, navigateHistory } from '../../app/historyNavigation';
import { closeAuthBrowser } from '../../auth/authBrowser';
import { authTrace } from '../../auth/authTrace';
import { tabStore } from '../../safeStorage';
import { dispatchOpenQuickTask, parseQuickTaskUrl } from '../quickTask';
import { consumeAuthCallbackRoute, isConsumedAuthCallbackRoute } from './consumedCallbacks';
import { describeUrl, isAuthCallbackSearch, nativeUrlToWebPath, parseUrl } from './nativeUrls';

const NATIVE_URL_EVENT = 'talvoMindraNativeUrl';
const NATIVE_ROUTE_EVENT = 'talvoMindraNativeRoute';
const OPENED_LINKS_KEY = 'talvomindra.openedLinks';
const RECENT_CALLBACK_MS = 20_000;
const PENDING_CALLBACK_MS = 2500;

declare global {
  interface Window {
    /** The entry point that the shells call with a URL. */
    __talvoMindraRouteNativeUrl?: (url: string) => Promise<void>;
    /** A URL that a shell left before the entry point was installed. */
    __talvoMindraPendingNativeUrl?: string;
    __talvoMindraLastNativeAuthCallbackAt?: number;
  }
  interface WindowEventMap {
    talvoMindraNativeUrl: CustomEvent<{ url: string }>;
    talvoMindraNativeRoute: CustomEvent<{ rawUrl: string; webPath: string }>;
  }
}

const announceRoute = (rawUrl: string, webPath: string) =>
  window.dispatchEvent(new CustomEvent(NATIVE_ROUTE_EVENT, { detail: { rawUrl, webPath } }));

/**
 * Stored data may have any shape, so whatever is not a list counts as no links opened.
 */
function openedLinks(): unknown[] {
  const links = tabStore.getJson(OPENED_LINKS_KEY);
  return Array.isArray(links) ? links : [];
}

const rememberOpened = (rawUrl: string) => tabStore.setJson(OPENED_LINKS_KEY, [...new Set([...openedLinks(), rawUrl])]);

async function routeAuthCallback(rawUrl: string, webPath: string): Promise<void> {
  // Checked before the time is stamped and the browser closed, so a repeated callback has no side
  // effects and does not look like a recent sign-in.
  if (isConsumedAuthCallbackRoute(webPath)) {
    authTrace('Native auth callback ignored', { reason: 'consumed-route' });
    return;
  }
  // Stamped before the first await, so hasRecentNativeAuthCallback already answers true while the
  // code is being exchanged.
  window.__talvoMindraLastNativeAuthCallbackAt = Date.now();
  await closeAuthBrowser();
  const [inMobileShell, inDesktopShell] = [isMobileNativeShell(), isDesktopShell()];
  authTrace('Native auth callback route started', { inMobileShell, inDesktopShell });
  const query = parseUrl(webPath)?.searchParams;
  // The bridge would open the workspace; the sign-in screen tells of a refusal, or asks for the new password.
  if (query?.has('error') || query?.get('recovery') === '1') {
    rememberOpened(rawUrl);
    // Keys that start with "error:" are not kept by this call; for those, the list of opened links
    // alone stops a repeat at launch.
    consumeAuthCallbackRoute(webPath);
  } else if (inMobileShell || inDesktopShell) {
    try {
      const { handleNativeAuthCallbackRoute } = await import('./nativeAuthCallbackBridge');
      const { redeemed, session, error } = await handleNativeAuthCallbackRoute(webPath);
      // An unredeemed link stays off the list, so that the shell can hand it over again after a
      // reload for another try.
      if (redeemed) rememberOpened(rawUrl);
      const errorMessage = error?.message;
      authTrace('Native auth callback bridge completed', { redeemed, hasSession: session !== null, errorMessage });
    } catch (error) {
      authTrace('Native auth callback bridge failed', { message: errorText(error, 'unknown error') });
    }
    // Inside a shell the bridge has the last word: the navigation and announcement below are
    // skipped, even when it failed.
    return;
  }
  if (currentPath() !== webPath) navigateHistory(webPath, { replace: true });
  announceRoute(rawUrl, webPath);
}

/** Follows an address that a shell hands over. Never rejects; what is not the app's is left alone. */
export async function routeNativeUrl(rawUrl: string): Promise<void> {
  try {
    const webPath = nativeUrlToWebPath(rawUrl);
    authTrace('Native deep link received', {
      url: describeUrl(rawUrl),
      path: describeUrl(webPath),
      hasWebPath: webPath !== null,
    });
    if (!webPath) return authTrace('Native deep link ignored', { reason: 'no-web-path' });
    const { pathname, search } = parseUrl(webPath) ?? { pathname: '', search: '' };
    if (pathname === '/login' && isAuthCallbackSearch(search)) {
      await routeAuthCallback(rawUrl, webPath);
      return;
    }
    // Recorded before the check for the current path. Otherwise a link that opened where the app
    // already stood would be followed after a later reload, when the user is elsewhere.
    rememberOpened(rawUrl);
    const quickTask = parseQuickTaskUrl(webPath);
    // A quick task opens a dialog without changing the address, so an equal path does not show
    // that it was handled.
    if (!quickTask && currentPath() === webPath)
      return authTrace('Native deep link ignored', { reason: 'already-at-path' });
    authTrace(quickTask ? 'Native quick task route started' : 'Native deep link route started');
    await closeAuthBrowser();
    if (quickTask) dispatchOpenQuickTask(quickTask);
    else navigateHistory(webPath, { replace: true });
    announceRoute(rawUrl, webPath);
  } catch (error) {
    authTrace('Native deep link failed', { message: errorText(error, 'unknown error') });
  }
}

/** The shells name the link that started the app again after every reload, when the user has long gone elsewhere. */
async function routeLaunchUrl(url: string): Promise<void> {
  // The list is consulted for launch addresses only. A link that the user opens again while the
  // app runs goes straight to routeNativeUrl and is followed again.
  if (!openedLinks().includes(url)) await routeNativeUrl(url);
}

let launchUrl: Promise<void> | null = null;

/** Routes the address that the phone started the app with, once. */
export function fetchLaunchUrlOnce(): Promise<void> {
  // The promise is stored before anything is awaited, so simultaneous callers share one request. A
  // failure is swallowed and kept as well: there is no second attempt until the module is loaded
  // anew.
  launchUrl ??= (async () => {
    if (!isMobileNativeShell()) return;
    const url = await (await mobileShell()).launchUrl();
    if (url) await routeLaunchUrl(url);
  })().catch(() => {});
  return launchUrl;
}

/** Whether a sign-in has just come back to a shell. */
export function hasRecentNativeAuthCallback(withinMs = RECENT_CALLBACK_MS): boolean {
  const at = window.__talvoMindraLastNativeAuthCallbackAt;
  if (!at) return false;
  if (Date.now() - at <= withinMs) return true;
  // An expired stamp is removed, so a later call with a longer window also gets false. With the
  // default, 20,000 ms still counts as recent and 20,001 does not.
  delete window.__talvoMindraLastNativeAuthCallbackAt;
  return false;
}

const addressHasCallback = () => {
  const query = new URLSearchParams(window.location.search);
  return (query.has('code') && query.has('state')) || query.has('error');
};

/** Waits for a callback that a shell has left and the app has not routed yet. */
export async function waitForNativeAuthCallback(timeoutMs = PENDING_CALLBACK_MS): Promise<boolean> {
  if (addressHasCallback()) return true;
  const pending = window.__talvoMindraPendingNativeUrl;
  // Only a pending address that leads to the sign-in path is worth the delay; without one the
  // answer comes at once.
  if (!pending || !nativeUrlToWebPath(pending)?.startsWith('/login')) return false;
  // Ends at the first announced route or at the timeout, whichever comes first. Neither proves
  // that a callback arrived, which is why the address is examined again afterwards.
  await new Promise<void>((resolve) => {
    const finish = () => {
      window.removeEventListener(NATIVE_ROUTE_EVENT, finish);
      clearTimeout(timer);
      resolve();
    };
    const timer = setTimeout(finish, timeoutMs);
    window.addEventListener(NATIVE_ROUTE_EVENT, finish);
  });
  return addressHasCallback();
}

async function listenToDesktop(): Promise<void> {
  const shell = await desktopShell();
  // Subscribes before asking for the current links, so that a link arriving between the two calls
  // is not lost.
  await shell.onDeepLinks((urls) => {
    for (const url of urls) void routeNativeUrl(url);
  });
  for (const url of await shell.currentDeepLinks()) void routeLaunchUrl(url);
}

async function listenToMobile(): Promise<void> {
  await (await mobileShell()).onUrlOpen((url) => void routeNativeUrl(url));
  await fetchLaunchUrlOnce();
}

/** From here on, addresses that arrive from the shells are followed. Called once, right before the first render. */
export function registerNativeDeepLinkRouter(): void {
  window.__talvoMindraRouteNativeUrl = routeNativeUrl;
  const pending = window.__talvoMindraPendingNativeUrl;
  authTrace('Native deep link router registered', { hasPendingNativeUrl: Boolean(pending) });
  window.addEventListener(NATIVE_URL_EVENT, ({ detail }) => {
    authTrace('Native custom event received', { url: describeUrl(detail.url) });
    void routeNativeUrl(detail.url);
  });

  if (pending) {
    authTrace('Native pending URL replay queued');
    // Removed before it is routed, so the same address is not taken for a pending one again. The
    // microtask lets the rest of this function run first.
    delete window.__talvoMindraPendingNativeUrl;
    queueMicrotask(() => void routeNativeUrl(pending));
  }

  // A shell that cannot be listened to costs only its own links: the window function and the event
  // listener above are already in place.
  const trace = (error: unknown) =>
    authTrace('Native deep links are unavailable', { message: errorText(error, 'unknown error') });
  if (isDesktopShell()) listenToDesktop().catch(trace);
  else if (isMobileNativeShell()) listenToMobile().catch(trace);
}
