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

const SORTED = {
  filter: [],
  sorts: [{ id: 'sort', property_id: 'note', property: 'note', direction: 'asc' as const, order_index: 0 }],
  groups: [],
};

// One step every 25 ms; after the last the mouse rests.
it.each([
  ['at once beside a mouse that rests elsewhere', 'row page', 0, 400],
  ['at once after a touch', 'page touch', 0, 400],
  ['when a mouse that came to a row has had time to click', 'page row', 900, 1400],
  ['after two seconds at most, however long the mouse moves', 'row '.repeat(100), 1400, 2000],
  ['after as long when it is left late', `edit ${'row '.repeat(40)} leave ${'row '.repeat(100)}`, 2400, 3000],
])('a changed row goes to its place %s', async (_case, steps, earliest, latest) => {
  const { server, session } = await open(3, { query: SORTED });
  vi.useFakeTimers();
  document.body.innerHTML = '<article data-row-id="row-1"></article>';
  const take = (step: string | undefined) => {
    if (step === 'edit') session.actions.moveTo({ rowId: 'row-0', propertyId: 'note' });
    else if (step === 'leave') session.actions.moveTo(null);
    else if (step) {
      const target = step === 'page' ? document.body : document.querySelector('article');
      const pointerType = step === 'touch' ? 'touch' : 'mouse';
      target?.dispatchEvent(new PointerEvent('pointermove', { pointerType, bubbles: true }));
    }
  };
  const [first, ...others] = steps.trim().split(/ +/);
  take(first);
  server.rows = server.rows.toReversed();
  void session.actions.refreshLoadedRows();
  let waited = 0;
  for (; session.rows.getState().order[0] === 'row-0' && waited < 5000; waited += 25) {
    take(others.shift());
    await vi.advanceTimersByTimeAsync(25);
  }
  vi.useRealTimers();
  expect(waited).toBeGreaterThanOrEqual(earliest);
  expect(waited).toBeLessThanOrEqual(latest);
});

it.each([
  ['leaves the view a while after a choice by mouse', 'pointerdown', ['row-0', 'row-2', 'row-3']],
  ['stays after one by keyboard, from where Tab leads on', 'keydown', ['row-0', 'row-1', 'row-2']],
])('a row that its new value hides %s', async (_case, type, later) => {
  const { server, session } = await open(150, { query: SORTED });
  const firstRows = () => session.rows.getState().order.slice(0, 3);
  vi.useFakeTimers();
  document.body.innerHTML = '<article data-row-id="row-1"><button></button></article>';
  const button = document.querySelector('button');
  button?.focus();
  button?.dispatchEvent(new Event(type, { bubbles: true }));
  server.rows = server.rows.filter(({ id }) => id !== 'row-1');
  void session.actions.refreshLoadedRows();
  await vi.advanceTimersByTimeAsync(2500);
  const soon = firstRows();
  // The row that follows the loaded ones makes no second page.
  expect([session.rows.getState().order.length, session.display.getState().paging.enabled]).toEqual([101, false]);
  await vi.advanceTimersByTimeAsync(2500);
  vi.useRealTimers();
  expect([soon, firstRows()]).toEqual([['row-0', 'row-1', 'row-2'], later]);
});

it('drops a click that was meant for a row which has just moved from under the mouse', async () => {
  const { server, session } = await open(3, { query: SORTED });
  vi.useFakeTimers();
  document.body.innerHTML = '<article data-row-id="row-0"></article><article data-row-id="row-2"></article>';
  const send = (index: number, type: string) =>
    document
      .querySelectorAll('article')
      [index]?.dispatchEvent(new PointerEvent(type, { pointerType: 'mouse', bubbles: true, cancelable: true }));
  const onClick = vi.fn();
  document.body.addEventListener('click', onClick);
  const press = () => ['pointerdown', 'pointerup', 'click'].map((type) => send(1, type));
  send(0, 'pointermove');
  server.rows = server.rows.toReversed();
  void session.actions.refreshLoadedRows();
  while (session.rows.getState().order[0] === 'row-0') await vi.advanceTimersByTimeAsync(25);
  press();
  expect(onClick).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(400);
  press();
  expect(onClick).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});
