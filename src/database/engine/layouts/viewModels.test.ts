/*
 * Runs the builders behind boards, table footers and charts on small in-memory rows and compares
 * what they return. Each group of tests sets up its own rows and properties with the testing
 * helpers, then boils the result down to something short, such as joined row ids or "label value"
 * texts, so that order and membership are checked together. Dates are read with ON_DEVICE as the
 * time context, and one test repeats its checks in several device zones.
 */
import { describe, expect, it } from 'vitest';
import type { ViewFormat } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { computeColumnCalculation, getCalculationOptions } from '../query/calculations';
import { onDeviceIn, property, row, ZONES } from '../testing';
import { toRichText } from '../values/text';
import { normalizePlaceValue } from '../values/values';
import { BOARD_NO_VALUE_COLUMN_ID, buildBoardColumns, isCompletedBoardGroup } from './board';
import { aggregateNumbers, buildChartSeries, getDefaultChartGroupProperty, readChartSettings } from './charts';

/**
 * The last option has the id status_done but is not called Done. The test that hides completed
 * groups relies on it counting as completed all the same.
 */
const options = [
  { id: 'o1', name: 'Not started', color: 'gray' },
  { id: 'o2', name: 'In progress', color: 'blue' },
  { id: 'status_done', name: 'Finished', color: 'green' },
];
const status = property('Status', 'status', { options });

describe('board columns', () => {
  // The rows point at an option by id, by an object with an outdated name, by name, by a value
  // that matches no option, and not at all. Row b belongs to o2 because of its id, whatever name
  // was stored with it.
  const rows = [
    row('a', { Status: 'o2' }),
    row('b', { Status: { id: 'o2', name: 'Old name' } }),
    row('c', { Status: 'Not started' }),
    row('d', { Status: 'deleted option' }),
    row('e'),
  ];
  // Shortens a column to its id and the joined ids of its rows, so ['o2', 'ab'] shows which rows
  // it holds and in which order.
  const columns = (format: ViewFormat, from = rows) =>
    buildBoardColumns(from, status, format).map((column) => [column.id, column.rows.map(({ id }) => id).join('')]);

  it('hold the rows of each option, and those without a value or with a deleted one last', () => {
    expect(columns({})).toEqual([
      ['o1', 'c'],
      ['o2', 'ab'],
      ['status_done', ''],
      [BOARD_NO_VALUE_COLUMN_ID, 'de'],
    ]);
    expect(buildBoardColumns(rows, status, {}).at(-1)).toMatchObject({ name: 'No Status', isNoValueColumn: true });
  });

  it('leave out what the view hides', () => {
    // Row c goes away together with its hidden column o1; it does not move to the column without a
    // value, which still holds just d and e.
    expect(columns({ show_completed_groups: false, hidden_board_columns: ['o1'] })).toEqual([
      ['o2', 'ab'],
      [BOARD_NO_VALUE_COLUMN_ID, 'de'],
    ]);
    // Rows a and b both sit in o2, so every other column is empty and drops out, the one without a
    // value included.
    expect(columns({ show_empty_groups: false }, rows.slice(0, 2))).toEqual([['o2', 'ab']]);
    // The name Done completes nothing in a select property; the same name does count in a status
    // property below.
    expect(isCompletedBoardGroup({ name: 'Done' }, property('Kind', 'select'))).toBe(false);
    // Ready was once called Done and still counts as completed, but just as long as no other
    // option bears that name. With option_2 called Done, the earlier name of option_1 loses its
    // effect.
    const ready = { id: 'option_1', name: 'Ready', earlier_names: ['Done'] };
    const isReadyCompleted = (...others: object[]) =>
      isCompletedBoardGroup(ready, property('State', 'status', { options: [ready, ...others] }));
    expect([isReadyCompleted(), isReadyCompleted({ id: 'option_2', name: 'Done' })]).toEqual([true, false]);
  });

  it('are one without a property to group by', () => {
    expect(buildBoardColumns(rows, property('note', 'text'), {})).toMatchObject([
      { id: 'default', name: 'To Do', rows },
    ]);
  });
});

