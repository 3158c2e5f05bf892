import { expect, it } from 'vitest';
import type { PropertyValue } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { compileFormula } from '../../engine/formula/evaluate';
import { getDefaultPropertyConfig } from '../../engine/rows/firstSettings';
import { property, row } from '../../engine/testing';
import {
  countUnreadable,
  getConfigForNewType,
  getFormulaPropertyChips,
  getRollupFunctionOptions,
  mergeRelationConfig,
  normalizePropertyForSave,
  validateDraft,
  withOptionsOfRows,
} from './propertyDefinitions';

const others = [property('Name', 'title')];
const named = (...names: string[]) => ({ options: names.map((name) => ({ name })) });

it.each([
  [' ', 'text', {}, { name: 'Property name is required' }],
  ['A', 'status', named('Done', ' done '), { config: 'Duplicate option: done' }],
  ['A', 'select', named(' '), { config: 'Options cannot be empty' }],
  ['A', 'relation', {}, { config: 'Select a related database before saving this relation.' }],
  ['A', 'relation', { imported_static: true }, {}],
  ['A', 'title', {}, { config: 'This database already has a title property.' }],
])('validates the name %j of type %s with %j', (name, type, config, errors) => {
  expect(validateDraft({ name, type, config }, others)).toEqual(errors);
});

it('keeps the only title property a title', () => {
  expect(validateDraft({ name: 'A', type: 'text', config: {} }, [], property('A', 'title')).config).toMatch(
    /title property/,
  );
});

it.each(['button', 'unique_id', 'place', 'number', 'date', 'status', 'formula'])(
  'starts a %s with settings that can be saved',
  (type) => {
    expect(validateDraft({ name: 'A', type, config: getDefaultPropertyConfig(type) }, others)).toEqual({});
  },
);

it('saves options only for the types that have them', () => {
  const saved = (type: string) => normalizePropertyForSave({ name: 'A', type, config: named(' Go ', '') }).config;
  expect(saved('text')).toEqual({});
  expect(saved('select')).toEqual({ options: [{ id: 'option_go', name: 'Go', color: 'default' }] });
});

it.each([
  ['status', 'select'],
  ['multi_select', 'text'],
  ['select', 'number'],
])('brings the options of a %s back after it was a %s', (type, between) => {
  const options = [{ id: 'option_go_x1', name: 'Go', color: 'red' }];
  const start = property('A', type, { options });
  const change = (stored: typeof start, to: string) => {
    const draft = { name: 'A', type: to, config: getConfigForNewType(to, stored) };
    return property('A', to, normalizePropertyForSave(draft, stored).config);
  };
  expect(change(change(start, between), type)).toEqual(start);
});

it.each([
  ['date', { is_day_first: true }],
  ['number', { has_decimal_comma: true }],
])('goes on reading the texts of a %s as they were written', (type, writing) => {
  const draft = { name: 'A', type, config: { own: 1 } };
  expect(normalizePropertyForSave(draft, property('A', type, writing)).config).toEqual({ own: 1, ...writing });
  expect(normalizePropertyForSave({ ...draft, type: 'text' }, property('A', type, writing)).config).toEqual({ own: 1 });
});

it('makes options of the texts of a column that becomes a choice, but not of ids that its rows still hold', () => {
  const values = ['option_price', 'Tea', { name: 'option_size' }, { id: 'a', name: 'Known' }];
  const names = (holdsIds: boolean) =>
    withOptionsOfRows(property('T', 'select'), values, holdsIds).map(({ name }) => name);
  expect(names(false)).toEqual(['option_price', 'Tea', 'option_size']);
  expect(names(true)).toEqual(['Tea', 'option_size']);
});

it('forgets the reverse property and the preview when the related database changes', () => {
  const config = { database_id: 'a', to_property_id: 'p', visible_related_properties: ['x'], other: 1 };
  expect(mergeRelationConfig(config, { relation_limit: 2.7 })).toMatchObject({ ...config, relation_limit: 2 });
  const moved = mergeRelationConfig(config, { database_id: 'b' });
  expect(moved).toMatchObject({ database_id: 'b', visible_related_properties: [], other: 1 });
  expect(moved).not.toHaveProperty('to_property_id');
});

it('offers the rollup functions that fit the target', () => {
  const count = (type?: string) => getRollupFunctionOptions(type ? property('T', type) : undefined).length;
  expect([undefined, 'text', 'number', 'checkbox', 'date', 'created_time'].map(count)).toEqual([22, 9, 15, 13, 14, 12]);
});

it('offers for a formula what means the property, wherever it stands', () => {
  const schema = [
    { ...property('Net', 'number'), property_id: 'net' },
    { ...property('Size "L"', 'number'), property_id: 'size' },
    { ...property('Size "L"', 'number'), property_id: 'size_2' },
  ];
  const written = getFormulaPropertyChips(schema).map(({ snippet }) => `if(true, ${snippet}, 0)`);
  const values = { net: 120, size: 3, size_2: 5 };
  expect(written.map((expression) => compileFormula(expression, schema, ON_DEVICE)(row('1', values)))).toEqual([
    120, 3, 5,
  ]);
});

it.each<[string, PropertyValue[], string, number]>([
  ['text', ['120', 'about ninety', 'three hundred', '', undefined], 'number', 2],
  ['text', ['yes', 'no', 'maybe'], 'checkbox', 1],
  ['text', ['2026-05-01', 'soon'], 'date', 1],
  ['text', ['Ann', 'Ben'], 'relation', 2],
  ['text', ['a', 'b'], 'select', 0],
  ['number', [12, 0], 'checkbox', 0],
  ['number', [12], 'text', 0],
  // An empty tick is no value that somebody would miss.
  ['checkbox', [true, false], 'date', 1],
  ['multi_select', [['a'], []], 'number', 1],
])('counts what a column of the type %s with %j does not show as a %s', (from, values, to, count) => {
  const rows = values.map((value, index) => row(String(index), { A: value }));
  const config = { ...getDefaultPropertyConfig(to), had_other_type: true };
  expect(countUnreadable(property('A', from), property('A', to, config), rows)).toBe(count);
});
