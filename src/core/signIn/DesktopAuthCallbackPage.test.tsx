// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import { MemoryRouter } from 'react-router';
import { afterEach, expect, it, vi } from 'vitest';
import DesktopAuthCallbackPage from './DesktopAuthCallbackPage';

// Unmounting comes first, so that the page's effect clears its timers while the fake clock is
// still in place.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it.each([
  { search: '?code=abc&state=s1', says: 'If the app did not come to the front', handsOff: true },
  { search: '?error=access_denied&state=s1', says: 'Google sign-in did not finish.', handsOff: false },
  { search: '', says: 'This page is used after desktop sign-in.', handsOff: false },
])('with "$search" it says "$says", and opens the desktop app: $handsOff', ({ search, says, handsOff }) => {
  // Must precede the render, because the page sets its first timer in an effect on mount.
  vi.useFakeTimers();
  const go = vi.spyOn(window.location, 'href', 'set').mockImplementation(() => {});
  const close = vi.spyOn(window, 'close').mockImplementation(() => {});
  render(
    <MemoryRouter initialEntries={[`/auth/desktop-callback${search}`]}>
      <DesktopAuthCallbackPage />
    </MemoryRouter>,
  );
  // The page opens the app after 150 ms and closes the tab 750 ms later, so 900 ms just reaches
  // both.
  act(() => void vi.advanceTimersByTime(900));

  // One list serves three checks: the address opened, the link's target and, by its length, the
  // number of calls to `close`. When it is empty, none of them may occur.
  const addresses = handsOff ? [`talvomindra://login${search}`] : [];
  expect(screen.getByRole('status').textContent).toContain(says);
  expect(go.mock.calls.flat()).toEqual(addresses);
  expect(screen.queryAllByRole('link').map((link) => link.getAttribute('href'))).toEqual(addresses);
  expect(close).toHaveBeenCalledTimes(addresses.length);
});
