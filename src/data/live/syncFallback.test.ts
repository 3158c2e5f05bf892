// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest';
import { startWorkspaceSyncFallback } from './workspaceFeed';

afterEach(() => vi.useRealTimers());

it('refreshes a window that is looked at, goes on after a failure, and ends when it is stopped', async () => {
  vi.useFakeTimers();
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  // Each refresh fails, so any later reason in the list proves that a failure does not end the
  // fallback.
  const fetchWorkspace = vi.fn<(reason: string) => Promise<void>>().mockRejectedValue(new Error('Offline'));
  const logger = { debug: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const stop = startWorkspaceSyncFallback({ user: { id: 'me' }, fetchWorkspace, logger });
  // Sets off all three triggers in turn: a visibility event, a minute of waiting and a focus
  // event. The splice empties the recorded calls, so each round reports only its own reasons.
  const lookAndWait = async () => {
    document.dispatchEvent(new Event('visibilitychange'));
    await vi.advanceTimersByTimeAsync(60_000);
    window.dispatchEvent(new Event('focus'));
    return fetchWorkspace.mock.calls.splice(0).flat();
  };

  // While the document is hidden, the visibility event and the timer do nothing; focus refreshes
  // regardless.
  expect(await lookAndWait()).toEqual(['window-focus']);
  visibility.mockReturnValue('visible');
  expect(await lookAndWait()).toEqual(['visibility-visible', 'periodic', 'window-focus']);
  stop?.();
  expect(await lookAndWait()).toEqual([]);
});
