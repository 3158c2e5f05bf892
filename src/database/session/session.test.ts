// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { ApiError } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { signInAs } from '../../core/testing/signInAs';
import { RelationEngine } from '../../data/computed/RelationEngine';
import type { RelatedPage } from '../../data/computed/relationLists';
import type { SavedProperty } from '../../data/databases/databaseSchemas';
import { sendBeforeClosing } from '../../data/databases/rowWrites';
import { dispatchDatabaseRowSync, dispatchRowInserted } from '../../data/live/rowSyncEvents';
import type { DatabaseRow } from '../../shared/databaseTypes';
import { generateUuid } from '../../shared/ids';
import { logger } from '../../shared/logger';
import { databaseSnapshotCache } from '../engine/rows/rowSync';
import { normalizeSelectOptions } from '../engine/values/options';
import { extractTextFromRichText } from '../engine/values/text';
import { databaseNameOf } from './databaseBlock';
import { currentViewOf } from './stores/viewStore';
import { FakeServer, makeRows, property } from './testing/fakeDatabase';

// With the spy option the real functions keep running and their calls are merely recorded. The
// tests here still store through the real code, while the one about a closing window can read the
// last call of sendBeforeClosing. Vitest hoists this call above the imports, so it takes effect
// although it stands below them.
vi.mock('../../data/databases/rowWrites', { spy: true });

// Many tests make the server refuse or drop requests on purpose, and the errors logged for that
// would bury the test output. As the replacement does nothing, a logged error fails no test: a
// failure has to be asserted through notices, edit marks or returned values.
beforeEach(() => {
  vi.spyOn(logger, 'error').mockImplementation(() => {});
});

/**
 * Waits five milliseconds on a timer, so promise chains that need no longer timer of their own
 * have run when it resolves. It checks no condition. Where a step may take longer, such as a
 * search that is sent with a delay, the tests poll with vi.waitFor instead.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

/**
 * Opens a session as a signed-in user and resolves once the first rows have been answered. Unsaved
 * values are kept for each account, as a test further down shows, so the random default id stops
 * one test from finding the leftovers of another. Tests that open the same database twice as one
 * person pass the id or call server.open() themselves.
 */
async function openDatabase(server = new FakeServer(makeRows(5)), userId = generateUuid()) {
  signInAs(userId);
  // The snapshot cache outlives a session. Without this line a database opened by an earlier test
  // could supply rows before the server of this test has answered.
  databaseSnapshotCache.clear();
  const { session, start, stop } = server.open();
  start();
  await vi.waitFor(() => expect(session.paging.getState().hasAnswer).toBe(true));
  // Reads the value as the screen gets it, so a value that is still unsaved shows up here too. Its
  // partner `mark` reads the entry kept for an unsaved value and is undefined once nothing is left
  // to save. The tests need both to tell "shown" from "stored".
  const shown = (rowId: string, propertyId = 'amount') => session.rows.getRow(rowId)?.properties[propertyId];
  const mark = (rowId: string, propertyId = 'amount') => session.rows.getState().edits.get(rowId)?.[propertyId];
  // Typing takes two steps: the cell is opened, then an object shaped like an input event brings
  // the whole new text, not a single key. The text stays a draft afterwards. Nothing is sent until
  // the cell is left in some way.
  const type = (rowId: string, propertyId: string, text: string) => {
    session.actions.editCell(rowId, propertyId);
    session.actions.typeInCell({ target: { value: text } }, rowId, propertyId);
  };
  return { server, session, actions: session.actions, stop, shown, mark, type };
}

it('creates one first view for a database that a page shows twice', async () => {
  const server = new FakeServer(makeRows(1));
  server.views = [];
  // Each call of openDatabase runs without a pause up to its waitFor, so the second session has
  // started before the first has received an answer. Both therefore meet a server that has no
  // view, which is the race this test is about.
  const shown = await Promise.all([openDatabase(server), openDatabase(server)]);
  expect(server.views).toHaveLength(1);
  for (const { session, stop } of shown) {
    // Counting the views on the server is not enough. A session could still show a view of its own
    // that was never stored, so both are compared with the id of the stored one.
    expect(currentViewOf(session.views.getState())?.id).toBe(server.views[0]?.id);
    stop();
  }
});

it('selects and clears a range of rows, from the row that was toggled last', async () => {
  const { actions, session } = await openDatabase();
  // The expectations speak of places in this list, not of ids, because a range runs along the
  // order of the rows. `toggle` turns the selected ids back into places and sorts them as text,
  // which is right for the single digits used here.
  const ids = session.display.getState().accessibleIds;
  const toggle = (place: number, isSelected: boolean, isRange = false) => {
    actions.toggleRow(ids[place] ?? '', isSelected, { isRange });
    return [...session.selection.getState().selectedIds].map((id) => ids.indexOf(id)).sort();
  };
  // A range without an earlier toggle has no start, so just row 4 is taken. The next range runs
  // backwards from 4 to 1. That makes 1 the start, so clearing up to 2 removes 1 and 2 and leaves
  // 3 and 4. A plain toggle of 0 then adds that one row.
  expect(toggle(4, true, true)).toEqual([4]);
  expect(toggle(1, true, true)).toEqual([1, 2, 3, 4]);
  expect(toggle(2, false, true)).toEqual([3, 4]);
  expect(toggle(0, true)).toEqual([0, 3, 4]);
  actions.clearSelection();
  // Clearing must forget the start as well. If row 0 were still remembered as the last one
  // toggled, this range would select 0 to 3 instead of row 3 alone.
  expect(toggle(3, true, true)).toEqual([3]);
});

it('selects at once only the rows that are in sight, and not those of groups that are folded', async () => {
  const groups = [{ id: 'group', property_id: 'note', property: 'note', direction: 'asc' as const, order_index: 0 }];
  const rows = makeRows(5).map((row, place) => ({
    ...row,
    properties: { ...row.properties, note: place < 3 ? 'Open' : 'Done' },
  }));
  // Rows 0 to 2 fall into the group "Open" and rows 3 and 4 into "Done", which is stored as
  // folded. The first selection should therefore hold three of the five rows.
  const view = { query: { filter: [], sorts: [], groups }, format: { collapsed_group_keys: ['Done'] } };
  const { actions, session, stop } = await openDatabase(new FakeServer(rows, undefined, view));
  const selected = () => [...session.selection.getState().selectedIds].sort();
  actions.selectAllRows();
  expect(selected()).toEqual(['row-0', 'row-1', 'row-2']);
  // The same action works as a switch: when all rows in sight are selected already, it clears
  // them. The folded rows do not count for this, or the second call would select again instead of
  // clearing.
  actions.selectAllRows();
  expect(selected()).toEqual([]);
  // Unfolding is awaited, so the new format is in place before the next selection reads which rows
  // are in sight. The selection is empty at this point, and all five rows have to come from the
  // call that follows.
  await actions.queueViewFormatUpdate({ collapsed_group_keys: [] });
  actions.selectAllRows();
  expect(selected()).toHaveLength(5);
  stop();
});

it('selects no row any more that was deleted elsewhere or has left the view', async () => {
  const { server, session, actions, stop } = await openDatabase();
  for (const rowId of ['row-0', 'row-2', 'row-3']) actions.toggleRow(rowId, true);
  const selected = () => [...session.selection.getState().selectedIds];
  // The event alone must take row-2 out of the selection, with no new answer from the server. For
  // row-3 there is no event: it is just missing from the next answer. A selection that kept either
  // of them would let a later bulk action reach a row that nobody sees.
  dispatchDatabaseRowSync({ type: 'row-trashed', databaseId: 'db', rowId: 'row-2' });
  expect(selected()).toEqual(['row-0', 'row-3']);
  server.rows = server.rows.filter(({ id }) => id !== 'row-3');
  await actions.refreshLoadedRows();
  expect(selected()).toEqual(['row-0']);
  stop();
});

it('asks for the rows again when a property got another type, as the filter reads it otherwise then', async () => {
  const { server, session, actions, stop } = await openDatabase();
  // Both the schema and the rows are changed on the server behind the back of the session. The
  // session still holds five rows, so a count of four can only come from a new query, which the
  // saved property has to set off.
  server.schema = server.schema.map((one) => (one.property_id === 'note' ? property('note', 'checkbox') : one));
  server.rows = server.rows.slice(1);
  await actions.afterPropertySave({ property_id: 'note', name: 'note' } as SavedProperty, false);
  await vi.waitFor(() => expect(session.rows.getState().order).toHaveLength(4));
  stop();
});

it('shows all options that were added, in whatever order they are stored, and tells when a name was taken', async () => {
  const server = new FakeServer([], [property('title', 'title'), property('rank', 'select', 1)]);
  const { session, actions, stop } = await openDatabase(server);
  const names = () =>
    normalizeSelectOptions(session.schema.getState().byId.get('rank')?.property_config.options).map(({ name }) => name);
  const [low, high, taken] = ['Low', 'High', 'Urgent'].map((name) => ({ id: `option_${name}`, name, color: 'red' }));
  if (!low || !high || !taken) throw new Error('There are three options.');
  // Another window has stored an option named "Urgent" under an id of its own. The session has not
  // heard of it and is about to add an option with the same name.
  server.schema = [
    property('title', 'title'),
    property('rank', 'select', 1, { options: [{ ...taken, id: 'theirs' }] }),
  ];
  server.held = [];
  // Each call passes the list as its caller sees it and, as the last argument, the one option that
  // is new. The second list already contains "Low" although its save is not answered yet, so the
  // lists overlap and storing one over the other could lose an option.
  const saves = [
    actions.updatePropertyConfig('rank', { options: [low] }, low),
    actions.updatePropertyConfig('rank', { options: [low, high] }, high),
    actions.updatePropertyConfig('rank', { options: [low, high, taken] }, taken),
  ];
  await settled();
  const answers = server.held;
  server.held = null;
  // The answers are let go from last to first, with a pause after each, so the stored order
  // differs from the order of the calls. The refused "Urgent" comes first, then "High" is stored,
  // then "Low", which is why the names end as Urgent, High, Low.
  for (const answer of answers.toReversed()) {
    answer();
    await settled();
  }
  // A save that meets a taken name resolves to false and does not reject. The two others must not
  // be dragged down by it.
  expect(await Promise.all(saves)).toEqual([true, true, false]);
  await vi.waitFor(() => expect(names()).toEqual(['Urgent', 'High', 'Low']));
  stop();
});

