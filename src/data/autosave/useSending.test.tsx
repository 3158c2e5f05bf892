// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { signInAs } from '../../core/testing/signInAs';
import { makeOnce, RECONNECT_INTERVAL_MS } from './reconnect';
import { useSending } from './useSending';

/**
 * `makeOnce` tries again only after an error that `isUnreachable` accepts. Any other error would
 * end the change at the first try.
 */
const LOST = new TypeError('Failed to fetch');

interface Try {
  resolve: (result: string) => void;
  reject: (error: Error) => void;
}

beforeEach(() => {
  vi.useFakeTimers();
  signInAs('ada');
});
afterEach(() => vi.useRealTimers());

/** A form that sends a change; `answer` settles the try that is under way. */
function open() {
  const close = vi.fn();
  const tries: Try[] = [];
  const save = () => new Promise<string>((resolve, reject) => tries.push({ resolve, reject }));
  const form = renderHook(() => useSending(close));
  const outcome = vi.fn();
  // Both ways of settling go to `outcome`, so its calls show the result and also that there was
  // just one.
  void act(() => void form.result.current.send((recall) => makeOnce(save, { recall })).then(outcome, outcome));
  const answer = (settle: (last: Try) => void) =>
    act(async () => {
      const last = tries.at(-1);
      if (last) settle(last);
      // Zero milliseconds let the promise callbacks run without reaching the next try, which is a
      // whole interval away.
      await vi.advanceTimersByTimeAsync(0);
    });
  const loseConnection = () => answer((last) => last.reject(LOST));
  return {
    form,
    close,
    tries,
    outcome,
    answer,
    loseConnection,
    wait: () => act(() => vi.advanceTimersByTimeAsync(RECONNECT_INTERVAL_MS)),
  };
}

it('takes back what waits for the connection', async () => {
  const { form, close, tries, outcome, loseConnection, wait } = open();
  expect(form.result.current.mayCancel).toBe(false);
  await loseConnection();
  expect(form.result.current.mayCancel).toBe(true);
  // No try is out at this point, so asking rejects `done` at once, and `send` closes the form and
  // gives undefined.
  await act(async () => form.result.current.cancel());
  expect(close).toHaveBeenCalledOnce();
  await wait();
  // A whole interval has passed and there is still one try: the change was not sent again after it
  // was taken back.
  expect([tries.length, outcome.mock.calls]).toEqual([1, [[undefined]]]);
});

// Each row tells how the second try ends, what `send` then gives, and how often the form is closed
// by it.
it.each([
  ['is answered', (last: Try) => last.resolve('made'), 'made', 0],
  ['gets lost, too', (last: Try) => last.reject(LOST), undefined, 1],
])('waits for a try that has just gone out, and then %s', async (_name, settle, result, closings) => {
  const { form, close, tries, outcome, answer, loseConnection, wait } = open();
  await loseConnection();
  await wait();
  await act(async () => form.result.current.cancel());
  // The second try is out, so cancelling is only noted: the form stays open and cannot be
  // cancelled again. If that try is lost, the note takes effect and no third one follows.
  expect([form.result.current.mayCancel, close.mock.calls.length]).toEqual([false, 0]);
  await answer(settle);
  await wait();
  expect([tries.length, outcome.mock.calls, close.mock.calls.length]).toEqual([2, [[result]], closings]);
});
