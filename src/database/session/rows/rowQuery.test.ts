// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest';
import { signInAs } from '../../../core/testing/signInAs';
import { logger } from '../../../shared/logger';
import { databaseSnapshotCache } from '../../engine/rows/rowSync';
import type { ViewRecord } from '../stores/viewStore';
import { FakeServer, makeRows } from '../testing/fakeDatabase';

/**
 * Holds a no-op until a case opens a session, so the hook below can run even when `open` fails
 * early.
 */
let close = () => {};
afterEach(() => close());

/**
 * Opens a session on a fake server holding `count` rows and resolves once the first answer is in
 * and nothing more is being loaded. Cases therefore start from a settled state, and `limits` lists
 * the size of each request sent since `server.queries` was last emptied.
 */
async function open(count: number, view: Partial<ViewRecord>) {
  signInAs('ann');
  // The cache is shared by the whole module and `runRowQuery` writes its rows there, so a case
  // could otherwise begin with the rows of the one before.
  databaseSnapshotCache.clear();
  const server = new FakeServer(makeRows(count), undefined, view);
  const { session, start, stop } = server.open();
  // Set before `start`, so that the session is stopped even if waiting for its first answer fails.
  close = stop;
  start();
  const settled = (expected: object) =>
    vi.waitFor(() => expect(session.paging.getState()).toMatchObject({ isLoadingMore: false, ...expected }), 20_000);
  await settled({ hasAnswer: true });
  // Entries may be of other kinds than rows, which must not be counted.
  const shownCount = () => session.display.getState().entries.filter(({ kind }) => kind === 'row').length;
  return { server, session, settled, shownCount, limits: () => server.queries.map(({ limit }) => limit) };
}

const GROUPED = { filter: [], sorts: [], groups: [{ property_id: 'missing' }] };

// Each entry gives the view, the rows shown, the limits requested and whether more remain. The
// first request asks for one page of 100; views that need all rows then ask for up to 5,000 at a
// time. The board stops at 20,000: after 100 + 3 × 5,000 = 15,100 rows, the last request asks for
// only 4,900, and 50 rows stay on the server.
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
  // Forgets the requests made while opening, so that only those of the refresh are counted. With
  // all 5,000 rows loaded, `reloadCount` gives 50 pages of 100, which fit into one request.
  server.queries = [];
  server.rows = server.rows.map((row, index) => (index === 7 ? { ...row, properties: { amount: -1 } } : row));
  await session.actions.refreshLoadedRows();
  expect(limits()).toEqual([5000]);
  // Compares by identity: an unchanged row must remain the same object, not merely an equal one.
  expect(session.rows.getRows().filter((row, index) => row !== before[index])).toMatchObject([{ id: 'row-7' }]);
  expect(session.display.getState().entries).toBe(entries);
});

it('never adds the rest of an old search to a new one, and offers the rest again after a failure', async () => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  const { server, session, settled, shownCount } = await open(1200, {});
  server.failure = new Error('Offline');
  // The view type changes but the query does not, so `follow` goes straight to `loadRest`, whose
  // request fails. The failure leaves `hasMore` and the cursor as they were, which lets
  // `loadMoreRows` try again below.
  session.views.setState(({ views }) => ({ views: views.map((view) => ({ ...view, view_type: 'board' })) }));
  await settled({ hasMore: true });
  expect(server.notices).toEqual(['Offline']);

  server.failure = null;
  server.held = [];
  // This request is held back while the search changes and is released only afterwards. Its rows
  // belong to the old query, so `canAppend` finds that `loadedQuery` differs from the current one
  // and asks for no more of them.
  const loading = session.actions.loadMoreRows();
  session.actions.search('Task 1');
  const [answer] = server.held;
  server.held = null;
  answer?.();
  await loading;
  await settled({ hasMore: false });
  // Of the numbers below 1,200, those starting with 1 are 1, 10 to 19, 100 to 199 and 1000 to
  // 1199: 1 + 10 + 100 + 200 = 311.
  expect(shownCount()).toBe(311);
});

it('puts a new row into its own place once that is loaded, so that it stands on one page only', async () => {
  const { session, shownCount } = await open(150, {});
  const added = await session.actions.addDatabaseRow({}, { keepsCursor: true });
  // The new row stands at index 100, right below the first page, which therefore shows 101 rows.
  // Once the other 50 are loaded it moves to index 150, and the second page shows 50 + 1.
  expect([session.rows.getState().order[100], shownCount()]).toEqual([added?.id, 101]);
  await session.actions.loadMoreRows();
  expect([session.rows.getState().order[150], shownCount()]).toEqual([added?.id, 100]);
  session.actions.showPage(1);
  expect(shownCount()).toBe(51);
});

it('loads the next rows when all loaded ones are deleted, and shows a failure as one', async () => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
  const { server, session, settled, shownCount } = await open(250, {});
  const deleteShown = async () => {
    session.actions.selectAllRows();
    // Cut before the deletion, while `shownCount` still tells how many rows are about to go.
    server.rows = server.rows.slice(shownCount());
    await session.actions.deleteSelectedRows();
  };
  await deleteShown();
  await vi.waitFor(() => expect(session.rows.getState().order[0]).toBe('row-100'));
  expect(shownCount()).toBe(100);

  // The fake server records each query in this array, so throwing here makes the request fail. The
  // spy sits on this very array and must be restored before another one replaces it.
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
  // The last answer said that there is no more, so `canAppend` keeps `replaceRemovedRows` from
  // sending a request.
  await deleteShown();
  expect([shownCount(), server.queries]).toEqual([0, []]);
});

