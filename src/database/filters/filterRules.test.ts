/*
 * Checks how rules are fitted to a property, how a stored filter is opened as a tree, and how
 * complete rules are counted. The cases separate two paths: `normalizeFilterRule` changes what
 * does not fit, while `normalizeFilterQuery` leaves a rule alone as long as its property exists
 * and its condition is known.
 */
import { expect, it } from 'vitest';
import { property, row } from '../engine/testing';
import { conditionsOfRule, countFilterRules, normalizeFilterQuery, normalizeFilterRule } from './filterRules';

const options = [
  { id: 'o1', name: 'Open' },
  { id: 'o2', name: 'Done' },
];
/**
 * Ben is the only person in the rows, so an empty people rule falls back to him.
 */
const rows = [row('1', { p: [{ id: 'u1', name: 'Ben' }] })];

// Each case lists the type, the condition and value before, and the condition and value after. An
// `equals` on a multi-select becomes `contains_any`, the first condition offered there, and 'Gone'
// gives way to the first option.
it.each([
  ['checkbox', 'contains', 'abc', 'equals', 'true'],
  ['checkbox', 'not_equals', false, 'not_equals', 'false'],
  ['select', 'is_empty', 'Done', 'is_empty', ''],
  ['select', 'equals', '', 'equals', 'Open'],
  ['status', 'equals', 'o2', 'equals', 'Done'],
  ['multi_select', 'equals', ['Gone'], 'contains_any', ['Open']],
  ['multi_select', 'contains_all', ['Gone', 'Done'], 'contains_all', ['Done']],
  ['people', 'contains_any', [], 'contains_any', ['Ben']],
  // The rule hides Anna's rows, so no loaded row names her.
  ['people', 'contains_none', ['Anna'], 'contains_none', ['Anna']],
  ['date', 'contains', 'x', 'today', ''],
  ['number', 'less_than', null, 'less_than', ''],
  // What was typed for a text property before the rule moved to this one.
  ['number', 'equals', 'apple', 'equals', ''],
  ['number', 'equals', '-2.5', 'equals', '-2.5'],
  ['date', 'equals', 'apple', 'equals', ''],
  ['date', 'equals', '2027-01-15', 'equals', '2027-01-15'],
])('fits a %s rule "%s" %j to its property', (type, condition, value, fittedCondition, fittedValue) => {
  expect(normalizeFilterRule({ property: '', condition, value }, property('p', type, { options }), rows)).toEqual({
    property: 'p',
    condition: fittedCondition,
    value: fittedValue,
  });
});

it('names a rule as it filters the rows, also once its property has another type', () => {
  // Text does not offer `greater_than`, yet the rule comes back unchanged.
  const rule = { id: 'r', property: 'amount', condition: 'greater_than', value: '5' };
  const tree = normalizeFilterQuery([rule], [property('amount', 'text')], [], () => 'n');
  expect(tree.filters).toEqual([rule]);
  // The foreign condition is put first for text, but is not repeated for number, which already
  // offers it.
  expect(conditionsOfRule('text', 'greater_than')[0]).toEqual({ value: 'greater_than', label: 'Greater than' });
  expect(conditionsOfRule('number', 'greater_than').filter(({ value }) => value === 'greater_than')).toHaveLength(1);
});

it('opens a stored list as a tree with ids, and counts only complete rules', () => {
  const stored = [
    { property: 'deleted', value: 'a' },
    null,
    { id: 'g', operator: 'OR', filters: [{ property: 'Name', condition: 'is_empty' }, { property: 'Name' }] },
  ];
  let count = 0;
  // Ids are handed out from the top down: the root takes n0 and the first rule n1. The null is
  // dropped before it could use one up, and `g` keeps its own.
  const tree = normalizeFilterQuery(stored, [property('Name', 'title')], [], () => `n${count++}`);
  expect(tree).toMatchObject({
    id: 'n0',
    operator: 'and',
    filters: [
      { id: 'n1', property: 'Name', condition: 'equals', value: 'a' },
      { id: 'g', operator: 'or', filters: [{ condition: 'is_empty' }, { value: '' }] },
    ],
  });
  // Of the three rules, the one with an empty value is incomplete, which leaves two.
  expect([tree, null].map(countFilterRules)).toEqual([2, 0]);
});
