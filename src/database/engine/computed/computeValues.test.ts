/*
 * Computes the columns of three orders that link to two parts, and checks the values and errors
 * that land in `computed`. Most cases go through `compute`, which adds their columns to the common
 * orders schema and answers reads of related rows from fixed tables in memory. The last group
 * passes the computed rows on to filters, sorts and groups, which must agree with the text in the
 * cells. The test for UTC times brings its own schema and source, as its row links to itself.
 */
import { describe, expect, it } from 'vitest';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { filterRows } from '../query/filter';
import { groupRows } from '../query/group';
import { sortRows } from '../query/sort';
import { property, row } from '../testing';
import { getPropertyValue } from '../values/values';
import { compileValueText } from '../values/valueText';
import { type RelatedRowSource, withComputedValues } from './computeValues';

const formula = (name: string, expression: string) => property(name, 'formula', { expression });
const rollup = (name: string, relation: string, target: string, functionId: string) =>
  property(name, 'rollup', { relation_property_id: relation, rollup_property_id: target, function: functionId });

/**
 * Berlin is one or two hours ahead of UTC, so a day taken in the wrong zone shows up as a
 * different date.
 */
const time = { zone: { name: 'Europe/Berlin' } };
/**
 * `Back` rolls up a property X that the orders have only when a test adds it; together with a
 * rollup X over `Parts` it closes a circle across both databases.
 */
const partSchema = [
  property('title', 'title'),
  property('Cost', 'number'),
  property('Due', 'date'),
  property('Work', 'date'),
  property('Made', 'created_time'),
  property('created_by', 'created_by'),
  property('Kind', 'select', { options: [{ id: 'k1', name: 'Wood' }] }),
  property('Go', 'button'),
  formula('Double', 'Cost * 2'),
  formula('Note', 'concat(title, " by ", created_by)'),
  property('Order', 'relation', { database_id: 'orders' }),
  rollup('Back', 'Order', 'X', 'sum'),
];
/**
 * The gaps matter: Top has no `Kind` and no `Go`, which gives the count_empty cases their 1, and
 * Leg has no `Work`, so that range comes from Top alone.
 */
const parts: DatabaseRow[] = [
  {
    ...row('p1', { title: 'Leg', Cost: 2, Due: '2025-10-20', Kind: 'k1', Go: { type: 'button', clicked: true } }),
    created_at: '2025-01-02T10:00:00.000Z',
    created_by: 'u1',
  },
  {
    ...row('p2', { title: 'Top', Cost: 3, Due: '2025-10-30', Work: { start: '2025-11-03', end: '2025-11-07' } }),
    created_at: '2025-03-04T10:00:00.000Z',
    created_by: 'u1',
  },
];
/**
 * The shelf's price doubles to 4.008, which a formula's cell rounds to 4.01; the filter on `Gross`
 * below relies on this.
 */
const orders = [
  row('desk', { Price: 3, Status: 'Done', Done: false }),
  row('lamp', { Price: 10 }),
  row('shelf', { Price: 2.004 }),
];
/**
 * Desk has both parts, shelf only Top, and lamp none. The link from p1 back to desk is needed for
 * the circle of rollups: with no linked rows the inner computation returns early and never meets X
 * again.
 */
const LINKS: Record<string, DatabaseRow[]> = { desk: parts, shelf: parts.slice(1), p1: orders.slice(0, 1) };
const base = [
  property('Price', 'number'),
  property('Status', 'text'),
  property('Done', 'checkbox'),
  property('Parts', 'relation', { database_id: 'parts' }),
  rollup('Total', 'Parts', 'Cost', 'sum'),
  formula('Gross', 'Price * 2'),
  rollup('Makers', 'Parts', 'created_by', 'show_unique'),
];

