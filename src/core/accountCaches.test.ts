// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest';
import { registerAccountCache } from './accountCaches';
import { setActiveSession } from './auth/activeSession';
import { clearLogoutInProgress, markLogoutInProgress } from './auth/logoutFlag';

/**
 * One id serves as both tokens and the user id, since the code under test compares only user ids.
 */
const signIn = (id: string) => setActiveSession({ access_token: id, refresh_token: id, user: { id } });

// The log-out flag and the session outlive a single test. A flag left set would turn the null
// session in the first test into a log-out.
beforeEach(() => {
  clearLogoutInProgress();
  signIn('ada');
});

it.each([
  ['stays while a session that has ended is renewed', () => signIn('ada'), []],
  ['goes when another account comes after it', () => signIn('ben'), [['ben', 'ada']]],
])('what a window holds %s', (_name, comeBack, resets) => {
  const reset = vi.fn();
  const stop = registerAccountCache(reset);
  setActiveSession(null);
  // The null session leaves the shown account at 'ada'. Signing in as ada sets the same value, so
  // the store tells nobody; ben gives one call, reset('ben', 'ada').
  comeBack();
  expect(reset.mock.calls).toEqual(resets);
  stop();
});

it('what a window holds goes at once with a log-out', () => {
  const reset = vi.fn();
  const stop = registerAccountCache(reset);
  // The flag has to be set before the session ends, because it is read at the moment of that
  // change.
  markLogoutInProgress();
  setActiveSession(null);
  expect(reset.mock.calls).toEqual([[undefined, 'ada']]);
  stop();
});