it('shows the newest name while earlier ones are still being saved and announced, or when it fails the one before', async () => {
  const { server, session, actions, stop } = await openDatabase();
  const name = () => databaseNameOf(session.host.getState());
  const announce = (title: string) =>
    dispatchDatabaseRowSync({ type: 'database-updated', databaseId: 'db', properties: { title } });
  // Both titles are on their way before anything is answered. Letting go of the first and then
  // announcing it imitates the echo of this window's own save, which is older than what the user
  // sees and must not replace "Second".
  server.held = [];
  const saves = [actions.saveDatabaseTitle('First'), actions.saveDatabaseTitle('Second')];
  await settled();
  server.held.shift()?.();
  announce('First');
  await settled();
  expect(name()).toBe('Second');
  // The failure is set before the second request is let go, so it hits that one alone. The name
  // then falls back to "First", the last one that was stored, and not to the name the database had
  // at the beginning.
  server.failure = new Error('Refused');
  server.held.shift()?.();
  expect(await Promise.all(saves)).toEqual([true, false]);
  expect(name()).toBe('First');
  // No save is open any more, so an announced name is now taken at once. The same kind of event
  // was ignored a few steps above, and the open save makes the difference.
  announce('Theirs');
  expect(name()).toBe('Theirs');
  stop();
});

it('keeps what others write in the name while earlier words for it are on the way', async () => {
  const { server, session, actions, stop } = await openDatabase();
  const writeElsewhere = (title: string) => {
    server.block.title = title;
    dispatchDatabaseRowSync({ type: 'database-updated', databaseId: 'db', properties: { title } });
  };
  // This gives both sides the same starting text. From "Plan" this window goes on to "Plan A7" and
  // "Plan A7 new", while the other one puts "My " in front. Merged, that is "My Plan A7 new": the
  // words from both sides are kept and none appears twice.
  writeElsewhere('Plan');
  server.held = [];
  const saves = [actions.saveDatabaseTitle('Plan A7')];
  writeElsewhere('My Plan');
  saves.push(actions.saveDatabaseTitle('Plan A7 new'));
  // One answer is let go for each save. The pause comes first in each round so that the request
  // has time to arrive in `held`; with nothing there, the optional call would silently do nothing
  // and the saves would never finish.
  for (const _save of saves) {
    await settled();
    server.held.shift()?.();
  }
  await Promise.all(saves);
  expect(extractTextFromRichText(server.block.title)).toBe('My Plan A7 new');
  expect(databaseNameOf(session.host.getState())).toBe('My Plan A7 new');
  stop();
});

