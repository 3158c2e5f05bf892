/*
 * Checks how a stored filter decides which rows stay, from one condition on one value up to nested
 * trees and the merge of two filters. The first table calls compileCondition directly and so skips
 * the pruning of unfinished rules; the cases with rows go through filterRows, which normalizes the
 * filter, prunes it and compiles one test for all rows. The date cases repeat for each entry of
 * ZONES and build their dates inside the callback of onDeviceIn, because local Date parts depend
 * on the device's zone.
 */
import { describe, expect, it, vi } from 'vitest';
import type { PropertyType, RelativeDateCondition } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../dates/calendar';
import { onDeviceIn, property, row, ZONES } from '../testing';
import { fromDateInputValue } from '../values/format';
import { compileCondition } from './conditions';
import { filterRows, mergeViewFilters, normalizeFilterTree } from './filter';

describe('a condition', () => {
  // Mixes two stored forms, a record with a name and a bare string. Against the wanted 'a' and
  // 'b', contains_any holds through B alone, and contains_all fails for want of an a.
  const tags = [{ id: '1', name: 'B' }, 'c'];
  // Columns: property type, stored value, condition, wanted value, expected result. A wanted
  // number that cannot be read, such as 'ten', fails even not_equals, whereas an empty cell passes
  // not_equals 5 but neither equals nor less_than.
  it.each<[PropertyType, unknown, string, unknown, boolean]>([
    ['number', 12, 'greater_than', '10', true],
    ['number', 12, 'greater_than', 'ten', false],
    ['number', 12, 'not_equals', 'ten', false],
    ['number', null, 'not_equals', 5, true],
    ['number', null, 'equals', 5, false],
    ['number', null, 'less_than', 5, false],
    ['select', { name: 'done' }, 'equals', 'Done', true],
    ['select', { name: 'Done' }, 'contains', 'Do', false],
    ['multi_select', tags, 'equals', 'b', true],
    ['multi_select', tags, 'contains_any', ['a', 'b'], true],
    ['multi_select', tags, 'contains_all', ['a', 'b'], false],
    ['multi_select', tags, 'contains_none', ['a', 'b'], false],
    ['multi_select', '', 'contains_none', ['a', 'b'], true],
    ['people', [{ email: 'ADA@x.org' }], 'contains_any', ['ada@x.org'], true],
    ['checkbox', 'true', 'equals', true, true],
    ['checkbox', '', 'equals', 'false', true],
    ['unique_id', { prefix: 'TASK-', number: 7 }, 'starts_with', 'task', true],
    ['place', { name: 'Rome', address: 'Italy' }, 'contains', 'e, it', true],
    ['url', 'https://X.org', 'ends_with', '.ORG', true],
    ['text', 'a', 'greater_than', 'A', false],
    ['files', [{ name: 'a.pdf', url: 'x' }], 'equals', 'A.pdf', true],
    ['checkbox', false, 'is_empty', '', false],
    ['multi_select', [], 'is_empty', '', true],
    ['date', 'no date', 'today', '', false],
    ['date', '2024-05-01T10:00:00Z', 'not_equals', '2024-05-01T10:00:00Z', false],
  ])('%s %j %s %j: %s', (type, value, condition, wanted, holds) => {
    expect(compileCondition(property('p', type), { condition, value: wanted }, ON_DEVICE)(value)).toBe(holds);
  });

  it('of an unknown name hides nothing and says so once', () => {
    const log = vi.spyOn(console, 'warn').mockReturnValue(undefined);
    const rows = [row('1'), row('2')];
    // Both rules have a property, a condition and a value, so pruning keeps them and the unknown
    // name reaches compileCondition. Two rules over two rows give four evaluations, yet only one
    // warning may appear.
    const rules = Array(2).fill({ property: 'a', condition: 'rhymes', value: 'x' });
    expect(filterRows(rows, rules, [property('a', 'text')], ON_DEVICE)).toEqual(rows);
    expect(log).toHaveBeenCalledOnce();
  });
});

