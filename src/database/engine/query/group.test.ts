/*
 * Checks the flat list that groupRows returns, in which each header is followed by its rows or by
 * the headers of the next level. The tests shorten that list to strings through outline, so one
 * comparison covers labels, counts, group order and row order. Most cases use the single property
 * p through the group helper; the last block nests two properties and also checks criteria and
 * object identity.
 */
import { describe, expect, it } from 'vitest';
import type { GroupEntry, GroupedRowEntry, SchemaProperty } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { onDeviceIn, property, row, ZONES } from '../testing';
import { fromDateInputValue } from '../values/format';
import { groupRows } from './group';

const options = ['Not started', 'In progress', 'Done'].map((name, index) => ({ id: `o${index}`, name }));

/** "label(count)" for a header, the id for a row. */
function outline(entries: GroupedRowEntry[]): string[] {
  return entries.map((entry) => (entry.isGroupHeader ? `${entry.groupInfo.value}(${entry.rowCount})` : entry.id));
}

/**
 * Row ids are the positions in values, so '3' in an expected list means the fourth value. An
 * undefined value leaves the property off the row altogether, unlike null, which is stored.
 */
function group(values: unknown[], schema: SchemaProperty, direction?: string): string[] {
  const rows = values.map((value, index) => row(String(index), value === undefined ? {} : { p: value }));
  return outline(groupRows(rows, [{ property_id: 'p', direction }], [schema], ON_DEVICE));
}

// Each case gives a title, the property, the values and the expected outline. Groups form by key,
// not by label: the text 'Empty' has itself as key and the empty text has null, so two groups read
// Empty(1). Lists are sorted before their key is final, so the tags o1, o0 and o0, o1 both end as
// 'o0|o1'.
it.each<[string, SchemaProperty, unknown[], string[]]>([
  [
    'options in their order, one group for every stored form, the empty group last',
    property('p', 'status', { options }),
    ['Done', null, { id: 'o2', name: 'Done' }, 'o0', { name: 'Done' }],
    ['Not started(1)', '3', 'Done(3)', '0', '2', '4', 'No Status(1)', '1'],
  ],
  [
    'options that were stored without an id, by the id that cells give them and by name',
    property('p', 'status', { options: [{ name: 'To do' }, { name: 'Done' }] }),
    ['option_done', 'Done', 'option_to_do', { name: 'To do' }],
    ['To do(2)', '2', '3', 'Done(2)', '0', '1'],
  ],
  [
    'an option that an import stored twice, by the id that cells give the first one',
    property('p', 'select', { options: ['Red', 'Red'] }),
    ['option_red', 'Red'],
    ['Red(2)', '0', '1'],
  ],
  ['a zero apart from nothing', property('p', 'number'), [0, null], ['0(1)', '0', 'Empty(1)', '1']],
  ['a text that reads like the empty group', property('p', 'text'), ['Empty', ''], ['Empty(1)', '0', 'Empty(1)', '1']],
  [
    'never ticked rows with unticked ones',
    property('p', 'checkbox'),
    [true, undefined, false],
    ['Unchecked(2)', '1', '2', 'Checked(1)', '0'],
  ],
  [
    'rows with the same tags, in whichever order each row lists them',
    property('p', 'multi_select', { options }),
    [['o1', 'o0'], [options[0], options[1]], [], ['In progress', 'Not started']],
    ['Not started, In progress(3)', '0', '1', '3', 'No Tags(1)', '2'],
  ],
  [
    'rows with the same people, in whichever order each row lists them',
    property('p', 'people'),
    [
      [
        { id: 'u1', name: 'Bo' },
        { id: 'u2', name: 'Ann' },
      ],
      [
        { id: 'u2', name: 'Ann' },
        { id: 'u1', name: 'Bo' },
      ],
    ],
    ['Ann, Bo(2)', '0', '1'],
  ],
  [
    'files by their names, in their order',
    property('p', 'files'),
    [[{ url: 'https://a/1', name: 'plan.pdf' }], [{ url: 'https://z/2', name: 'Map.png' }], []],
    ['Map.png(1)', '1', 'plan.pdf(1)', '0', 'Empty(1)', '2'],
  ],
  [
    'clicked rows together, however often and whenever each was clicked',
    property('p', 'button'),
    [{ type: 'button', click_count: 1 }, undefined, { type: 'button', click_count: 2 }],
    ['Clicked(2)', '0', '2', 'Empty(1)', '1'],
  ],
  [
    'names of built-in members',
    property('p', 'text'),
    ['__proto__', 'constructor'],
    ['__proto__(1)', '0', 'constructor(1)', '1'],
  ],
])('groups %s', (_, schema, values, expected) => {
  expect(group(values, schema)).toEqual(expected);
});

