// @vitest-environment happy-dom

import { cleanup, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { placePopover } from '../../../kit';
import type { PropertyType } from '../../../shared/databaseTypes';
import { property } from '../../engine/testing';
import { nextOptionColor } from '../../engine/values/options';
import { OptionPicker } from './OptionPicker';
import { optionDropdownPlacement, optionDropdownWidth } from './optionPlacement';
import { resolveSelectOption } from './optionValues';

/**
 * The id `c` is deliberate input for the creation test below, where a new option called C must not
 * end up under the id of C#.
 */
const DONE = { id: 'option_done', name: 'Done', color: 'green' };
const LATER = { id: 'option_later', name: 'Later', color: 'gray' };
const OPTIONS = [DONE, LATER, { id: 'c', name: 'C#', color: 'blue' }];

// The JSON case has no id, so it is found by name and yields the stored green, not the red in the
// text. `{Done` passes the first-character check, fails to parse and is then taken as a plain
// name. The option that is gone has an id, so no search by name follows and the value stands for
// itself.
describe('what a stored value means', () => {
  it.each([
    ['its id', 'option_done', DONE],
    ['its name in other letters', ' done ', DONE],
    ['the JSON text of an option', '{"name":"Done","color":"red"}', DONE],
    ['text that only looks like JSON', '{Done', { name: '{Done' }],
    ['an option that is gone', { id: 'x', name: 'Gone', color: 'red' }, { id: 'x', name: 'Gone', color: 'red' }],
    ['nothing', '', null],
  ])('%s', (_name, value, option) => expect(resolveSelectOption(value, OPTIONS)).toEqual(option));
});

it.each([
  [0, 'gray'],
  [5, 'blue'],
  [9, 'gray'],
])('colors the option after %i others %s', (count, color) => {
  // The same option repeated will do, as only the length of the list varies here: with nine others
  // the colors are back at the one for none.
  expect(nextOptionColor(Array.from({ length: count }, () => DONE))).toBe(color);
});

describe('the place of the list', () => {
  it.each([
    [1000, 300, 300],
    [1000, 100, 280],
    [250, 100, 234],
  ])('in a window %i wide, under a value %i wide, it is %i wide', (windowWidth, anchorWidth, width) => {
    // Traced: 300 lies within the limits of 280 and 320 and is kept, 100 is raised to 280, and a
    // window of 250 leaves 250 - 2 * 8 = 234, which wins over the minimum.
    expect(optionDropdownWidth(anchorWidth, windowWidth)).toBe(width);
  });
  // Below the value there are only 800 - 700 = 100 pixels, while the placement asks for min(260,
  // 400) - 8 = 252. Above it, the top is 676 less the gap of 4 and the height of 250, so 422.
  it('opens above a value near the lower edge', () => {
    const anchor = { top: 676, bottom: 700, left: 100, right: 300 };
    const place = placePopover(
      anchor,
      { width: 280, height: 250 },
      { width: 1000, height: 800 },
      optionDropdownPlacement(800),
    );
    expect(place).toMatchObject({ side: 'above', top: 422 });
  });
});

const onUpdate = vi.fn();
const onConfig = vi.fn(async () => true);

/**
 * Plays the table around the picker: it keeps what the picker reports and hands it back as props,
 * so that later steps of a test start from the stored state. Without `canManage` the database id
 * is null, which turns managing the options off.
 */
function Host({ type, start, canManage = true }: { type: PropertyType; start: unknown; canManage?: boolean }) {
  const [value, setValue] = useState(start);
  const [options, setOptions] = useState<unknown>(OPTIONS);
  // The extra `hint` shows whether a change of the options sends the other settings along.
  const [shown] = [property('Stage', type, { options, hint: 'kept' })];
  return (
    <OptionPicker
      property={shown}
      value={value}
      databaseId={canManage ? 'database' : null}
      onUpdate={(next) => {
        onUpdate(next);
        setValue(next);
      }}
      onPropertyConfigUpdate={async (id, config) => {
        // The mock is declared without parameters, so the cast is what lets it record the
        // arguments.
        const isStored = await onConfig(...([id, config] as unknown as []));
        // A refused list leaves the old options in the property, as a failed request would.
        if (isStored) setOptions(config.options);
        return isStored;
      }}
    />
  );
}

/**
 * Matched by its start, because the label goes on with the current value, as in `Stage property:
 * Later`.
 */
const open = () => userEvent.click(screen.getByRole('button', { name: /^Stage property/ }));
const choose = (name: string) => userEvent.click(screen.getByRole('option', { name }));
const press = (name: string) => userEvent.click(screen.getByRole('button', { name }));
/**
 * Types into whatever has the focus, so it also relies on the press moving the focus to the name
 * field.
 */
const create = async (name: string) => {
  await press('Create option');
  await userEvent.keyboard(`${name}{Enter}`);
};

describe('choosing', () => {
  afterEach(() => {
    cleanup();
    // Empties the recorded calls but keeps the implementations, so `onConfig` still answers true
    // in the next test.
    vi.clearAllMocks();
  });

  it('searches from the first key, goes down to the options, and gives the focus back', async () => {
    render(<Host type="select" start={null} />);
    await userEvent.tab();
    await userEvent.keyboard('la');
    const list = within(screen.getByRole('listbox', { name: 'Stage options' }));
    expect(list.getAllByRole('option').map((option) => option.textContent)).toEqual(['Later']);
    await userEvent.keyboard('{ArrowDown}{Enter}');
    expect(onUpdate).toHaveBeenLastCalledWith(LATER);
    expect(screen.queryByRole('listbox')).toBeNull();
    expect(document.activeElement?.getAttribute('aria-label')).toBe('Stage property: Later');
  });

  it.each([
    ['the first option that a search finds', 'la{ArrowDown}{Enter}', LATER],
    ['a new option where it finds none', 'new{ArrowDown}{Enter}{Enter}', expect.objectContaining({ name: 'new' })],
  ])('adds %s by the keyboard', async (_, keys, added) => {
    // The value starts as a bare id, yet the update holds the whole option, since the entries are
    // resolved before one is added.
    render(<Host type="multi_select" start={['option_done']} />);
    await userEvent.tab();
    await userEvent.keyboard(keys);
    expect(onUpdate).toHaveBeenLastCalledWith([DONE, added]);
  });

  // Comparing all the calls, not just the last, also proves that opening and moving about store
  // nothing.
  it.each([
    ['keeps the chosen option with Down and Enter', '{Enter}{ArrowDown}{Enter}', LATER],
    ['clears the value above the options', '{Enter}{ArrowDown}{Shift>}{Tab}{Tab}{/Shift}{Enter}', null],
  ])('%s right after opening', async (_, keys, expected) => {
    render(<Host type="status" start="option_later" />);
    await userEvent.tab();
    await userEvent.keyboard(keys);
    expect(onUpdate.mock.calls).toEqual([[expected]]);
  });

  // The value starts with Done. `la` leaves only Later, which is added; `e` is in both Done and
  // Later and is the name of neither, so nothing is added and the focus goes to Later, the one not
  // chosen yet.
  it.each([
    ['adds the only option that is left', 'la', [DONE, LATER], 'Elsewhere'],
    ['adds the one that is called so', 'later', [DONE, LATER], 'Elsewhere'],
    ['takes none away', 'done', null, 'Elsewhere'],
    ['changes nothing where nothing was typed', '{Enter}', null, 'Elsewhere'],
    ['leads to the first one that is not chosen where several are left', 'e', null, 'Later'],
    ['leads to a new one where none is left', 'new', null, 'Create option'],
  ])('Tab in the search %s', async (_, keys, saved, focused) => {
    // The second button gives Tab somewhere to go, which tells leaving the cell from staying in
    // its list.
    render(
      <>
        <Host type="multi_select" start={[DONE]} />
        <button type="button">Elsewhere</button>
      </>,
    );
    await userEvent.tab();
    await userEvent.keyboard(`${keys}{Tab}`);
    expect(onUpdate.mock.calls).toEqual(saved ? [[saved]] : []);
    expect(document.activeElement?.textContent).toBe(focused);
  });

  it('keeps the cross of the next tag under the pointer until that leaves', async () => {
    // happy-dom does no layout, so a width has to be faked for the tag to be held at; 43 is just a
    // number to recognize.
    vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(43);
    render(<Host type="multi_select" start={[DONE, LATER]} />);
    await press('Remove Done');
    const tag = screen.getByTitle('Later');
    expect(tag.style.width).toBe('43px');
    await userEvent.unhover(tag);
    expect(tag.style.width).toBe('');
    vi.restoreAllMocks();
  });

  // An Enter that landed on the cross of the next tag would remove Later as well and show up as a
  // second call.
  it('removes one tag, whatever is typed after a press on its cross', async () => {
    render(<Host type="multi_select" start={[DONE, LATER]} />);
    await press('Remove Done');
    await userEvent.keyboard('Other{Enter}');
    expect(onUpdate.mock.calls).toEqual([[[LATER]]]);
  });

  it('adds to several tags, takes one out again, and closes on Escape', async () => {
    render(<Host type="multi_select" start={['option_done']} />);
    await open();
    await choose('Later');
    expect(onUpdate).toHaveBeenLastCalledWith([DONE, LATER]);
    // A press on the trigger of an open list closes it, so each `open` here also relies on the
    // step before having closed the list.
    await open();
    // Later is chosen already. Creating it must leave it there, whereas a click on the option
    // would toggle it out.
    await create('later');
    expect(screen.getByRole('button', { name: 'Stage property: Done, Later' })).toBeTruthy();
    await open();
    await choose('Done');
    expect(onUpdate).toHaveBeenLastCalledWith([LATER]);
    await open();
    await userEvent.keyboard('{Escape}');
    expect(screen.queryByRole('listbox')).toBeNull();
  });

  // ` done ` is trimmed and found as Done, so no list is stored. C++ is the fourth option and gets
  // the color that follows three others. With C there are five options, and five different ids
  // prove that none was reused.
  it('creates an option once, whatever its letters, and never under the id of another', async () => {
    render(<Host type="select" start={null} />);
    await open();
    await create(' done ');
    expect(onUpdate).toHaveBeenLastCalledWith(DONE);
    expect(onConfig).not.toHaveBeenCalled();
    await open();
    await create('C++');
    expect(onUpdate).toHaveBeenLastCalledWith({
      id: expect.stringMatching(/^option_c_/),
      name: 'C++',
      color: 'yellow',
    });
    await open();
    await create('C');
    const [, config] = onConfig.mock.lastCall as unknown as [string, { options: Array<{ id: string }>; hint: string }];
    expect(new Set(config.options.map((option) => option.id)).size).toBe(5);
    expect(config.hint).toBe('kept');
  });

  it('deletes an option, which the server takes out of the rows', async () => {
    render(<Host type="select" start="option_done" />);
    await open();
    await press('Delete Done option');
    // The first press only asks; the list is stored after the second one confirms.
    expect(onConfig).not.toHaveBeenCalled();
    await press('Delete');
    expect(onConfig).toHaveBeenLastCalledWith('Stage', expect.objectContaining({ options: OPTIONS.slice(1) }));
    expect(onUpdate).not.toHaveBeenCalled();
  });

  // The new option is chosen at once with its id. When storing the list fails, a second update
  // replaces it by name and color alone, and in a multi-select the other entries stay.
  it.each<[PropertyType, unknown, unknown]>([
    ['select', 'option_done', { name: 'New', color: 'yellow' }],
    ['multi_select', [DONE], [DONE, { name: 'New', color: 'yellow' }]],
  ])('keeps a new option of a %s by its name when the list is not stored', async (type, start, kept) => {
    // The third argument of `setTimeout` is passed to `resolve`, so the answer is false after 20
    // ms, when the host has already taken the first update.
    onConfig.mockImplementationOnce(() => new Promise((resolve) => setTimeout(resolve, 20, false)));
    render(<Host type={type} start={start} />);
    await open();
    await create('New');
    await vi.waitFor(() => expect(onUpdate).toHaveBeenLastCalledWith(kept));
  });

  // Done goes from the first place to the second and then the third, and is then recolored there.
  // A step that started from an outdated list would lose one of the moves before it.
  it('builds quick changes of the list on one another', async () => {
    render(<Host type="select" start={null} />);
    await open();
    await press('Move Done option down');
    await press('Move Done option down');
    await userEvent.selectOptions(screen.getByRole('combobox', { name: 'Color for Done option' }), 'Red');
    expect(onConfig).toHaveBeenLastCalledWith(
      'Stage',
      expect.objectContaining({ options: [LATER, OPTIONS[2], { ...DONE, color: 'red' }] }),
    );
    expect(screen.getByRole('button', { name: 'Move Done option down' })).toHaveProperty('disabled', true);
  });

  it('only chooses where the options cannot be stored', async () => {
    render(<Host type="select" start={null} canManage={false} />);
    await open();
    expect(within(document.body).queryByRole('button', { name: /Delete|Move/ })).toBeNull();
    await create('New');
    // No id is made here, because the option never joins a list; the value carries its name and
    // color instead.
    expect(onUpdate).toHaveBeenLastCalledWith({ name: 'New', color: 'yellow' });
    expect(onConfig).not.toHaveBeenCalled();
  });
});