describe.each(ZONES)('days in %s', (zone) => {
  const due = property('due', 'date');

  it('match a bare day whichever form the row holds, also for a server that knows only the distance from UTC', () => {
    onDeviceIn(zone, () => {
      const rows = ['2024-01-15', '2024-07-15'].flatMap((day) => [
        row(`bare ${day}`, { due: day }),
        row(`entered ${day}`, { due: { start: fromDateInputValue(day, {}, ON_DEVICE) } }),
      ]);
      const ids = (condition: string, value: string, schema = [due], context = ON_DEVICE) =>
        filterRows(rows, { property: 'due', condition, value }, schema, context).map((held) => held.id);

      // In a zone with summer time the January and July offsets differ, so each fixed offset is
      // the wrong one for one of the two due days. The day must match all the same.
      const seasons = [new Date(2024, 0, 1), new Date(2024, 6, 1)].map((now) => ({
        now,
        zone: now.getTimezoneOffset(),
      }));
      for (const context of [ON_DEVICE, ...seasons]) {
        expect(ids('equals', '2024-07-15', [due], context)).toEqual(['bare 2024-07-15', 'entered 2024-07-15']);
        expect(ids('before', '2024-07-15', [due], context)).toHaveLength(2);
        expect(ids('on_or_before', '2024-07-15', [due], context)).toHaveLength(4);
        // Both January rows must count as the 15th: had the entered one slipped into the 16th,
        // this and the next check would find three rows.
        expect(ids('after', '2024-01-15', [due], context)).toHaveLength(2);
        expect(ids('on_or_after', '2024-01-16', [due], context)).toHaveLength(2);
      }
    });
  });

  it('take in the whole day of a timed date', () => {
    onDeviceIn(zone, () => {
      const meeting = property('m', 'date', { include_time: true });
      // One minute before local midnight; west of UTC the ISO string already reads May 2.
      const rows = [row('late', { m: { start: new Date(2024, 4, 1, 23, 59).toISOString() } })];
      const holds = (condition: string) =>
        filterRows(rows, [{ property: 'm', condition, value: '2024-05-01' }], [meeting], ON_DEVICE);
      expect(['equals', 'on_or_before', 'after'].map((condition) => holds(condition).length)).toEqual([1, 1, 0]);
    });
  });

  it('count from today', () => {
    onDeviceIn(zone, () => {
      const now = new Date(2024, 2, 12, 15);
      // Date carries overflowing days into the next month and steps by calendar day, so clock
      // changes do not shift the hour. With today at March 12, at(-6, 0) is March 6, the oldest
      // day past_week accepts, and at(29, 23, 59) is April 10, the last day of next_month.
      const at = (days: number, hour: number, minute = 0) => new Date(2024, 2, 12 + days, hour, minute);
      const cases: Array<[RelativeDateCondition, Date, boolean]> = [
        ['today', at(0, 0), true],
        ['yesterday', at(0, 0), false],
        ['tomorrow', at(1, 23, 59), true],
        ['past_week', at(-6, 0), true],
        ['past_week', at(-7, 23, 59), false],
        ['next_month', at(29, 23, 59), true],
        ['next_month', at(30, 0), false],
      ];
      for (const [condition, date, holds] of cases) {
        expect(compileCondition(due, { condition }, { ...ON_DEVICE, now })(date.toISOString()), condition).toBe(holds);
      }

      // The property's own timezone decides the day: read on a device west of UTC, this midnight
      // would fall on March 11 and miss today.
      const utcDay = property('due', 'date', { timezone: 'UTC' });
      const rows = [row('1', { due: '2024-03-12T00:00:00.000Z' })];
      expect(filterRows(rows, [{ property: 'due', condition: 'today' }], [utcDay], { ...ON_DEVICE, now })).toHaveLength(
        1,
      );
    });
  });
});

it('filters rows by a tree of rules and ignores what is half-written or names no property', () => {
  const schema = [property('a', 'text'), property('s', 'select', { options: [{ id: 'opt_1', name: 'One' }] })];
  const rows = [row('1', { a: 'x', s: 'opt_1' }), row('2', { a: 'y', s: { id: 'opt_1', name: 'One' } }), row('3')];
  const ids = (filter: unknown) => filterRows(rows, filter, schema, ON_DEVICE).map((held) => held.id);
  const rule = (name: string, value: unknown, condition = 'equals') => ({ property: name, condition, value });

  // The upper-case OR is accepted, and the inner group without an operator means and. Row 1 passes
  // by a, row 2 by a together with the option's name in another case.
  expect(ids({ operator: 'OR', filters: [rule('a', 'x'), { filters: [rule('a', 'y'), rule('s', 'one')] }] })).toEqual([
    '1',
    '2',
  ]);
  expect(ids([rule('s', 'opt_1')])).toEqual(['1', '2']);
  // The blank text, the null and the empty group are pruned. The rule on 'gone' is complete and
  // survives, but compiles to a test that passes every row because the schema lacks that property.
  expect(ids([rule('a', ' '), rule('a', null), { filters: [] }, rule('gone', 'x')])).toEqual(['1', '2', '3']);
  expect(ids([rule('a', '', 'is_empty')])).toEqual(['3']);
  // With nothing to apply, the very same array comes back, not a copy.
  expect(filterRows(rows, null, schema, ON_DEVICE)).toBe(rows);
});

it("puts the database's own filter before the view's", () => {
  const rule = { property: 'a', condition: 'equals', value: 'x' };
  const view = normalizeFilterTree([rule]);
  // Lacks a condition, which becomes equals, and has an empty value, so pruning leaves no view
  // filter and the default stands alone.
  const unfinished = [{ property: 'a', value: '' }];
  expect(mergeViewFilters({ viewFilter: unfinished, defaultFilter: rule })).toEqual(view);
  expect(mergeViewFilters({ viewFilter: view })).toEqual(view);
  // The two filters stay separate groups under one and, so an or inside either could not loosen
  // the other.
  expect(mergeViewFilters({ viewFilter: view, defaultFilter: [{ ...rule, value: 'y' }] })).toEqual({
    operator: 'and',
    filters: [{ operator: 'and', filters: [{ ...rule, value: 'y' }] }, view],
  });
  expect(mergeViewFilters({})).toEqual({ operator: 'and', filters: [] });
});
