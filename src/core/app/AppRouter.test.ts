// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FakeDesktopShell } from '../../platform/fakes/desktop';
import { chooseAccount } from '../auth/activeSession';
import { isSignInAddress, leaveEarlierAccount, shellKeyOf } from './AppRouter';
import { installDesktopLinkInterceptor } from './startUp/desktopLinks';

// Only the value '1' counts for the three flags, so recovery=true is refused, whereas 'error'
// counts with any value. The same flag on /files means nothing, because the path is checked first.
it.each([
  ['/login?recovery=1', true],
  ['/login?recovery=true', false],
  ['/login?add_account=1', true],
  ['/login?choose_account=1', true],
  ['/login?error=provider_disabled', true],
  ['/login?returnTo=/files', false],
  ['/auth/desktop-callback', true],
  ['/files?recovery=1', false],
])('%s belongs to signing in for somebody who is signed in: %s', (address, expected) => {
  // The base only makes the relative address parseable; its host plays no part in the answer.
  expect(isSignInAddress(new URL(address, 'https://app.example.org'))).toBe(expected);
});

// The first value that isn't empty wins, in the order id, providerSubject, sub, email. Nobody and
// a user without any of them share one key.
it.each([
  [{ id: 'a', sub: 'b' }, 'a'],
  [{ providerSubject: 'c', sub: 'b' }, 'c'],
  [{ email: 'ada@example.org' }, 'ada@example.org'],
  [{}, 'anonymous'],
  [null, 'anonymous'],
])('the workspace of %j is kept under %s', (user, key) => expect(shellKeyOf(user)).toBe(key));

// Only a change from one account to another leaves the page. Without an earlier account, or
// without a new one, it stays, and so does a sign-in address, whose path is compared here without
// its query.
it.each([
  ['/files/editor/plan', 'ada', 'bob', '/dashboard'],
  ['/files/editor/plan', undefined, 'bob', '/files/editor/plan'],
  ['/files/editor/plan', 'ada', undefined, '/files/editor/plan'],
  ['/login?add_account=1', 'ada', 'bob', '/login'],
])('at %s, when another window changes the account from %s to %s, this one goes to %s', (address, from, to, path) => {
  window.history.replaceState(null, '', address);
  // The new account comes first, as in the callbacks of registerAccountCache.
  leaveEarlierAccount(to, from);
  expect(window.location.pathname).toBe(path);
});

it('a page that was found in another account stays open when the account is changed for it', async () => {
  window.history.replaceState(null, '', '/files/editor/plan');
  // The same change from ada to bob led to /dashboard above. Within chooseAccount the account
  // counts as chosen in this window, so the page is kept.
  await chooseAccount(async () => leaveEarlierAccount('bob', 'ada'));
  expect(window.location.pathname).toBe('/files/editor/plan');
});

describe('a click on a link in the desktop shell', () => {
  let shell: FakeDesktopShell;
  let uninstall: () => void;
  beforeEach(() => {
    shell = new FakeDesktopShell().install();
    uninstall = installDesktopLinkInterceptor();
  });
  // The tests share one window, so the interceptor and the fake shell must not last into the next
  // one.
  afterEach(() => {
    uninstall();
    shell.remove();
  });

  // Only the plain click on a web address is taken over. A click with Ctrl, a place on the same
  // page, a download and the schemes javascript and blob are left alone, the scheme also when
  // written in mixed case.
  it.each([
    { link: '<a href="https://example.org/">', opens: true },
    { link: '<a href="https://example.org/">', click: { ctrlKey: true }, opens: false },
    { link: '<a href="#section">', opens: false },
    { link: '<a href="JavaScript:alert(1)">', opens: false },
    { link: '<a href="blob:https://example.org/1">', opens: false },
    { link: '<a href="https://example.org/a.md" download>', opens: false },
  ])('$link $click opens it outside: $opens', async ({ link, click, opens }) => {
    // The click lands on an element inside the link, so the interceptor has to find the link
    // around it.
    document.body.innerHTML = `${link}<b>text</b></a>`;
    // Without cancelable, preventDefault would have no effect and defaultPrevented would stay
    // false even for a link that is taken over.
    const event = new MouseEvent('click', { bubbles: true, cancelable: true, ...click });
    document.querySelector('b')?.dispatchEvent(event);
    expect(event.defaultPrevented).toBe(opens);
    // The click is cancelled at once, but the shell may be asked to open the address a little
    // later, hence the wait.
    if (opens) await vi.waitFor(() => expect(shell.opened).toEqual([{ url: 'https://example.org/' }]));
    else expect(shell.opened).toEqual([]);
  });

  it('is left to whoever drew a link to another screen, and followed by itself otherwise', () => {
    window.history.replaceState(null, '', '/dashboard');
    document.body.innerHTML = '<a href="/settings">Settings</a><a href="/trash">Trash</a>';
    const [settings, trash] = document.querySelectorAll('a');
    // Cancelling the click is how a component shows that it follows the link itself. The path must
    // then stay at /dashboard, and the one call proves that the handler was reached.
    const onClick = vi.fn((event: Event) => event.preventDefault());
    settings?.addEventListener('click', onClick);
    settings?.click();
    expect([onClick.mock.calls.length, window.location.pathname]).toEqual([1, '/dashboard']);
    // Nobody has handled this click, so the interceptor changes the path itself.
    trash?.click();
    expect(window.location.pathname).toBe('/trash');
  });
});
