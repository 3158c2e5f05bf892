/*
 * Checks sorting from stored sorts to ordered rows, for single property types, for mixed texts and
 * for several sorts at once. sortRows takes shortcuts such as numeric ranks and sorting only the
 * distinct keys, so the two larger tests compare its result with a plain sort that uses one
 * comparison at a time. The expected order there comes from the same sort keys, which means those
 * tests guard the shortcuts and not the keys themselves.
 */
import { expect, it } from 'vitest';
import type { PropertyType, SchemaProperty } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { property, row } from '../testing';
import { comparePropertyValues, compileSortKey, sortRows } from './sort';

/** One plain comparison, without the shortcuts that sorting many rows takes. */
function compare(of: SchemaProperty, a: unknown, b: unknown): number {
  // Both values go through the same compiled reader, as the keys of one column do in sortRows.
  const getSortKey = compileSortKey(of, ON_DEVICE);
  return comparePropertyValues(getSortKey(a), getSortKey(b));
}

const options = ['Low', 'High'].map((name) => ({ id: name.toLowerCase(), name }));

// Each case holds a type, the stored values and their ascending order. The option 'Gone' is not in
// the schema, so it comes after the known ones but before the empty text.
it.each<[PropertyType, unknown[], unknown[]]>([
  ['number', [10, '9', { number: 2 }, null], [{ number: 2 }, '9', 10, null]],
  ['select', ['high', { name: 'Gone' }, 'low', ''], ['low', 'high', { name: 'Gone' }, '']],
  ['checkbox', [true, undefined, false], [undefined, false, true]],
  [
    'date',
    ['2024-05-02', { start: '2024-05-01T12:00:00Z' }, 'x'],
    [{ start: '2024-05-01T12:00:00Z' }, '2024-05-02', 'x'],
  ],
  ['unique_id', [{ number: 10 }, { number: 9 }], [{ number: 9 }, { number: 10 }]],
  ['people', [[{ name: 'bo' }], [{ email: 'Ann' }]], [[{ email: 'Ann' }], [{ name: 'bo' }]]],
])('sorts %s values in either direction, the empty ones always last', (type, values, sorted) => {
  const rows = values.map((value, index) => row(String(index), { p: value }));
  const order = (direction: string) =>
    sortRows(rows, [{ property_id: 'p', direction }], [property('p', type, { options })], ON_DEVICE).map(
      (held) => held.properties.p,
    );
  expect(order('asc')).toEqual(sorted);
  // An unreadable date such as 'x' has a null key and stays last like an empty value. A checkbox
  // has no empty values, since undefined reads as unchecked.
  const empty = type === 'checkbox' ? 0 : sorted.filter((value) => !value || value === 'x').length;
  const filled = sorted.slice(0, sorted.length - empty);
  // Checkboxes are left out because undefined and false tie: they keep their order when
  // descending, while the reversed list would swap them.
  if (type !== 'checkbox') expect(order('desc')).toEqual([...filled.reverse(), ...sorted.slice(sorted.length - empty)]);
});

it('sorts texts as the language does, whatever letters and signs they hold', () => {
  // Signs and lowercase plain letters have numeric ranks, while letters such as 'é' and '中' need
  // the collator. The long part has 18 characters, more than the two ranked parts of 8.
  const parts = ['a', 'B', 'é', 'z', ' ', '-', '_', '{', '1', 'ß', 'ü', '~', 'long enough to tie', '中', "'"];
  // The shift by index >> 4 keeps the texts from repeating every 15 indexes; index 16, for
  // example, gives 'é1é'.
  const texts = Array.from({ length: 400 }, (_, index) =>
    [1, 7, 31].map((step) => parts[(index * step + (index >> 4)) % parts.length]).join(''),
  );
  const title = property('t', 'title');
  const sorted = sortRows(
    texts.map((text, index) => row(String(index), { t: text })),
    [{ property: 't' }],
    [title],
    ON_DEVICE,
  ).map((held) => held.properties.t);
  expect(sorted).toEqual([...texts].sort((a, b) => compare(title, a, b)));
});

it('lets later sorts decide where earlier ones tie, and keeps the order of equal rows', () => {
  const schema = [property('s', 'select', { options }), property('n', 'number')];
  const rows = [
    row('1', { s: 'high', n: 1 }),
    row('2', { s: 'low', n: 1 }),
    row('3', { s: 'high', n: 2 }),
    row('4', { s: { id: 'low' }, n: 1 }),
  ];
  // The sort by the unknown property is skipped. Rows 2 and 4 tie on both others and keep their
  // order; row 3 precedes row 1 because 2 comes before 1 when descending.
  const sorts = [{ property_id: 's' }, { property_id: 'gone' }, { property_id: 'n', direction: 'desc' }];
  expect(sortRows(rows, sorts, schema, ON_DEVICE).map((held) => held.id)).toEqual(['2', '4', '3', '1']);
  expect(sortRows(rows, undefined, schema, ON_DEVICE)).toBe(rows);

  // Many rows share a few values, and one option is stored in several forms.
  const status = ['high', { name: 'Low' }, null, { id: 'high' }, 'Low'];
  // The five options and four numbers form 20 pairs, each held by three rows, so stability matters
  // too.
  const many = Array.from({ length: 60 }, (_, index) =>
    row(String(index), { s: status[(index * 7) % 5], n: (index * 3) % 4 }),
  );
  const bySteps = [...many].sort((a, b) => {
    const [first, second] = schema.map((one) =>
      compare(one, a.properties[one.property_id], b.properties[one.property_id]),
    );
    // Negating is enough for descending only because every row has a number; an empty one would
    // move to the front.
    return first || -(second ?? 0);
  });
  expect(sortRows(many, sorts, schema, ON_DEVICE)).toEqual(bySteps);
});
