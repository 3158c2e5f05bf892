// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { dequal } from 'dequal';
import { useMemo, useState } from 'react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { BackendClient } from '../../core/backend/BackendClient';
import { NotificationProvider } from '../../core/notices/NotificationProvider';
import { MentionService } from '../../data/comments/MentionService';
import type { DatabaseRow, PropertyType, PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import { withComputedValues } from '../engine/computed/computeValues';
import { ON_DEVICE } from '../engine/dates/calendar';
import { property as propertyOf } from '../engine/testing';
import { createEditActions } from '../session/cells/editActions';
import { createEditStore } from '../session/stores/editStore';
import { createRowStore } from '../session/stores/rowStore';
import { createSchemaStore } from '../session/stores/schemaStore';
import { previewTextOf } from '../views/cards/rowText';
import { DatabaseTableCell } from './DatabaseTableCell';
import { EditableCell } from './EditableCell';
import { phoneLinkOf } from './values/valueTexts';

/**
 * Two kinds of calls land here. Through Table it gets the new value alone; where a test passes it
 * as onUpdateCell it gets the row's id, the property's id and the value.
 */
const save = vi.fn();

/** A table of one row with one column, which edits and saves as the real one does. */
function Table({ property, start }: { property: SchemaProperty; start: PropertyValue }) {
  // The row is called "Trip" and the property "Price" unless a test names it, which is why fields
  // and buttons below are looked up as "Price on Trip".
  const id = property.property_id;
  const [value, setValue] = useState(start);
  const [isEditing, setEditing] = useState(false);
  // Made once and kept across a rerender, even with another property. An edit that is under way
  // survives the change, which the test of a changed type relies on.
  const actions = useMemo(() => {
    const edit = createEditStore();
    edit.subscribe((state) => setEditing(state.cell !== null));
    let stored: PropertyValue;
    const saveCell = async (_rowId: string, _id: string, next: PropertyValue) => {
      // Compares with the last saved value and not with `start`, so a cell that saves its
      // unchanged first value is still caught by `save`. An equal value saved twice in a row
      // reaches `save` once and counts as a success.
      if (stored !== undefined && dequal(next, stored)) return true;
      stored = next;
      save(next);
      setValue(next);
      return true;
    };
    return {
      ...createEditActions({ edit, rows: createRowStore(), schema: createSchemaStore(), saveCell }),
      saveCell,
      retryCell: async () => false,
    };
  }, []);
  const row: DatabaseRow = { id: 'row', properties: { title: 'Trip', [id]: value } };
  return (
    <NotificationProvider>
      <EditableCell
        row={row}
        property={property}
        isEditing={isEditing}
        databaseId="database"
        actions={actions}
        mark={undefined}
      />
      <button type="button">Elsewhere</button>
    </NotificationProvider>
  );
}

/**
 * A rerender of the same Table ignores a new `start`, as useState takes it only on the first
 * render; another start value needs cleanup() and a second show().
 */
const show = (type: PropertyType, start: PropertyValue = undefined, config = {}, name = 'Price') =>
  render(<Table property={propertyOf(name, type, config)} start={start} />);
/**
 * Clicking the button beside the cell moves the focus out of it, as a person does who goes on
 * elsewhere.
 */
const leave = () => userEvent.click(screen.getByRole('button', { name: 'Elsewhere' }));

// Clears the calls that were counted, so that each test can compare the whole list of saves.
beforeEach(() => save.mockReset());
// Takes the rendered cells out of the page; otherwise the next test would find two buttons called
// "Elsewhere".
afterEach(cleanup);

it.each<[string, PropertyType, PropertyValue, string, object?]>([
  ['a number with its currency', 'number', 1234.5, '$1,234.50', { format: 'dollar', precision: 2 }],
  ['progress beyond its end', 'number', 150, '100%', { format: 'progress_bar' }],
  ['a date', 'date', '2026-05-01', 'May 1, 2026'],
  ['a reminder beside its date', 'date', { start: '2026-05-01', reminder: 'at_time' }, 'May 1, 2026 At time of event'],
  ['an address of another scheme as text', 'url', 'ftp://files.example', 'ftp://files.example'],
  ['words in place of a telephone number', 'phone_number', 'ask Ann', 'ask Ann'],
  ['an option by its id', 'select', 'b', 'Beach', { options: [{ id: 'b', name: 'Beach', color: 'blue' }] }],
  [
    'people by name, mail address or id',
    'people',
    [{ name: 'Ann' }, { email: 'b@x.example' }, 'cy'],
    'Annb@x.examplecy',
  ],
  ['imported links by their names', 'relation', [{ title: 'One' }, 'Two'], 'OneTwo', { imported_static: true }],
  [
    'imported links up to their limit',
    'relation',
    ['A', 'B', 'C'],
    'A+2 more',
    { imported_static: true, relation_limit: 1 },
  ],
  ['a long imported rollup', 'rollup', [1, 2, 3, 4, 5], '1, 2 +3 more', { imported_static: true }],
  ['a rollup without a target', 'rollup', 1, 'Invalid config', { function: 'sum' }],
  ['a stored formula result', 'formula', 1.256, '1.26'],
  ['nothing', 'date', undefined, 'Empty'],
])('shows %s', (_name, type, value, text, config) => {
  // The first div holds the cell without the button beside it. As the whole text must be equal,
  // anything extra in the cell fails too.
  const { container } = show(type, value, config);
  expect(container.querySelector('div')?.textContent).toBe(text);
});

// The property turns from text into number while " pieces" is still unsaved. What was typed must
// be stored once and as the text it is, though "12 pieces" is no number.
it('saves what is being typed when its property becomes another type elsewhere', async () => {
  const { rerender } = show('text', '12');
  await userEvent.type(screen.getByRole('textbox'), ' pieces');
  rerender(<Table property={propertyOf('Price', 'number')} start="12" />);
  expect(save).toHaveBeenCalledExactlyOnceWith('12 pieces');
});

// The rollup has a function but neither a relation nor a property to read, so its message is a
// button that hands over the property itself.
it('leads from a half-finished rollup to its settings', async () => {
  const onEditProperty = vi.fn();
  const property = propertyOf('Total', 'rollup', { function: 'sum' });
  render(<DatabaseTableCell row={{ id: 'row', properties: {} }} property={property} onEditProperty={onEditProperty} />);
  await userEvent.click(screen.getByRole('button', { name: 'Invalid config' }));
  expect(onEditProperty).toHaveBeenCalledWith(property);
});

it('names the authors of related rows in a rollup, and on a card', async () => {
  const user = { id: 'ada-1815', email: 'ada@example.com' };
  // The user has a mail address and no name, so "ada" can only come from the part before the @.
  // The id "ada-1815" would not pass, as the text is matched in full.
  vi.spyOn(BackendClient.auth, 'getUser').mockResolvedValue({ data: { user }, error: null });
  const parts = propertyOf('Parts', 'relation', { database_id: 'parts' });
  const makers = propertyOf('Makers', 'rollup', {
    relation_property_id: 'Parts',
    rollup_property_id: 'Maker',
    function: 'show_unique',
  });
  // Both related rows have the same author; with show_unique the name stands there once, not as
  // "ada, ada".
  const related = ['leg', 'top'].map((id) => ({ id, properties: {}, created_by: user.id }));
  const source = {
    schemaOf: async () => [propertyOf('Maker', 'created_by')],
    hasDatabase: async () => true,
    linkedRows: async () => new Map([['desk', related]]),
  };
  const desk: DatabaseRow = { id: 'desk', properties: {} };
  // The fallback to `desk` only satisfies the type of an array element. A row without computed
  // values would not show the name, and the test would fail.
  const [row = desk] = await withComputedValues([desk], [makers], [parts, makers], { source, time: ON_DEVICE });
  render(<DatabaseTableCell row={row} property={makers} />);
  await screen.findByText('ada');
  // Comes after the name was found on the screen: previewTextOf returns its text at once and
  // cannot wait for a user to load.
  expect(previewTextOf(row, makers, 40)).toBe('ada');
});

// The address may still be shown as text; what counts is that no element with the role of a link
// is made from it.
it('shows no link that could run something', () => {
  show('url', 'javascript:alert(1)');
  expect(screen.queryByRole('link')).toBeNull();
});

// Ten digits get +1 in front, a number with its own plus keeps its country, and eleven digits stay
// without a plus. Text without digits gives an empty string, which means no link.
it.each([
  ['555 123-4567', 'tel:+15551234567'],
  ['+49 30 123', 'tel:+4930123'],
  ['12345678901', 'tel:12345678901'],
  ['none', ''],
])('calls %s', (text, href) => expect(phoneLinkOf(text)).toBe(href));

describe('typing', () => {
  it('saves a text when its cell is left, and nothing when it was not changed', async () => {
    // Starts from formatted text, since a save turns it into a plain string. Were it saved on a
    // mere visit, the bold type would be lost without any change by the user.
    show('text', [{ text: { content: 'By train' }, plain_text: 'By train', annotations: { bold: true } }]);
    const field = screen.getByRole('textbox', { name: 'Price on Trip' });
    await userEvent.click(field);
    await leave();
    expect(save).not.toHaveBeenCalled();
    await userEvent.type(field, ' at 9');
    // Typing alone must not save; the one call comes when the cell is left and holds the whole
    // text, not the part that was added.
    expect(save).not.toHaveBeenCalled();
    await leave();
    expect(save.mock.calls).toEqual([['By train at 9']]);
  });

  // Leaving after Escape is part of the check: the draft has to be gone, not just hidden, or the
  // blur would save "older".
  it('gives the old text back on Escape', async () => {
    show('text', 'old');
    const field = screen.getByRole('textbox');
    await userEvent.type(field, 'er{Escape}');
    expect(field).toHaveProperty('value', 'old');
    await leave();
    expect(save).not.toHaveBeenCalled();
  });

  // The 4 opens the editor and also replaces the 3, so 42 is saved and not 342. It arrives as a
  // number, although it was typed as text.
  it('starts with the first key, and rests on the cell after Enter', async () => {
    show('number', 3);
    await userEvent.tab();
    await userEvent.keyboard('42{Enter}');
    expect(save.mock.calls).toEqual([[42]]);
    expect(screen.getByRole('button', { name: 'Edit Price: 42' })).toBeTruthy();
  });

  // " more" was added to "one"; when "two" arrives, the addition is carried over to it. No
  // callback stores the draft here, so after the blur the cell falls back to the value of its row.
  it('joins what is typed with another value that arrives', async () => {
    const property = propertyOf('Note', 'text');
    const cell = (text: string) => (
      <DatabaseTableCell row={{ id: 'row', properties: { Note: text } }} property={property} isEditing />
    );
    const { rerender } = render(cell('one'));
    const field = screen.getByRole('textbox');
    await userEvent.type(field, ' more');
    rerender(cell('two'));
    expect(field).toHaveProperty('value', 'two more');
    // A blur called directly on the element is not wrapped by user-event, so act() makes React
    // finish its updates before the next check.
    act(() => field.blur());
    expect(field).toHaveProperty('value', 'two');
  });

  // A one-line input would strip the line break from its value, and the first edit would join both
  // lines.
  it('keeps the lines of a text', async () => {
    show('text', 'one\ntwo');
    await userEvent.type(screen.getByRole('textbox'), '!');
    await leave();
    expect(save.mock.calls).toEqual([['one\ntwo!']]);
  });
});

describe('dates', () => {
  // Month and day may be typed without zeros: 2026-6-7 is stored as 2026-06-07. The count guards
  // against Enter and the closing that follows both saving; Table swallows an equal repeat, so it
  // shows only saves that differ.
  it('saves a typed date once, with Enter', async () => {
    show('date', '2026-05-01');
    await userEvent.click(screen.getByRole('button', { name: /Edit Price/ }));
    await userEvent.keyboard('2026-6-7{Enter}');
    expect(save).toHaveBeenCalledTimes(1);
    expect(save.mock.lastCall?.[0].start).toBe('2026-06-07');
    expect(screen.getByText('June 7, 2026')).toBeTruthy();
  });

  it('drops a picked day on Escape, and saves it on leaving', async () => {
    show('date', '2026-05-01');
    // Picks without confirming: the day is clicked and the editor stays open, so that Escape and
    // leaving can be compared from the same state.
    const pick = async () => {
      await userEvent.click(screen.getByRole('button', { name: /Edit Price/ }));
      await userEvent.click(screen.getByRole('button', { name: '12' }));
    };
    await pick();
    await userEvent.keyboard('{Escape}');
    expect(save).not.toHaveBeenCalled();
    expect(screen.getByText('May 1, 2026')).toBeTruthy();
    await pick();
    await leave();
    // Lets a frame and a task after it go by, so that a save put off until then is included in the
    // count.
    await act(() => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve))));
    expect(save).toHaveBeenCalledTimes(1);
    expect(screen.getByText('May 12, 2026')).toBeTruthy();
  });

  // Enter opens the date, ArrowDown leads from the field to the days, ArrowRight goes from May 1
  // to May 2, and the second Enter chooses. Escape after that has nothing left to drop, unlike
  // after a mere click on a day.
  it('keeps a day on Escape that was chosen with Enter', async () => {
    show('date', '2026-05-01');
    await userEvent.tab();
    await userEvent.keyboard('{Enter}{ArrowDown}{ArrowRight}{Enter}{Escape}');
    expect(save.mock.calls).toMatchObject([[{ start: '2026-05-02' }]]);
    expect(screen.getByText('May 2, 2026')).toBeTruthy();
  });

  it('leads by Tab through all that an opened date offers, and on from one that is typed at once', async () => {
    show('date', '2026-05-01');
    const focused = () => document.activeElement?.textContent;
    const isOpen = () => screen.queryByRole('dialog') !== null;
    await userEvent.tab();
    await userEvent.keyboard('{Enter}{Tab}');
    expect(focused()).toContain('Add reminder');
    // Two steps back from the reminder reach the days, where the arrow moves from 1 to 2 and Enter
    // chooses it. The focus has to stay on that day.
    await userEvent.keyboard('{Shift>}{Tab}{Tab}{/Shift}{ArrowRight}{Enter}');
    expect(focused()).toBe('2');
    // Jumps to the last stop of the editor; Tab from there must reach the button after the cell
    // instead of starting over inside the dialog.
    act(() => screen.getByRole('button', { name: 'Today' }).focus());
    await userEvent.tab();
    expect(focused()).toBe('Elsewhere');
    // The focus moves at once but the dialog may close a little later, so the closing is waited
    // for.
    await vi.waitFor(() => expect(isOpen()).toBe(false));
    expect(save.mock.calls).toMatchObject([[{ start: '2026-05-02' }]]);

    // Shift+Tab returns to the cell, the first digit begins the edit, and one Tab both saves and
    // goes on, without passing the stops of an opened date.
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}2026-05-03{Tab}');
    expect(focused()).toBe('Elsewhere');
    await vi.waitFor(() => expect(isOpen()).toBe(false));
    expect(save.mock.lastCall).toMatchObject([{ start: '2026-05-03' }]);
  });

  // The second value is built from local time, 3 PM on May 1, and so reads the same in every time
  // zone. Months count from 0, which makes 4 May. The name ends in a space, so an untrimmed "Due"
  // is covered as well.
  it.each([
    ['2026-05-01', 'May 1, 2026'],
    [new Date(2026, 4, 1, 15).toISOString(), 'May 1, 2026 3:00:00 PM'],
  ])('shows the time of a due date that has one: %s', (value, text) => {
    show('date', value, {}, 'Due ');
    expect(screen.getByText(text)).toBeTruthy();
  });

  // Starts without a value: the typed day must be stored as a plain day, with no time of day added
  // to it.
  it('stores the day that was picked for a due date', async () => {
    show('date', undefined, {}, 'Due');
    await userEvent.tab();
    await userEvent.keyboard('{Enter}2026-05-03{Enter}');
    await vi.waitFor(() => expect(save.mock.lastCall).toMatchObject([{ start: '2026-05-03' }]));
  });

  // A day without a time counts from midnight, so choosing PM alone makes it noon. It is stored as
  // the moment of local noon, written in UTC.
  it('gives a due date a time when one is chosen', async () => {
    show('date', '2026-05-01', {}, 'Due');
    await userEvent.tab();
    await userEvent.keyboard('{Enter}');
    await userEvent.click(screen.getByRole('option', { name: 'PM' }));
    await userEvent.keyboard('{Enter}');
    expect(save.mock.lastCall).toMatchObject([{ start: new Date(2026, 4, 1, 12).toISOString() }]);
    expect(screen.getByText('May 1, 2026 12:00:00 PM')).toBeTruthy();
  });
});

