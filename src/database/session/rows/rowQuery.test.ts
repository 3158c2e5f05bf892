// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest';
import { resetAccountCaches } from '../../../core/accountCaches';
import { logger } from '../../../shared/logger';
import { databaseSnapshotCache } from '../../engine/rows/rowSync';
import type { ViewRecord } from '../stores/viewStore';
import { FakeServer, makeRows } from '../testing/fakeDatabase';

let close = () => {};
afterEach(() => close());

async function open(count: number, view: Partial<ViewRecord>) {
  resetAccountCaches();
  databaseSnapshotCache.clear();
  const server = new FakeServer(makeRows(count), undefined, view);
  const { session, start, stop } = server.open();
  close = stop;
  start();
  const settled = (expected: object) =>
    vi.waitFor(() => expect(session.paging.getState()).toMatchObject({ isLoadingMore: false, ...expected }), 20_000);
  await settled({ hasAnswer: true });
  const shownCount = () => session.display.getState().entries.filter(({ kind }) => kind === 'row').length;
  return { server, session, settled, shownCount, limits: () => server.queries.map(({ limit }) => limit) };
}

const GROUPED = { filter: [], sorts: [], groups: [{ property_id: 'missing' }] };

it.each<[string, number, Partial<ViewRecord>, number, number[], boolean]>([
  ['a table', 300, {}, 100, [100], true],
  ['a table with a sum', 300, { format: { table_calculations: { amount: 'sum' } } }, 100, [100, 5000], false],
  ['a chart', 5200, { view_type: 'chart' }, 5200, [100, 5000, 5000], false],
  ['a grouped table', 300, { query: GROUPED }, 300, [100, 5000], false],
  ['a board beyond the limit', 20_050, { view_type: 'board' }, 20_000, [100, 5000, 5000, 5000, 4900], true],
])('%s of %i rows loads what it needs', { timeout: 30_000 }, async (_name, count, view, shown, limits, hasMore) => {
  const opened = await open(count, view);
  expect([opened.shownCount(), opened.limits()]).toEqual([shown, limits]);
  expect(opened.session.paging.getState()).toMatchObject({ hasMore, limit: 100, isLoadingRest: false });
});

it('refreshes 5,000 rows in one request, and keeps the rows that did not change', async () => {
  const { server, session, limits } = await open(5000, { view_type: 'calendar' });
  const [before, entries] = [session.rows.getRows(), session.display.getState().entries];
  server.queries = [];
  server.rows = server.rows.map((row, index) => (index === 7 ? { ...row, properties: { amount: -1 } } : row));
  await session.actions.refreshLoadedRows();
  expect(limits()).toEqual([5000]);
  expect(session.rows.getRows().filter((row, index) => row !== before[index])).toMatchObject([{ id: 'row-7' }]);
  expect(session.display.getState().entries).toBe(entries);
});

it('never adds the rest of an old search to a new one, and offers the rest again after a failure', async () => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  const { server, session, settled, shownCount } = await open(1200, {});
  server.failure = new Error('Offline');
  session.views.setState(({ views }) => ({ views: views.map((view) => ({ ...view, view_type: 'board' })) }));
  await settled({ hasMore: true });
  expect(server.notices).toEqual(['Offline']);

  server.failure = null;
  server.held = [];
  const loading = session.actions.loadMoreRows();
  session.actions.search('Task 1');
  const [answer] = server.held;
  server.held = null;
  answer?.();
  await loading;
  await settled({ hasMore: false });
  expect(shownCount()).toBe(311);
});

it('loads the next rows when all loaded ones are deleted, and shows a failure as one', async () => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  const { server, session, settled, shownCount } = await open(250, {});
  const deleteShown = async () => {
    session.actions.selectAllRows();
    server.rows = server.rows.slice(shownCount());
    await session.actions.deleteSelectedRows();
  };
  await deleteShown();
  await vi.waitFor(() => expect(session.rows.getState().order[0]).toBe('row-100'));
  expect(shownCount()).toBe(100);

  const reading = vi.spyOn(server.queries, 'push').mockImplementation(() => {
    throw new Error('Offline');
  });
  await deleteShown();
  await settled({ hasAnswer: false, hasFailed: true });
  reading.mockRestore();
  await session.actions.retryRows();
  expect(shownCount()).toBe(50);

  // The last rows leave nothing to ask for.
  server.queries = [];
  await deleteShown();
  expect([shownCount(), server.queries]).toEqual([0, []]);
});
