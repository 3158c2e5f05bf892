// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { NotificationProvider } from '../../../core/notices/NotificationProvider';
import { signInAs } from '../../../core/testing/signInAs';
import { ignoreStraySecondPresses } from '../../../kit/hand/secondPress';
import { property } from '../../engine/testing';
import { extractTextFromRichText } from '../../engine/values/text';
import { DatabaseSessionContext } from '../../session/session';
import { FakeServer, makeRows } from '../../session/testing/fakeDatabase';
import { DatabaseTable } from './DatabaseTable';

afterEach(() => {
  cleanup();
  signInAs('anna');
});

/**
 * The keys follow this order: left of `note` is `due`, and `note` is the last column, from which
 * Tab goes on past the row.
 */
const SCHEMA = [
  property('title', 'title'),
  property('amount', 'number'),
  property('due', 'date'),
  property('note', 'text'),
];

/** Where the keyboard is, and what the field there holds. */
function place(): string {
  // Reads the focus from the document and not from the session, so a step passes only if the
  // browser's focus has really moved.
  const { activeElement } = document;
  const cell = activeElement?.closest<HTMLElement>('td');
  const row = cell?.closest<HTMLElement>('tr')?.dataset.rowId ?? 'elsewhere';
  // A focused cell has no value and adds nothing, as in `row-1 amount`. A button has an empty one,
  // so the button below the rows reads as `elsewhere undefined ""`.
  const text = activeElement && 'value' in activeElement ? ` "${activeElement.value}"` : '';
  return `${row} ${cell?.dataset.propertyId}${text}`;
}

/**
 * Opens a session on the server and draws the table once its rows are there. The caller has to
 * call `stop` at the end.
 */
async function showTable(server: FakeServer) {
  const { session, start, stop } = server.open();
  await act(async () => {
    start();
    // The count is fixed: a server with more or fewer than three rows would let this wait run out.
    await vi.waitFor(() => expect(session.rows.getState().order).toHaveLength(3));
  });
  render(
    <DatabaseSessionContext value={session}>
      <DatabaseTable />
    </DatabaseSessionContext>,
    { wrapper: NotificationProvider },
  );
  return { session, stop };
}

it('leads through the cells by keys, which stay in a text for as long as they mean something there', async () => {
  // Two lines of text in row-2 give the up arrow a line to move to inside the field before it
  // leads out of it.
  const rows = makeRows(3).map((row) =>
    row.id === 'row-2' ? { ...row, properties: { ...row.properties, note: 'one\ntwo' } } : row,
  );
  const server = new FakeServer(rows, SCHEMA);
  const { session, stop } = await showTable(server);
  act(() => session.actions.moveTo({ rowId: 'row-1', propertyId: 'amount' }));
  // The focus follows the move with a delay, and keys pressed before it arrives would go to
  // another element.
  await vi.waitUntil(() => place() === 'row-1 amount');
  // Each step goes on from where the one before ended. In `a b{ArrowLeft}` the arrow only moves
  // the caret; after `{ArrowRight}` it is back at the end, and the down arrow leaves the single
  // line for row-2. Shift+Tab begins a run at `due`, but the left arrow after it clears the run,
  // so Enter after the 7 leads straight down to `amount` in row-2.
  const steps = [
    ['{ArrowRight}', 'row-1 due'],
    ['{ArrowRight}', 'row-1 note "Note 1"'],
    ['a b{ArrowLeft}', 'row-1 note "a b"'],
    ['{ArrowRight}{ArrowDown}', 'row-2 note "one\ntwo"'],
    ['{End}{F2}{ArrowUp}', 'row-2 note "one\ntwo"'],
    ['{Home}{ArrowUp}', 'row-1 note "a b"'],
    ['{Escape}', 'row-1 note'],
    ['{F2} c', 'row-1 note "a b c"'],
    ['{Escape}{Escape}', 'row-1 note'],
    ['{ArrowLeft}{Tab}', 'row-1 note "a b"'],
    ['{Shift>}{Tab}{/Shift}{ArrowLeft}7{Enter}', 'row-2 amount'],
    ['{Tab}', 'row-2 due'],
    ['2026-03-04{Enter}{Tab}', 'row-2 note "one\ntwo"'],
  ] as const;
  for (const [keys, expected] of steps) {
    await userEvent.keyboard(keys);
    // The keys are compared along with the place so that a failure shows which step it was.
    expect([keys, place()]).toEqual([keys, expected]);
  }
  // The list is exact: the ` c` that Escape discarded and the text of row-2 that was only passed
  // through must not be saved.
  await vi.waitFor(() =>
    expect(server.saves).toEqual([
      { rowId: 'row-1', propertyId: 'note', value: 'a b' },
      { rowId: 'row-1', propertyId: 'amount', value: 7 },
      { rowId: 'row-2', propertyId: 'due', value: expect.objectContaining({ start: '2026-03-04' }) },
    ]),
  );
  stop();
});

