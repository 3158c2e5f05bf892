/*
 * Pins down how stored relations become dependency edges, how those edges are walked, and what a
 * row stores after its bar changes. The first group builds edges from rows and hands them to
 * `collectDependentRowIds` and `computeCriticalPath`, so wrong edges show up in the walks too. The
 * second gives `changeBarDates` a stored value, a mode and a number of days, and compares the
 * properties it returns.
 */
import { describe, expect, it } from 'vitest';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { toStartDate } from '../dates/dates';
import { onDeviceIn, property, row, ZONES } from '../testing';
import { getPropertyValue } from '../values/values';
import {
  type BarChange,
  buildDependencyEdges,
  changeBarDates,
  collectDependentRowIds,
  computeCriticalPath,
} from './timeline';

/**
 * Either the role or the preset marks a relation as a dependency: this one has the role alone, the
 * next has both.
 */
const blockedBy = property('deps', 'relation', { dependency_role: 'blocked_by' });
const blocking = property('next', 'relation', { relation_preset: 'dependency', dependency_role: 'blocking' });
const schema = [property('title', 'title'), blockedBy, blocking];
const day = (text: string) => toStartDate(text, 'local') ?? new Date(Number.NaN);

describe('dependencies', () => {
  it('become one edge for each pair, whichever side stores the link', () => {
    // The link from a to b is stored on both sides and counts once. Row b also names itself and a
    // row outside the list, and both are skipped. An empty title reads as Untitled, while c,
    // without any title field, goes by its id.
    const rows = [
      row('a', { title: 'Plan', next: [{ id: 'b' }] }),
      row('b', { title: '', deps: ['a', 'b', 'elsewhere'] }),
      row('c', { deps: { page_id: 'b' } }),
    ];
    expect(buildDependencyEdges(rows, schema).map(({ label }) => label)).toEqual([
      'Plan blocks Untitled',
      'Untitled blocks c',
    ]);
  });

  it('are read from a property that has only the older `config`', () => {
    // With neither a type nor `property_config`, this yields an edge only because the schema is
    // normalized first.
    const older = JSON.parse('{"property_id":"deps","config":{"relation_preset":"dependency"}}');
    const rows = [row('a', { name: { content: 'Plan' } }), row('b', { title: 'Build', deps: 'a' })];
    expect(buildDependencyEdges(rows, [older])).toMatchObject([{ label: 'Plan blocks Build' }]);
  });

  it('follow a chain of 10,000 tasks and cut a circle', () => {
    // Each row waits for the one before it, and row 0 waits for row 9999, which closes the circle.
    // Recursion this deep could overflow the call stack.
    const chain = Array.from({ length: 10_000 }, (_, index) =>
      row(`${index}`, { deps: index ? [`${index - 1}`] : ['9999'] }),
    );
    const edges = buildDependencyEdges(chain, schema);
    expect(collectDependentRowIds(edges, '0')).toHaveLength(9999);
    const entries = chain.map((one) => ({ row: one, startDate: day('2024-05-01'), endDate: day('2024-05-01') }));
    // Each bar lasts one day and weighs 1. The circle is cut at the link back to a row still on
    // the stack, so the chain from the first root holds all 10,000 rows.
    expect(computeCriticalPath(entries, edges).size).toBe(10_000);
  });

  it('find the longest chain by days', () => {
    const rows = [row('a', { next: ['b', 'c'] }), row('b', { next: ['d'] }), row('c'), row('d'), row('alone')];
    // Bar c weighs 10 days and the others 1, so a and c make 11 while a, b and d make 3: days
    // decide, not the number of rows.
    const days: Record<string, string> = { c: '2024-05-10' };
    const entries = rows.map((one) => ({
      row: one,
      startDate: day('2024-05-01'),
      endDate: day(days[one.id] ?? '2024-05-01'),
    }));
    expect([...computeCriticalPath(entries, buildDependencyEdges(rows, schema))]).toEqual(['a', 'c']);
    expect(computeCriticalPath(entries, []).size).toBe(0);
  });
});