describe('editing a cell', () => {
  it('keeps what is typed beside the rows: Escape forgets it, leaving an untouched cell saves nothing', async () => {
    const { actions, shown, type, server, session } = await openDatabase();
    // The typed text belongs to the edit store and not to the rows, so the row goes on showing
    // "Note 1". That is what makes Escape cheap: dropping the draft is enough, and no row has to
    // be put back.
    type('row-1', 'note', 'half a sen');
    expect(shown('row-1', 'note')).toBe('Note 1');
    const key = { key: 'Escape', target: document.body, preventDefault() {}, stopPropagation() {} };
    actions.pressKeyInCell(key, 'row-1', 'note');
    // Ending the edit after Escape must find no draft. Otherwise the text that was just discarded
    // would be saved by the very act of leaving the cell.
    actions.endEdit('row-1', 'note');
    expect(session.edit.getState()).toMatchObject({ cell: null, draft: null });

    actions.editCell('row-1', 'title');
    actions.endEdit('row-1', 'title');
    await settled();
    // One check covers two cases: the edit dropped with Escape and the title cell that was opened
    // and left untouched. Comparing with an empty list shows that neither has sent anything.
    expect(server.saves).toEqual([]);

    type('row-1', 'note', 'a sentence');
    actions.endEdit('row-1', 'note');
    expect(shown('row-1', 'note')).toBe('a sentence');
    await settled();
    expect(server.saves).toEqual([{ rowId: 'row-1', propertyId: 'note', value: 'a sentence' }]);

    // Stored because the window seemed to close, and then discarded. What others have written in since stays.
    const [mine, longer] = ['a sentence of mine', 'a longer sentence of mine'];
    // In each entry the first value is what Escape must leave behind, and the rest are rounds of
    // typing and storing. Where typed and stored are equal, Escape brings back what was there
    // before that round. Where they differ, the stored text came from elsewhere and stays. The
    // last entry combines both: the second round is undone, but only as far as the text from
    // elsewhere.
    for (const [kept, ...saves] of [
      ['a sentence', { typed: mine, stored: mine }],
      [longer, { typed: mine, stored: longer }],
      [longer, { typed: mine, stored: longer }, { typed: `${longer}, too`, stored: `${longer}, too` }],
    ] as const) {
      for (const { typed, stored } of saves) {
        type('row-1', 'note', typed);
        // The page may be gone after this event, so the draft is stored although the cell is still
        // open. The saveCell after it either repeats that value or plays the part of a later
        // writer.
        window.dispatchEvent(new Event('pagehide'));
        await settled();
        await actions.saveCell('row-1', 'note', stored);
      }
      actions.pressKeyInCell(key, 'row-1', 'note');
      await settled();
      expect(shown('row-1', 'note')).toBe(kept);
      // Showing the old text again would not do, as the server has already received the draft. The
      // value that counts must also be the last one that was sent.
      expect(server.saves.at(-1)).toMatchObject({ value: kept });
    }
  });

  // Each case is a different way to leave a cell without ending the edit explicitly. They run
  // through different actions, so a new way of leaving a cell needs an entry here as well.
  it.each<[string, (opened: Awaited<ReturnType<typeof openDatabase>>) => void]>([
    ['another cell is clicked', ({ actions }) => actions.editCell('row-2', 'amount')],
    ['another cell is typed in', ({ type }) => type('row-2', 'note', 'more')],
    ['keys move on', ({ actions }) => actions.moveTo({ rowId: 'row-2', propertyId: 'note' })],
    ['its editor is unmounted', ({ actions }) => actions.saveDraft('row-1', 'note')],
    ['another page of rows is shown', ({ actions }) => actions.showPage(1)],
    ['the database is closed', ({ stop }) => stop()],
  ])('saves the draft when %s', async (_name, end) => {
    const opened = await openDatabase();
    opened.type('row-1', 'note', 'typed');
    end(opened);
    await settled();
    // The whole list is compared, so a draft that is saved twice fails as well as one that is
    // lost. Where the case itself has closed the database, the stop() below is a second one, and
    // it must be harmless.
    expect(opened.server.saves).toEqual([{ rowId: 'row-1', propertyId: 'note', value: 'typed' }]);
    opened.stop();
  });

  it('says so when its row is trashed elsewhere, and still saves what is typed', async () => {
    const { actions, type, server, session, stop } = await openDatabase();
    type('row-1', 'note', 'last words');
    // row-1 is announced as trashed twice with row-2 in between. There must be one notice all the
    // same: the repeated event adds none, and row-2 goes without a word because nobody is writing
    // in it.
    for (const rowId of ['row-1', 'row-2', 'row-1'])
      dispatchDatabaseRowSync({ type: 'row-trashed', databaseId: 'db', rowId });
    expect(server.notices).toEqual([expect.stringContaining('was moved to the trash')]);
    // Only the row that somebody writes in stays until it is left.
    expect(session.rows.getState().order).toEqual(['row-0', 'row-1', 'row-3', 'row-4']);
    actions.endEdit('row-1', 'note');
    await settled();
    expect(server.saves).toMatchObject([{ rowId: 'row-1', propertyId: 'note' }]);
    // Once the edit has ended, the reason to keep the row is gone. It leaves the list after its
    // text was sent, so the last words are not lost with it.
    expect(session.rows.getState().order).toEqual(['row-0', 'row-3', 'row-4']);
    stop();
  });

  it('says so too when only a refresh finds its row trashed, but not when the row has just left the view', async () => {
    const { actions, type, server, session, stop } = await openDatabase();
    type('row-1', 'note', 'last words');
    // The row is missing from the answer, but the server does not list it as trashed. It may just
    // have left the view, and a notice about the trash would be wrong. After the second refresh
    // the same absence has the other cause, and the notice has to come.
    server.rows = server.rows.filter(({ id }) => id !== 'row-1');
    await actions.refreshLoadedRows();
    await settled();
    expect(server.notices).toEqual([]);
    server.trashedIds = ['row-1'];
    await actions.refreshLoadedRows();
    await vi.waitFor(() => expect(server.notices).toEqual([expect.stringContaining('was moved to the trash')]));

    // The others need not wait until nobody writes.
    server.rows = server.rows.filter(({ id }) => id !== 'row-3');
    // row-3 is taken out at once although a cell in row-1 is still open. The open cell protects
    // its own row and does not hold up the removal of trashed rows elsewhere.
    server.trashedIds = ['row-1', 'row-3'];
    await actions.refreshLoadedRows();
    await vi.waitFor(() => expect(session.rows.getState().order).toEqual(['row-0', 'row-1', 'row-2', 'row-4']));
    stop();
  });

  it('guards an unsaved cell and sends it on reconnecting, unless another screen has replaced its value', async () => {
    // dispatchEvent returns false when a listener has cancelled a cancelable event. Cancelling
    // beforeunload is how a page makes the browser ask before leaving, so the negated result says
    // whether the user would be asked.
    const asksBeforeLeaving = () => !window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
    const { server, actions, type, stop } = await openDatabase();
    type('row-1', 'note', 'typed');
    expect(asksBeforeLeaving()).toBe(true);
    // fetch reports a lost connection as a TypeError. From here on two values fail in different
    // ways: the one for row-2 through saveCell, and the draft in row-1 when stop() closes the
    // database.
    server.failure = new TypeError('Failed to fetch');
    await actions.saveCell('row-2', 'note', 'replaced later');
    stop();
    await settled();
    // The session is closed, yet its values are still unsaved and would be lost with the window.
    // The guard must therefore not depend on an open database.
    expect(asksBeforeLeaving()).toBe(true);

    server.failure = null;
    // Two sessions are opened on the same database and just the second one is started. It has to
    // show the unsaved "typed", and the values must still go out once, not once for each session.
    server.open();
    const other = server.open();
    other.start();
    await vi.waitFor(() => expect(other.session.rows.getRow('row-1')?.properties.note).toBe('typed'));
    await other.session.actions.saveCell('row-2', 'note', 'newer');
    window.dispatchEvent(new Event('online'));
    await settled();
    // "replaced later" never reaches the server, because "newer" was saved for the same cell in
    // the meantime. Sending the old value after the reconnection would overwrite the newer one.
    expect(server.saves.map(({ value }) => value)).toEqual(['newer', 'typed']);
    expect(other.session.rows.getState().edits.size).toBe(0);
    expect(asksBeforeLeaving()).toBe(false);
    other.stop();
  });

  it('survives a refresh that began before the save and ends after it', async () => {
    const { server, actions, shown, mark } = await openDatabase();
    server.held = [];
    const refresh = actions.refreshLoadedRows();
    const [answerRefresh] = server.held;
    // A fresh array separates the two requests: the answer for the refresh was taken out above,
    // and the one for the save lands here. That way the save can be answered first although it was
    // sent later.
    server.held = [];
    const older = structuredClone(server.rows);
    const save = actions.saveCell('row-2', 'amount', 77);
    expect([shown('row-2'), mark('row-2')?.state]).toEqual([77, 'pending']);
    server.held[0]?.();
    server.held = null;
    expect(await save).toBe(true);
    const newer = server.rows;
    // The refresh is made to answer with the rows as they were before the save, which is what a
    // server would send that had read them earlier. The cell must keep 77 even though its mark is
    // already gone, so a finished save has to count for longer than its mark lives.
    server.rows = older;
    answerRefresh?.();
    await refresh;
    expect([shown('row-2'), mark('row-2')]).toEqual([77, undefined]);

    // The next one brings what another window wrote.
    server.rows = newer.map((row) =>
      row.id === 'row-2' ? { ...row, updated_at: 'later', properties: { ...row.properties, amount: 78 } } : row,
    );
    // This refresh begins after the save, so its answer is newer and 78 is taken. Protection that
    // never ended would hide the changes of other windows for good.
    await actions.refreshLoadedRows();
    expect(shown('row-2')).toBe(78);
  });

  it('marks what could not be saved, keeps the typed value, and sends it again', async () => {
    const { server, actions, shown, mark } = await openDatabase();
    server.failure = new Error('The disk is full');
    expect(await actions.saveCell('row-0', 'amount', 5)).toBe(false);
    expect(shown('row-0')).toBe(5);
    // A failed save keeps the value that was typed in the cell and puts the message of the error
    // beside it. The caller gets false, not an exception.
    expect(mark('row-0')).toMatchObject({ state: 'failed', value: 5, message: 'The disk is full' });

    server.failure = new TypeError('Failed to fetch');
    // With the browser reporting no connection, the mark reads "Offline" and the technical text of
    // the fetch error is left out. The newer value 6 also replaces the failed 5, as a cell has one
    // unsaved value at a time.
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
    await actions.saveCell('row-0', 'amount', 6);
    expect(mark('row-0')).toMatchObject({ value: 6, message: 'Offline' });

    server.failure = null;
    // A refresh neither sends the failed value nor drops it, even though the server works again
    // and answers with its own value. Only the retry below stores it and removes the mark.
    await actions.refreshLoadedRows();
    expect(mark('row-0')).toMatchObject({ value: 6 });
    expect(await actions.retryCell('row-0', 'amount')).toBe(true);
    expect([shown('row-0'), mark('row-0')]).toEqual([6, undefined]);
  });

  it('sends a value by itself that a full disk has refused, unless a dialog still holds it', async () => {
    const { server, actions, shown, mark } = await openDatabase();
    server.failure = Object.assign(new Error('The disk is full'), { status: 507 });
    expect(await actions.saveCell('row-0', 'amount', 5)).toBe(false);
    // A dialog that holds the value itself passes `isHeld`. Its failed save leaves no mark, and
    // the cell goes back to the stored 1. If the value were kept here too, it could be sent later
    // although the dialog is still deciding about it.
    expect(await actions.saveCell('row-1', 'amount', 6, { isHeld: true })).toBe(false);
    expect([mark('row-0')?.state, shown('row-1'), mark('row-1')]).toEqual(['failed', 1, undefined]);
    server.failure = null;
    window.dispatchEvent(new Event('online'));
    await settled();
    // The event sends what is marked. Row 0 gets its 5, while row 1 stays at 1 because the value
    // held by the dialog was never put aside for sending.
    expect([server.rows[0], server.rows[1]].map((row) => row?.properties.amount)).toEqual([5, 1]);
    expect(mark('row-0')).toBeUndefined();
  });

  it('shows the last of quick changes all along, and sends a repeated value once', async () => {
    const { server, actions, shown, mark } = await openDatabase();
    server.held = [];
    const saves = [1, 2, 2].map((value) => actions.saveCell('row-4', 'amount', value));
    // Three calls lead to two requests, as the second 2 joins the one that is already open for the
    // same value. All three promises still have to resolve.
    expect(server.held).toHaveLength(2);
    server.held[0]?.();
    await settled();
    // The answer for 1 arrives while 2 is still open. The cell must neither jump back to 1 nor
    // lose its pending mark.
    expect([shown('row-4'), mark('row-4')?.state]).toEqual([2, 'pending']);
    server.held[1]?.();
    await Promise.all(saves);
    expect([shown('row-4'), mark('row-4')]).toEqual([2, undefined]);
  });

  it('reaches a row that a search has taken from the loaded ones, as after a long upload', async () => {
    const { server, session, actions, mark } = await openDatabase();
    const shownRow = session.rows.getRow('row-1');
    // This imitates the answer to a search that does not contain row-1. The row was fetched
    // beforehand because getRow cannot find it afterwards, and saveCell gets it as `shownRow` to
    // know the row it writes to.
    session.rows.receive(server.rows.slice(2), { askedAt: session.rows.now() });
    expect(session.rows.getRow('row-1')).toBeUndefined();
    expect(await actions.saveCell('row-1', 'amount', 9, { shownRow })).toBe(true);
    expect([server.rows[1]?.properties.amount, mark('row-1')]).toEqual([9, undefined]);
  });
});

