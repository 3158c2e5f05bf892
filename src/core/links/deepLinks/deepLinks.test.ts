// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FakeDesktopShell } from '../../../platform/fakes/desktop';
import { setActiveSession } from '../../auth/activeSession';
import { BackendClient } from '../../backend/BackendClient';
import { readStoredPostAuthRedirect, storePostAuthRedirect } from '../../signIn/postAuthRedirect';
import { consumeLastAuthBridgeError } from './bridgeError';
import { isConsumedAuthCallbackRoute } from './consumedCallbacks';
import { registerNativeDeepLinkRouter, routeNativeUrl, waitForNativeAuthCallback } from './deepLinkRouter';
import { nativeUrlToWebPath } from './nativeUrls';

const path = () => window.location.pathname + window.location.search;
const session = { access_token: 'access', refresh_token: 'refresh', user: { id: 'ada' } };

// Both copies of the consumed callbacks must go, since readConsumed merges the window's record
// with the one in localStorage. Starting at /files makes an unwanted navigation visible.
beforeEach(() => {
  localStorage.clear();
  sessionStorage.clear();
  delete window.__talvoMindraConsumedAuthCallbackRoutes;
  window.history.replaceState(null, '', '/files');
});

// Null marks an address that routeNativeUrl leaves alone. A login address without callback
// parameters loses its query, and a bare path is refused although it would be valid inside the
// app.
it.each([
  ['talvomindra://login?code=abc&state=s1', '/login?code=abc&state=s1'],
  ['talvomindra://login?foo=1', '/login'],
  ['talvomindra://settings', null],
  ['com.orrinwell.talvomindra://quick-task?text=Buy%20milk', '/quick-task?text=Buy%20milk'],
  ['https://elsewhere.example/files', null],
  ['javascript:alert(1)', null],
  ['/files', null],
])('%s leads to %s', (url, webPath) => expect(nativeUrlToWebPath(url)).toBe(webPath));

it('a quick-task link opens the dialog and leaves the address alone', async () => {
  const opened = vi.fn();
  window.addEventListener('talvoMindraOpenQuickTask', ({ detail }) => opened(detail), { once: true });
  await routeNativeUrl('talvomindra://quick-task?text=Tom%20%26%20Jerry&listen=1');
  // The encoded %26 must come back as "&" within the text instead of splitting the query, and the
  // absent preview parameter counts as false.
  expect(opened).toHaveBeenCalledWith({ text: 'Tom & Jerry', listen: true, autoPreview: false });
  expect(path()).toBe('/files');
});

it('nobody waits for a sign-in that is not on its way', async () => {
  // Neither the address nor the window holds a callback here, so the answer comes without the wait
  // of 2500 ms.
  expect(await waitForNativeAuthCallback()).toBe(false);
});

describe('a sign-in that comes back to the desktop shell', () => {
  let shell: FakeDesktopShell;
  // With shouldAdvanceTime the fake clock moves along with the real one, so waits through
  // setTimeout in these tests still end.
  beforeEach(() => {
    // A session is announced once more after a while: with a real timer, when the window of the tests is gone.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    shell = new FakeDesktopShell().install();
  });
  afterEach(() => {
    shell.remove();
    vi.useRealTimers();
  });

  it('is exchanged once, also when the shell hands it over again after a reload', async () => {
    const exchange = vi
      .spyOn(BackendClient.auth, 'exchangeCodeForSession')
      .mockResolvedValue({ data: { session, user: session.user }, error: null });
    const announced = vi.fn();
    window.addEventListener('talvoMindraAuthSessionUpdated', ({ detail }) => announced(detail.source), { once: true });
    shell.deepLinks = ['talvomindra://login?code=abc&state=s1'];

    registerNativeDeepLinkRouter();
    // Registering does not return a promise for the routing it starts, so the session event is the
    // sign that the exchange is over.
    await vi.waitFor(() => expect(announced).toHaveBeenCalledWith('nativeAuthCallbackBridge.route'));
    expect(path()).toBe('/files');
    // Calling routeNativeUrl directly bypasses the list of opened links. What prevents a second
    // exchange here is the record of consumed callbacks.
    await routeNativeUrl('talvomindra://login?code=abc&state=s1');
    expect(exchange).toHaveBeenCalledTimes(1);
  });

  it('opens the page that was asked for, and forgets it for the next person', async () => {
    vi.spyOn(BackendClient.auth, 'exchangeCodeForSession').mockResolvedValue({
      data: { session, user: session.user },
      error: null,
    });
    storePostAuthRedirect('/files/editor/plan');
    window.history.replaceState(null, '', '/login');
    await routeNativeUrl('talvomindra://login?code=new&state=s3');
    // The stored target is read after the sign-in and must be gone, or the next person to sign in
    // would land on this page.
    expect([path(), readStoredPostAuthRedirect()]).toEqual(['/files/editor/plan', null]);
  });

  it('may be tried again after it failed, and the sign-in screen hears why', async () => {
    vi.spyOn(BackendClient.auth, 'exchangeCodeForSession').mockResolvedValue({
      data: null,
      error: { message: 'The code has expired.' },
    });
    await routeNativeUrl('talvomindra://login?code=old&state=s2');
    expect(path()).toBe('/login');
    // The two calls run from left to right: the first takes the message out of the store, the
    // second finds nothing.
    expect([consumeLastAuthBridgeError(), consumeLastAuthBridgeError()]).toEqual(['The code has expired.', null]);
    expect(isConsumedAuthCallbackRoute('/login?code=old&state=s2')).toBe(false);

    // Whoever is still signed in would be led on to the workspace from the plain address.
    setActiveSession(session);
    // The same address gets through a second time because the failed code was not recorded as
    // consumed. The error in the query is what now keeps a signed-in user on this screen.
    await routeNativeUrl('talvomindra://login?code=old&state=s2');
    expect(path()).toBe('/login?error=server_error');
  });

  it.each([
    ['a refusal', 'error=access_denied'],
    ['a reset link', 'recovery=1&code=abc'],
  ])('leaves %s to the sign-in screen, once, although an account is signed in', async (_name, query) => {
    const exchange = vi.spyOn(BackendClient.auth, 'exchangeCodeForSession');
    // The exchange and the session lookup would both succeed, so a callback that wrongly went to
    // the bridge would not end at the path expected below.
    exchange.mockResolvedValue({ data: { session, user: session.user }, error: null });
    vi.spyOn(BackendClient.auth, 'getSession').mockResolvedValue({ data: { session }, error: null });
    await routeNativeUrl(`talvomindra://login?${query}`);
    expect(path()).toBe(`/login?${query}`);

    // Plays a reload after the user has moved on: the shell names the same link as its launch
    // address, and the path must stay.
    window.history.replaceState(null, '', '/files');
    shell.deepLinks = [`talvomindra://login?${query}`];
    registerNativeDeepLinkRouter();
    // A skipped link announces nothing that could be awaited, so the test allows 50 ms for a wrong
    // navigation to show.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(path()).toBe('/files');
  });
});

