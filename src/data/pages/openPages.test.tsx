// @vitest-environment happy-dom
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { waitingWriters } from '../../core/accountSaves';
import { signInAs } from '../../core/testing/signInAs';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { dispatchRowPropertiesUpdated } from '../live/rowSyncEvents';
import { reportSavedPage } from '../live/savedPages';
import { samplePage } from '../testing/samplePage';
import { findDocument, findOpenPage, useUnsavedPages } from './openPages';
import { openDocument } from './pageDocument';
import { updatePage } from './pageWrites';

vi.mock('./pageWrites', () => ({
  updatePage: vi.fn(),
  // With this answer, no failed save in these tests counts as a conflict with another window.
  isUpdateConflict: () => false,
  moveToTrashFrom: vi.fn(),
  restoreIfTrashed: vi.fn(),
}));
vi.mock('../live/tableChanges', () => ({ subscribeToTable: () => () => {} }));

/**
 * The id is the same each time, so a second call edits the first line instead of adding another.
 */
const line = (text: string) => ({ id: 'a', type: 'paragraph', children: [{ text }] });
/**
 * Throws for a patch without text, so it suits only saves that carry `content`.
 */
const textOf = ({ content }: { content?: unknown }) => JSON.parse(String(content))[0].children[0].text;
/**
 * Never registered with `read`, so its methods are not called; `edit` only compares it with the
 * registered readers.
 */
const writer = { showText: () => {}, forgetHistory: () => {} };
const pass = (milliseconds: number) => act(() => vi.advanceTimersByTimeAsync(milliseconds));

/**
 * Each call counts as one more screen on the page, and `close` takes that one away, so call it
 * once. The open pages sit in a map that the tests share, hence a different id in each.
 */
function open(id: string, fields: Partial<PageRecord> = {}) {
  const document = openDocument(samplePage(id, { content: JSON.stringify([line('')]), ...fields }), 'ann');
  return { document, close: document.hold(() => {}), type: (text: string) => document.edit([line(text)], writer) };
}