it('leads on by Tab to the next cell after Escape has closed what a value opened', async () => {
  const schema = [
    property('title', 'title'),
    property('stage', 'select'),
    property('done', 'checkbox'),
    property('due', 'date'),
    property('note', 'text'),
  ];
  const { stop } = await showTable(new FakeServer(makeRows(3), schema));
  // Starts on the button that opens the options of the select, so that the first Enter opens them.
  act(() => document.querySelector<HTMLElement>('[data-row-id="row-1"] [aria-haspopup="listbox"]')?.focus());
  // Escape has to leave the focus where Tab still finds its cell; if it fell back to the page, the
  // place would read `elsewhere`.
  const steps = [
    ['{Enter}{Escape}{Tab}', 'row-1 done'],
    [' {Escape}{Tab}', 'row-1 due'],
    ['{Enter}{Escape}{Tab}', 'row-1 note "Note 1"'],
  ] as const;
  for (const [keys, expected] of steps) {
    await userEvent.keyboard(keys);
    expect([keys, place()]).toEqual([keys, expected]);
  }
  stop();
});

it('edits a date that keys led to until its row is left', async () => {
  const { session, stop } = await showTable(new FakeServer(makeRows(3), SCHEMA));
  // Hangs directly on the body, outside the table, as a list opened by a cell would.
  const options = document.body.appendChild(document.createElement('button'));
  // Sits next to the table in the same parent. The focus here ends the edit, whereas the focus in
  // the button on the body keeps it.
  const search = document.querySelector('table')?.parentElement?.appendChild(document.createElement('input'));
  const cellOf = (rowId: string) => document.querySelector(`[data-row-id="${rowId}"] [data-property-id="due"]`);
  const click = (element: Element | null) => void (element && fireEvent.click(element));
  const cases: [string, () => void, isEdited: boolean][] = [
    ['a click in its row', () => click(cellOf('row-1')), true],
    ['a click on what the cell has opened', () => click(options), true],
    ['the focus there', () => options.focus(), true],
    ['a click in another row', () => click(cellOf('row-2')), false],
    ['a click on the page', () => click(document.body), false],
    ['the focus in the search', () => search?.focus(), false],
  ];
  for (const [name, leave, isEdited] of cases) {
    // Begins the edit anew for each case, since the cases that expect false have ended it.
    act(() => session.actions.moveTo({ rowId: 'row-1', propertyId: 'due' }));
    act(leave);
    expect([name, session.edit.getState().cell !== null]).toEqual([name, isEdited]);
  }
  // The cleanup after a test removes what was rendered, but not this button, which was added to
  // the body by hand.
  options.remove();
  stop();
});

it('ends at the last row, where Enter goes on in a text, and a name leads to what adds the next one', async () => {
  const { session, stop } = await showTable(new FakeServer(makeRows(3), SCHEMA));
  act(() => session.actions.moveTo({ rowId: 'row-1', propertyId: 'note' }));
  // Row-2 is the last row, so the second and third down arrow change nothing. Enter there keeps
  // the text and the caret, which is why `, two` is added to `one` and does not replace it. From
  // `amount` Enter stays in its cell, but from the name it goes to the button below the rows.
  const steps = [
    ['{ArrowDown}{ArrowDown}{ArrowDown}', 'row-2 note "Note 2"'],
    ['one{Enter}, two{Enter}', 'row-2 note "one, two"'],
    ['{Escape}{ArrowLeft}{ArrowLeft}7{Enter}{Enter}8{Enter}', 'row-2 amount'],
    ['{ArrowLeft}Sofa{Enter}', 'elsewhere undefined ""'],
  ] as const;
  for (const [keys, expected] of steps) {
    await userEvent.keyboard(keys);
    expect([keys, place()]).toEqual([keys, expected]);
  }
  // Enter has only moved the focus to that button; a row would be added by pressing it.
  expect(session.rows.getState().order).toHaveLength(3);
  stop();
});