// Reversing swaps Done and Not started, but the empty group has null as its sort key and must stay
// behind both. The capital in 'Descending' must not matter either.
it('keeps the empty group last when the order is reversed', () => {
  expect(group(['o0', null, 'o2'], property('p', 'status', { options }), 'Descending')).toEqual([
    'Done(1)',
    '2',
    'Not started(1)',
    '0',
    'No Status(1)',
    '1',
  ]);
});

describe.each(ZONES)('days in %s', (zone) => {
  it('are one group each, whichever form and time the rows hold', () => {
    onDeviceIn(zone, () => {
      // Half past eleven in the evening by the local clock, which west of UTC is already May 2 in
      // the ISO string. Grouping by the UTC day would put this row with the last one.
      const late = new Date(2024, 4, 1, 23, 30).toISOString();
      // A bare day, an entered day and a timed instant must all come down to the same local
      // midnight, which is the group's key. The label shows no time although the property includes
      // one.
      const values = ['2024-05-01', { start: fromDateInputValue('2024-05-01', {}, ON_DEVICE) }, late, '2024-05-02'];
      expect(group(values, property('p', 'date', { include_time: true }))).toEqual([
        'May 1, 2024(3)',
        '0',
        '1',
        '2',
        'May 2, 2024(1)',
        '3',
      ]);
    });
  });
});

describe('levels', () => {
  const schema = [property('s', 'status', { options }), property('n', 'number')];
  const rows = [row('1', { s: 'o2', n: 1 }), row('2', { s: 'o2', n: 2 }), row('3', { n: 1 })];
  // The schema has no 'gone', so that entry is dropped and s becomes level 0, n level 1.
  const entries: GroupEntry[] = [{ property_id: 'gone' }, { property_id: 's' }, { property_id: 'n' }];

  it('nest, count all rows inside and say what a new row needs', () => {
    const grouped = groupRows(rows, entries, schema, ON_DEVICE);
    // The number 1 heads two groups, because each parent keeps its own map of subgroups. Done
    // counts 2 by adding up the rows of its subgroups.
    expect(outline(grouped)).toEqual(['Done(2)', '1(1)', '1', '2(1)', '2', 'No Status(1)', '1(1)', '3']);
    // Index 3 is the header '2(1)' inside Done. Its path holds labels, while its criteria hold
    // what a row must store: the option id o2 and the number 2.
    expect(grouped[3]).toMatchObject({
      level: 1,
      groupInfo: {
        path: ['Done', '2'],
        criteria: [
          { propertyId: 's', propertyType: 'status', value: 'o2' },
          { propertyId: 'n', propertyType: 'number', value: 2 },
        ],
      },
    });
  });

  it('give back the same object for a row that stays where it was', () => {
    const before = groupRows(rows, entries, schema, ON_DEVICE);
    const [first, ...others] = rows;
    // Only row 1 is a new object, and it moves from group 1 to group 2 under Done. Row 2 is the
    // same object as before, which the cache of grouped copies needs, since it is keyed by the row
    // itself.
    const after = groupRows([row('1', { ...first?.properties, n: 2 }), ...others], entries, schema, ON_DEVICE);
    const find = (list: GroupedRowEntry[], id: string) => list.find((entry) => !entry.isGroupHeader && entry.id === id);
    // Row 2's group now has two rows, but level, path and emptiness are unchanged, so the earlier
    // copy is returned.
    expect(find(after, '2')).toBe(find(before, '2'));
    expect(find(after, '1')).not.toBe(find(before, '1'));
    // When no entry names a known property, the input array itself comes back, without copies or
    // headers.
    expect(groupRows(rows, [{ property_id: 'gone' }], schema, ON_DEVICE)).toBe(rows);
  });
});
