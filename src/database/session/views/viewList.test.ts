// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest';
import { signInAs } from '../../../core/testing/signInAs';
import { createLocalDefaultView } from '../../../data/databases/DatabaseViewService';
import { logger } from '../../../shared/logger';
import { currentViewOf } from '../stores/viewStore';
import { FakeServer } from '../testing/fakeDatabase';

// Several tests provoke failures on purpose; the silent logger keeps these out of the test output.
beforeEach(() => {
  signInAs();
  vi.spyOn(logger, 'error').mockImplementation(() => {});
});

/** A database with the default view "Table", whose id is "view", and a board that is shown. */
async function openViews() {
  const server = new FakeServer([]);
  const { viewList: list, views } = server.open().session;
  await list.load();
  const board = await list.addView('board');
  // Drops the notice about the new board, so that each test compares only the notices it causes
  // itself.
  server.notices = [];
  const names = () => views.getState().views.map(({ name }) => name);
  return { server, list, views, board, names, current: () => currentViewOf(views.getState())?.name };
}

// The board is not the default at first, so `is_default: true` on the server proves the handover.
// The second deletion is refused before any request.
it('hands the default on before it deletes the default view, and keeps the last one', async () => {
  const { server, list, board, current } = await openViews();
  list.setCurrentViewId('view');
  await list.deleteView('view');
  expect(await list.deleteView(board.id)).toBe(false);
  expect(server.views).toMatchObject([{ name: 'Board', is_default: true }]);
  expect(current()).toBe('Board');
  expect(server.notices).toEqual(['Table view deleted', 'Cannot delete the last view']);
});

// Names are trimmed and compared without regard to case: " table " collides with "Table", while "
// BOARD " passes because a view may keep its own name in other letters.
it.each([
  [' ', 'Board', 'View name cannot be empty'],
  [' table ', 'Board', 'A view with this name already exists'],
  [' BOARD ', 'BOARD', 'View renamed successfully'],
])('renaming "Board" to %j stores %j', async (name, stored, notice) => {
  const { server, list, board } = await openViews();
  await list.handleRenameView(board.id, name);
  expect(server.views[1]?.name).toBe(stored);
  expect(server.notices).toEqual([notice]);
});

// Adding the board made it the pending choice, so the first `follow('view')` is ignored. Once the
// address has named the board, the same call counts as a real move.
it('follows the address, but not while that still names the view before the chosen one', async () => {
  const { list, board, current } = await openViews();
  list.follow('view');
  expect(current()).toBe('Board');
  list.follow(board.id);
  list.follow('view');
  expect(current()).toBe('Table');
});

// Three cases in turn: typing in a field while the view is made, choosing another view meanwhile,
// and simply waiting. The last copy is called "Board Gallery 2" because the second case did create
// "Board Gallery", only without showing it.
it('shows a new view to whoever waits for it, and not to whoever writes on or has chosen another one', async () => {
  const { list, board, current } = await openViews();
  const field = document.body.appendChild(document.createElement('input'));
  const adding = list.addView('list');
  field.focus();
  field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  await adding;
  expect(current()).toBe('Board');
  field.remove();
  const copying = list.duplicateView(board.id, 'gallery');
  list.setCurrentViewId('view');
  await copying;
  expect(current()).toBe('Table');
  await list.duplicateView(board.id, 'gallery');
  expect(current()).toBe('Board Gallery 2');
});

// Both calls start together on an empty server. The order of the result shows that `addView` waits
// for the load that creates "Table".
it('adds a view beside the first one, which a new database is still being given', async () => {
  const server = new FakeServer([]);
  server.views = [];
  const { viewList: list, views } = server.open().session;
  await Promise.all([list.load(), list.addView('board')]);
  expect(server.views).toMatchObject([{ name: 'Table' }, { name: 'Board' }]);
  expect(views.getState().views).toHaveLength(2);
  expect(currentViewOf(views.getState())?.name).toBe('Board');
});

// The local default view stands for the answer given in place of a refused list.
it('keeps its views when the server refuses to list them again', async () => {
  const { server, list, names } = await openViews();
  const before = names();
  server.views = [createLocalDefaultView('db')];
  await list.refresh();
  expect(names()).toEqual(before);
});

// The move is undone and the failed load leaves the list alone, setting only `error`, which the
// next successful load clears.
it('keeps its views when a move or a load fails, and loads again when asked', async () => {
  const { server, list, views, board, names } = await openViews();
  const before = names();
  server.failure = new Error('Offline');
  await list.reorderViews('view', board.id);
  await list.load();
  expect(names()).toEqual(before);
  expect(server.notices).toEqual(['Error reordering views', 'Error loading database views']);
  expect(views.getState().error).toMatch(/could not be loaded/);
  server.failure = null;
  await list.load();
  expect(views.getState().error).toBeNull();
});