it('adds a row with Tab past the last one, but leaves the table past a row that is still empty', async () => {
  const { session, stop } = await showTable(new FakeServer(makeRows(3), SCHEMA));
  // Presses Tab in the last column of whichever row is last at the time, and returns the number of
  // rows after a refresh.
  const tabFromLastCell = async () => {
    const rowId = session.rows.getState().order.at(-1) ?? '';
    act(() => session.actions.moveTo({ rowId, propertyId: 'note' }));
    await userEvent.keyboard('{Tab}');
    await act(() => session.actions.refreshLoadedRows());
    return session.rows.getState().order.length;
  };
  // Row-2 has a name, so Tab adds a fourth row. That one is untouched, so the second Tab adds none
  // and moves the focus to the button in the footer.
  expect(await tabFromLastCell()).toBe(4);
  expect(await tabFromLastCell()).toBe(4);
  expect(document.activeElement?.closest('tfoot')).toBeTruthy();

  const added = session.rows.getState().order.at(-1) ?? '';
  // The row still has no name. What lets Tab add a fifth one is that its `updated_at` no longer
  // equals its `created_at`, as isUntouchedRow compares them.
  await act(() => session.actions.saveCell(added, 'amount', 5));
  await act(() => session.actions.refreshLoadedRows());
  expect(await tabFromLastCell()).toBe(5);
  stop();
});

it('leads by Tab to the checkbox of a row, on the way in as on the way back', async () => {
  const { stop } = await showTable(new FakeServer(makeRows(3), SCHEMA));
  // This button is the last stop in the heading. Tab from it makes drawNextHandle mark the first
  // row of the body as hovered, so its handle and checkbox exist before the focus moves on.
  act(() => screen.getByRole('button', { name: 'Add a property' }).focus());
  const names: (string | null | undefined)[] = [];
  // Three steps forward and three back, so the last one must arrive at the button where the walk
  // began.
  for (const shift of [false, false, false, true, true, true]) {
    await userEvent.tab({ shift });
    names.push(document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent);
  }
  const [handle, checkbox, name] = ['Reorder row', 'Select Task 0', 'Task 0'];
  expect(names).toEqual([handle, checkbox, name, checkbox, handle, 'Add a property']);
  stop();
});

it('shows the tools of a name no longer than the focus is there, also after renaming', async () => {
  const { stop } = await showTable(new FakeServer(makeRows(3), SCHEMA));
  // The query returns an empty list when no such button is drawn, where a `getAllByRole` would
  // throw.
  const tools = () => screen.queryAllByRole('button', { name: /^Rename/ }).map(({ title }) => title);
  act(() => screen.getByRole('button', { name: 'Task 0' }).focus());
  await userEvent.tab();
  expect(tools()).toEqual(['Rename Task 0']);
  await userEvent.keyboard('{Enter}, later{Enter}');
  // Enter after the new name leads to the name of row-1, which opens as a field. No rename button
  // may be left, neither in the row that was renamed nor in the one arrived at.
  expect([tools(), place()]).toEqual([[], 'row-1 title "Task 1"']);
  stop();
});

it('takes no typing and moves no column on a locked page', async () => {
  const server = new FakeServer(makeRows(3), SCHEMA);
  const { session, stop } = await showTable(server);
  // Locks the page after the table is drawn, so the field is already there and has to refuse the
  // typing itself.
  session.host.setState({ isLocked: true });
  const note = screen.getByRole('textbox', { name: 'note on Task 0' });
  act(() => note.focus());
  await userEvent.keyboard('x{Enter}');
  // Calls the action directly, so that its own refusal is tested and not that of a control.
  await session.actions.moveProperty('note', 'up');
  expect(note).toHaveProperty('value', 'Note 0');
  expect(server.saves).toEqual([]);
  expect(server.notices).toEqual(['This page is read-only', 'This page is read-only']);
  stop();
});