/** Loads the page anew in a shell that a link has started; gives what a workspace that appears late is asked to open. */
async function start(kind: string, link: string): Promise<unknown[]> {
  // Fresh modules forget state such as the launch promise, while sessionStorage survives, just as
  // in a reload. The imports follow the reset so that fakes and router share the same new modules.
  vi.resetModules();
  const { FakeDesktopShell } = await import('../../../platform/fakes/desktop');
  const { FakeMobileShell } = await import('../../../platform/fakes/mobile');
  const { onOpenQuickTask } = await import('../quickTask');
  const shell =
    kind === 'desktop'
      ? Object.assign(new FakeDesktopShell(), { deepLinks: [link] })
      : Object.assign(new FakeMobileShell(), { launchedWith: link });
  shell.install();
  (await import('./deepLinkRouter')).registerNativeDeepLinkRouter();
  // The router's work is not awaited by its caller, so a timer turn lets it finish before the
  // workspace appears.
  await new Promise((resolve) => setTimeout(resolve));
  const opened: unknown[] = [];
  // The workspace appears once more after each change of account.
  for (let mounts = 0; mounts < 2; mounts += 1) onOpenQuickTask((launch) => opened.push(launch))();
  shell.remove();
  return opened;
}

it.each(['desktop', 'mobile'])(
  'a link that starts the %s app is followed once, however often it reloads',
  async (kind) => {
    const link = `https://${window.location.hostname}/files/editor/plan`;
    // The first start finds the app already at the link's page, yet must record the link. Only
    // then does the second start, from /dashboard, stay where it is.
    for (const [address, expected] of [
      ['/files/editor/plan', '/files/editor/plan'],
      ['/dashboard', '/dashboard'],
    ]) {
      window.history.replaceState(null, '', address);
      await start(kind, link);
      expect(path()).toBe(expected);
    }
    // Without the tab's memory the link counts as new, so the app leaves /dashboard for the page.
    sessionStorage.clear();
    await start(kind, link);
    expect(path()).toBe('/files/editor/plan');
  },
);

it('used callbacks are forgotten after half an hour', () => {
  const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
  // The limit is 1,800,000 ms: 29 minutes are 1,740,000 and stay, 31 are 1,860,000 and are dropped
  // on reading.
  window.__talvoMindraConsumedAuthCallbackRoutes = { 'state:new': minutesAgo(29), 'state:old': minutesAgo(31) };
  expect(['new', 'old'].map((state) => isConsumedAuthCallbackRoute(`/login?state=${state}`))).toEqual([true, false]);
});

it.each(['desktop', 'mobile'])(
  'a quick-task link that starts the %s app waits for the workspace, and a reload does not repeat it',
  async (kind) => {
    const link = 'talvomindra://quick-task?text=Pay%20rent&preview=1';
    expect(await start(kind, link)).toEqual([{ text: 'Pay rent', listen: false, autoPreview: true }]);
    // The second start keeps sessionStorage, where the first recorded the link, so no quick task
    // is dispatched for the late workspace.
    expect(await start(kind, link)).toEqual([]);
  },
);