beforeEach(() => {
  signInAs('ann');
  vi.useFakeTimers();
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  vi.mocked(updatePage).mockReset();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('keeps the edits of a page that was left while the connection was gone', async () => {
  vi.mocked(updatePage).mockRejectedValue(new Error('Failed to fetch'));
  const unsaved = renderHook(() => useUnsavedPages());
  const { document, close, type } = open('left');
  type('typed');
  close();
  await pass(7000);
  const lastError = expect.stringContaining('cannot be reached');
  expect(unsaved.result.current).toEqual([{ pageId: 'left', lastError, isGone: false }]);
  // `dispatchEvent` gives false when a listener has prevented the default, which here means that
  // the leave guard is still set.
  expect(window.dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(false);

  // Whoever comes back finds it as it was.
  const again = await act(async () => open('left'));
  expect(again.document).toBe(document);
  expect(textOf(again.document.toLoadedPage())).toBe('typed');
  // A page on screen is left out of the list even while its last save has failed, so this does not
  // mean that it was saved.
  expect(unsaved.result.current).toEqual([]);
  act(again.close);

  // Nobody else may save it.
  act(() => signInAs('ben'));
  // Changing the account empties the map; the unsaved document moves to the waiting ones, which
  // `findDocument` does not search.
  expect(findDocument('left')).toBeNull();
  vi.mocked(updatePage).mockReset().mockResolvedValue(samplePage('left'));
  await pass(30_000);
  expect(updatePage).not.toHaveBeenCalled();
  expect(waitingWriters.getState()).toEqual(['ann']);
  act(() => signInAs('ann'));
  // Signing in as ann puts the document back and flushes its queue, so no time has to pass, only
  // the pending promises.
  await pass(0);
  expect(vi.mocked(updatePage).mock.calls.map(([, patch]) => textOf(patch))).toEqual(['typed']);
  expect(unsaved.result.current).toEqual([]);
  expect(window.dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(true);
});

it('keeps the last eight pages for whoever goes back', () => {
  const pages = [...'abcdefgh'].map((id) => open(id));
  for (const { close } of pages) close();
  // Showing a page moves it to the end, so the order is now b to h, then a. Closing i makes nine
  // unused pages, and the first of them, b, is dropped.
  open('a').close();
  open('i').close();
  expect([...'abcdefghi'].filter((id) => findDocument(id)).join('')).toBe('acdefghi');
});

it('shows a database again with the settings that it got meanwhile', () => {
  const fields = { type: 'database', updated_at: '2026-01-01T00:00:00Z', properties: { view: 'table' } };
  const { document, close } = open('tasks', fields);
  close();
  reportSavedPage(
    samplePage('tasks', { ...fields, updated_at: '2026-01-02T00:00:00Z', properties: { view: 'board' } }),
  );
  // The report changed only the fields. The blocks of a database are built anew when its first
  // screen comes, so it has to be held once more.
  document.hold(() => {})();
  expect(document.blocks).toMatchObject([{ id: 'tasks', type: 'database', properties: { view: 'board' } }]);
});

it('sends all that is unsaved beside a running save when the window may be gone', async () => {
  vi.mocked(updatePage)
    .mockClear()
    .mockReturnValue(new Promise(() => {}));
  const { document, type } = open('list');
  type('Milk');
  // The first save starts within this second and takes the text as it stands then, "Milk". Its
  // promise never settles, so it is still running when the rest is sent.
  await pass(1000);
  type('Milk and eggs');
  document.changeTitle('List');
  document.sendUnsaved();
  const sent = vi
    .mocked(updatePage)
    .mock.calls.map(([, patch, options]) => [textOf(patch), patch.title, options?.keepalive]);
  expect(sent).toEqual([
    ['Milk', undefined, undefined],
    ['Milk and eggs', 'List', true],
  ]);
});

it('keeps what the copy of a list leaves out', () => {
  const { document } = open('listed', { created_by: 'ann', title: 'Plan' });
  // The late date matters: a copy older than the page would be ignored, title included.
  const { created_by, ...listed } = samplePage('listed', { title: 'Better plan', updated_at: '2030-01-01T00:00:00Z' });
  document.receiveFields(listed);
  expect(document.page).toMatchObject({ created_by: 'ann', title: 'Better plan' });
});

it('shows the values of a row as its database has them, and unsaved ones until their save is answered', async () => {
  const day = (count: number) => `2026-01-0${count}T00:00:00Z`;
  const row = { type: 'database_row', database_id: 'tasks', updated_at: day(1), properties: { note: 'mine' } };
  const { document } = open('row', row);
  const receive = (note: string, updatedAt?: string) => {
    dispatchRowPropertiesUpdated('tasks', 'row', { note }, updatedAt);
    return findOpenPage('row')?.properties.note;
  };
  // Without a date, the values count as being as new as the page, so they are shown.
  expect(receive('typed in a table')).toBe('typed in a table');
  expect(receive('theirs', day(2))).toBe('theirs');
  expect(receive('older', day(1))).toBe('theirs');

  document.changeProperties({ note: 'mine!' });
  // The queue holds `note` now, so even a newer value from elsewhere has to wait for the answer to
  // the save.
  expect(receive('theirs again', day(3))).toBe('mine!');
  vi.mocked(updatePage).mockResolvedValue(
    samplePage('row', { ...row, updated_at: day(4), properties: { note: 'mine! and theirs again' } }),
  );
  await pass(1000);
  expect(findOpenPage('row')?.properties.note).toBe('mine! and theirs again');
});

it('tells of each short text what it was made from, unless a template fills the page meanwhile', async () => {
  vi.mocked(updatePage).mockResolvedValue(samplePage('trip', { title: '' }));
  const lastSave = () => vi.mocked(updatePage).mock.lastCall?.[1];
  const { document } = open('trip', { title: '', metadata: { way: 'train', stops: ['Rome'], cost: 9 } });
  const cost = { from: 9, sent: [], isWhole: true };
  document.changeMetadata({ way: 'night train', cost: 10 }, { way: { from: 'train', sent: [] }, cost });
  document.changeMetadata({ stops: ['Rome', 'Oslo'] }, { stops: { from: ['Rome'], sent: [] } });
  await pass(1000);
  // The cost is saved as well and came with an origin, but it is a number and not told of here.
  expect(lastSave()?.typed_over).toEqual({ way: { from: 'train', sent: [] }, stops: { from: ['Rome'], sent: [] } });

  await document.fill(async () => {
    // Typed over an empty title during the filling, this drops the origin of the title, so the
    // save states the new one without `typed_over`. The queue holds the title, so "Weekly Planner"
    // does not replace it.
    document.changeTitle('My week');
    return samplePage('trip', { title: 'Weekly Planner' });
  });
  expect(document.page.title).toBe('My week');
  await pass(1000);
  expect(lastSave()).toMatchObject({ title: 'My week' });
  expect(lastSave()).not.toHaveProperty('typed_over');
});
