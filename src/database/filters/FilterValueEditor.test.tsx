// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { property, row } from '../engine/testing';
import { FilterValueEditor } from './FilterValueEditor';

afterEach(cleanup);

it('offers the authors of the rows, also one whose rows the rule hides', async () => {
  const onChange = vi.fn();
  render(
    <FilterValueEditor
      label="Filter value"
      property={property('by', 'created_by')}
      rule={{ property: 'by', condition: 'not_equals', value: 'hidden-author' }}
      rows={['first-author', 'first-author', 'other-author'].map((created_by) => ({ ...row('1', {}), created_by }))}
      onChange={onChange}
    />,
  );
  const field = screen.getByRole('combobox', { name: 'Filter value' });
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