it('leads past a collapsed group', async () => {
  // The notes differ from row to row, so each row is a group of its own, and collapsing `Note 1`
  // hides just row-1 between the other two.
  const groups = [{ id: 'g', property_id: 'note', property_type: 'text', direction: 'asc' }] as const;
  const view = { query: { filter: [], sorts: [], groups: [...groups] }, format: { collapsed_group_keys: ['Note 1'] } };
  const { session, stop } = await showTable(new FakeServer(makeRows(3), SCHEMA, view));
  act(() => session.actions.moveTo({ rowId: 'row-0', propertyId: 'amount' }));
  await userEvent.keyboard('{ArrowDown}');
  expect(place()).toBe('row-2 amount');
  stop();
});

it('takes the names of new rows one after the other, in the group in which the first was added', async () => {
  const groups = [{ id: 'g', property_id: 'note', property_type: 'text', direction: 'asc' }] as const;
  const view = { query: { filter: [], sorts: [], groups: [...groups] } };
  const { session, stop } = await showTable(new FakeServer(makeRows(3), SCHEMA, view));
  await userEvent.click(screen.getByRole('button', { name: 'New page in note: Note 1' }));
  // The second Enter after `Two` comes without a name. It must leave no nameless row behind, and
  // `Three` must still land in the same group.
  await userEvent.keyboard('One{Enter}Two{Enter}{Enter}Three{Enter}');
  // The three older rows come first, so the rest are the new ones in the order in which they were
  // added.
  const added = session.rows.getRows().slice(3);
  expect(added.map(({ properties }) => [extractTextFromRichText(properties.title), properties.note])).toEqual([
    ['One', 'Note 1'],
    ['Two', 'Note 1'],
    ['Three', 'Note 1'],
  ]);
  stop();
});

// Without groups the new row is the last one, which is enough for endsNewRow. In the group `Note
// 0` older rows follow, so it has to recognize the new row by `addedId`, or Enter would lead into
// one of them.
it.each([
  ['below the last row', 'New page', undefined],
  ['in a group above other rows', 'New page in note: Note 0', 'Note 0'],
])('begins a new row with Enter after the last value of a new one, %s', async (_, name, note) => {
  const groups = [{ id: 'g', property_id: 'note', property_type: 'text', direction: 'asc' }] as const;
  const view = { query: { filter: [], sorts: [], groups: note ? [...groups] : [] } };
  const { session, stop } = await showTable(new FakeServer(makeRows(3), SCHEMA, view));
  const read = () =>
    session.rows.getRows().map(({ properties }) => [extractTextFromRichText(properties.title), properties.amount]);
  // Read before the click, so that the comparison also shows that the older rows kept their names
  // and amounts.
  const older = read();
  await userEvent.click(screen.getByRole('button', { name }));
  // Tab out of the name begins a run at the title column. Enter after the amount finds that run
  // and starts another row, where a run begun in another column would lead back to its start.
  await userEvent.keyboard('One{Tab}1{Enter}Two{Tab}2{Enter}Three{Tab}3{Enter}');
  await vi.waitFor(() => expect(read()).toEqual([...older, ['One', 1], ['Two', 2], ['Three', 3]]));
  stop();
});

it('gives the name of a new row the next words also after a double click', async () => {
  // Must be undone at the end of the test, or it would go on affecting presses in later ones.
  const stopIgnoring = ignoreStraySecondPresses();
  const { session, stop } = await showTable(new FakeServer(makeRows(3), SCHEMA));
  // Both presses share the button and the point, so that the second counts as part of a double
  // click.
  const pointer = { target: screen.getByRole('button', { name: 'New page' }), coords: { clientX: 5, clientY: 5 } };
  await userEvent.pointer([
    { keys: '[MouseLeft]', ...pointer },
    { keys: '[MouseLeft]', ...pointer },
  ]);
  await userEvent.keyboard('Sofas{Enter}');
  const added = session.rows.getRows().slice(3);
  // A single `Sofas` shows two things: the second press added no further row, and it did not take
  // the focus from the name.
  expect(added.map(({ properties }) => extractTextFromRichText(properties.title))).toEqual(['Sofas']);
  stop();
  stopIgnoring();
});
