// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { signInAs } from '../../../core/testing/signInAs';
import { databaseSnapshotCache } from '../../engine/rows/rowSync';
import { DatabaseSessionContext } from '../../session/session';
import { FakeServer, makeRows } from '../../session/testing/fakeDatabase';
import { PagingBars } from './PagingBars';
import { StatusMessages } from './StatusMessages';
import { searchSummary } from './searchSummary';

// Unmounts what the last test rendered, or the queries by role could find its buttons as well.
afterEach(cleanup);

/**
 * Mounts the part before the session starts, so it also lives through the state in which nothing
 * is loaded. The caller must stop the session it gets back.
 */
function show(part: ReactNode, server: FakeServer) {
  const opened = server.open();
  render(<DatabaseSessionContext value={opened.session}>{part}</DatabaseSessionContext>);
  opened.start();
  return opened;
}

// The last two cases show which count wins: 250 from the server while more rows remain there, but
// the 4 loaded ones over its 6 once none remain. A count of 0 with more to come is not reported as
// no results.
it.each([
  [0, 0, true, 'More results may be available'],
  [undefined, 1, false, '1 result'],
  [undefined, 100, true, '100+ results'],
  [250, 100, true, '250 results'],
  [6, 4, false, '4 results'],
])('sums up %s matches, %i loaded, more on the server: %s', (totalCount, loaded, hasMore, text) => {
  expect(searchSummary({ totalCount, loaded, hasMore })).toBe(text);
});

it('shows a new row below the rows of a full page, and counts those that are not loaded', async () => {
  const { session, stop } = show(<PagingBars />, new FakeServer(makeRows(300)));
  await screen.findByRole('button', { name: 'Load 100 more' });
  const row = await act(() => session.actions.addDatabaseRow());
  // Reads the loaded rows again, so the checks below cover the place of the new row after a
  // refresh, not only right after adding it.
  await act(() => session.actions.refreshLoadedRows());
  const shownIds = session.display.getState().entries.map(({ id }) => id);
  // The new row comes straight after row-99, although row-100 to row-299 are not loaded yet.
  expect([shownIds[0], shownIds[99], shownIds.at(-1)]).toEqual(['row-0', 'row-99', row?.id]);
  // 101 is the 100 loaded rows and the new one; 301 is the count of the server, which still has
  // more.
  expect(screen.getByRole('navigation').textContent).toContain('Showing 1-101 of 301');
  // The deletion works on the selection, so the row has to be selected first.
  session.actions.toggleRow(row?.id ?? '', true);
  await act(() => session.actions.deleteSelectedRows());
  expect(session.display.getState().entries).toHaveLength(100);
  stop();
});

it('loads more rows, and turns the pages of those that are loaded', async () => {
  const { session, stop } = show(<PagingBars />, new FakeServer(makeRows(120)));
  await userEvent.click(await screen.findByRole('button', { name: 'Load 100 more' }));
  await screen.findByText('Showing 1-100 of 120');
  expect(screen.queryByText(/More rows are available/)).toBeNull();
  await userEvent.click(screen.getByRole('button', { name: 'Next' }));
  expect(screen.getByRole('navigation').textContent).toContain('Showing 101-120 of 120');
  const { display } = session;
  expect(display.getState().entries[0]?.id).toBe('row-100');
  window.dispatchEvent(new Event('beforeprint'));
  // Printing puts both pages into the display at once: 100 rows and the remaining 20.
  expect(display.getState().entries).toHaveLength(120);
  act(() => void window.dispatchEvent(new Event('afterprint')));
  // Printing leaves the page index alone, so the second page is back afterwards.
  expect(display.getState().entries[0]?.id).toBe('row-100');
  stop();
});

it('offers no more rows while those of an emptied table are replaced', async () => {
  const { session, stop } = show(<PagingBars />, new FakeServer(makeRows(120)));
  await screen.findByRole('button', { name: 'Load 100 more' });
  // A missing answer alone does not hide the bar as long as rows are there; it goes only when the
  // empty list below replaces them.
  act(() => session.paging.setState({ hasAnswer: false }));
  expect(screen.queryByText(/More rows are available/)).not.toBeNull();
  act(() => session.rows.receive([], { askedAt: session.rows.now(), append: false }));
  expect(screen.queryByText(/More rows are available/)).toBeNull();
  stop();
});

it('says that the rows could not be read instead of looking empty, and reads them again', async () => {
  signInAs();
  // Rows remembered from an earlier test would end the waiting, and the failure would not be
  // shown.
  databaseSnapshotCache.clear();
  const server = new FakeServer(makeRows(2), undefined, { view_type: 'list' });
  // The failure is raised where the fake server notes a query, so the read breaks off before any
  // rows come back.
  const reading = vi.spyOn(server.queries, 'push').mockImplementation(() => {
    throw new Error('Offline');
  });
  const { session, stop } = show(<StatusMessages hasLayout />, server);
  expect((await screen.findByRole('alert')).textContent).toContain('Unable to load');
  reading.mockRestore();
  await userEvent.click(screen.getByRole('button', { name: 'Retry loading pages' }));
  // The button does not wait for the read it starts, so the test has to look until both rows are
  // there.
  await vi.waitFor(() => expect(session.rows.getState().order).toHaveLength(2));
  expect(screen.queryByRole('alert')).toBeNull();
  stop();
});
