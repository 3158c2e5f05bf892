// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from 'vitest';
import { FakeDesktopShell } from '../../platform/fakes/desktop';
import { FakeMobileShell } from '../../platform/fakes/mobile';
import { BackendClient } from '../backend/BackendClient';
import { closeAuthBrowser, isAuthBrowserOpen, wasAuthBrowserRecentlyFinished } from './authBrowser';
import { authTrace } from './authTrace';

function inShell<Shell extends FakeDesktopShell | FakeMobileShell>(shell: Shell): Shell {
  shell.install();
  // The open address and the finish time belong to the module and outlive a test, so the clean-up
  // resets them. The shell goes first: on a desktop shell closeAuthBrowser records a finish at the
  // present time, elsewhere it sets it to 0.
  onTestFinished(async () => {
    shell.remove();
    await closeAuthBrowser();
    vi.useRealTimers();
  });
  return shell;
}

const queryOf = (address: string | null | undefined) => Object.fromEntries(new URL(address ?? '').searchParams);

it('a phone shows the provider in its own browser, and knows for two minutes that it was closed', async () => {
  const shell = inShell(new FakeMobileShell());
  await BackendClient.auth.signInWithOAuth({ forceNew: true });
  expect(queryOf(shell.browserAddress)).toMatchObject({
    provider: 'google',
    prompt: 'select_account',
    redirect_to: 'com.orrinwell.talvomindra://login',
  });
  expect([isAuthBrowserOpen(), wasAuthBrowserRecentlyFinished()]).toEqual([true, false]);

  // The faked clock also drives Date.now(), by which the finish is recorded and its age measured:
  // 119,000 ms lies within the 120,000 ms, 121,000 ms does not.
  vi.useFakeTimers();
  shell.browserFinished.send();
  vi.advanceTimersByTime(119_000);
  expect([isAuthBrowserOpen(), wasAuthBrowserRecentlyFinished()]).toEqual([false, true]);
  vi.advanceTimersByTime(2000);
  expect(wasAuthBrowserRecentlyFinished()).toBe(false);
});

it("the desktop app shows the provider in the system's browser, or says that it could not", async () => {
  const shell = inShell(new FakeDesktopShell());
  // A prompt given by the caller replaces the select_account that a sign-in without one gets.
  await BackendClient.auth.signInWithOAuth({ forceNew: true, queryParams: { prompt: 'login' } });
  expect(queryOf(shell.opened[0]?.url)).toMatchObject({ prompt: 'login', redirect_to: 'talvomindra://login' });

  // The first sign-in has left an address open. The failed one must clear it, and its error comes
  // back in the result instead of being thrown.
  shell.openUrlInDesktopShell = () => Promise.reject(new Error('No browser is installed.'));
  const { error } = await BackendClient.auth.signInWithOAuth();
  expect([error?.message, isAuthBrowserOpen()]).toEqual(['No browser is installed.', false]);
});

it('a trace is silent until it is switched on, and never holds a secret', () => {
  const output = vi.spyOn(console, 'debug').mockImplementation(() => {});
  const detail = {
    user: { email: 'ada@example.org', access_token: 'a' },
    tries: [{ refreshToken: 'b', password: 'c' }],
  };
  authTrace('Signed in', detail);
  sessionStorage.setItem('talvomindra:auth-debug', 'true');
  authTrace('Signed in', detail);
  sessionStorage.clear();
  const hidden = '[redacted]';
  const told = {
    user: { email: 'ada@example.org', access_token: hidden },
    tries: [{ refreshToken: hidden, password: hidden }],
  };
  // The single call shows that the first trace, made before the switch, wrote nothing. Secrets are
  // hidden by their key, in either spelling and inside arrays, while the email stays.
  expect(output.mock.calls).toEqual([[`[TalvoMindra Auth] Signed in ${JSON.stringify(told)}`]]);
});
