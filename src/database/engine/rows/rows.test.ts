/*
 * Checks how new rows get their values: unique ids from a running count, defaults from a filter,
 * and defaults and links from the group a row is added to. It also covers copying a row,
 * generating UUIDs and completing a schema with system properties. The group tests run the real
 * grouping first and hand its headers to the functions under test, so they depend on both sides
 * agreeing about the shape of a group.
 */
import { describe, expect, it } from 'vitest';
import { generateUuid } from '../../../shared/ids';
import { ON_DEVICE } from '../dates/calendar';
import { applyGrouping } from '../query/group';
import { property, row } from '../testing';
import {
  buildDuplicateRow,
  buildMissingSystemProperties,
  createUniqueIdNumbering,
  getDefaultsFromFilter,
  getGroupLinks,
  getGroupRowDefaults,
  getNextUniqueIdNumber,
  normalizeUniqueIdConfig,
  withSystemProperties,
} from './rows';

/**
 * The spaces around the prefix are deliberate: normalizing trims them, which is why the expected
 * ids start with 'TASK-'.
 */
const number = property('id', 'unique_id', { prefix: ' TASK- ', next_number: 3 });
const task = (value: number) => ({ type: 'unique_id', prefix: 'TASK-', number: value, display: `TASK-${value}` });

describe('unique ids', () => {
  it('go on from the highest number held, also from one stored as text, and never below the settings', () => {
    // The text 'TASK-9' counts as 9, so the next number is 10, ahead of 7 + 1 and of the
    // configured 3. The row without an id counts as 0.
    const rows = [row('1', { id: task(7) }), row('2', { id: 'TASK-9' }), row('3')];
    expect(getNextUniqueIdNumber(rows, number)).toBe(10);
    expect(getNextUniqueIdNumber([], property('id', 'unique_id', { start_number: 100, next_number: 5 }))).toBe(100);
    expect(normalizeUniqueIdConfig({ prefix: ' INV- ', start_number: 100, next_number: 5 })).toEqual({
      prefix: 'INV-',
      start_number: 100,
      next_number: 100,
    });
  });

  it('differ for rows made one after the other', () => {
    // Counting starts at 8, since 7 is held and the settings only ask for 3. The second row gets 9
    // from the counter alone, as the rows are not read again.
    const numbering = createUniqueIdNumbering([number], [row('1', { id: task(7) })]);
    const made = [1, 2].map(() => numbering({}).id);
    expect(made).toEqual([task(8), task(9)]);
  });

  it('are not taken from the row that is copied', () => {
    const sourceRow = { ...row('1', { id: task(7), a: 'x', _uiState: {} }), content: [{ type: 'paragraph' }] };
    const copy = buildDuplicateRow({
      sourceRow,
      databaseId: 'db',
      rowId: '2',
      now: '2024-05-01T00:00:00.000Z',
      schema: [number],
    });
    expect(copy).toMatchObject({ id: '2', parent_id: 'db', created_by: null, in_trash: false });
    // Both the unique id and the client-side _uiState are gone; a copy gets its number in a
    // separate step.
    expect(copy.properties).toEqual({ a: 'x' });
    expect(copy.content).toEqual(sourceRow.content);
    // The copy needs its own content array, or adding a block to one row would add it to the
    // other.
    expect(copy.content).not.toBe(sourceRow.content);
  });
});

it('makes version-4 UUIDs', () => {
  const ids = Array.from({ length: 50 }, generateUuid);
  // The third group starts with the version digit 4, and the fourth with 8, 9, a or b, which marks
  // the variant.
  for (const id of ids) expect(id).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
  expect(new Set(ids).size).toBe(50);
});