describe('a new row', () => {
  const titles = (server: FakeServer) => server.rows.map(({ properties }) => extractTextFromRichText(properties.title));

  it('is there to be written in before the server has it, and stays through a refresh', async () => {
    const { server, session, actions, shown } = await openDatabase();
    // Holding the creation alone lets the test look at the time in between. The row is shown under
    // its final id at once, with the cursor in its title, and every later request is answered
    // because `held` is emptied again below.
    server.held = [];
    const adding = actions.addDatabaseRow({ amount: 3 });
    const [create] = server.held;
    const id = session.rows.getState().order.at(-1) ?? '';
    expect(shown(id)).toBe(3);
    expect(session.edit.getState().cell).toEqual({ rowId: id, propertyId: 'title' });
    server.held = null;
    const saving = actions.saveCell(id, 'title', 'Milk');
    await actions.refreshLoadedRows();
    // The server does not know the sixth row yet, so its answer lacks it. The refresh must not
    // read that as a row that was removed.
    expect(session.rows.getState().order).toHaveLength(6);
    // The title has to wait for the creation, since there is no row on the server that could take
    // it. Once the creation is let go, both promises resolve and "Milk" is stored.
    expect(server.saves).toEqual([]);
    create?.();
    expect(await saving).toBe(true);
    expect(await adding).toMatchObject({ id });
    expect(titles(server).at(-1)).toBe('Milk');
  });

  it('gets its name sent behind it when the window closes while the server still stores it', async () => {
    const { server, session, actions, type } = await openDatabase();
    server.held = [];
    void actions.addDatabaseRow();
    const [create] = server.held;
    server.held = null;
    const id = session.edit.getState().cell?.rowId ?? '';
    type(id, 'title', 'Milk');
    actions.moveTo(null);
    await settled();
    expect(server.saves).toEqual([]);
    // Until now the name was waiting behind the creation. A closing window leaves no time for
    // that, so the name is handed to sendBeforeClosing while the row is still being stored. The
    // rich text is read as plain text for the comparison.
    window.dispatchEvent(new Event('pagehide'));
    await settled();
    const [rowId, change] = vi.mocked(sendBeforeClosing).mock.lastCall ?? [];
    expect([rowId, extractTextFromRichText(change?.values.title)]).toEqual([id, 'Milk']);
    create?.();
    await vi.waitFor(() => expect(titles(server).at(-1)).toBe('Milk'));
  });

  // Both failures count as passing: no connection, and an error 500 from the server. The rows are
  // kept for later in these cases. A plain refusal is treated differently, as the test further
  // down with "refused" shows: an empty new row disappears again.
  it.each([
    ['is away', new TypeError('Failed to fetch')],
    ['fails', new ApiError('Something went wrong on the server.', 500)],
  ])(
    'that was added while the server %s is stored in its turn later, also when it was left empty',
    async (_, failure) => {
      const { server, session, actions, mark, type } = await openDatabase();
      server.failure = failure;
      await actions.addDatabaseRow();
      const emptyId = session.edit.getState().cell?.rowId ?? '';
      actions.moveTo(null);
      await actions.addDatabaseRow();
      const id = session.edit.getState().cell?.rowId ?? '';
      type(id, 'title', 'Bread');
      actions.moveTo(null);
      // The row that was left empty gets a failed mark on its title too. Without one nothing would
      // show that it is still unsaved.
      for (const rowId of [emptyId, id]) await vi.waitFor(() => expect(mark(rowId, 'title')?.state).toBe('failed'));
      server.failure = null;
      expect(await actions.retryCell(id, 'title')).toBe(true);
      // The retry names the second row, but the first one is stored as well and before it.
      // Skipping the five original rows leaves the new ones in the order in which they were added.
      expect(titles(server).slice(5)).toEqual(['', 'Bread']);
    },
  );

  it('that is deleted before it could be sent just goes, and is never stored', async () => {
    const { server, session, actions } = await openDatabase();
    server.failure = new TypeError('Failed to fetch');
    await actions.addDatabaseRow({ title: 'One' });
    // The option keeps the cursor where it is while the second row is added. Both rows exist on
    // the screen alone, since the server cannot be reached.
    await actions.addDatabaseRow({ title: 'Two' }, { keepsCursor: true });
    const [one = '', two = ''] = session.rows.getState().order.slice(5);
    const { length } = server.notices;
    await actions.deleteRow(one);
    actions.toggleRow(two, true);
    await actions.deleteSelectedRows();
    expect(session.rows.getState().order).toHaveLength(5);
    // Only notices from after this point are compared. Deleting one unsent row says nothing, and
    // deleting the selection reports one row. When the connection returns, neither of the two
    // creations may still be waiting, so the server keeps its five rows.
    expect(server.notices.slice(length)).toEqual(['1 rows moved to trash successfully']);
    server.failure = null;
    window.dispatchEvent(new Event('online'));
    await settled();
    expect(server.rows).toHaveLength(5);
  });

  it('is copied once though the first answer got lost', async () => {
    // The repeated attempt comes after a wait, which fake timers let the test skip. With
    // shouldAdvanceTime the clock still moves along with real time, so the waitFor in openDatabase
    // does not hang.
    vi.useFakeTimers({ shouldAdvanceTime: true });
    const { server, session, actions } = await openDatabase();
    const [source] = session.rows.getRows();
    if (!source) throw new Error('There are rows.');
    server.losesAnswers = true;
    await actions.duplicateRow(source);
    expect(server.notices.map((notice) => notice.split('.')[0])).toEqual(['Failed to duplicate row']);
    server.losesAnswers = false;
    await vi.advanceTimersByTimeAsync(10_000);
    vi.useRealTimers();
    // The source and one copy carry this title. The server had already stored the copy whose
    // answer was lost, so the repeated request has to be recognised as the same one. A fresh copy
    // for each attempt would make three.
    expect(titles(server).filter((title) => title === 'Task 0')).toHaveLength(2);
    expect(session.rows.getState().edits.size).toBe(0);
  });

  it('keeps the name that was typed to open it, also when it could not be stored', async () => {
    const { server, session, actions, mark, stop } = await openDatabase();
    server.failure = new TypeError('Failed to fetch');
    await actions.addDatabaseRow();
    const id = session.edit.getState().cell?.rowId ?? '';
    actions.moveTo(null);
    // The row is opened while the server does not have it. If the focus is in a text area then,
    // the next line changes its text as a user would. No other step enters "Bread", so the mark
    // below proves that the session has read it from there.
    actions.openRow(undefined, session.rows.getRow(id) ?? { id, properties: {} });
    if (document.activeElement instanceof HTMLTextAreaElement) document.activeElement.value = 'Bread';
    await vi.waitFor(() => expect(mark(id, 'title')?.state).toBe('failed'));
    expect(extractTextFromRichText(mark(id, 'title')?.value)).toBe('Bread');
    expect(server.notices).toContain('Failed to add new row. Keep this window open, and the row is saved later.');
    expect(server.notices.at(-1)).toMatch(/^Could not open this row/);
    // The rest of the name is typed in its cell.
    expect(session.edit.getState().cell).toEqual({ rowId: id, propertyId: 'title' });
    stop();
  });

  it.each([true, false])('opens once it is stored, if that is still awaited: %s', async (isAwaited) => {
    const { server, session, actions, stop } = await openDatabase();
    const onRowClick = vi.fn();
    session.host.setState({ onRowClick });
    server.held = [];
    const adding = actions.addDatabaseRow({ title: 'Bread' });
    const id = session.rows.getState().order.at(-1) ?? '';
    // The row cannot be opened yet, because its creation is still held. The wish to open it has to
    // be remembered until the server has answered.
    actions.openRow(undefined, session.rows.getRow(id) ?? { id, properties: {} });
    const field = document.body.appendChild(document.createElement('input'));
    // Typing in another field shows that the user has gone on to something else. Opening the row
    // then would tear them away, so onRowClick must not be called even though the row is stored in
    // the end.
    if (!isAwaited) {
      field.focus();
      field.dispatchEvent(new InputEvent('input', { bubbles: true }));
    }
    const { held } = server;
    server.held = null;
    for (const answer of held) answer();
    await adding;
    expect(onRowClick).toHaveBeenCalledTimes(isAwaited ? 1 : 0);
    field.remove();
    stop();
  });

  it('goes again when it cannot be stored; one that was written in is kept until it can', async () => {
    const { server, session, actions, mark } = await openDatabase();
    // This is a refusal and not a lost connection. Nothing was written in the row, so it is taken
    // away again, the cursor with it, and the call resolves to undefined.
    server.failure = new Error('refused');
    expect(await actions.addDatabaseRow()).toBeUndefined();
    expect(server.notices).toContain('Failed to add new row');
    expect(session.rows.getState().order).toHaveLength(5);
    expect(session.edit.getState().cell).toBeNull();

    const adding = actions.addDatabaseRow();
    const id = session.rows.getState().order.at(-1) ?? '';
    // The title is saved before the creation has been refused. The row now holds something a user
    // has typed, so it stays with a failed mark. The retry below then has to create the row before
    // it can store the title.
    expect(await actions.saveCell(id, 'title', 'Bread')).toBe(false);
    await adding;
    expect(mark(id, 'title')).toMatchObject({ state: 'failed', message: 'refused' });
    server.failure = null;
    expect(await actions.retryCell(id, 'title')).toBe(true);
    expect(titles(server).at(-1)).toBe('Bread');
  });

  it('names the person of a filter by id, as the rows do', async () => {
    const ann = { id: 'ann', name: 'Ann' };
    // The filter stores just a name, while the rows hold objects with id and name. A new row has
    // to match the filter and also look like its neighbours, so it must get the whole object and
    // not the bare text.
    const filter = [{ property: 'owner', condition: 'contains_any', value: ['Ann'] }];
    const rows = [{ id: 'row-0', properties: { owner: [ann] } }];
    const schema = [property('title', 'title'), property('owner', 'people', 1)];
    const { actions, stop } = await openDatabase(
      new FakeServer(rows, schema, { query: { filter, sorts: [], groups: [] } }),
    );
    expect((await actions.addDatabaseRow())?.properties.owner).toEqual([ann]);
    stop();
  });

  it('leaves a status empty that a form has asked for', async () => {
    const status = (id: string) => property(id, 'status', 1, { options: [{ id: 'todo', name: 'To do' }] });
    const server = new FakeServer([], [property('title', 'title'), status('asked'), status('other')]);
    const { actions } = await openDatabase(server);
    const row = await actions.addDatabaseRow({ title: 'One' }, { isQuiet: true, askedIds: ['title', 'asked'] });
    expect(row?.properties).toEqual({ title: 'One', asked: null, other: 'todo' });
  });

  it('starts with the first status, also right after its database was opened', async () => {
    const status = property('status', 'status', 1, { options: [{ id: 'open', name: 'Open' }] });
    const server = new FakeServer([], [property('title', 'title'), status]);
    databaseSnapshotCache.clear();
    // The helper openDatabase would wait for the first answer, and the point here is to add a row
    // before it. The first status is known only from the schema, so the action has to wait for the
    // schema and not store a row without a status.
    const { session, start, stop } = server.open();
    start();
    await session.actions.addDatabaseRow();
    expect(server.rows).toMatchObject([{ properties: { status: 'open' } }]);
    stop();
  });
});

it('finds unsaved cells again after the database was left, but not for another account', async () => {
  const { server, actions, stop } = await openDatabase(undefined, 'ann');
  server.held = [];
  const save = actions.saveCell('row-3', 'amount', 12);
  // The database is closed while the save is still open. The session opened next is never started
  // and shows 12 all the same: the row comes from the snapshot and the value from the unsaved
  // edits.
  stop();
  const back = server.open().session;
  expect(back.rows.getRow('row-3')?.properties.amount).toBe(12);
  // The failure is set first and then the held request is let go, so a save begun in the closed
  // session fails. The mark has to appear in the session that is open now.
  server.failure = new Error('refused');
  server.held[0]?.();
  server.held = null;
  await save;
  expect(back.rows.getState().edits.get('row-3')?.amount).toMatchObject({ state: 'failed', value: 12 });

  server.failure = null;
  const other = await openDatabase(server, 'ben');
  expect(other.shown('row-3')).not.toBe(12);
  signInAs();
  other.stop();
  databaseSnapshotCache.clear();
  // With the account changed and the snapshots cleared, a session that was not started has no rows
  // to show. This proves that the earlier 12 did not remain in some place shared by everybody.
  expect(server.open().session.rows.getRows()).toEqual([]);
  // The server has never stored 12, so the value can only come from what was kept for this
  // account. It has to survive the visit of the other one.
  expect((await openDatabase(server, 'ann')).shown('row-3')).toBe(12);
});

