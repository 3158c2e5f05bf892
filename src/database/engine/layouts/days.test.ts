/*
 * Checks how stored dates turn into calendar days and how they move between days, through the
 * readers and movers of `./days`. Rows and properties come from the testing helpers, and tables of
 * cases hold the input beside the expected result. Cases that depend on the device's zone first
 * set `TZ`, as a property without its own timezone is read on the device's clocks.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { property, row } from '../testing';
import {
  compileDayReader,
  compileTextWithinDay,
  dayKey,
  moveDatesTo,
  moveDateTo,
  moveDateToDay,
  parseDay,
} from './days';

// Without this, the zone stubbed by one case would still be set in the next.
afterEach(() => vi.unstubAllEnvs());

const due = property('due', 'date');
const dueInUtc = { ...due, property_config: { timezone: 'UTC' } };

// 03:30Z on March 10 is 20:30 on March 9 in Los Angeles, while 23:30Z on March 9 is already 12:30
// on March 10 in Auckland. Bare days stay put in both zones, and a timezone in the property wins
// over the device's.
it.each([
  ['America/Los_Angeles', due, '2025-03-09', '2025-03-09'],
  ['Pacific/Auckland', due, { start: '2025-03-09' }, '2025-03-09'],
  ['America/Los_Angeles', due, { start: '2025-03-10T03:30:00Z' }, '2025-03-09'],
  ['Pacific/Auckland', due, { start: '2025-03-09T23:30:00Z' }, '2025-03-10'],
  ['America/Los_Angeles', dueInUtc, { start: '2025-03-10T00:00:00.000Z' }, '2025-03-10'],
  ['UTC', due, { start: 'soon' }, null],
])('in %s a date lands on the day that its cell shows (%#)', (zone, dateProperty, value, expected) => {
  vi.stubEnv('TZ', zone);
  const day = compileDayReader(dateProperty)(row('a', { due: value }));
  expect(day === null ? null : dayKey(day)).toBe(expected);
});

// Clocks in Los Angeles go forward on March 9, 2025, so 9:30 is 17:30Z before it and 16:30Z after.
it.each([
  [due, '2025-03-07', '2025-03-12'],
  [
    due,
    { start: '2025-03-07', end: '2025-03-10', reminder: 'none' },
    { start: '2025-03-12', end: '2025-03-15', reminder: 'none' },
  ],
  [due, { start: '2025-03-07T17:30:00.000Z' }, { start: '2025-03-12T16:30:00.000Z' }],
  [dueInUtc, { start: '2025-03-07T00:00:00.000Z' }, { start: '2025-03-12T00:00:00.000Z' }],
])('a date moved across a clock change keeps its length, its time and its form (%#)', (dateProperty, value, moved) => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  expect(moveDateToDay(row('a', { due: value }), dateProperty, parseDay('2025-03-12', 'local') ?? 0)).toEqual(moved);
});

// The end names its day only when that is later than the start's. A bare day gives no clock text
// even where times are shown.
it.each([
  [true, { start: '2025-03-07T08:30:00Z' }, '8:30 AM'],
  [true, { start: '2025-03-07T08:30:00Z', end: '2025-03-07T09:00:00Z' }, '8:30 AM → 9:00 AM'],
  [true, { start: '2025-03-07T08:30:00Z', end: '2025-03-09T18:00:00Z' }, '8:30 AM → Mar 9 6:00 PM'],
  [true, '2025-03-07', ''],
  [false, { start: '2025-03-07T08:30:00Z' }, ''],
  [false, { start: '2025-03-07', end: '2025-03-09' }, '→ Mar 9'],
])('within its day, a date that shows times (%s) says of %j "%s"', (include_time, value, text) => {
  const when = property('when', 'date', { include_time, timezone: 'UTC' });
  expect(compileTextWithinDay(when)(row('a', { when: value }))).toBe(text);
});

// The end moves by wall time. In the fifth case it is 11:00 and the start goes from midnight to
// 12:00, so it lands on 23:00, which is 07:00Z the next day. Bare ends move by whole days, and
// unreadable ones stay.
it.each([
  ['a meeting', '2025-03-07T18:00Z', '2025-03-07T19:30Z', '2025-03-07T22:00Z', '2025-03-07T23:30:00.000Z'],
  ['one past midnight', '2025-03-08T06:00Z', '2025-03-08T10:15Z', '2025-03-07T17:00Z', '2025-03-07T21:15:00.000Z'],
  [
    'one on the other side of a clock change',
    '2025-03-07T18:00Z',
    '2025-03-07T19:00Z',
    '2025-03-10T21:00Z',
    '2025-03-10T22:00:00.000Z',
  ],
  ['some days', '2025-03-07T18:00Z', '2025-03-09', '2025-03-10T21:00Z', '2025-03-12'],
  ['a day that gets a time', '2025-03-07', '2025-03-07T19:00Z', '2025-03-07T20:00Z', '2025-03-08T07:00:00.000Z'],
  ['an end that cannot be read', '2025-03-07T18:00Z', 'late', '2025-03-07T22:00Z', 'late'],
])('%s keeps its length at another time', (_what, start, end, to, expected) => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  expect(moveDateTo({ start, end, reminder: 'none' }, to, 'local')).toEqual({
    start: to,
    end: expected,
    reminder: 'none',
  });
});

it('the dates of a template move together to the day on which a row is added', () => {
  const schema = [due, property('ends', 'date'), property('open', 'date'), property('note', 'text')];
  const template = row('t', {
    due: { start: '2027-01-10', reminder: 'at_time' },
    ends: '2027-01-12',
    note: '2027-01-12',
  });
  const added = row('a', { due: { start: '2027-01-25' } });
  // `due` moves 15 days, so `ends` does too. The empty `open` and the text `note` are left out.
  const moved = { due: { start: '2027-01-25', reminder: 'at_time' }, ends: '2027-01-27' };
  expect(moveDatesTo(template, added, 'due', schema)).toEqual(moved);
  // Without a day of its own, the others stay as they are.
  expect(moveDatesTo(row('t', { ends: '2027-01-12' }), added, 'due', schema)).toEqual({});
});
