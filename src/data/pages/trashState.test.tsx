// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, type MockInstance, vi } from 'vitest';
import { BackendClient } from '../../core/backend/BackendClient';
import { reportMissedChanges } from '../../core/backend/missedChanges';
import { hasFailedRequests, repeatFailedRequests } from '../../kit/failedRequests';
import { logger } from '../../shared/logger';
import { expectReturn, useTrashPlace } from './trashState';

/** The pages that the server has, with the one that took each to the trash. */
let stored: Record<string, string | null> = {};
let ask: MockInstance<typeof BackendClient.rpc>;
/**
 * An id missing from `stored` gets no row at all, while one stored as null gets a row with a null
 * `trashed_with`. The code under test tells these two apart.
 */
const answer = async (_name: string, parameters?: { page_ids?: unknown }) => {
  const pageIds = parameters?.page_ids as string[];
  const data = pageIds.flatMap((id) => (id in stored ? { page_id: id, trashed_with: stored[id] } : []));
  return { data: data as never, error: null };
};

beforeEach(() => {
  vi.useFakeTimers();
  ask = vi.spyOn(BackendClient, 'rpc').mockImplementation(answer);
});
afterEach(() => vi.useRealTimers());

/**
 * The default of 200 ms outlasts the 150 ms by which `refreshTrashStateSoon` delays its question,
 * so one pass covers both question and answer.
 */
const pass = (milliseconds = 200) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

it('tells after a gap what went to the trash, came back or is gone for good, with one question for all', async () => {
  stored = { stock: null, plan: 'office', bills: null };
  const ids = ['stock', 'plan', 'bills', 'in the making'];
  const { result } = renderHook(() => ids.map(useTrashPlace));
  await pass();
  expect(result.current).toEqual([null, { trashedWith: 'office' }, null, null]);

  // `bills` had a known place, null, so its missing row now reads as 'deleted'. 'in the making'
  // never had one: its place stays undefined, which the hook returns as null.
  stored = { stock: 'stock', plan: null };
  act(reportMissedChanges);
  await pass();
  expect(result.current).toEqual([{ trashedWith: 'stock' }, null, 'deleted', null]);
  // The four hooks mount within one delay and share its timer: one question after mounting, one
  // after the gap.
  expect(ask).toHaveBeenCalledTimes(2);
});

it('asks again when the server is back, and no sooner than somebody looks at the window', async () => {
  vi.spyOn(logger, 'warn').mockImplementation(() => {});
  stored = { stock: null };
  const { result } = renderHook(() => useTrashPlace('stock'));
  await pass();
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
  stored = { stock: 'stock' };
  act(reportMissedChanges);
  await pass();
  expect(ask).toHaveBeenCalledTimes(1);

  // Only this one call fails. The last known place, null, stays on show while the refresh is held
  // for repeating.
  ask.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  hidden.mockReturnValue(false);
  document.dispatchEvent(new Event('visibilitychange'));
  await pass();
  expect([result.current, hasFailedRequests()]).toEqual([null, true]);
  // The repeat calls `refreshTrashState` directly, without the delay, so no timer has to be
  // advanced.
  await act(async () => repeatFailedRequests());
  expect(result.current).toEqual({ trashedWith: 'stock' });
});

it('counts what this window brings back as returned, unless that fails', async () => {
  stored = { stock: 'stock' };
  let fail = () => {};
  // `fail` settles the promise by resolving it. `expectReturn` reacts to settling alone: it stops
  // counting `stock` as returned and asks again, and the server's unchanged answer then shows.
  expectReturn('stock', new Promise<void>((resolve) => (fail = resolve)));
  const { result } = renderHook(() => useTrashPlace('stock'));
  await pass();
  expect(result.current).toBeNull();
  fail();
  await pass();
  expect(result.current).toEqual({ trashedWith: 'stock' });
});
