// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest';
import { logger } from '../../../shared/logger';
import { keepRowsCurrent } from './rowSyncTimer';

afterEach(() => vi.useRealTimers());

it('refreshes one at a time, goes on after a failure, and rests while the page is hidden', async () => {
  vi.useFakeTimers();
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('visible');
  const reasons: string[] = [];
  const { stop } = keepRowsCurrent({
    intervalMs: () => 1000,
    refreshRows(reason) {
      reasons.push(reason);
      return new Promise((_resolve, reject) => setTimeout(reject, 100, new Error('Offline')));
    },
  });
  // The first event starts a refresh that takes 100 ms to fail. The second comes while that one
  // still runs and is dropped, so 'window-focus' is expected once.
  window.dispatchEvent(new Event('focus'));
  window.dispatchEvent(new Event('focus'));
  // By 1500 ms the focus refresh has failed at 100 and the pause has ended at 1000, which starts
  // 'periodic'. That one fails at 1100, so nothing runs when the page is hidden.
  await vi.advanceTimersByTimeAsync(1500);
  visibility.mockReturnValue('hidden');
  // The pauses that end while the page is hidden start nothing, yet each still sets up the next.
  await vi.advanceTimersByTimeAsync(5000);
  visibility.mockReturnValue('visible');
  document.dispatchEvent(new Event('visibilitychange'));
  stop();
  await vi.advanceTimersByTimeAsync(5000);
  expect(reasons).toEqual(['window-focus', 'periodic', 'visibility-visible']);
});

it('does not wait for a refresh that began before changes were missed', () => {
  const reasons: string[] = [];
  const { readAgain, stop } = keepRowsCurrent({
    intervalMs: () => 1000,
    refreshRows(reason) {
      reasons.push(reason);
      // The connection that it waits for is dead.
      return new Promise(() => {});
    },
  });
  window.dispatchEvent(new Event('focus'));
  // The focus refresh never settles, and 'missed-changes' is the one reason that does not wait for
  // it.
  readAgain();
  stop();
  readAgain();
  expect(reasons).toEqual(['window-focus', 'missed-changes']);
});
