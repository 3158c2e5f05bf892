// @vitest-environment happy-dom
import { expect, it, vi } from 'vitest';
import { BackendClient } from '../../core/backend/BackendClient';
import { subscribeToTable } from './tableChanges';

it('asks everybody who shares a channel to read again after a gap, but a hidden window once it is looked at', () => {
  // Replaced by the status listener once the code subscribes, which lets the test play the
  // server's part.
  let report = (_status: string) => {};
  const channel = { on: () => channel, subscribe: (listener: typeof report) => (report = listener) };
  const join = vi.spyOn(BackendClient, 'channel').mockReturnValue(channel as never);
  vi.spyOn(BackendClient, 'removeChannel').mockResolvedValue('ok');
  const reads: string[] = [];
  const follow = (name: string) =>
    subscribeToTable({ channel: 'comments', table: 'comments' }, vi.fn(), (wasLost) =>
      reads.push(`${name} ${wasLost}`),
    );
  // The status after the error is no longer the first one, so it counts as a return and not as the
  // initial join.
  const rejoin = () => ['CHANNEL_ERROR', 'SUBSCRIBED'].forEach((status) => void report(status));
  const readsAfter = (work: () => void) => {
    work();
    return reads.splice(0);
  };

  const stop = follow('first');
  expect(readsAfter(() => report('SUBSCRIBED'))).toEqual(['first false']);
  // The second follower joins a channel that already works, so it gets no initial read and opens
  // no channel of its own.
  expect(readsAfter(() => follow('second'))).toEqual([]);
  expect(join).toHaveBeenCalledTimes(1);
  expect(readsAfter(rejoin)).toEqual(['first true', 'second true']);

  // The second follower remains, so the channel stays open and later reports reach only that one.
  stop();
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  expect(readsAfter(rejoin)).toEqual([]);
  // A second gap while hidden adds nothing: both are made up for by one read when the window
  // becomes visible.
  rejoin();
  hidden.mockReturnValue(false);
  expect(readsAfter(() => document.dispatchEvent(new Event('visibilitychange')))).toEqual(['second true']);
});