describe('column totals', () => {
  // Puts each value in a row of its own under the property p and returns the display text alone. A
  // calculation that gives no result comes back as undefined.
  const total = (type: string, values: unknown[], id: string, config = {}) =>
    computeColumnCalculation(
      values.map((value, index) => row(`${index}`, { p: value })),
      property('p', type, config),
      id,
      ON_DEVICE,
    )?.value;

  // Numbers may come as text or in an object: 1, '2' and { number: 3 } sum to 6, with 'x' left
  // out. Sums show no floating-point residue, so 0.1 + 0.2 + 12.495 is 12.795. An average shows
  // more decimals when its values are finer: 1, 2 and 12.5 give 5.17, while 0.001 and 0.002 give
  // 0.0015. A calculation that does not fit the type, or finds nothing to work with, gives an
  // empty text, but a percentage of no rows is 0%.
  it.each([
    ['text', ['', null, 'x'], 'count_all', '3'],
    ['text', ['', null, 'x'], 'count_empty', '2'],
    ['text', ['', null, 'x'], 'percent_not_empty', '33%'],
    ['text', [], 'percent_not_empty', '0%'],
    ['number', [1, '2', { number: 3 }, 'x'], 'sum', '6'],
    ['number', [1, 2], 'average', '1.5'],
    ['number', [0.1, 0.2, 10.5 * 1.19], 'sum', '12.795'],
    ['checkbox', [true, { checkbox: true }, { checkbox: false }, null], 'checked', '2'],
    ['number', [2.456], 'max', '2.456'],
    ['number', [1, 2, 12.5], 'average', '5.17'],
    ['number', [0.001, 0.002], 'average', '0.0015'],
    ['number', [1.0853, 1.0857], 'average', '1.0855'],
    ['title', [toRichText(''), toRichText('A'), []], 'count_empty', '2'],
    ['place', [normalizePlaceValue(''), 'Rome'], 'count_values', '1'],
    ['date', [{ start: '', reminder: 'at_time' }, '2024-01-02'], 'count_empty', '1'],
    ['number', [], 'min', ''],
    ['checkbox', [true, false, null], 'percent_checked', '33%'],
    ['text', [true], 'checked', ''],
    ['date', [{ start: '2024-03-05' }, '2024-01-02', 'soon'], 'earliest', 'January 2, 2024'],
    ['date', ['2024-01-02', '2024-01-02'], 'date_range', 'January 2, 2024'],
    ['number', [5], 'earliest', ''],
    ['date', [{ start: '2024-01-02', end: '2024-01-09' }, '2024-01-05'], 'latest', 'January 9, 2024'],
    ['date', ['2024-01-02', '2024-01-09'], 'date_range', 'January 2, 2024 - January 9, 2024'],
  ])('%s %j: %s is %s', (type, values, id, result) => {
    expect(total(type, values, id)).toBe(result);
  });

  it('say how many values they leave out, as those are no numbers', () => {
    // The amounts are read as 1250 and 0.5, which makes 1250.5. The note counts 'open' but not the
    // empty text, which is a missing value and not an unreadable one.
    const rows = ['1.250,00 €', 'open', '', '0,50'].map((p, at) => row(`${at}`, { p }));
    expect(computeColumnCalculation(rows, property('p', 'text'), 'sum', ON_DEVICE)).toEqual({
      label: 'Sum',
      value: '1250.5',
      note: '1 not counted: no number',
    });
  });

  it('use the number format, know the row’s own times, and offer what fits', () => {
    expect(total('number', [1000, 0.5], 'sum', { format: 'dollar', precision: 2 })).toBe('$1,000.50');
    // The row has no stored value for this property, so the date has to come from its own field
    // created_at.
    const made = { ...row('1'), created_at: '2024-05-01T12:00:00Z' };
    expect(computeColumnCalculation([made], property('created_time', 'created_time'), 'latest', ON_DEVICE)?.value).toBe(
      'May 1, 2024',
    );
    expect(getCalculationOptions(property('p', 'checkbox')).map(({ id }) => id)).toContain('checked');
    // Every plain object inherits a member called constructor, so this id would be found by a
    // careless key lookup. It has to count as unknown.
    expect(total('text', ['x'], 'constructor')).toBeUndefined();
  });

  it.each(ZONES)('show the day that was entered in %s', (zone) => {
    onDeviceIn(zone, () => {
      // The date has to be made inside the callback, because new Date(2024, 4, 1) means midnight
      // in the device's zone at that moment. East of UTC the text then names April 30, yet May 1
      // must be shown.
      expect(total('date', [new Date(2024, 4, 1).toISOString()], 'earliest')).toBe('May 1, 2024');
      // Here the property fixes the zone, so the device's zone must not move the day.
      expect(total('date', ['2024-05-01T00:00:00.000Z'], 'earliest', { timezone: 'UTC' })).toBe('May 1, 2024');
    });
  });
});

