// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { signInAs } from '../../../core/testing/signInAs';
import type { ViewQuery } from '../../../data/databases/DatabaseViewService';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { property } from '../../engine/testing';
import { DatabaseSessionContext } from '../../session/session';
import { FakeServer } from '../../session/testing/fakeDatabase';
import { FilterSortControls } from './FilterSortControls';

/**
 * Does nothing until `open` has run, so the clean-up also works after a test that failed before
 * its database was made.
 */
let stop = () => {};
afterEach(() => {
  // Unmounts first, so that no component is left listening to a database that has been stopped.
  cleanup();
  stop();
  signInAs();
});

const SCHEMA = [property('Name', 'title'), property('Price', 'number'), property('Area', 'select')];

/** The buttons over a view with a query; gives what the server has stored of it. */
async function open(query: object = {}, schema: SchemaProperty[] = SCHEMA) {
  // The defaults stand before `query`, so a test gives only the list it is about and the others
  // stay empty.
  const server = new FakeServer([], schema, { query: { filter: [], sorts: [], groups: [], ...query } });
  const database = server.open();
  stop = database.stop;
  // Waits for the first answer before anything is rendered, so the tests begin with the stored
  // query and not with an empty one.
  await act(async () => {
    database.start();
    await vi.waitFor(() => expect(database.session.paging.getState().hasAnswer).toBe(true));
  });
  render(
    <DatabaseSessionContext value={database.session}>
      <FilterSortControls />
    </DatabaseSessionContext>,
  );
  // Looks the query up at each call, so `vi.waitFor` can ask again until a change has reached the
  // server.
  return (): ViewQuery | undefined => server.views[0]?.query;
}

/**
 * A string must equal the whole accessible name, while a pattern may match a part of it.
 */
const press = (name: string | RegExp) => userEvent.click(screen.getByRole('button', { name }));
const choose = (name: string, option: string) =>
  userEvent.selectOptions(screen.getByRole('combobox', { name }), option);

it('shows the sorts of a view, and changes, orders and removes them', async () => {
  // This sort names its property only under `property`; `inOrder` fills in `property_id` from it.
  const stored = await open({ sorts: [{ id: 'old', property: 'Area', direction: 'desc' }] });
  expect(screen.getByTitle('1 sort applied').textContent).toBe('Sort1');
  await press(/^Sort/);
  // Area is taken, so the first press adds Name and the second adds Price. Then all three are in
  // use and the button is disabled.
  await press('Add sort');
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Sort property for Name');
  await press('Add sort');
  expect(screen.getByRole('button', { name: 'Add sort' })).toHaveProperty('disabled', true);
  // The list goes from Area, Name, Price to Area, Price, Name, and then to Area, Price. Name is
  // free again only through this removal, so the sort on Area can take it and keeps its own
  // `desc`.
  await press('Move sort for Price up');
  await press('Remove sort for Name');
  await choose('Sort direction for Price', 'Descending');
  await choose('Sort property for Area', 'Name');
  await vi.waitFor(() =>
    expect(stored()?.sorts).toMatchObject([
      { property_id: 'Name', property: 'Name', direction: 'desc', order_index: 0 },
      { property_id: 'Price', property: 'Price', direction: 'desc', order_index: 1 },
    ]),
  );
  await press('Clear all');
  expect(screen.getByText('No sorts applied to this view')).toBeTruthy();
  await vi.waitFor(() => expect(stored()?.sorts).toEqual([]));
  expect(screen.getByTitle('Add sort').textContent).toBe('Sort');
});

it('groups by each property once, and not by what is computed', async () => {
  // Only Name can be grouped by, as the other two are computed, so one press uses up the choice.
  const stored = await open({}, [property('Name', 'title'), property('Sum', 'formula'), property('All', 'rollup')]);
  await press('Group');
  await press('Add a group');
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Change group property for Name');
  expect(screen.getByRole('button', { name: 'Add a group' })).toHaveProperty('disabled', true);
  expect(screen.getByText('All groupable properties are already used.')).toBeTruthy();
  // Reads the attribute from the element itself, which tells this button from others with the same
  // name.
  const isForName = (_: string, button: Element) =>
    button.getAttribute('aria-description') === 'Sort Name groups descending';
  await userEvent.click(screen.getByRole('button', { name: 'Z→A', description: isForName }));
  await vi.waitFor(() =>
    expect(stored()?.groups).toEqual([
      { id: expect.any(String), property_id: 'Name', property_name: 'Name', property_type: 'title', direction: 'desc' },
    ]),
  );
});

it('takes another property from the list under an entry', async () => {
  // The stored group has no type; choosing Area must bring `property_type` along with the id.
  const stored = await open({ groups: [{ id: 'g', property_id: 'Name' }] });
  await press(/^Group/);
  await press('Change group property for Name');
  await userEvent.click(screen.getByRole('menuitemradio', { name: 'Group by Area' }));
  // Choosing from the inner menu closes that menu alone, and the dialog around it stays.
  expect(screen.getByRole('dialog', { name: 'Group' })).toBeTruthy();
  await vi.waitFor(() => expect(stored()?.groups).toMatchObject([{ property_id: 'Area', property_type: 'select' }]));
});

it('leads to a filter that is added, also in a new group', async () => {
  await open();
  await press('Filter');
  // `count` starts at 0, so after the three presses 1, 2 and 3 fields are expected.
  for (const [count, name] of ['Add filter', 'Add filter', 'Add group'].entries()) {
    // The last button of that name is pressed. `getAllByRole` throws when there is none, so the
    // fallback only satisfies the type.
    await userEvent.click(screen.getAllByRole('button', { name }).at(-1) ?? document.body);
    const fields = screen.getAllByRole('combobox', { name: 'Filter property' });
    expect(fields).toHaveLength(count + 1);
    expect(document.activeElement).toBe(fields.at(-1));
  }
});