describe('the rows of a view', () => {
  it('belong to the newest question: an overtaken answer changes nothing', async () => {
    const { server, session, actions } = await openDatabase();
    server.held = [];
    actions.search('Task 1');
    await vi.waitFor(() => expect(server.held).toHaveLength(1));
    actions.search('Task 2');
    await vi.waitFor(() => expect(server.held).toHaveLength(2));
    const [first, second] = server.held;
    // The answers come in the wrong order: "Task 2" first, then the overtaken "Task 1". The list
    // must stay with row-2. The logged query also shows that a new search starts at the first
    // page, with no cursor and a limit of 100.
    second?.();
    await settled();
    first?.();
    await settled();
    expect(session.rows.getState().order).toEqual(['row-2']);
    expect(server.queries.at(-1)).toMatchObject({ search: 'Task 2', sorts: [], groups: [], cursor: null, limit: 100 });
  });

  it('are known to be those of an earlier question until the newest one is answered', async () => {
    const { server, session, actions } = await openDatabase();
    const isOutdated = () => session.paging.getState().isOutdated;
    expect(isOutdated()).toBe(false);
    server.held = [];
    actions.search('Task 1');
    // The rows count as outdated from the moment the question changes, before its request is even
    // sent. Waiting for the request would leave a gap in which old rows pass as the answer.
    expect(isOutdated()).toBe(true);
    await vi.waitFor(() => expect(server.held).toHaveLength(1));
    actions.search('Task 2');
    server.held[0]?.();
    await settled();
    // What has arrived answers a question that was replaced in the meantime. It must not clear the
    // flag, as the rows for "Task 2" are still missing.
    expect(isOutdated()).toBe(true);
    server.held = null;
    server.failure = new Error('Offline');
    // A failure does not make the old rows current, so both flags stand together. Only the
    // successful retry clears them, and it clears both.
    await vi.waitFor(() => expect(session.paging.getState()).toMatchObject({ isOutdated: true, hasFailed: true }));
    server.failure = null;
    await actions.retryRows();
    expect(session.paging.getState()).toMatchObject({ isOutdated: false, hasFailed: false });
  });

  it('come in pages, and a refresh asks for as many as are loaded', async () => {
    const { server, session, actions } = await openDatabase(new FakeServer(makeRows(250)));
    expect(session.paging.getState()).toMatchObject({ hasMore: true, totalCount: 250 });
    await actions.loadMoreRows();
    expect(session.rows.getState().order).toHaveLength(200);
    expect(session.display.getState().paging).toMatchObject({ enabled: true, start: 0, end: 100 });
    server.queries = [];
    const before = session.rows.getRows();
    await actions.refreshLoadedRows();
    // Two pages of 100 are loaded, and the refresh gets them in one query of 200 from the start.
    // Asking page by page could miss or repeat a row if the order changed in between.
    expect(server.queries.map(({ cursor, limit }) => [cursor, limit])).toEqual([[null, 200]]);
    // This compares the array itself and not its contents. An answer without changes must keep the
    // same array, so that code comparing by reference sees no reason to draw the rows again.
    expect(session.rows.getRows()).toBe(before);
  });

  it('leave a new row where it is filled in, and sort it once it is left', async () => {
    const sorts = [{ id: 'sort', property_id: 'title', property: 'title', direction: 'asc' as const, order_index: 0 }];
    const server = new FakeServer(makeRows(120), undefined, { query: { filter: [], sorts, groups: [] } });
    const { session, actions, stop } = await openDatabase(server);
    await actions.addDatabaseRow();
    const id = session.edit.getState().cell?.rowId ?? '';
    // The server now sorts the untitled row to the front. On the screen it stays behind the 100
    // loaded rows, at place 100, and the page shows 101 entries so that the row being filled in is
    // not cut off.
    server.rows = [...server.rows.slice(-1), ...server.rows.slice(0, -1)];
    await actions.refreshLoadedRows();
    expect(session.rows.getState().order.indexOf(id)).toBe(100);
    expect(session.display.getState().entries).toHaveLength(101);
    actions.endEdit(id, 'title');
    await settled();
    // Leaving the cell is what lets the row go to its sorted place. The row is not renamed here,
    // so the move does not depend on a changed value.
    expect(session.rows.getState().order[0]).toBe(id);
    stop();
  });

  it('keep a new row that the filter leaves out only until it is left', async () => {
    const filter = [{ property: 'amount', condition: 'greater_than', value: 2 }];
    const server = new FakeServer(makeRows(5), undefined, { query: { filter, sorts: [], groups: [] } });
    const { session, actions, stop } = await openDatabase(server);
    const row = await actions.addDatabaseRow();
    // Two refreshes are made because the row has to survive more than the first answer that lacks
    // it. The filter asks for an amount above 2, which rows 3 and 4 meet and the empty new row
    // does not.
    for (let count = 0; count < 2; count++) await actions.refreshLoadedRows();
    expect(session.rows.getState().order).toEqual(['row-3', 'row-4', row?.id]);
    actions.moveTo(null);
    await settled();
    expect(session.rows.getState().order).toEqual(['row-3', 'row-4']);
    stop();
  });

  // The first column is the reason given in the notice, and undefined means that no notice may
  // come. The first case fails the filter by its values, the second fails the search, and the
  // third has enough rows to push the new ones off the first page.
  it.each([
    ['the filter hides', 5, { note: 'Done' }, ''],
    ['the search hides', 5, { note: 'Note' }, 'Task 1'],
    ['another page of this view shows', 120, { note: 'Note' }, ''],
    [undefined, 5, { note: 'Note' }, ''],
  ])('tell of new ones that get out of sight: %s them', async (reason, count, values, search) => {
    const filter = [{ property: 'note', condition: 'contains', value: 'Note' }];
    const server = new FakeServer(makeRows(count), undefined, { query: { filter, sorts: [], groups: [] } });
    const { session, actions, stop } = await openDatabase(server);
    actions.search(search);
    await vi.waitFor(() => expect(session.paging.getState().isOutdated).toBe(false));
    await actions.loadAllRows();
    for (const title of ['Lamp', 'Shelf']) await actions.addDatabaseRow({ title, ...values });
    await actions.refreshLoadedRows();
    // While the cursor is still in the last new row, no notice appears even though a refresh has
    // run. The user can still see the row and may yet change it.
    expect(server.notices).toEqual([]);
    actions.moveTo(null);
    await settled();
    for (let times = 0; times < 2; times++) await actions.refreshLoadedRows();
    // Both rows are told of in one notice that names the last one and counts the other. The two
    // refreshes before it show that the notice is not repeated.
    expect(server.notices).toEqual(reason ? [`"Shelf" and 1 more were added, but ${reason} them.`] : []);
    stop();
  });

  it.each([
    ['is named at once', false, ['"Lamp" was added, but the filter hides it.']],
    // Its place was known, and what moves it now is somebody's wish.
    ['is left and renamed later', true, []],
  ])('tell of a new one once an answer knows its name: one that %s', async (_, isLeft, notices) => {
    const filter = [{ property: 'title', condition: 'contains', value: 'Task' }];
    const server = new FakeServer(makeRows(3), undefined, { query: { filter, sorts: [], groups: [] } });
    const { session, actions, type, stop } = await openDatabase(server);
    session.hiddenRows.isDrawn = true;
    // The first name matches the filter, so the row starts in sight. It is the new name "Lamp"
    // that hides it. In the first case the row was never left before, in the second it was left
    // once and had a known place.
    const id = (await actions.addDatabaseRow({ title: 'Task' }))?.id ?? '';
    await actions.refreshLoadedRows();
    if (isLeft) {
      actions.moveTo(null);
      await settled();
    }
    type(id, 'title', 'Lamp');
    server.held = [];
    actions.moveTo(null);
    await settled();
    // The new name has been sent but not answered, so the server cannot have judged it yet. A
    // notice at this point would be a guess about what the filter does.
    expect(server.notices).toEqual([]);
    for (const answer of server.held) answer();
    server.held = null;
    await settled();
    for (let times = 0; times < 2; times++) await actions.refreshLoadedRows();
    await settled();
    expect(session.rows.getState().order).not.toContain(id);
    expect(server.notices).toEqual(notices);
    stop();
  });

  it('tell of a new one that the filter hides also when the view is left at once, unless it was deleted meanwhile', async () => {
    const filter = [{ property: 'amount', condition: 'greater_than', value: 2 }];
    const server = new FakeServer(makeRows(5), undefined, { query: { filter, sorts: [], groups: [] } });
    const first = await openDatabase(server);
    const [, shelf] = [
      await first.actions.addDatabaseRow({ title: 'Lamp' }),
      await first.actions.addDatabaseRow({ title: 'Shelf' }),
    ];
    // The view is closed before it could tell anything, so the news has to wait for the next
    // session. One of the two rows is then trashed, which is why the notice speaks of "Lamp" alone
    // and does not count another.
    first.stop();
    server.trashedIds = [shelf?.id ?? ''];
    // The second round shows that the notice is given once and not at each opening. The list is
    // compared as a whole, so a repeated notice would fail it.
    for (let times = 0; times < 2; times++) {
      const again = server.open();
      again.start();
      await vi.waitFor(() => expect(again.session.rows.getState().order).toEqual(['row-3', 'row-4']));
      await settled();
      expect(server.notices).toEqual(['"Lamp" was added, but the filter hides it.']);
      again.stop();
    }
  });

  it('keep a new row whose value could not be saved', async () => {
    const filter = [{ property: 'amount', condition: 'greater_than', value: 2 }];
    const sorts = [{ id: 'sort', property_id: 'title', property: 'title', direction: 'asc' as const, order_index: 0 }];
    const server = new FakeServer(makeRows(5), undefined, { query: { filter, sorts, groups: [] } });
    const { session, actions, stop } = await openDatabase(server);
    const row = await actions.addDatabaseRow();
    server.failure = new TypeError('Failed to fetch');
    // With 7 the row would pass the filter, but the server never got the value and goes on leaving
    // the row out. Removing it would take the unsaved value out of sight, so the row stays
    // although its cell was left.
    await actions.saveCell(row?.id ?? '', 'amount', 7);
    server.failure = null;
    actions.moveTo(null);
    await new Promise((resolve) => setTimeout(resolve));
    for (let count = 0; count < 2; count++) await actions.refreshLoadedRows();
    expect(session.rows.getState().order).toContain(row?.id);
    stop();
  });

  it('lose one that the filter leaves out, but not while somebody types in it', async () => {
    const filter = [{ property: 'note', condition: 'contains', value: 'Note' }];
    const server = new FakeServer(makeRows(3), undefined, { query: { filter, sorts: [], groups: [] } });
    const { session, actions, type, stop } = await openDatabase(server);
    type('row-1', 'amount', '5');
    const asked = server.queries.length;
    // Both rows stop matching the filter, and the event repeats each change as another window
    // would announce it. The draft in the amount cell of row-1 stays open during all this.
    for (const rowId of ['row-0', 'row-1']) {
      await actions.saveCell(rowId, 'note', 'Done');
      const row = { databaseId: 'db', rowId, properties: { note: 'Done' }, updatedAt: new Date().toISOString() };
      dispatchDatabaseRowSync({ type: 'row-properties-updated', ...row });
    }
    await vi.waitFor(() => expect(server.queries.length).toBeGreaterThan(asked));
    await settled();
    // Both rows are still there, row-0 too, although the draft is in row-1. Waiting until the
    // query has really been sent makes sure that this is not just the state before the refresh.
    expect(session.rows.getState().order).toEqual(['row-0', 'row-1', 'row-2']);
    actions.moveTo(null);
    await settled();
    await actions.refreshLoadedRows();
    expect(session.rows.getState().order).toEqual(['row-2']);
    stop();
  });

  it('keep a new row in sight that comes behind those that are not loaded, and load no more of them for it', async () => {
    const { session, actions, stop } = await openDatabase(new FakeServer(makeRows(450)));
    await actions.loadMoreRows();
    const row = await actions.addDatabaseRow();
    // The row is checked twice, first while another of its cells is open and then after it was
    // left. The 200 loaded rows plus this one make 201. Loading up to its real place would fetch
    // the remaining 250 rows as well.
    for (const cell of [{ rowId: row?.id ?? '', propertyId: 'note' }, null]) {
      actions.moveTo(cell);
      for (let count = 0; count < 3; count++) await actions.refreshLoadedRows();
      expect(session.rows.getState().order).toHaveLength(201);
      expect(session.display.getState().entries.at(-1)?.id).toBe(row?.id);
    }
    stop();
  });

  it('change places at once, and go back when that cannot be stored', async () => {
    const { server, session, actions } = await openDatabase();
    const order = () => session.rows.getState().order.join(' ');
    // A row moved down lands behind its target: 0 goes after 2. A row moved up lands before its
    // target, as the second move shows with 4 going before 1.
    await actions.reorderRows('row-0', 'row-2');
    expect(order()).toBe('row-1 row-2 row-0 row-3 row-4');
    server.failure = new Error('refused');
    const move = actions.reorderRows('row-4', 'row-1');
    // The new order is read before the request is awaited, so it has to be shown at once. The
    // refusal restores the order after the first move, which was stored, and not the original one.
    expect(order()).toBe('row-4 row-1 row-2 row-0 row-3');
    await move;
    expect(order()).toBe('row-1 row-2 row-0 row-3 row-4');
    expect(server.notices).toContain('Failed to reorder rows');
  });

  it('follow a move in another window, and ask for nothing after one that is known', async () => {
    const { server, session, stop } = await openDatabase();
    const announce = (position: number) => {
      const updatedAt = '2026-01-02T00:00:00.000Z';
      const row = { databaseId: 'db', rowId: 'row-4', properties: {}, updatedAt, position };
      dispatchDatabaseRowSync({ type: 'row-properties-updated', ...row });
    };
    // The server order becomes 4 0 1 2 3, and row-4 gets the position that is announced next. The
    // event carries no properties, so the position is the one thing in it that can cause a
    // refresh.
    server.rows = [4, 0, 1, 2, 3].flatMap(
      (index) => ({ ...server.rows[index], ...(index === 4 && { position: 5 }) }) as DatabaseRow,
    );
    announce(5);
    await vi.waitFor(() => expect(session.rows.getState().order[0]).toBe('row-4'));
    const asked = server.queries.length;
    announce(5);
    // The wait is long so that a query sent with a delay would still be counted. The position in
    // the second event is already known, and asking again would only repeat the last answer.
    await new Promise((resolve) => setTimeout(resolve, 400));
    expect(server.queries).toHaveLength(asked);
    stop();
  });

  it('include one that could not be loaded, until the server answers', async () => {
    const { server, session, stop } = await openDatabase();
    server.failure = new Error('Away');
    // The row itself cannot be fetched, so the data in the event is all there is to show. The next
    // proper answer decides: it does not contain the row, and the row goes.
    dispatchRowInserted('db', { id: 'task', type: 'database_row', properties: { title: 'Buy milk' } });
    await settled();
    expect(session.rows.getRow('task')?.properties.title).toBe('Buy milk');
    server.failure = null;
    await session.actions.refreshLoadedRows();
    expect(session.rows.getRow('task')).toBeUndefined();
    stop();
  });

  it('stay where they were dropped while a slow server still answers with older orders', async () => {
    const { server, session, actions } = await openDatabase();
    const held: Array<() => void> = [];
    server.held = held;
    const order = () => session.rows.getState().order.join(' ').replaceAll('row-', '');
    const answerNext = async () => {
      held.shift()?.();
      await settled();
    };
    // From 0 1 2 3 4 the first move gives 1 2 0 3 4, the second 3 1 2 0 4 and the third 4 3 1 2 0.
    // The first request is on its way when the other two moves are made.
    const moves = [actions.reorderRows('row-0', 'row-2')];
    await settled();
    moves.push(actions.reorderRows('row-3', 'row-1'), actions.reorderRows('row-4', 'row-3'));
    expect(order()).toBe('4 3 1 2 0');
    const refresh = actions.refreshLoadedRows();
    await settled();
    // The first move, then the refresh: the server does not know the later moves yet. They follow in one request.
    for (let count = 0; count < 2; count++) {
      await answerNext();
      expect(order()).toBe('4 3 1 2 0');
    }
    await refresh;
    const late = actions.refreshLoadedRows();
    // Reversing the waiting requests lets the refresh overtake the moves, and the reversed rows
    // give it an order that nobody chose. As `held` is the same array the server uses, it has to
    // be reversed in place.
    held.reverse();
    server.rows = server.rows.toReversed();
    await answerNext();
    expect(order()).toBe('4 3 1 2 0');
    await answerNext();
    await Promise.all([...moves, late]);
    expect(
      server.rows
        .map(({ id }) => id)
        .join(' ')
        .replaceAll('row-', ''),
    ).toBe('4 3 1 2 0');
    // Nothing may be waiting at the end. A leftover request would mean that a move was sent again
    // after the server already had the final order.
    expect(held).toEqual([]);
  });
});

