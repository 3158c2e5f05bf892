// @vitest-environment happy-dom
import { cleanup, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useRef, useState } from 'react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { property } from '../../engine/testing';
import { AddPropertyMenu } from '../../views/columnMenus/AddPropertyMenu';
import { CalculationCell } from '../../views/columnMenus/CalculationCell';
import { ColumnHeaderMenu } from '../../views/columnMenus/ColumnHeaderMenu';
import { PropertiesPanel } from './PropertiesPanel';

// Without this, menus of an earlier test would stay in the document, and queries by name would
// find more than one match.
afterEach(cleanup);

/**
 * getByRole throws unless exactly one button has the name, so each press also checks that the
 * button is there and unique.
 */
const press = (name: string) => userEvent.click(screen.getByRole('button', { name }));
/**
 * Finds a menu entry by name and description together. Leaving the description out requires that
 * the entry has none.
 */
const item = (name: string, description: string | null = null) =>
  screen.getByRole('menuitem', {
    name,
    // Compares the raw attribute, which is null when it is missing and so equals the default.
    description: (_, element) => element.getAttribute('aria-description') === description,
  });

/**
 * AddPropertyMenu takes its open state and its anchor from outside, so this small host supplies
 * both, along with the button that should get the focus back.
 */
function AddButton({ addProperty }: { addProperty: () => void }) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button ref={button} type="button" onClick={() => setOpen(!isOpen)}>
        Add
      </button>
      <AddPropertyMenu
        showPropertyMenu={isOpen}
        addProperty={addProperty}
        onClose={() => setOpen(false)}
        anchorRef={button}
      />
    </>
  );
}

it('adds properties by type or with a ready name, by keys alone', async () => {
  const addProperty = vi.fn();
  render(<AddButton addProperty={addProperty} />);
  await press('Add');
  // Opening puts the focus on the first entry, so a single ArrowDown reaches the number type and
  // Enter adds it.
  expect(document.activeElement?.textContent).toBe('Text');
  await userEvent.keyboard('{ArrowDown}{Enter}');
  expect(addProperty).toHaveBeenLastCalledWith('number');
  // Pressed without opening the menu again, so this also shows that adding a property leaves it
  // open. A ready name arrives as the second argument, after the type.
  await press('Due Date');
  expect(addProperty).toHaveBeenLastCalledWith('date', 'Due Date');
  await userEvent.keyboard('{Escape}');
  expect(screen.queryByRole('dialog')).toBeNull();
  // Escape must close the menu and also return the focus to the button that opened it.
  expect(document.activeElement?.textContent).toBe('Add');
});

describe('a column', () => {
  const calls = {
    onSort: vi.fn(),
    onEditProperty: vi.fn(),
    onHideProperty: vi.fn(),
    onDuplicateProperty: vi.fn(),
    onDeleteProperty: vi.fn(),
    onClose: vi.fn(),
  };
  // The mocks are shared by the tests of this group, so their recorded calls have to go after each
  // one.
  afterEach(() => vi.clearAllMocks());
  const PRICE = property('Price', 'number');
  const open = (shown = PRICE) => render(<ColumnHeaderMenu {...calls} property={shown} />);

  it('opens its settings and closes its menu', async () => {
    open();
    await userEvent.click(item('Edit property', 'Edit Price property'));
    // Comparing the whole call list proves that there was one call with the property as its sole
    // argument; a click event passed along would fail here.
    expect(calls.onEditProperty.mock.calls).toEqual([[PRICE]]);
    expect(calls.onClose).toHaveBeenCalled();
  });

  it('sorts the rows', async () => {
    open();
    await userEvent.click(item('Sort descending', 'Sort Price descending'));
    expect(calls.onSort).toHaveBeenCalledWith(PRICE, 'desc');
  });

  it('is never deleted when the system fills it', () => {
    // A property of type created_time gets its values from the system, so its delete entry must be
    // disabled although it is still shown.
    open(property('created_time', 'created_time'));
    expect(item('Delete property', 'Delete created_time property').getAttribute('aria-disabled')).toBe('true');
  });
});