async function compute(...added: SchemaProperty[]) {
  const schema = [...base, ...added];
  const source: RelatedRowSource = {
    schemaOf: async (id) => (id === 'parts' ? partSchema : schema),
    hasDatabase: async (id) => id !== 'deleted',
    // Links are found by row id alone, whichever relation asks; a row without an entry gets an
    // empty list rather than a missing one.
    linkedRows: async (_, rows) => new Map(rows.map(({ id }) => [id, LINKS[id] ?? []])),
    userNames: async () => (id) => (id === 'u1' ? 'Ada' : id),
  };
  return { schema, rows: [...(await withComputedValues(orders, schema, schema, { source, time }))] };
}

// 23:30 UTC on December 31 is already 00:30 on January 1 in Berlin, so a result that lost its UTC
// mark would show, and be filtered by, the wrong day. `now` is 15 minutes later, which makes
// `Past` true.
it('a time that its property shows in UTC stays on its day, and is the same moment', async () => {
  const when = property('When', 'date', { include_time: true, timezone: 'UTC' });
  const schema = [
    when,
    formula('Copy', 'When'),
    formula('Text', 'concat(When)'),
    formula('Day', 'day(When)'),
    formula('Week', 'dateAdd(When, 1, "week")'),
    formula('Past', 'When < now()'),
    property('All', 'relation', { database_id: 'flights' }),
    rollup('First', 'All', 'When', 'earliest_date'),
    rollup('Copies', 'All', 'Copy', 'show_original'),
  ];
  const flight = row('oslo', { When: { start: '2026-12-31T23:30:00.000Z' } });
  const source = {
    schemaOf: async () => schema,
    hasDatabase: async () => true,
    linkedRows: async () => new Map([['oslo', [flight]]]),
  };
  const now = new Date('2026-12-31T23:45:00.000Z');
  const [computed = flight] = await withComputedValues([flight], schema, schema, { source, time: { ...time, now } });
  // Leaves out `When` itself, so the expected texts begin with `Copy` and follow the order of the
  // schema.
  const shown = schema.slice(1).map((column) => compileValueText(column, time)(getPropertyValue(computed, column)));
  const eve = 'December 31, 2026';
  expect(shown).toEqual([eve, `${eve} 11:30:00 PM`, '31', 'January 7, 2027', 'true', 'Untitled', eve, eve]);
  const found = (day: string) => {
    const filters = [{ property: 'Copy', condition: 'equals', value: day }];
    return filterRows([computed], { operator: 'and', filters }, schema, time).length;
  };
  expect([found('2026-12-31'), found('2027-01-01')]).toEqual([1, 0]);
});

// The values are those of desk, with costs 2 and 3: Total is 5 and Gross 6, so their sum is 11.
// From October 20 to 30 Berlin counts 241 hours, which must still make 10 days. November 7 begins
// there at 23:00 UTC on the 6th, hence that start for the latest `Work`.
it.each([
  [formula('X', 'Status = "Done"'), true],
  [formula('X', 'concat("Price", ": ", Price)'), 'Price: 3'],
  [formula('X', '"Price" * 2 > 5'), true],
  [formula('X', 'Total + 1'), 6],
  [formula('X', 'Gross + Total'), 11],
  [formula('X', 'concat(Parts)'), 'Leg, Top'],
  [formula('X', 'concat("Made by ", Makers)'), 'Made by Ada'],
  [rollup('X', 'Parts', 'Note', 'show_unique'), ['Leg by Ada', 'Top by Ada']],
  [formula('X', '5.8 % 360'), 5.8],
  [formula('X', '-1 % 360'), 359],
  [formula('X', 'dateadd("2025-01-01T00:00:00.000Z", 500, "ms")'), { start: '2025-01-01T00:00:00.500Z' }],
  [rollup('X', 'Parts', 'Double', 'sum'), 10],
  [rollup('X', 'Parts', 'Kind', 'show_original'), ['Wood']],
  [rollup('X', 'Parts', 'Kind', 'count_empty'), 1],
  [rollup('X', 'Parts', 'Go', 'show_original'), ['Clicked']],
  [rollup('X', 'Parts', 'Go', 'count_empty'), 1],
  // The clocks go back between these days.
  [rollup('X', 'Parts', 'Due', 'date_range'), '10 days'],
  [rollup('X', 'Parts', 'Work', 'latest_date'), { start: '2025-11-06T23:00:00.000Z' }],
  [rollup('X', 'Parts', 'Work', 'date_range'), '4 days'],
  [rollup('X', 'Parts', 'Made', 'latest_date'), { start: '2025-03-04T10:00:00.000Z' }],
])('computes %j', async (added, value) => {
  // A partial match, because rollups also carry `relatedCount` and sometimes other details beside
  // the value.
  expect((await compute(added)).rows[0]?.computed?.X).toMatchObject({ value });
});