describe('a changed bar', () => {
  const date = property('from', 'date');
  const deadline = property('to', 'date');
  const inUtc = property('to', 'date', { timezone: 'UTC', include_time: true });
  const wasText = property('from', 'date', { include_time: true, had_other_type: true });
  const range = { start: '2024-05-01', end: '2024-05-04', reminder: 'none' };
  const later = new Date(2024, 4, 3, 9, 30).toISOString();

  // Each case lists a name, the start and end properties, the stored values, the mode, the days
  // and the result. Pulling the start of May 3 by -2 beside an empty deadline, for example, stores
  // May 1 as the start and May 3 as the deadline, or the bar would lose its end.
  it.each<[string, SchemaProperty[], object, BarChange['mode'], number, object]>([
    ['a day', [date], { from: '2024-05-01' }, 'move', 3, { from: '2024-05-04' }],
    ['a range', [date], { from: range }, 'move', -1, { from: { ...range, start: '2024-04-30', end: '2024-05-03' } }],
    [
      'the end of a day',
      [date],
      { from: '2024-05-01' },
      'resize-end',
      2,
      { from: { start: '2024-05-01', end: '2024-05-03' } },
    ],
    [
      'the start of a day',
      [date],
      { from: '2024-05-01' },
      'resize-start',
      -2,
      { from: { start: '2024-04-29', end: '2024-05-01' } },
    ],
    ['the end of a range', [date], { from: range }, 'resize-end', -1, { from: { ...range, end: '2024-05-03' } }],
    [
      'a range beside an empty deadline',
      [date, deadline],
      { from: range, to: null },
      'move',
      1,
      { from: { ...range, start: '2024-05-02', end: '2024-05-05' } },
    ],
    [
      'the end of a range beside an empty deadline',
      [date, deadline],
      { from: range },
      'resize-end',
      1,
      { from: { ...range, end: '2024-05-05' } },
    ],
    [
      'the end of a day into an empty deadline',
      [date, deadline],
      { from: { start: '2024-05-01' }, to: { reminder: 'none' } },
      'resize-end',
      2,
      { to: { start: '2024-05-03', reminder: 'none' } },
    ],
    [
      'the start of a day, whose end stays as a deadline',
      [date, deadline],
      { from: '2024-05-03' },
      'resize-start',
      -2,
      { from: '2024-05-01', to: '2024-05-03' },
    ],
    ['a day beside an empty deadline', [date, deadline], { from: '2024-05-01' }, 'move', 1, { from: '2024-05-02' }],
    [
      'a deadline before the start',
      [date, deadline],
      { from: '2024-05-05', to: '2024-05-02' },
      'move',
      3,
      { from: '2024-05-08', to: '2024-05-05' },
    ],
    [
      'the end alone',
      [date, deadline],
      { from: '2024-05-01', to: { start: '2024-05-02', reminder: 'none' } },
      'resize-end',
      1,
      { to: { start: '2024-05-03', reminder: 'none' } },
    ],
    [
      'the start alone',
      [date, deadline],
      { from: '2024-05-01', to: '2024-05-09' },
      'resize-start',
      1,
      { from: '2024-05-02' },
    ],
    [
      'a time in UTC beside a day',
      [date, inUtc],
      { from: '2024-05-01', to: '2024-05-02T23:30:00.000Z' },
      'move',
      1,
      { from: '2024-05-02', to: '2024-05-03T23:30:00.000Z' },
    ],
    ['a time that was typed as a text', [wasText], { from: '2024-05-02 09:30' }, 'move', 1, { from: later }],
  ])('moves %s', (_what, [start = date, end = start], stored, mode, days, expected) => {
    expect(changeBarDates(row('1', { ...stored }), start, end, { mode, days })).toEqual(expected);
  });

  it.each(ZONES)('keeps the time of day across a clock change in %s', (zone) => {
    onDeviceIn(zone, () => {
      // March 1 plus 122 days is July 1. Adding 122 times 24 hours would miss 9:30 wherever the
      // clocks change in between. The dates are made inside the callback so that they are local to
      // the zone.
      const stored = { from: { start: new Date(2024, 2, 1, 9, 30).toISOString() } };
      expect(changeBarDates(row('1', stored), date, date, { mode: 'move', days: 122 })).toEqual({
        from: { start: new Date(2024, 6, 1, 9, 30).toISOString() },
      });
    });
  });

  it('is read again as it was written where the column was one of texts', () => {
    const written = changeBarDates(row('1', { from: 'May 2, 2024 9:30 AM' }), wasText, wasText, {
      mode: 'move',
      days: 1,
    });
    expect(getPropertyValue(row('1', written), wasText)).toBe(later);
  });
});