const SORTED = {
  filter: [],
  sorts: [{ id: 'sort', property_id: 'note', property: 'note', direction: 'asc' as const, order_index: 0 }],
  groups: [],
};

/** Two rows with a list of choices each, the button for a new one, and a field outside the table. */
const PAGE = `
  <article data-row-id="row-0"><p data-property-id="note"><button id="first" aria-haspopup="listbox"></button></p></article>
  <article data-row-id="row-1"><p data-property-id="note"><button id="second" aria-haspopup="listbox"></button></p></article>
  <button id="new" data-adds-row></button><input id="field"><button id="choice"></button>`;

/** What hands do, such as "click first" or "key first second": a key that leads from one to the other. */
function take(step: string): void {
  const [action, id = '', next = id] = step.split(' ');
  // Steps without an id, such as "press" or "blur", act on the body, outside every row.
  const element = document.getElementById(id) ?? document.body;
  const send = (pointerType: string, ...types: string[]) => {
    for (const type of types) element.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType }));
  };
  if (action === 'hover') send('mouse', 'pointermove');
  if (action === 'press') send('mouse', 'pointerdown');
  if (action === 'tap') send('touch', 'pointerdown', 'pointerup');
  if (action === 'click') {
    send('mouse', 'pointerdown');
    // Dispatched events do not move the focus as a real press would, so it is moved by hand,
    // between press and release.
    element.focus();
    send('mouse', 'pointerup', 'click');
  }
  if (action === 'key' || action === 'escape') {
    const key = action === 'key' ? 'Enter' : 'Escape';
    element.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    document.getElementById(next)?.focus();
  }
  // An expanded button inside a row's property is what `findPopupOpener` looks for.
  if (action === 'open' || action === 'close') element.setAttribute('aria-expanded', String(action === 'open'));
  if (action === 'blur') {
    vi.spyOn(document, 'hasFocus').mockReturnValue(false);
    // The event bubbles to reach listeners on the document, while the active element stays the
    // same, as when a window loses the focus.
    document.activeElement?.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
  }
}

// Each entry names the steps taken before the refreshes and those that then let the new order in.
// An empty last step means that the order must not wait at all.
it.each([
  ['waits while a pointer is down', 'press', 'click field'],
  ['comes after a press on a scrollbar, whose end nobody tells', 'press', 'hover field'],
  ['waits until a finger has had its click', 'tap first', 'click field'],
  ['waits while somebody clicks from row to row', 'click first, click second', 'click field'],
  ['waits while keys lead from row to row', 'click first, key first second, key second first', 'escape first'],
  ['comes when somebody writes elsewhere', 'click first, key first second', 'key field'],
  [
    'waits beside an open list, and after a choice in it',
    'open first, click choice, close first, key first',
    'click field',
  ],
  ['waits while new rows are added one after the other', 'click new, add, key new', 'click field'],
  ['comes when somebody goes to another window', 'click first', 'blur'],
  ['comes at once beside a mouse that rests on a row', 'hover first', ''],
  ['comes at once where nobody works any more', 'click first, key first second, escape second', ''],
])('a new order %s, while values and new rows come at once', async (_case, working, leaving) => {
  const { server, session } = await open(3, { query: SORTED });
  document.body.innerHTML = PAGE;
  const run = async (steps: string) => {
    for (const step of steps.split(', ')) {
      if (step === 'add') void session.actions.addDatabaseRow({}, { keepsCursor: true });
      else take(step);
      // Gives timers without a delay, such as those that follow a change of focus, time to run
      // before the next step.
      await new Promise((resolve) => setTimeout(resolve, 1));
    }
  };
  // Keeps only the three original rows, so rows added by either side do not disturb the
  // comparison.
  const order = () => session.rows.getState().order.flatMap((id) => /^row-([0-2])/.exec(id)?.[1] ?? []);
  await run(working);
  server.rows = [...server.rows, { ...server.rows[0], id: 'row-new', properties: {} }];
  for (const note of ['new', 'newer', 'newest']) {
    // Three reversals, an odd number, leave the server's order turned round: 0, 1, 2, new becomes
    // new, 2, 1, 0. After two, a held order could not be told from a new one.
    server.rows = server.rows.toReversed().map((row) => ({ ...row, updated_at: note, properties: { note } }));
    await session.actions.refreshLoadedRows();
  }
  expect(session.rows.getRow('row-0')?.properties.note).toBe('newest');
  expect(order()).toEqual(leaving ? ['0', '1', '2'] : ['2', '1', '0']);
  // What a pointer is about to press must not move either.
  expect(session.rows.getState().order.includes('row-new')).toBe(!/^(press|tap)/.test(working));
  await run(leaving);
  expect(order()).toEqual(['2', '1', '0']);
  expect(session.rows.getState().order).toContain('row-new');
  // Brings back `document.hasFocus`, which the "blur" step replaces, before the next case runs.
  vi.restoreAllMocks();
  document.body.innerHTML = '';
});