it('says that the properties could not be loaded until they are there, also while they are asked for again', async () => {
  const { server, session, actions, stop } = await openDatabase();
  const asked = () => {
    const { error, isRetrying } = session.schema.getState();
    return [error, isRetrying];
  };
  server.failure = new ApiError('Broken', 500);
  for (const repeat of [1, 2]) {
    const retry = actions.retryProperties();
    // The first retry follows a good load, so there is no error to show while it runs. During the
    // second one the old error must stay visible beside the retry flag, or the message would
    // flicker away and return.
    expect(asked()).toEqual([repeat === 1 ? null : 'Broken', true]);
    await retry;
    expect(asked()).toEqual(['Broken', false]);
  }
  server.failure = null;
  await actions.retryProperties();
  expect(asked()).toEqual([null, false]);
  stop();
});

it('keeps columns and settings as they were changed last while answers without the changes still arrive', async () => {
  const { server, session, actions, stop } = await openDatabase();
  const shown = () => [
    session.schema
      .getState()
      .properties.map(({ property_id }) => property_id)
      .join(' '),
    currentViewOf(session.views.getState())?.format.page_size,
  ];
  const held: Array<() => void> = [];
  server.held = held;
  // Another window's change makes this one ask for the columns and the views.
  dispatchDatabaseRowSync({ type: 'settings-changed', databaseId: 'db' });
  const [columns, view] = [
    actions.reorderSchemaProperties('note', 'amount'),
    actions.queueViewFormatUpdate({ page_size: 25 }),
  ];
  // Four requests are waiting: columns and views asked for by the event, then the two changes. The
  // first two are put aside as the stale ones, and the changes are answered before them.
  await vi.waitFor(() => expect(held).toHaveLength(4));
  const stale = held.splice(0, 2);
  const [oldSchema, oldViews] = structuredClone([server.schema, server.views]) as [
    typeof server.schema,
    typeof server.views,
  ];
  for (const release of held.splice(0)) release();
  await Promise.all([columns, view]);
  const [schema, views] = [server.schema, server.views];
  // The server is set back for a moment so that the stale requests are answered with the state
  // before the changes. It gets its new state back below, before the follow-up requests are
  // answered.
  [server.schema, server.views] = [oldSchema, oldViews];
  for (const release of stale) release();
  await settled();
  [server.schema, server.views] = [schema, views];
  // The session must keep the moved column and the page size of 25 although the last answers to
  // arrive had neither. The same check is repeated once the remaining requests have been answered
  // with the new state.
  expect(shown()).toEqual(['title note amount', 25]);
  server.held = null;
  for (const release of held.splice(0)) release();
  await settled();
  expect(shown()).toEqual(['title note amount', 25]);
  stop();
});

