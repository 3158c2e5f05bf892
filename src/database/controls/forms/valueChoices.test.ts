/*
 * Checks how a stored rule value is turned into choices, when it is reported as a problem, and
 * when it survives a change of property. The properties are built by a small helper that uses the
 * type as id and name.
 */
import { expect, it } from 'vitest';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { valueAfterPropertyChange, valueChoices } from './valueChoices';

const property = (property_type: string, property_config = {}): SchemaProperty => ({
  property_id: property_type,
  property_name: property_type,
  property_type,
  property_config,
  property_position: 0,
});
/**
 * The second option has no id, as a stored option may, so the cases also cover how such an option
 * is found by its name.
 */
const status = property('status', { options: [{ id: 'option_done_a1', name: 'Done' }, { name: 'Open' }] });

it.each([
  ['an id', status, 'option_done_a1', 'Done'],
  ['a name in any letter case', status, 'done', 'Done'],
  ['an option that is stored without an id', status, 'Open', 'Open'],
  ['nothing', status, '', 'No value'],
  ['a name that is no option', status, 'Finished', 'Finished'],
  ['a deleted option', status, 'option_late_b2', 'Deleted option'],
  ['a token', status, '{{property.kind}}', '{{property.kind}}'],
  ['a typed yes', property('checkbox'), 'yes', 'Checked'],
  ['no answer', property('checkbox'), '', 'Unchecked'],
])('shows %s among the choices as what it means', (_, of, value, label) => {
  const choices = valueChoices(of, value);
  // The array must match in length, so exactly one choice may carry the chosen value. "yes"
  // becomes "true", which finds only "Checked".
  expect(choices?.options.filter((choice) => choice.value === choices.value)).toMatchObject([{ label }]);
});

it('says that an option is gone, and nothing of one that exists or of a token', () => {
  const problemOf = (value: string) => valueChoices(status, value)?.problem;
  expect(['Finished', 'option_late_b2'].map(problemOf)).toEqual(
    Array(2).fill(expect.stringContaining('no such option')),
  );
  expect(['Done', '', '{{property.kind}}'].map(problemOf)).toEqual([undefined, undefined, undefined]);
});

it('drops a value that means nothing to the next property, and keeps a typed text for another text', () => {
  // Neither text nor url has choices, so the value stays; a status on either side empties it.
  expect(valueAfterPropertyChange('Done', property('text'), property('url'))).toBe('Done');
  expect(valueAfterPropertyChange('Done', property('text'), status)).toBe('');
  expect(valueAfterPropertyChange('option_done_a1', status, property('text'))).toBe('');
});
