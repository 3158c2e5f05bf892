// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { MemoryRouter } from 'react-router';
import { afterEach, expect, it, vi } from 'vitest';
import { FakeMobileShell } from '../../platform/fakes/mobile';
import { signInAs } from '../testing/signInAs';
import { useAccountSwitch } from './useAccountSwitch';

/**
 * Vitest moves the vi.mock calls above the imports, so the object their factories use has to be
 * hoisted as well. Tests steer the mocks by changing its fields.
 */
const auth = vi.hoisted(() => ({
  switchToAccount: vi.fn(),
  reauthenticateAccount: vi.fn(),
  isBrowserOpen: false,
  settleWrites: async () => {},
}));
vi.mock('./useAuth', () => ({ useAuth: () => auth }));
vi.mock('./authBrowser', () => ({ isAuthBrowserOpen: () => auth.isBrowserOpen }));
vi.mock('../notices/NotificationProvider', () => ({ useNotification: () => ({}) }));
vi.mock('./sessionLayer', () => ({
  isCodeExchangeInProgress: () => false,
  // Looks the function up at each call, so a test can replace settleWrites after the mock was
  // made.
  nativeAuthWritesSettled: () => auth.settleWrites(),
}));
vi.mock('./authTrace', () => ({ authTrace: () => {} }));

afterEach(() => vi.useRealTimers());

function mount() {
  const notices: string[] = [];
  const { result } = renderHook(() => useAccountSwitch({ report: ({ message }) => notices.push(message) }), {
    wrapper: MemoryRouter,
  });
  return { notices, result, start: () => result.current.switchAccount('other', 'other@example.com') };
}

const EXPIRED = 'Account session expired. Sign in again to add it.';
const SIGN_IN = 'Sign in again to finish switching accounts.';

// Each row holds the failure's message, whether the sign-in browser opens, and the notices in
// order. "Network down" does not match the pattern for signing in again, so it is shown as it is
// and no sign-in follows.
it.each([
  ['Network down', false, ['Network down']],
  [EXPIRED, true, [SIGN_IN, 'Complete sign-in in the browser to switch accounts.']],
  [EXPIRED, false, [SIGN_IN, 'Could not open secure sign-in. Please try again.']],
])('frees the menu after "%s" (a sign-in browser opens: %s)', async (message, isBrowserOpen, expected) => {
  auth.isBrowserOpen = isBrowserOpen;
  auth.switchToAccount.mockRejectedValue(new Error(message));
  const { notices, result, start } = mount();
  await act(start);
  expect(notices).toEqual(expected);
  expect(result.current.isSwitching).toBe(false);
});

it('leaves the open page as the user changes, so that the other account never asks for it', async () => {
  window.history.replaceState(null, '', '/files/editor/mine');
  let pathOfNewUser = '';
  // Reads the address right after the user changes, while the switch is still running. Reading it
  // after the switch would also pass if the address changed too late.
  auth.switchToAccount.mockImplementation(async () => {
    signInAs();
    pathOfNewUser = window.location.pathname;
  });
  await act(mount().start);
  expect(pathOfNewUser).toBe('/dashboard');
});

it('reloads a phone only when its own storage knows who is signed in', async () => {
  const phone = new FakeMobileShell().install();
  window.history.replaceState(null, '', '/files/editor/mine');
  auth.switchToAccount.mockResolvedValue(undefined);
  let isStored = false;
  auth.settleWrites = async () => {
    // The delay keeps the write unfinished when switchToAccount has already resolved, so that the
    // order of write and reload matters.
    await new Promise((resolve) => setTimeout(resolve, 5));
    isStored = true;
  };
  const reload = vi.spyOn(window.location, 'replace').mockImplementation(() => expect(isStored).toBe(true));
  await act(mount().start);
  expect(reload).toHaveBeenCalledWith('/dashboard');
  phone.remove();
});

it('refuses a second switch while one hangs, until twelve seconds have passed', () => {
  vi.useFakeTimers();
  auth.isBrowserOpen = false;
  // The reset also clears the calls counted in earlier tests, on which the count of 2 below
  // depends. The promise never settles, so only the timer can free the menu.
  auth.switchToAccount.mockReset().mockReturnValue(new Promise(() => {}));
  const { notices, start } = mount();
  // The first switch starts at 0 ms. The second, at 11,999 ms, is refused with the one notice. One
  // more millisecond fires the timer, and the third goes through, which makes two calls.
  for (const wait of [11_999, 1, 0]) {
    act(() => void start());
    act(() => void vi.advanceTimersByTime(wait));
  }
  expect(notices).toEqual(['Account switch is already in progress.']);
  expect(auth.switchToAccount).toHaveBeenCalledTimes(2);
});