// An empty list is not null, so rowNameOf stays with it and gets no text from it; the row has no
// title of its own either, which leaves "Untitled".
it('calls a row without a title "Untitled" in the names of its cells, not by its id', () => {
  const people = propertyOf('Guests', 'people');
  render(<DatabaseTableCell row={{ id: '9a3c267f', properties: { title: [] } }} property={people} />);
  expect(screen.getByRole('button', { name: 'Edit Guests on Untitled: Empty' })).toBeTruthy();
});

// "Price *" ends where an operand is due. With a schema at hand the cell evaluates it itself, and
// the fault must carry the same opening words as one from the formula engine.
it('names the fault of a formula as a retry does', () => {
  const property = propertyOf('Total', 'formula', { expression: 'Price *' });
  render(<DatabaseTableCell row={{ id: 'row', properties: {} }} property={property} schema={() => [property]} />);
  expect(
    screen.getByRole('img', { name: /^Formula error: Expression evaluation failed: Unexpected end/ }),
  ).toBeTruthy();
});

describe('values that are no text', () => {
  it.each<[PropertyType, PropertyValue]>([
    ['people', [{ id: 'ann', name: 'Ann' }]],
    ['files', [{ name: 'ticket.pdf', url: 'https://files.example/ticket.pdf' }]],
    ['relation', [{ id: 'r', title: 'One' }]],
    ['formula', 12],
    ['created_by', 'ann'],
    ['created_time', undefined],
  ])('never offers a text field for %s, even while the keyboard is on it', async (type, value) => {
    // `isEditing` is forced on, as when the keyboard rests on the cell. `save` stands in for both
    // callbacks, so neither a new value nor a blur may be reported.
    const property = propertyOf('Value', type);
    render(
      <NotificationProvider>
        <DatabaseTableCell
          row={{ id: 'row', properties: { Value: value } }}
          property={property}
          isEditing
          onUpdateCell={save}
          onCellBlur={save}
        />
        <button type="button">Elsewhere</button>
      </NotificationProvider>,
    );
    expect(screen.queryByRole('textbox')).toBeNull();
    await leave();
    expect(save).not.toHaveBeenCalled();
  });

  // The two halves depend on their order. The first loads Ben; in the second the request fails,
  // and he must still be found among the people known from before. "BEN@" matches his mail address
  // whatever the case, since his name has no @.
  it('chooses people from the workspace, also when the list cannot be loaded again', async () => {
    const ben = { id: 'ben', type: 'person' as const, title: 'Ben', icon: null, subtitle: 'ben@x.example' };
    vi.spyOn(MentionService, 'readPeople').mockResolvedValue([ben]);
    show('people', [{ id: 'ann', name: 'Ann' }]);
    await userEvent.click(screen.getByRole('button', { name: /Edit Price on Trip/ }));
    await userEvent.click(await screen.findByRole('option', { name: /Ben/ }));
    expect(save).toHaveBeenLastCalledWith([
      { id: 'ann', name: 'Ann' },
      { id: 'ben', name: 'Ben', email: 'ben@x.example' },
    ]);
    // Both halves render into the same page, so the first cell has to go before the second is
    // shown.
    cleanup();
    vi.spyOn(MentionService, 'readPeople').mockRejectedValue(new Error('Offline'));
    show('people', []);
    await userEvent.click(screen.getByRole('button', { name: /Edit Price on Trip/ }));
    await userEvent.type(screen.getByRole('textbox'), 'BEN@{Enter}');
    await vi.waitFor(() => expect(save).toHaveBeenLastCalledWith([{ id: 'ben', name: 'Ben', email: 'ben@x.example' }]));
  });

  // Tab must not wait for the search: the focus is already on the next button while the name is
  // looked up. A match is then saved after all, and a name that nobody has ends in a notice
  // instead of a silent loss.
  it.each([
    ['ben', [{ id: 'ben', name: 'Ben' }]],
    ['zoe', null],
  ])('goes on by Tab from the name "%s", before it is found', async (name, saved) => {
    const ben = { id: 'ben', type: 'person' as const, title: 'Ben', icon: null };
    vi.spyOn(MentionService, 'readPeople').mockImplementation(async (text) => (text === 'zoe' ? [] : [ben]));
    show('people', []);
    await userEvent.tab();
    await userEvent.keyboard(`${name}{Tab}`);
    expect(document.activeElement?.textContent).toBe('Elsewhere');
    if (saved) await vi.waitFor(() => expect(save.mock.calls).toEqual([[saved]]));
    else await screen.findByText(/^Nobody was added: "zoe"/);
  });

  // The workspace returns nobody, yet Ann is offered because she is already in the cell. Choosing
  // her removes her, and Bob stays in the form in which he was stored.
  it('takes away one of several people who are not in the workspace', async () => {
    vi.spyOn(MentionService, 'readPeople').mockResolvedValue([]);
    show('people', ['Ann', { name: 'Bob' }]);
    await userEvent.click(screen.getByRole('button', { name: /Edit Price on Trip/ }));
    await userEvent.click(await screen.findByRole('option', { name: 'Ann' }));
    expect(save).toHaveBeenLastCalledWith([{ name: 'Bob' }]);
  });

  // An option is stored by its id "b", so that renaming "Beach" leaves the rows alone. The button
  // counts on from its stored value, from 2 to 3.
  it('stores the id of a chosen option, and the click of a button', async () => {
    show('select', null, { options: [{ id: 'b', name: 'Beach', color: 'blue' }] });
    await userEvent.click(screen.getByRole('button', { name: /Price property/ }));
    await userEvent.click(screen.getByRole('option', { name: 'Beach' }));
    expect(save).toHaveBeenLastCalledWith('b');
    cleanup();
    show('button', { click_count: 2 });
    await userEvent.click(screen.getByRole('button', { name: 'Button' }));
    expect(save).toHaveBeenLastCalledWith(expect.objectContaining({ clicked: true, click_count: 3 }));
  });

  // The value of the action is text, but Hours is a number: "8" is saved as 8, under the id of
  // Hours and not that of the button. "all" cannot be converted, so a notice appears and nothing
  // is saved.
  it('sets another property by a button, in the form in which that one is stored, and says when it cannot', async () => {
    const button = (value: string) => {
      const action = { type: 'set_property', target_property_id: 'Hours', value };
      return (
        <DatabaseTableCell
          row={{ id: 'row', properties: {} }}
          property={propertyOf('Full day', 'button', { label: value, action })}
          schema={() => [propertyOf('Hours', 'number')]}
          onUpdateCell={save}
        />
      );
    };
    render(
      <NotificationProvider>
        {button('8')}
        {button('all')}
      </NotificationProvider>,
    );
    await userEvent.click(screen.getByRole('button', { name: '8' }));
    expect(save).toHaveBeenCalledWith('row', 'Hours', 8);
    // Keeps the one expected error out of the test output; later errors are printed as usual.
    vi.spyOn(console, 'error').mockImplementationOnce(() => {});
    await userEvent.click(screen.getByRole('button', { name: 'all' }));
    await screen.findByText(/^"all" is not a value for "Hours". Change the settings/);
    // Still the single call from the first button, so the refused value never got as far as the
    // callback.
    expect(save).toHaveBeenCalledTimes(1);
  });
});