// In the second case the trail runs from X over parts to `Back` over orders, and then meets X over
// parts again, which is the repeated step that raises the error.
it.each([
  ['two formulas', [formula('X', 'Y + 1'), formula('Y', 'X + 1')]],
  ['rollups in two databases', [rollup('X', 'Parts', 'Back', 'sum')]],
])('names a circle of %s as an error, and computes the other columns', async (_, added) => {
  const { computed } = (await compute(...added)).rows[0] ?? {};
  expect(computed?.X?.error).toMatch(/Circular reference/);
  expect(computed?.Total).toEqual({ value: 5, relatedCount: 2 });
});

it.each([
  [
    'Database deleted or not shared',
    [property('Old', 'relation', { database_id: 'deleted' }), rollup('X', 'Old', 'Cost', 'sum')],
  ],
  ['Relation deleted', [rollup('X', 'Gone', 'Cost', 'sum')]],
  ['Property deleted', [rollup('X', 'Parts', 'Gone', 'sum')]],
])('says "%s" instead of a total, also in formulas that read it', async (error, added) => {
  // Y would be a number if X had one; instead it must carry the same error text, with nothing
  // added in front.
  const { computed } = (await compute(...added, formula('Y', 'X * 2'))).rows[0] ?? {};
  expect([computed?.X, computed?.Y]).toEqual([{ error }, { error }]);
});

// Each formula names the one before it twice, so evaluating every mention anew would double the
// work at each of 40 links and the test would not finish in time.
it('evaluates a formula once however often a chain of others names it', async () => {
  const chain = Array.from({ length: 40 }, (_, n) => formula(`F${n}`, n === 0 ? '1' : `F${n - 1} + F${n - 1}`));
  expect((await compute(...chain)).rows[0]?.computed?.F39?.value).toBe(2 ** 39);
});

describe('a query reads what the cells show', () => {
  const ids = (rows: DatabaseRow[]) => rows.map(({ id }) => id);

  // Lamp has no parts, and its sum is 0 rather than empty, so it matches 0. `Parts` matches "leg"
  // although desk shows "Leg, Top": one link is enough, and case does not count. A date is found
  // by its key as well as by its written form.
  it.each([
    ['Gross', 'equals', '4.01', ['shelf']],
    ['Total', 'equals', '0', ['lamp']],
    ['Total', 'not_equals', '0', ['desk', 'shelf']],
    ['Parts', 'equals', 'leg', ['desk']],
    ['X', 'equals', '2025-10-20', ['desk']],
    ['X', 'equals', 'October 30, 2025', ['shelf']],
  ])('%s %s %s', async (name, condition, value, expected) => {
    const { rows, schema } = await compute(rollup('X', 'Parts', 'Due', 'earliest_date'));
    expect(ids(filterRows(rows, [{ property: name, condition, value }], schema, time))).toEqual(expected);
  });

  it('in sorts and groups', async () => {
    const { rows, schema } = await compute();
    // The doubled prices are 4.008, 6 and 20, in ascending order.
    expect(ids(sortRows(rows, [{ property_id: 'Gross' }], schema, ON_DEVICE))).toEqual(['shelf', 'desk', 'lamp']);
    const headers = groupRows(rows, [{ property_id: 'Parts' }], schema, ON_DEVICE).flatMap((entry) =>
      entry.isGroupHeader ? entry : [],
    );
    // Groups go by the whole list of links, so desk and shelf stay apart although both contain
    // Top.
    expect(headers.map(({ groupInfo }) => groupInfo.value)).toEqual(['Leg, Top', 'Top', 'Empty']);
  });
});