describe('chart series', () => {
  const price = property('price', 'number');
  const tags = property('tags', 'multi_select', {
    options: [
      { id: 't1', name: 'Home' },
      { id: 't2', name: 'Work' },
    ],
  });
  // Row a names one tag by id and one by name, the price of b is a text, and c and d have no tags.
  // The same day is stored as an object in c and as a text in d.
  const rows = [
    row('a', { tags: ['t2', 'Home'], price: 5 }),
    row('b', { tags: ['t2'], price: '7', due: '2024-05-02', done: false, who: 'Ada' }),
    row('c', { price: 1, due: { start: '2024-05-01' }, who: 'Bob' }),
    row('d', { due: '2024-05-01', who: 'Bob' }),
  ];
  const series = (...[group, chartOptions]: [typeof tags, Parameters<typeof buildChartSeries>[2]?]) =>
    buildChartSeries(rows, group, chartOptions, ON_DEVICE).map(({ label, value }) => `${label} ${value}`);

  it('count rows in every group they belong to, in the order of the options', () => {
    // Row a counts in both of its groups, so four rows give values that add up to five.
    expect(series(tags)).toEqual(['Home 1', 'Work 2', 'Empty 2']);
    // The percentage relates to the largest value: 1 against the 2 of Work is 50. The id of the
    // group is the option's name, not t1.
    expect(buildChartSeries(rows, tags, {}, ON_DEVICE)[0]).toEqual({
      id: 'Home',
      label: 'Home',
      value: 1,
      text: '1',
      percentage: 50,
      rowIds: ['a'],
    });
    expect(buildChartSeries(rows, null, {}, ON_DEVICE)).toEqual([]);
  });

  it('measure, hide and limit', () => {
    // Groups are summed unless told otherwise: Work is 5 from row a plus 7 from row b, and Empty
    // is the 1 of row c, as d has no price.
    expect(series(tags, { measureProperty: price })).toEqual(['Home 5', 'Work 12', 'Empty 1']);
    expect(series(tags, { measureProperty: price, aggregation: 'average', hiddenGroups: ['Empty'] })).toEqual([
      'Home 5',
      'Work 6',
    ]);
    // The limit keeps the largest group, not the first one: Home comes earlier but has 5 against
    // 12.
    expect(series(tags, { measureProperty: price, limit: 1 })).toEqual(['Work 12']);
    expect(series(property('who', 'text'), { measureProperty: price, omitZeroValues: true })).toEqual([
      'Ada 7',
      'Bob 1',
      'Empty 5',
    ]);
  });

  it('put days in order and count an untouched checkbox as unchecked', () => {
    // May 1 leads although the row with May 2 comes first in the data.
    expect(series(property('due', 'date'))).toEqual(['May 1, 2024 2', 'May 2, 2024 1', 'Empty 1']);
    // Row b stores false and the others store nothing, and all four end up in one group without an
    // Empty beside it.
    expect(series(property('done', 'checkbox'))).toEqual(['Unchecked 4']);
    // The settings read for a line chart over dates drop the Empty group that the same property
    // shows above.
    const line = readChartSettings({ chart_type: 'line' }, [property('due', 'date')]);
    expect(series(property('due', 'date'), line)).toEqual(['May 1, 2024 2', 'May 2, 2024 1']);
  });

  it('label and aggregate single values', () => {
    // Row b names the same option twice, by id and by name, and must count once. An empty list
    // counts as no value.
    const tagged = [row('a', { tags: [], Status: 'o1' }), row('b', { tags: ['t1', 'Home'], Status: 'o1' })];
    expect(buildChartSeries(tagged, tags, {}, ON_DEVICE)).toMatchObject([
      { label: 'Home', value: 1 },
      { label: 'Empty', value: 1 },
    ]);
    expect(buildChartSeries(tagged, status, {}, ON_DEVICE)).toMatchObject([{ label: 'Not started', value: 2 }]);
    // Without an aggregation the entries are counted, 'x' included. The sum skips it, 1 + 3 = 4,
    // and the average of nothing is 0 instead of NaN.
    expect([
      aggregateNumbers([1, 'x', 3]),
      aggregateNumbers([1, 'x', 3], 'sum'),
      aggregateNumbers([], 'average'),
    ]).toEqual([3, 4, 0]);
    // The select property wins although the title and the date come before it.
    const schema = [property('name', 'title'), property('due', 'date'), property('kind', 'select')];
    expect(getDefaultChartGroupProperty(schema)?.property_id).toBe('kind');
  });
});
