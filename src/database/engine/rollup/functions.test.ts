/*
 * Runs the rollup functions by id over small lists and compares their values, then covers partly
 * read relations, unknown ids, long lists and the extraction of values from rows. The table holds
 * most of the rules on empty, mixed and unreadable values, one call per case. The other tests look
 * at what a single value cannot show, such as details and errors.
 */
import { describe, expect, it } from 'vitest';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { ROLLUP_FUNCTIONS } from './catalog';
import { executeRollupFunction, extractPropertyValues, isRollupFunction } from './functions';

/**
 * A date value the given number of hours after midnight UTC on 1 May 2024, as month 4 is May.
 * Hours beyond 23 roll over: day(36) is noon on 2 May.
 */
const day = (hours: number) => ({ start: new Date(Date.UTC(2024, 4, 1, hours)).toISOString() });

describe('rollup functions', () => {
  const mixed = [3, '4.5', 'x', null];
  // The text 'true' is neither checked nor unchecked, and neither is null, so each state has one
  // of four values, or 25%.
  const ticks = [true, false, null, 'true'];
  // Each case holds an id, the values and the result. The first sum is 3 + 4.5 + 5 + 2 = 14.5. The
  // second is 1250 + 1250 + 0.5, so '5 of 10' and '10:30' add nothing.
  it.each<[string, unknown[], unknown]>([
    ['count_all', mixed, 4],
    ['count_values', mixed, 3],
    ['count_empty', mixed, 1],
    ['count_not_empty', [0, false, [], ''], 3],
    ['count_unique_values', [{ a: 1 }, { a: 1 }, 1, '1'], 3],
    ['percent_empty', [null, 1, 1], 33],
    ['percent_not_empty', [], 0],
    ['count_checked', ticks, 1],
    ['count_unchecked', ticks, 1],
    ['percent_checked', ticks, 25],
    ['percent_unchecked', ticks, 25],
    ['sum', [...mixed, { number: 5 }, '2 kg'], 14.5],
    ['sum', ['1.250,00 €', '1.250', '0,50', '5 of 10', '10:30'], 2500.5],
    ['average', [1, 2, 2], 1.67],
    ['median', [4, 1, 3, 2], 2.5],
    ['median', [5, 1, 3], 3],
    ['median', [0.012], 0.012],
    ['average', ['1.0853', 1.0857], 1.0855],
    ['median', [], 0],
    ['min', [], null],
    ['min', [3, '-1'], -1],
    ['max', ['2024-05-01T00:00:00.000Z', day(36)], '2024-05-02T12:00:00.000Z'],
    ['range', [3, 10], 7],
    ['earliest_date', [day(5), null, 'no date', day(2)], '2024-05-01T02:00:00.000Z'],
    ['latest_date', [], null],
    ['date_range', [day(0), day(36)], '2 days'],
    ['date_range', [day(0), day(0)], '0 days'],
    ['date_range', [day(0)], null],
    ['show_original', [1, null, 1, ''], [1, 1]],
    ['show_unique', [{ a: 1 }, 2, { a: 1 }], [{ a: 1 }, 2]],
  ])('%s of %j', (id, values, result) => {
    expect(executeRollupFunction(id, values, ON_DEVICE).value).toEqual(result);
  });

  it('counts and divides by all related rows, also those that were not read', () => {
    const options = { ...ON_DEVICE, totalPages: 1500, includeDetails: true };
    const values = Array.from({ length: 750 }, () => true);
    expect(executeRollupFunction('count_all', values, options)).toEqual({
      value: 1500,
      details: { totalPages: 1500, processedValues: 750 },
    });
    // 750 checked values out of 1500 related rows; dividing by the values read would give 100.
    expect(executeRollupFunction('percent_checked', values, options).value).toBe(50);
  });

  it('knows the catalog and nothing else, and takes long lists', () => {
    expect(Object.keys(ROLLUP_FUNCTIONS).every(isRollupFunction)).toBe(true);
    // Every plain object inherits a 'constructor', so a simple lookup by id would find something
    // that is no step.
    expect(() => executeRollupFunction('constructor', [], ON_DEVICE)).toThrow('Unknown rollup function: constructor');
    // Spreading this many numbers into the arguments of one call can overflow the stack.
    expect(
      executeRollupFunction(
        'max',
        Array.from({ length: 300_000 }, (_, index) => index),
        ON_DEVICE,
      ).value,
    ).toBe(299_999);
  });

  it('leaves out rows without the value and reads times from the row itself', () => {
    const rows: DatabaseRow[] = [
      { id: 'a', created_at: '2024-05-01T10:00:00Z', properties: { price: 1 } },
      { id: 'b', created_at: '2024-05-02T10:00:00Z', properties: { price: null } },
      { id: 'c', created_at: '2024-05-03T10:00:00Z', properties: {} },
    ];
    // Row b stores null and counts as an empty value; row c has no such key and is left out.
    expect(extractPropertyValues(rows, 'price')).toEqual([1, null]);
    expect(extractPropertyValues(rows, 'created_time')).toHaveLength(3);
    expect(extractPropertyValues(rows, 'constructor')).toEqual([]);
  });
});
