/*
 * Plays whole device sign-ins on fake timers against a mocked request function. The helper starts
 * a sign-in and records the name of each step sent, so a test can move the clock and then compare
 * the steps, the shown status and the calls to onConnected. The fake clock has to be in place
 * before the helper runs, since the expiry and the poll delays are both taken from it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ApiError } from '../../core/backend/apiRequest';
import { codexDeviceSignInRequest } from './credentialApi';
import { createDeviceSignIn } from './deviceSignIn';

vi.mock('./credentialApi');

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/** A sign-in that is polled every five seconds, on a device whose clock is ahead. An error among the replies is thrown. */
async function start(replies: { poll?: unknown; cancel?: unknown }) {
  const steps: string[] = [];
  // Already a minute in the past by the device's clock. The sign-in must poll all the same,
  // because it counts the lifetime from the moment the answer arrives.
  const expiresAt = new Date(Date.now() - 60_000).toISOString();
  const login = { loginId: 'one', pollIntervalSeconds: 5, expiresAt };
  vi.mocked(codexDeviceSignInRequest).mockImplementation(async (step) => {
    steps.push(step);
    // A reply given by the test replaces the default of the same step. A promise works too, as the
    // async function waits for it.
    const reply = { start: login, poll: { status: 'pending' }, cancel: {}, ...replies }[step];
    if (reply instanceof Error) throw reply;
    return reply;
  });
  const onConnected = vi.fn();
  const signIn = createDeviceSignIn(onConnected);
  await signIn.start();
  return { signIn, steps, onConnected };
}

it.each([
  ['approval', { status: 'completed' }, 'ChatGPT connected.', 'start poll'],
  ['an unknown status', { status: 'gone' }, 'ChatGPT sign-in ended.', 'start poll cancel'],
  ['a refusal', new ApiError('Denied', 400), 'Denied', 'start poll cancel'],
  ['a passing failure', new ApiError('Busy', 429), 'Retrying automatically', 'start poll poll'],
  ['a request to wait longer', { status: 'pending', pollIntervalSeconds: 30 }, 'Enter this code', 'start poll'],
])('polling meets %s', async (_name, poll, status, expected) => {
  const { signIn, steps } = await start({ poll });
  // Eleven seconds leave room for polls at 5 and 10 seconds. A passing failure therefore shows two
  // polls, while a requested wait of 30 seconds shows one.
  await vi.advanceTimersByTimeAsync(11_000);
  expect([signIn.store.getState().status, steps.join(' ')]).toEqual([expect.stringContaining(status), expected]);
});

it('ends after fifteen minutes', async () => {
  const { signIn, steps } = await start({});
  // One start, 179 polls from second 5 to second 895, and the cancel sent at second 900 make 181
  // steps.
  await vi.advanceTimersByTimeAsync(15 * 60_000);
  expect([signIn.store.getState().status, steps.length]).toEqual([expect.stringContaining('expired'), 181]);
});

it('ignores an approval that arrives after the card closed', async () => {
  // The poll leaves at second 5, the card closes at second 6 and the approval arrives at second 8,
  // when its run is over.
  const poll = new Promise((resolve) => setTimeout(resolve, 8000, { status: 'completed' }));
  const { signIn, steps, onConnected } = await start({ poll });
  await vi.advanceTimersByTimeAsync(6000);
  signIn.close();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([steps.join(' '), onConnected.mock.calls]).toEqual(['start poll cancel', []]);
});

it('polls on when it was too late to cancel', async () => {
  // The 409 on cancelling puts the login back, and the next poll five seconds later finds it
  // completed.
  const { signIn, onConnected } = await start({ cancel: new ApiError('Late', 409), poll: { status: 'completed' } });
  await signIn.cancel();
  await vi.advanceTimersByTimeAsync(5000);
  expect(onConnected).toHaveBeenCalledOnce();
});
