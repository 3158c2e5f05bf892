// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { property, row } from '../engine/testing';
import { FilterPopover } from './FilterPopover';
import { FilterValueEditor } from './FilterValueEditor';

// Each case renders into the same document, so without this the role queries would also find the
// controls of earlier cases.
afterEach(cleanup);

/**
 * A rollup can hold user ids too. Its rows carry them under `computed`, marked with `hasUserIds`,
 * instead of in `created_by`.
 */
const makers = property('by', 'rollup', { rollup_property_id: 'created_by', function: 'show_unique' });

// The second entry of each case builds the part of a row in which that property finds its author.
it.each([
  [property('by', 'created_by'), (created_by: string) => ({ created_by })],
  [makers, (id: string) => ({ computed: { by: { value: [id], hasUserIds: true } } })],
])('offers the authors of the rows, also one whose rows the rule hides: %j', async (by, madeBy) => {
  const onChange = vi.fn();
  render(
    <FilterValueEditor
      label="Filter value"
      property={by}
      rule={{ property: 'by', condition: 'not_equals', value: 'hidden-author' }}
      rows={['first-author', 'first-author', 'other-author'].map((id) => ({ ...row('1', {}), ...madeBy(id) }))}
      onChange={onChange}
    />,
  );
  const field = screen.getByRole('combobox', { name: 'Filter value' });
  // Three rows by two authors give two choices, and the rule's own value, which no row holds,
  // comes last.
  expect([...field.children].map((option) => option.textContent)).toEqual([
    'Choose a person',
    'first-au...',
    'other-au...',
    'hidden-a...',
  ]);
  expect(field).toHaveProperty('value', 'hidden-author');
  await userEvent.selectOptions(field, 'other-author');
  expect(onChange).toHaveBeenCalledWith('other-author');
});

// The select must show one of its two entries for a value of any type, and 'Sent' does not count
// as checked.
it.each([
  ['Sent', 'Unchecked'],
  ['true', 'Checked'],
  [true, 'Checked'],
])('shows how a checkbox is compared with %j, also a value of an earlier type', (value, shown) => {
  const rule = { property: 'paid', condition: 'equals', value };
  render(<FilterValueEditor label="Value" property={property('paid', 'checkbox')} rule={rule} onChange={vi.fn()} />);
  expect(screen.getByRole('option', { selected: true }).textContent).toBe(shown);
});

it('shows a deleted option while it filters the rows, and keeps it when another rule changes', async () => {
  const options = [{ name: 'Open' }, { name: 'Done' }];
  // 'Gone' is missing from `options`, as after its deletion, yet both rules still filter by it.
  const gone = { id: 'a', property: 'status', condition: 'not_equals', value: 'Gone' };
  const onFiltersChange = vi.fn();
  render(
    <FilterPopover
      anchor={document.body}
      properties={[property('status', 'status', { options }), property('tags', 'multi_select', { options })]}
      rows={[]}
      filter={[gone, { id: 'b', property: 'tags', condition: 'contains_none', value: ['Gone'] }]}
      onFiltersChange={onFiltersChange}
      onClose={vi.fn()}
    />,
  );
  const field = screen.getByRole('combobox', { name: 'Filter value' });
  expect(field).toHaveProperty('value', 'Gone');
  expect(screen.getByRole('button', { pressed: true, name: 'Gone' })).toBeTruthy();

  await userEvent.click(screen.getByRole('button', { name: 'Done' }));
  // The click asks for 'Gone' and 'Done', and fitting the changed rule drops 'Gone' because it is
  // no option. The first rule was not edited, so it passes through as it was.
  expect(onFiltersChange.mock.lastCall?.[0].filters).toMatchObject([gone, { value: ['Done'] }]);
  // The mock never feeds a change back, so this edit starts again from the filter given to
  // `render`.
  await userEvent.selectOptions(field, 'Open');
  expect(onFiltersChange.mock.lastCall?.[0].filters[0].value).toBe('Open');
});

// In each pair the two types refer to people differently: not at all, by id or by name. That
// difference is what makes the value reset.
it.each([
  ['text', 'created_by', 'Ben'],
  ['created_by', 'text', 'an-id'],
  ['text', 'people', 'Ben'],
])('drops the value of a rule on a %s that moves to a %s', async (from, to, value) => {
  const onFiltersChange = vi.fn();
  render(
    <FilterPopover
      anchor={document.body}
      properties={[property('from', from), property('to', to)]}
      rows={[]}
      filter={[{ id: 'a', property: 'from', condition: 'equals', value }]}
      onFiltersChange={onFiltersChange}
      onClose={vi.fn()}
    />,
  );
  await userEvent.selectOptions(screen.getByRole('combobox', { name: 'Filter property' }), 'to');
  // The reset value is an empty text or, for people, an empty list as there are no rows.
  // Flattening and joining turns both into ''.
  expect([onFiltersChange.mock.lastCall?.[0].filters[0].value].flat().join('')).toBe('');
});
