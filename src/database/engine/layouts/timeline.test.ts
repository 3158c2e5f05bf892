import { describe, expect, it } from 'vitest';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { addCalendarDays, parseDateKey } from '../dates/dates';
import { onDeviceIn, property, row, ZONES } from '../testing';
import {
  buildDependencyEdges,
  buildTimelineDateUpdates,
  cascadeDependencyShift,
  collectDependentRowIds,
  computeCriticalPath,
  shiftDateValue,
} from './timeline';

const blockedBy = property('deps', 'relation', { dependency_role: 'blocked_by' });
const blocking = property('next', 'relation', { relation_preset: 'dependency', dependency_role: 'blocking' });
const schema = [property('title', 'title'), blockedBy, blocking];
const day = (text: string) => parseDateKey(text) ?? new Date(Number.NaN);

describe('dependencies', () => {
  it('become one edge for each pair, whichever side stores the link', () => {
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
    const older = JSON.parse('{"property_id":"deps","config":{"relation_preset":"dependency"}}');
    const rows = [row('a', { name: { content: 'Plan' } }), row('b', { title: 'Build', deps: 'a' })];
    expect(buildDependencyEdges(rows, [older])).toMatchObject([{ label: 'Plan blocks Build' }]);
  });

  it('follow a chain of 10,000 tasks and cut a circle', () => {
    const chain = Array.from({ length: 10_000 }, (_, index) =>
      row(`${index}`, { deps: index ? [`${index - 1}`] : ['9999'] }),
    );
    const edges = buildDependencyEdges(chain, schema);
    expect(collectDependentRowIds(edges, '0')).toHaveLength(9999);
    const entries = chain.map((one) => ({ row: one, startDate: day('2024-05-01'), endDate: day('2024-05-01') }));
    expect(computeCriticalPath(entries, edges).size).toBe(10_000);
  });

  it('find the longest chain by days', () => {
    const rows = [row('a', { next: ['b', 'c'] }), row('b', { next: ['d'] }), row('c'), row('d'), row('alone')];
    const days: Record<string, string> = { c: '2024-05-10' };
    const entries = rows.map((one) => ({
      row: one,
      startDate: day('2024-05-01'),
      endDate: day(days[one.id] ?? '2024-05-01'),
    }));
    expect([...computeCriticalPath(entries, buildDependencyEdges(rows, schema))]).toEqual(['a', 'c']);
    expect(computeCriticalPath(entries, []).size).toBe(0);
  });

  it('move everything that waits, start and end alike', () => {
    const rows: DatabaseRow[] = [
      row('a', { next: ['b'] }),
      row('b', { next: ['c'], from: '2024-05-02', to: { start: '2024-05-03', reminder: 'none' } }),
      row('c', { from: null }),
    ];
    const updates = cascadeDependencyShift({
      rows,
      dependencyEdges: buildDependencyEdges(rows, schema),
      rootRowId: 'a',
      dayOffset: 3,
      startPropertyId: 'from',
      endPropertyId: 'to',
      getDateValue: (one, end) => parseDateKey(end === 'start' ? one.properties.from : '2024-05-03'),
      addDays: addCalendarDays,
    });
    expect(updates).toEqual([
      { rowId: 'b', propertyUpdates: { from: '2024-05-05', to: { start: '2024-05-06', reminder: 'none' } } },
    ]);
  });
});

describe('moved bars', () => {
  const move = (stored: unknown, start: string, end?: string) =>
    buildTimelineDateUpdates({
      row: row('1', { p: stored }),
      startPropertyId: 'p',
      nextStartDate: day(start),
      nextEndDate: end ? day(end) : null,
    }).p;

  it('keep the form of what is stored', () => {
    expect(move('2024-05-01', '2024-05-04', '2024-05-04')).toBe('2024-05-04');
    expect(move('2024-05-01', '2024-05-04', '2024-05-06')).toEqual({ start: '2024-05-04', end: '2024-05-06' });
    expect(move({ start: '2024-05-01', end: '2024-05-02', reminder: 'none' }, '2024-05-04', '2024-05-04')).toEqual({
      start: '2024-05-04',
      end: '2024-05-04',
      reminder: 'none',
    });
    expect(move(null, '2024-05-04')).toBe('2024-05-04');
  });

  it.each([
    [
      'an empty end property stays empty',
      { start: '2026-12-20', end: '2026-12-24' },
      null,
      { start: '2026-12-29', end: '2027-01-02' },
      undefined,
    ],
    ['a filled one moves along', '2026-12-20', '2026-12-24', '2026-12-29', '2027-01-02'],
    [
      'and so do ranges in both',
      { start: '2026-12-20', end: '2026-12-22' },
      { start: '2026-12-23', end: '2026-12-24' },
      { start: '2026-12-29', end: '2026-12-31' },
      { start: '2027-01-01', end: '2027-01-02' },
    ],
  ])('of two properties: %s', (_case, when, deadline, movedWhen, movedDeadline) => {
    const updates = buildTimelineDateUpdates({
      row: row('1', { when, deadline }),
      startPropertyId: 'when',
      endPropertyId: 'deadline',
      nextStartDate: day('2026-12-29'),
      nextEndDate: day('2027-01-02'),
    });
    expect(updates).toEqual({ when: movedWhen, ...(movedDeadline && { deadline: movedDeadline }) });
  });

  it.each(ZONES)('keep the time of day across a clock change in %s', (zone) => {
    onDeviceIn(zone, () => {
      const moved = shiftDateValue({ start: new Date(2024, 2, 1, 9, 30).toISOString() }, new Date(2024, 6, 1));
      expect(moved).toEqual({ start: new Date(2024, 6, 1, 9, 30).toISOString() });
    });
  });
});