describe('the settings of a view', () => {
  const format = (session: Awaited<ReturnType<typeof openDatabase>>['session']) =>
    currentViewOf(session.views.getState())?.format;

  it('build on each other however fast they change', async () => {
    const { server, session, actions } = await openDatabase();
    server.held = [];
    void actions.queueViewFormatUpdate({ column_widths: { amount: 110 } });
    await settled();
    // The first change is still waiting for its answer when these arrive, and none of them is
    // awaited. Each has to build on the one before it and not on what the server has stored, or
    // the column width of 110 would be lost.
    void actions.setColumnCalculation('amount', 'sum');
    void actions.toggleProperty('note');
    void actions.toggleProperty('amount');
    const last = actions.queueViewFormatUpdate({ collapsed_group_keys: ['a'] });
    const whole = {
      column_widths: { amount: 110 },
      table_calculations: { amount: 'sum' },
      collapsed_group_keys: ['a'],
    };
    expect(format(session)).toEqual(whole);
    expect(currentViewOf(session.views.getState())?.visible_properties).toEqual(['title']);
    const [first] = server.held;
    server.held = null;
    first?.();
    await last;
    expect(server.views[0]).toMatchObject({ format: whole, visible_properties: ['title'] });
    expect(format(session)).toEqual(whole);
  });

  it('take over what another window has stored besides', async () => {
    const { server, session, actions } = await openDatabase();
    server.views = server.views.map((view) => ({ ...view, format: { row_height: 'tall' } }));
    await actions.queueViewFormatUpdate({ wrap_cells: true });
    // The other window's row height was never seen by this session. The change is added to what
    // the server has stored, so sending the whole local format would have wiped it out.
    expect(server.views[0]?.format).toEqual({ row_height: 'tall', wrap_cells: true });
    expect(format(session)).toEqual({ row_height: 'tall', wrap_cells: true });
  });

  it('return to what is stored when saving fails, and the change after them is kept', async () => {
    const { server, session, actions } = await openDatabase();
    server.failure = new Error('refused');
    await actions.queueViewFormatUpdate({ row_height: 'tall' });
    expect(format(session)).toEqual({});
    expect(server.notices).toContain('Error updating layout settings');
    server.failure = null;
    await actions.queueViewFormatUpdate({ wrap_cells: true });
    // The refused row height must not travel along with the next change. If it were still waiting
    // somewhere, it would be stored here although the user was told that it failed.
    expect(server.views[0]?.format).toEqual({ wrap_cells: true });
  });
});