describe('a new row', () => {
  const options = [{ id: 'opt_done', name: 'Done' }];
  const schema = [
    property('status', 'status', { options }),
    property('tags', 'multi_select', { options }),
    property('emptied', 'select', { options: [] }),
    property('title', 'title'),
    property('n', 'number'),
    property('due', 'date'),
    property('done', 'checkbox'),
    property('created_by', 'created_by'),
  ];
  const rule = (name: string, value: unknown, condition = 'equals') => ({ property: name, condition, value });

  it('starts with what the filter asks for, where that is certain', () => {
    // Options are named in the rules but stored by id, so 'Done' becomes 'opt_done'. An empty
    // result means that the filter leaves the value open: two choices under contains_any, an 'or'
    // group, text for a number, an unknown property, a comparison other than equals, or a deleted
    // option. In the case with three status rules, 'Open' contradicts 'Done', and the repeated
    // 'Done' does not settle it again.
    const cases: Array<[unknown, object]> = [
      [
        [rule('status', 'Done'), rule('n', '5'), rule('due', '2024-05-01'), rule('done', 'true')],
        { status: 'opt_done', n: 5, due: { start: '2024-05-01' }, done: true },
      ],
      [[rule('title', 'A')], { title: [{ type: 'text', text: { content: 'A' }, plain_text: 'A' }] }],
      [[rule('tags', ['Done', 'new'], 'contains_any')], {}],
      [[rule('tags', ['Done'], 'contains_any')], { tags: ['opt_done'] }],
      [[rule('status', 'Done'), rule('status', 'Open'), rule('status', 'Done')], {}],
      [[{ operator: 'or', filters: [rule('status', 'Done')] }, rule('n', 'many'), rule('gone', 'x')], {}],
      [[rule('n', '5', 'greater_than')], {}],
      [[rule('status', 'Deleted'), rule('tags', ['Done', 'Deleted']), rule('emptied', 'Deleted')], {}],
    ];
    for (const [filter, defaults] of cases) expect(getDefaultsFromFilter(filter, schema)).toEqual(defaults);
  });

  it('lands in the group it was added to', () => {
    const due = { start: '2024-05-01', end: '2024-05-03', reminder: '1_day_before', recurrence: 'weekly' };
    const held = { ...row('1', { tags: ['Done'], due }), created_by: 'ada' };
    const groups = ['status', 'tags', 'due', 'created_by'].map((property_id) => ({ property_id }));
    // Each criterion adds a level of headers, so the fourth entry is the innermost one and carries
    // the values of all four levels.
    const [, , , innermost] = applyGrouping([held], schema, groups, ON_DEVICE);
    // The row has no status, hence null. Of the date only the start is kept, without end, reminder
    // or recurrence, and created_by is missing because nobody can set a computed property.
    expect(innermost?.isGroupHeader && getGroupRowDefaults(innermost.groupInfo)).toEqual({
      status: null,
      tags: ['opt_done'],
      due: { start: '2024-05-01' },
    });
    expect(innermost?.isGroupHeader && getGroupLinks(innermost.groupInfo)).toBeUndefined();
    // The relation's value sits in `computed`, not in the row's properties, and the links come
    // back in that same form.
    const linked = { ...held, computed: { project: { value: [{ id: 'house' }] } } };
    const [header] = applyGrouping(
      [linked],
      [property('project', 'relation')],
      [{ property_id: 'project' }],
      ON_DEVICE,
    );
    expect(header?.isGroupHeader && getGroupLinks(header.groupInfo)).toEqual(linked.computed);
  });
});

it('adds the system properties that a schema lacks after its last one', () => {
  // The highest position is 5, so the missing properties start at 6, although the last entry of
  // the list has position 2. That entry has the id 'made', but its type is enough to count
  // created_time as present.
  const schema = [0, 1, 5].map((position) => ({ ...property(`p${position}`, 'text'), property_position: position }));
  const created = { ...property('made', 'created_time'), property_position: 2 };
  const missing = buildMissingSystemProperties('db', [...schema, created]);
  expect(missing.map((entry) => [entry.property_id, entry.property_position])).toEqual([
    ['created_by', 6],
    ['last_edited_time', 7],
    ['last_edited_by', 8],
  ]);
  expect(withSystemProperties('db', [created]).map((entry) => entry.is_system)).toEqual([true, true, true, true]);
});