describe('the properties panel', () => {
  const calls = {
    onClose: vi.fn(),
    onToggleProperty: vi.fn(),
    onEditProperty: vi.fn(),
    onAddProperty: vi.fn(),
    onReorderProperty: vi.fn(),
    onShowAllProperties: vi.fn(),
    onHideAllProperties: vi.fn(),
  };
  // The order matters: the title comes first, which makes Stage the first row that can move. Only
  // the types of Area and Tags contain "select".
  const PROPERTIES = [
    property('Name', 'title'),
    property('Stage', 'status'),
    property('Area', 'select'),
    property('Tags', 'multi_select'),
  ];
  // All properties are choosable by default; passing an empty list stands for a view that shows no
  // properties.
  const open = (
    visiblePropertyIds: string[],
    choosablePropertyIds = PROPERTIES.map(({ property_id }) => property_id),
  ) =>
    render(
      <>
        <button type="button" className="opener" />
        <PropertiesPanel
          {...calls}
          isOpen
          anchor={() => document.querySelector('.opener')}
          properties={PROPERTIES}
          choosablePropertyIds={choosablePropertyIds}
          visiblePropertyIds={visiblePropertyIds}
        />
      </>,
    );
  // Uses queryAllByRole because an empty list is a valid answer here, where getAllByRole would
  // throw.
  const names = () => screen.queryAllByRole('checkbox').map((box) => box.getAttribute('aria-label'));

  it('finds properties by name and type', async () => {
    open(['Name', 'Stage']);
    // None of the names contains "select", so the two matches come from the types select and
    // multi_select.
    await userEvent.type(screen.getByRole('textbox', { name: 'Search properties' }), 'select');
    expect(names()).toEqual(['Toggle Area visibility', 'Toggle Tags visibility']);
    // Typing adds to what is already in the field, so the query is now "selectx", which matches
    // nothing.
    await userEvent.type(screen.getByRole('textbox', { name: 'Search properties' }), 'x');
    expect(screen.getByText('No matching properties')).toBeTruthy();
  });

  it('keeps the title in sight and in its place', async () => {
    open(['Name']);
    expect(screen.getByRole('button', { name: 'Name cannot be reordered' })).toHaveProperty('disabled', true);
    // Only the title is visible, so none of the other three is left to hide while all three can
    // still be shown.
    expect(screen.getByRole('button', { name: /^Hide all/ })).toHaveProperty('disabled', true);
    expect(screen.getByRole('button', { name: /^Show all/ })).toHaveProperty('disabled', false);
    await press('Property actions for Name');
    const menu = within(screen.getByRole('menu'));
    // Disabled entries stay in the menu and carry aria-disabled, so those without the attribute
    // are the ones that can be used.
    const enabled = menu.getAllByRole('menuitem').filter((entry) => !entry.hasAttribute('aria-disabled'));
    expect(enabled.map((entry) => entry.textContent)).toEqual(['Rename', 'Edit type and options']);
    await press('Property actions for Stage');
    // Stage stands at index 1, right below the title, and therefore counts as first.
    expect(item('Move up', 'Move Stage property up').getAttribute('aria-disabled')).toBe('true');
  });

  it('offers no ticks in a view that shows no properties', async () => {
    // With nothing choosable, the checkboxes, the bulk buttons and the visibility entry of the
    // menu must all be gone.
    open(['Name'], []);
    expect(names()).toEqual([]);
    expect(screen.queryByRole('button', { name: /^(Hide|Show) all/ })).toBeNull();
    await press('Property actions for Stage');
    expect(screen.queryByText('Show in view')).toBeNull();
  });

  it('renames a property in the dialog', async () => {
    open(['Name', 'Stage']);
    await press('Property actions for Stage');
    // This entry is named by its aria-label and has no description, unlike the one for type and
    // options, which calls the same handler.
    await userEvent.click(item('Rename Stage property'));
    expect(calls.onEditProperty).toHaveBeenCalledWith(PROPERTIES[1]);
    // A press in the menu that the panel opened is none outside of the panel.
    expect(calls.onClose).not.toHaveBeenCalled();
  });
});

it('picks what stands below a column with the arrow keys, going round at the ends', async () => {
  const onSelect = vi.fn();
  render(<CalculationCell property={property('Done', 'checkbox')} isOpen onToggle={vi.fn()} onSelect={onSelect} />);
  expect(screen.getAllByRole('menuitemradio').map((entry) => entry.textContent)).toEqual([
    'None',
    'Count all',
    'Count values',
    'Count empty',
    'Percent not empty',
    'Checked',
    'Unchecked',
    'Percent checked',
  ]);
  // The focus may arrive only after rendering, and a key pressed earlier would miss the menu.
  await waitFor(() => expect(document.activeElement?.textContent).toBe('None'));
  // From "None", the first entry, ArrowUp goes round to the last, "Percent checked", and Enter
  // picks it.
  await userEvent.keyboard('{ArrowUp}{Enter}');
  expect(onSelect).toHaveBeenCalledWith('Done', 'percent_checked');
});
