// @vitest-environment happy-dom
import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { registerPageSave } from '../../data/autosave/openSaves';
import { dispatchRowPropertiesUpdated } from '../../data/live/rowSyncEvents';
import { findOpenPage, receiveLoadedPage } from '../../data/pages/openPages';
import { PageService } from '../../data/pages/PageService';
import { samplePage } from '../../data/testing/samplePage';
import { useDatabaseRowSync } from './useDatabaseRowSync';

/**
 * The second goes behind a fixed zero, so only one digit, 0 to 9, gives a time that can be parsed.
 */
const rowWith = (note: string, second: number) =>
  samplePage('row', {
    type: 'database_row',
    database_id: 'tasks',
    properties: { note },
    updated_at: `2026-01-01T00:00:0${second}.000Z`,
  });

it('shows what came for a field that was unsaved then, once it is saved and nothing newer has come', async () => {
  vi.useFakeTimers();
  let isUnsaved = true;
  const save = { getState: () => ({ pendingCount: 0 }), flushQueue: async () => true, unsavedEdits: () => null };
  // The closure reads the variable at each call, so the steps below switch the field between
  // unsaved and saved without registering again.
  registerPageSave('row', { ...save, holdsField: () => isUnsaved });
  const row = rowWith('mine', 1);
  receiveLoadedPage(row, 0);
  const read = vi.spyOn(PageService, 'getPage').mockResolvedValue(rowWith('mine and theirs', 3));
  const { unmount } = renderHook(() => useDatabaseRowSync(row));
  const shown = () => findOpenPage('row')?.properties.note;
  const receive = (note: string, second: number) =>
    dispatchRowPropertiesUpdated('tasks', 'row', { note }, rowWith(note, second).updated_at);

  receive('min', 2);
  expect(shown()).toBe('mine');
  isUnsaved = false;
  // This value comes after the save, so it is merged at once and takes the field off the held-back
  // ones. That leaves no timer, hence no read.
  receive('mine!', 3);
  await vi.runAllTimersAsync();
  expect(shown()).toBe('mine!');
  expect(read).not.toHaveBeenCalled();

  isUnsaved = true;
  // Second 3 equals the time the row already has. Only an older time is turned away, so the value
  // read later still gets in.
  receive('mine and theirs', 3);
  isUnsaved = false;
  await vi.runAllTimersAsync();
  expect(shown()).toBe('mine and theirs');

  // Not while it cannot be saved, and only once where nothing is stored any more.
  isUnsaved = true;
  receive('mine', 4);
  // At a check each 3 seconds, about six pass in this time. Each finds the field unsaved and only
  // sets the next timer.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(read).toHaveBeenCalledTimes(1);
  // The stored row has lost the field, so undefined is merged over the old note.
  read.mockResolvedValue({ ...rowWith('', 5), properties: {} });
  isUnsaved = false;
  await vi.runAllTimersAsync();
  expect(shown()).toBeUndefined();

  isUnsaved = true;
  receive('left', 6);
  // Unmounting clears the pending timer, so the count of reads stays at two.
  unmount();
  await vi.runAllTimersAsync();
  expect(read).toHaveBeenCalledTimes(2);
});