describe('work on many rows', () => {
  it('duplicates and deletes the selected rows once, however often that is asked for meanwhile', async () => {
    const { server, session, actions, stop } = await openDatabase();
    const isBusy = () => session.selection.getState().isBusy;
    for (const act of [actions.duplicateSelectedRows, actions.deleteSelectedRows]) {
      actions.toggleRow('row-1', true);
      const held: Array<() => void> = [];
      server.held = held;
      // The action is called twice before anything is answered. It is also called without its
      // object, as a button handler would be, so it must not rely on `this`.
      const running = [act(), act()];
      await vi.waitFor(() => expect(held).not.toHaveLength(0));
      expect(isBusy()).toBe(true);
      server.held = null;
      for (const answer of held) answer();
      await Promise.all(running);
      expect(isBusy()).toBe(false);
    }
    // Five rows and one copy make six, as a second run would have added another copy. This fake
    // server records a deletion in trashedIds, so the deleted row does not lower the count.
    expect(server.rows).toHaveLength(6);
    expect(server.trashedIds).toEqual(['row-1']);
    stop();
  });

  it('shows the dates of a moved bar while an answer without them arrives, and the stored ones when it is refused', async () => {
    const { server, actions, shown, stop } = await openDatabase();
    const held: Array<() => void> = [];
    server.held = held;
    const move = actions.updateScheduledRowDates('row-1', { amount: 50 });
    await settled();
    const refresh = actions.refreshLoadedRows();
    await vi.waitFor(() => expect(held).toHaveLength(2));
    // Taking from the end answers the refresh before the move that was sent earlier. Its rows
    // still have the old value, and the bar must not jump back to it.
    held.pop()?.();
    await refresh;
    expect(shown('row-1')).toBe(50);
    server.held = null;
    held.pop()?.();
    await move;
    expect(shown('row-1')).toBe(50);
    server.lockedRowId = 'row-1';
    await expect(actions.updateScheduledRowDates('row-1', { amount: 60 })).rejects.toThrow('locked');
    // The refused 60 gives way to 50, the value stored by the first move. The caller also gets the
    // error, unlike with saveCell, which answers with false.
    expect(shown('row-1')).toBe(50);
    stop();
  });

  it('keeps the dates of bars that were moved without a connection, and stores the last ones', async () => {
    vi.useFakeTimers({ shouldAdvanceTime: true });
    const { server, actions, shown, stop } = await openDatabase();
    server.failure = new TypeError('Failed to fetch');
    const notice = 'Keep this window open, and your change is saved later.';
    const shifts = ['row-1', 'row-2'].map((rowId) => ({ rowId, propertyUpdates: { amount: 50 } }));
    const moves = [actions.shiftDependentRows(shifts)];
    await vi.waitFor(() => expect(server.notices).toEqual([`Failed to shift dependent tasks. ${notice}`]));
    // The second change for row-1 comes while the first is still unsent. Both are shown at once,
    // and after the connection returns the later 60 has to win for row-1 while row-2 keeps its 50.
    moves.push(actions.updateScheduledRowDates('row-1', { amount: 60 }));
    await vi.waitFor(() => expect(server.notices.at(-1)).toBe(`Failed to update scheduled dates. ${notice}`));
    expect([shown('row-1'), shown('row-2')]).toEqual([60, 50]);
    server.failure = null;
    await vi.advanceTimersByTimeAsync(10_000);
    vi.useRealTimers();
    await Promise.all(moves);
    expect(server.rows.slice(1, 3).map(({ properties }) => properties.amount)).toEqual([60, 50]);
    expect([shown('row-1'), shown('row-2')]).toEqual([60, 50]);
    stop();
  });

  it('undoes dates that were half stored, on the screen and on the server', async () => {
    const { server, session, actions } = await openDatabase();
    server.lockedRowId = 'row-2';
    const shifts = ['row-1', 'row-2'].map((rowId) => ({ rowId, propertyUpdates: { note: 'shifted' } }));
    // Only row-2 is locked, so row-1 could be stored on its own. Dates that depend on each other
    // must change together, and the caller gets the error while both notes return to their old
    // text in both places.
    await expect(actions.shiftDependentRows(shifts)).rejects.toThrow('locked');
    const notes = (rows: readonly DatabaseRow[]) => rows.slice(1, 3).map(({ properties }) => properties.note);
    expect(notes(server.rows)).toEqual(['Note 1', 'Note 2']);
    expect(notes(session.rows.getRows())).toEqual(['Note 1', 'Note 2']);
    expect(server.notices).toContain('Failed to shift dependent tasks');
  });

  it('duplicates a property in every row, not only in those that a search shows', async () => {
    const { server, session, actions } = await openDatabase();
    actions.search('Task 1');
    await vi.waitFor(() => expect(session.rows.getState().order).toHaveLength(1));
    // Creating the column is replaced, so the test is about the values alone. The screen holds a
    // single row after the search, yet the copy has to receive the values of all five, 0 to 4.
    vi.spyOn(session.host.getState().operations, 'addProperty').mockResolvedValue(property('copy', 'number', 3));
    await actions.duplicateProperty(property('amount', 'number', 1));
    expect(server.rows.map(({ properties }) => properties.copy)).toEqual([0, 1, 2, 3, 4]);
  });

  it('duplicates a relation with its links, and no property that a database has only once', async () => {
    const [row] = makeRows(1);
    const related = { value: [{ id: 'newer' }, { id: 'older' }] };
    const { server, session, actions } = await openDatabase(
      new FakeServer([{ ...row, computed: { project: related } } as DatabaseRow]),
    );
    const linkPages = vi.spyOn(RelationEngine, 'linkPages').mockResolvedValue(undefined);
    const addProperty = vi.spyOn(session.host.getState().operations, 'addProperty');
    addProperty.mockResolvedValue(property('copy', 'relation', 3));
    await actions.duplicateProperty(property('project', 'relation', 2));
    // The links are handed over in reverse, from the last in the list to the first. The list has
    // the newest one in front, so linking from the oldest on gives the copy the same order.
    expect(linkPages.mock.calls).toEqual([[row?.id, ['older', 'newer'], 'copy']]);
    const created = property('created', 'created_time', 4);
    // Here adding a property returns the very one that was to be copied, because the database may
    // have it just once. The action has to notice this by the result and say so, not report a
    // copy.
    addProperty.mockResolvedValue(created);
    await actions.duplicateProperty(created);
    expect(server.notices.slice(-2)).toEqual(['Property "project" duplicated', 'A database has "created" only once']);
  });

  it('links a row that is added to the group of a relation, and shows it there from the start', async () => {
    const links = { project: { value: [{ id: 'newer' }, { id: 'older' }] } };
    const { session, actions } = await openDatabase(
      new FakeServer(
        [],
        [
          property('title', 'title'),
          { ...property('project', 'relation', 1), property_config: { sub_item_role: 'children' } },
        ],
      ),
    );
    const linkNewRow = vi.spyOn(RelationEngine, 'linkNewRow').mockResolvedValue({ success: 2, failed: 0, errors: [] });
    const adding = actions.addDatabaseRow({}, { links });
    // The links are visible before the row is stored, so the row appears in its group right away.
    // They are then written from the oldest to the newest, as when a relation is duplicated.
    expect(session.rows.getRows()).toMatchObject([{ computed: links }]);
    const row = await adding;
    expect(row?.computed).toEqual(links);
    expect(linkNewRow.mock.calls).toEqual([[row?.id, ['older', 'newer'], 'project']]);
    if (row) await actions.duplicateRow(row);
    expect(session.rows.getRows()).toHaveLength(2);
    expect(linkNewRow, 'A copy leaves the sub-items where they are').toHaveBeenCalledTimes(1);

    linkNewRow.mockRejectedValue(new Error('refused'));
    // When linking fails, the row itself stays. It must then no longer claim the links that were
    // shown in advance, so its computed values are gone.
    expect((await actions.addDatabaseRow({}, { links }))?.computed).toBeUndefined();
  });

  it('links a new row to the one that the filter names, if only one is called that', async () => {
    const filter = [{ property: 'client', condition: 'equals', value: 'ada' }];
    const server = new FakeServer([], [property('title', 'title'), property('client', 'relation', 1)], {
      query: { filter, sorts: [], groups: [] },
    });
    const { actions } = await openDatabase(server);
    const linkNewRow = vi.spyOn(RelationEngine, 'linkNewRow').mockResolvedValue({ success: 1, failed: 0, errors: [] });
    const found = (...titles: string[]) => {
      const results = titles.map((title, index) => ({ id: `client-${index}`, title })) as RelatedPage[];
      const list = { results, hasMore: false, nextCursor: null, totalCount: 0 };
      vi.spyOn(RelationEngine, 'getAvailablePages').mockResolvedValue(list);
    };
    // One title merely begins with the letters of the filter value, and the other equals it apart
    // from the capital letter. The link goes to the second, so case is ignored but a partial match
    // is not enough.
    found('Adam', 'Ada');
    const row = await actions.addDatabaseRow();
    expect(linkNewRow.mock.calls).toEqual([[row?.id, ['client-1'], 'client']]);
    expect(row?.computed).toEqual({ client: { value: [{ id: 'client-1', name: 'Ada' }] } });
    // A relation is stored as a link and shown as a computed value. Writing it into the properties
    // too would leave a second copy that nobody keeps up to date.
    expect(server.rows[0]?.properties).not.toHaveProperty('client');
    // Two pages with the same title give no way to tell which one the filter means. The row is
    // then added without a link instead of taking the first.
    found('Ada', 'Ada');
    expect((await actions.addDatabaseRow())?.computed).toBeUndefined();
  });

  it('turns the names in a merged file into options, unless a column holds free text', async () => {
    const high = { id: 'option_high', name: 'High', color: 'red' };
    const { session, actions, server } = await openDatabase(
      new FakeServer(
        [],
        [
          property('title', 'title'),
          { ...property('rank', 'status', 1), property_config: { options: [high] } },
          property('tags', 'multi_select', 2),
          property('code', 'select', 3),
        ],
      ),
    );
    // These lines give the last column 100 more different values. So many distinct entries look
    // like free text, and the column gets no options at all, while its values are still stored as
    // they are.
    const more = Array.from({ length: 100 }, (_, index) => `More,,,c${index}`);
    const lines = ['title,rank,tags,code', 'Rent,high,"Home, home, Bills",x', 'Food,Low,Home,', ...more];
    await actions.mergeCsvIntoDatabase(new File([lines.join('\n')], 'plan.csv'));
    const optionsOf = (id: string) =>
      normalizeSelectOptions(session.schema.getState().byId.get(id)?.property_config.options);
    const names = ['rank', 'tags', 'code'].map((id) => optionsOf(id).map(({ name }) => name));
    // "high" finds the existing option despite its small letter, so "Low" is the only new one
    // there. "Home, home, Bills" becomes two options, since the repeated name differs in case
    // alone.
    expect(names).toEqual([['High', 'Low'], ['Home', 'Bills'], []]);
    expect(server.rows[0]?.properties).toMatchObject({ rank: high.id, tags: optionsOf('tags'), code: 'x' });
    expect(server.rows[1]?.properties.rank).toEqual(optionsOf('rank')[1]?.id);
  });

  it('merges a file without the default template when that was deleted elsewhere', async () => {
    const { session, actions, server } = await openDatabase();
    session.host.setState({ saved: { metadata: { default_template_id: 'gone' } } });
    await actions.mergeCsvIntoDatabase(new File(['title\nRent\n'], 'plan.csv'));
    expect(server.notices).toContain('Merged 1 row from CSV');
  });

  it('counts the rows that a merge may have stored when no reply arrives', async () => {
    const { actions, server } = await openDatabase();
    server.losesAnswers = true;
    await actions.mergeCsvIntoDatabase(new File(['title\nRent\nFood\n'], 'plan.csv'));
    // The server may have stored the rows before the answer was lost, and the session cannot know.
    // The message therefore says "up to 2" and does not claim that nothing happened.
    expect(server.notices.at(-1)).toMatch(/^Failed to merge CSV after up to 2 rows: The server cannot be reached/);
  });

  it('exports the rows of a merge that the screen does not show yet', async () => {
    const { actions, server } = await openDatabase();
    const files: Array<Blob | MediaSource> = [];
    // The export hands its file to the browser through an object URL, which is where the test can
    // catch it. push returns the new length, so each file also gets a URL of its own.
    vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => `blob:${files.push(file)}`);
    server.held = [];
    void actions.mergeCsvIntoDatabase(new File(['title\nRent\n'], 'plan.csv'));
    // The merge is answered, but the array stays in place, so requests sent after it keep waiting.
    // The screen has not received the new row when the export begins, and the export has to fetch
    // it for itself.
    await vi.waitFor(() => expect(server.held).toHaveLength(1));
    server.held.pop()?.();
    await vi.waitFor(() => expect(server.notices).toContain('Merged 1 row from CSV'));
    server.held = null;
    await actions.exportDatabaseView('csv');
    expect(files[0] instanceof Blob && (await files[0].text())).toContain('Rent');
  });

  it('exports the authors of related rows by name, and the id of an author without one', async () => {
    const user = { id: 'ada-1815', email: 'ada@example.com' };
    vi.spyOn(BackendClient.auth, 'getUser').mockResolvedValue({ data: { user }, error: null });
    const makers = { value: [user.id, 'somebody-else'], hasUserIds: true };
    const rows = makeRows(1).map((row) => ({ ...row, computed: { makers } }));
    const { actions } = await openDatabase(
      new FakeServer(rows, [property('title', 'title'), property('makers', 'rollup', 1)]),
    );
    const files: Array<Blob | MediaSource> = [];
    vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => `blob:${files.push(file)}`);
    await actions.exportDatabaseView('csv');
    // The signed-in user has no name, so the part of the address before the @ is shown. For the
    // other author nothing but the id is known. The quotes are there because the joined names
    // contain a comma.
    expect(files[0] instanceof Blob && (await files[0].text())).toContain('"ada, somebody-else"');
  });

  it('exports every row, not only the loaded ones, and merges a file line by line', async () => {
    const name = `_${'x'.repeat(200)}`;
    const { session, actions, server } = await openDatabase(new FakeServer(makeRows(230), undefined, { name }));
    const files: string[] = [];
    vi.spyOn(URL, 'createObjectURL').mockImplementation((file) => {
      if (file instanceof Blob) void file.text().then((text) => files.push(text));
      return 'blob:file';
    });
    await actions.exportDatabaseView('csv');
    // There is one header line and one line for each of the 230 rows, although a first load brings
    // 100. The text of the file is read asynchronously, so the list is polled until it has
    // arrived.
    await vi.waitFor(() => expect(files[0]?.trim().split('\n')).toHaveLength(231));
    expect(server.notices).toContain('Exported database-export.csv');
    await actions.exportDatabaseView('markdown');
    // The underscore in front is dropped and the long name is cut. The 177 letters and the ending
    // ".md" make 180 characters together.
    expect(server.notices.at(-1)).toBe(`Exported ${'x'.repeat(177)}.md`);

    await actions.mergeCsvIntoDatabase(new File(['title,amount,other\nRent,900,x\nFood,250,y\n'], 'plan.csv'));
    expect(server.notices).toContain('Merged 2 rows from CSV');
    // A column without a matching property is left out and named in a notice, while the rest of
    // the line is still imported. The merged rows also leave the cursor alone, unlike a row that
    // is added by hand.
    expect(server.notices).toContain('Columns not imported: other');
    expect(session.rows.getRows().slice(-2)).toMatchObject([
      { properties: { amount: 900 } },
      { properties: { amount: 250 } },
    ]);
    expect(session.edit.getState().cell).toBeNull();

    await actions.mergeCsvIntoDatabase(new File(['title,amount\nGas,a lot\nTax,\nFee,0\n'], 'plan.csv'));
    // Just "a lot" counts as unreadable. The empty amount of the second line is a value left out,
    // and the 0 of the third is a valid number. The title in brackets tells the user which row to
    // look at.
    expect(server.notices.at(-1)).toBe('Unreadable values left empty: 1 in amount (Gas)');
  });
});
