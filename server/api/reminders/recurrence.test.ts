/*
 * Checks which days and clock times `nextOccurrence` gives for each kind of rule. The two tables
 * walk a series through `follow`, which feeds every result back in as the next input, while the
 * last two tests make a single call and look at the exact instant or the stored count.
 */
import { expect, it } from 'vitest';
import { nextOccurrence } from './recurrence';

/** The next occurrences of a series, written as the clocks of its zone show them. */
function follow(rule: object, first: string, zone: string, weekdays?: number[]): string[] {
  const shown: string[] = [];
  let due = new Date(first);
  let text: string | null = JSON.stringify({ anchor_at: first, ...rule });
  // Stops after three occurrences or at the first null, so an expected list with fewer than three
  // entries also asserts that the series has ended there.
  while (shown.length < 3) {
    // `due` is passed as the current time too, so no occurrence counts as missed.
    const next = nextOccurrence(text, due, zone, due, weekdays);
    if (!next) break;
    // The returned rule carries the updated `occurrence_count`; with the old text, a series that
    // ends after a count would start counting anew at each step.
    ({ due, rule: text } = next);
    shown.push(due.toLocaleString('sv-SE', { timeZone: zone, dateStyle: 'short', timeStyle: 'short' }));
  }
  return shown;
}

it.each([
  [
    'keeps its time of day when the clocks change',
    { preset: 'daily' },
    '2026-03-27T08:00:00Z',
    ['03-28 09:00', '03-29 09:00', '03-30 09:00'],
  ],
  [
    'moves an hour that the clocks skip behind the gap, for that day only',
    { preset: 'daily' },
    '2026-03-27T01:30:00Z',
    ['03-28 02:30', '03-29 03:30', '03-30 02:30'],
  ],
  [
    'leaves the weekend out',
    { preset: 'weekdays' },
    '2026-03-05T08:00:00Z',
    ['03-06 09:00', '03-09 09:00', '03-10 09:00'],
  ],
  [
    'follows its weekdays',
    { preset: 'weekly_on_days', days_of_week: [1, 3] },
    '2026-03-03T08:00:00Z',
    ['03-04 09:00', '03-09 09:00', '03-11 09:00'],
  ],
  [
    'takes the last day of a short month',
    { preset: 'monthly' },
    '2026-01-31T08:00:00Z',
    ['02-28 09:00', '03-31 09:00', '04-30 09:00'],
  ],
  [
    'falls twice a month',
    { preset: 'twice_monthly', days_of_month: [1, 15] },
    '2026-02-15T08:00:00Z',
    ['03-01 09:00', '03-15 09:00', '04-01 09:00'],
  ],
  [
    'counts its own unit',
    { preset: 'custom', unit: 'week', interval: 3 },
    '2026-03-02T08:00:00Z',
    ['03-23 09:00', '04-13 09:00', '05-04 09:00'],
  ],
  [
    'includes the day on which it ends',
    { preset: 'daily', end_type: 'on_date', end_date: '2026-03-04T23:59:59.000Z' },
    '2026-03-02T08:00:00Z',
    ['03-03 09:00', '03-04 09:00'],
  ],
  [
    'ends after its last occurrence',
    { preset: 'daily', end_type: 'after_count', end_count: 3 },
    '2026-03-02T08:00:00Z',
    ['03-03 09:00', '03-04 09:00'],
  ],
  ['does not repeat without a rule', {}, '2026-03-02T08:00:00Z', []],
])('%s', (_name, rule, first, expected) => {
  expect(follow(rule, first, 'Europe/Berlin')).toEqual(expected.map((time) => `2026-${time}`));
});

it.each([
  // All of these begin on a Monday, and the clocks of Berlin show half past midnight.
  ['counts the days that it passes over', { preset: 'daily', end_count: 10 }, ['03-04 00:30', '03-11 00:30']],
  [
    'counts no day that is none of its own',
    { preset: 'weekly_on_days', days_of_week: [3], end_count: 1 },
    ['03-04 00:30'],
  ],
  ['ends when no day is left', { preset: 'weekends', end_count: 1 }, []],
])('with reminders on Wednesdays only, %s', (_name, rule, expected) => {
  // With a count of 10, Monday and Tuesday use up 2 before Wednesday the 4th. That Wednesday and
  // the six days after it bring the count to 9, so the 11th still fits, and counting the 11th
  // itself reaches 10.
  const shown = follow({ ...rule, end_type: 'after_count' }, '2026-03-01T23:30:00Z', 'Europe/Berlin', [3]);
  expect(shown).toEqual(expected.map((time) => `2026-${time}`));
});

it('skips what was missed and counts it', () => {
  const rule = JSON.stringify({ preset: 'daily', end_type: 'after_count', end_count: 10 });
  // The days from March 2 to 7 make 6, since 08:00 on the 7th has passed at noon.
  const next = nextOccurrence(rule, new Date('2026-03-02T08:00:00Z'), 'UTC', new Date('2026-03-07T12:00:00Z'));
  expect(next?.due.toISOString()).toBe('2026-03-08T08:00:00.000Z');
  expect(JSON.parse(next?.rule ?? '')).toMatchObject({ occurrence_count: 6 });
});

it('takes the first of an hour that the clocks show twice, as the client does', () => {
  // This is 02:30 in Berlin; a day later the clocks show 02:30 at 00:30 and again at 01:30 UTC.
  const due = new Date('2026-10-24T00:30:00Z');
  const next = nextOccurrence('{"preset": "daily"}', due, 'Europe/Berlin', due);
  expect(next?.due.toISOString()).toBe('2026-10-25T00:30:00.000Z');
});
