// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { StrictMode } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { logger } from '../../shared/logger';
import { updatePage } from '../pages/pageWrites';
import { findUnsavedEdits } from './openSaves';
import {
  retryUnsavedPages,
  useAutosaveQueue,
  useAutosaveState,
  useBeforeUnloadGuard,
  useUnsavedPages,
} from './useAutosaveQueue';

/**
 * The account that the mocked session reports. It is read at each call, so a test can change the
 * account midway.
 */
let signedIn = 'u1';

vi.mock('../pages/pageWrites', () => ({ updatePage: vi.fn() }));
vi.mock('../../core/backend/BackendClient', () => ({
  BackendClient: { auth: { ensureFreshSession: async () => ({ data: { session: { user: { id: signedIn } } } }) } },
}));

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  // The mock is shared by the whole module, so a rejection set by one test would otherwise reach
  // the next.
  vi.mocked(updatePage).mockReset();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

/**
 * Strict mode runs the effects of a mount twice, so the queue must also survive being set up, torn
 * down and set up again.
 */
const open = (pageId: string) =>
  renderHook(
    () => {
      const queue = useAutosaveQueue({ pageId, userId: 'u1' });
      return { ...queue, ...useAutosaveState(queue) };
    },
    { wrapper: StrictMode },
  );
/**
 * The asynchronous form lets promises settle between the timers, which a save needs in order to
 * finish. `act` applies the state updates that follow.
 */
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

it('saves after a pause, with operations that never change', async () => {
  const { result } = open('p1');
  // Taken from the first render, to be compared at the end: a caller may keep the function across
  // renders.
  const { enqueuePageMetaUpdate } = result.current;
  act(() => enqueuePageMetaUpdate({ title: 'T' }));
  expect(result.current).toMatchObject({ pendingCount: 1, isSaving: false, lastError: null });
  await pass(1000);
  expect(updatePage).toHaveBeenCalledExactlyOnceWith('p1', { title: 'T' });
  expect(result.current.pendingCount).toBe(0);
  expect(result.current.enqueuePageMetaUpdate).toBe(enqueuePageMetaUpdate);
});

it('keeps the edits of a page that was left while the connection was gone', async () => {
  // Stays in force for each try until the mock is reset below, so the edit cannot get out before
  // that.
  vi.mocked(updatePage).mockRejectedValue(new Error('Failed to fetch'));
  const unsaved = renderHook(() => useUnsavedPages());
  const first = open('p2');
  act(() => first.result.current.enqueuePageMetaUpdate(() => ({ content: 'typed' })));
  first.unmount();
  await pass(7000);
  // The page is listed here only while no editor has it open: opening it again below empties the
  // list, though the edit is still pending.
  expect(unsaved.result.current).toEqual([{ pageId: 'p2', lastError: expect.stringContaining('cannot be reached') }]);
  expect(findUnsavedEdits('p2')).toEqual({ blocks: [], page: { content: 'typed' } });
  // `dispatchEvent` gives false when a listener has prevented the default, which here means that
  // the browser would ask.
  expect(window.dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false);

  const second = open('p2');
  expect(second.result.current).toMatchObject({
    pendingCount: 1,
    lastError: expect.stringContaining('cannot be reached'),
  });
  expect(unsaved.result.current).toEqual([]);
  second.unmount();

  // With another account signed in, a retry must send nothing, even though the server would now
  // accept it. The edit waits until its own account is back.
  signedIn = 'u2';
  vi.mocked(updatePage).mockReset().mockResolvedValue(JSON.parse('{}'));
  await act(async () => retryUnsavedPages());
  expect(updatePage).not.toHaveBeenCalled();
  signedIn = 'u1';
  // Coming online is enough to send the edit, with no editor open and no call to retry.
  window.dispatchEvent(new Event('online'));
  await pass(0);
  expect(updatePage).toHaveBeenCalledExactlyOnceWith('p2', { content: 'typed' });
  expect(unsaved.result.current).toEqual([]);
  expect(findUnsavedEdits('p2')).toBeNull();
});

it('asks before the window closes only while there is something to lose', () => {
  const asks = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  const { rerender, unmount } = renderHook(({ flag }) => useBeforeUnloadGuard(flag), { initialProps: { flag: true } });
  expect(asks()).toBe(true);
  rerender({ flag: false });
  expect(asks()).toBe(false);
  // Set again, so that the unmounting itself has to lift the guard.
  rerender({ flag: true });
  unmount();
  expect(asks()).toBe(false);
});
