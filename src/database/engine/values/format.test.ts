/*
 * Checks how stored numbers and dates become text, and how the text of date inputs becomes a
 * stored instant and comes back. Many date cases run under several device time zones, since a day
 * read in one zone and written in another would shift. Others pin the zone, and the relative dates
 * also the present moment, to have a fixed result.
 */
import { describe, expect, it, vi } from 'vitest';
import { ON_DEVICE } from '../dates/calendar';
import {
  addCalendarDays,
  normalizeDateConfig,
  normalizeDateValue,
  normalizeDaysOfWeek,
  toLocalDateKey,
  toStartDate,
} from '../dates/dates';
import { onDeviceIn, ZONES } from '../testing';
import {
  compileDateRangeFormat,
  formatDateForConfig,
  formatDateForDisplay,
  formatDateTimeForDisplay,
  formatNumberValue,
  formatShownDate,
  fromDateInputValue,
  getNumberProgressPercent,
  normalizeNumberConfig,
  toDateInputValue,
} from './format';

describe('numbers', () => {
  // The currency sign is put before the finished number, hence `$-5`. Percent only appends its
  // sign and does not multiply by 100. Without a precision, dollars show no decimals or two, and
  // plain numbers up to six. An unknown format counts as `number`, and -0.4 rounds to 0 without a
  // minus.
  it.each([
    [{ format: 'number', precision: 1 }, 1234.5, '1234.5'],
    [{ format: 'number_with_commas', decimals: 1 }, '1234.5', '1,234.5'],
    [{ format: 'euro', precision: 2 }, { number: 1234.5 }, '€1,234.50'],
    [{ format: 'percent', precision: 0 }, 1234.5, '1,235%'],
    [{ format: 'dollar' }, -5, '$-5'],
    [{ format: 'dollar' }, 12.5, '$12.50'],
    [{ format: 'no such format', decimals: 0 }, -0.4, '0'],
    [{ format: 'number' }, 15500.5, '15500.5'],
    [{}, 31 / 6, '5.166667'],
    [{}, 'abc', ''],
  ])('shows them under %j', (config, value, text) => {
    expect(formatNumberValue(value, config)).toBe(text);
  });

  it('keep their settings within bounds', () => {
    // 9 is cut to the maximum of 6, 2.7 loses its fraction and -1 is raised to 0. What is no
    // number leaves the precision unset, so that the format decides.
    expect([9, 2.7, -1, 'x'].map((precision) => normalizeNumberConfig({ precision }).precision)).toEqual([
      6,
      2,
      0,
      undefined,
    ]);
    expect(normalizeNumberConfig({ progress_max: -5 }).progress_max).toBe(100);
    expect([150, 25, '', -3].map((value) => getNumberProgressPercent(value, {}))).toEqual([100, 25, 0, 0]);
  });
});

describe.each(ZONES)('dates in %s', (zone) => {
  it('come back as the day that was entered, whichever form they are stored in', () => {
    onDeviceIn(zone, () => {
      for (const config of [{}, { timezone: 'UTC' }, { time_zone: 'UTC', format: 'year_month_day' }]) {
        // Clocks change on 10 March in much of North America and on 31 March in Europe, where a
        // mistaken offset would show first.
        for (const day of ['2024-05-01', '2024-03-10', '2024-03-31', '2024-12-31']) {
          const stored = fromDateInputValue(day, config, ON_DEVICE);
          expect(toDateInputValue(stored, config, ON_DEVICE)).toBe(day);
          expect(toDateInputValue({ start: day }, config, ON_DEVICE)).toBe(day);
          expect(formatDateForConfig(day, config, ON_DEVICE)).toBe(formatDateForConfig(stored, config, ON_DEVICE));
        }
      }
      const withTime = { include_time: true };
      expect(toDateInputValue(fromDateInputValue('2024-05-01T10:30', withTime, ON_DEVICE), withTime, ON_DEVICE)).toBe(
        '2024-05-01T10:30',
      );
      expect(formatDateForDisplay('2024-05-01')).toBe('May 1, 2024');
    });
  });

  it('keep the time of day when days are added across a clock change', () => {
    onDeviceIn(zone, () => {
      // Months count from 0, so this is 1 March, and 60 days later is 30 April. Adding 60 times 24
      // hours instead would move 9:30 by an hour wherever the clocks changed in between.
      const start = new Date(2024, 2, 1, 9, 30);
      const moved = addCalendarDays(start, 60, 'local');
      expect([toLocalDateKey(moved, 'local'), moved.getHours(), moved.getMinutes()]).toEqual(['2024-04-30', 9, 30]);
    });
  });
});

it('shows dates and times in the zone asked for', () => {
  const instant = '2024-05-01T15:04:05Z';
  expect(formatDateTimeForDisplay(instant, { timeZone: 'UTC' })).toBe('May 1, 2024 3:04:05 PM');
  expect(formatDateTimeForDisplay(instant, { timeZone: 'Asia/Tokyo' })).toBe('May 2, 2024 12:04:05 AM');
  // An option that is given as undefined still counts as given: it replaces the default `2-digit`
  // and so removes the seconds.
  expect(formatDateTimeForDisplay(instant, { timeZone: 'UTC', second: undefined, hour12: false })).toBe(
    'May 1, 2024 15:04',
  );
  // A bare day is read and written in UTC whatever zone is asked for; otherwise New York would
  // show April 30.
  expect(formatDateForDisplay('2024-05-01', { timeZone: 'America/New_York' })).toBe('May 1, 2024');
  expect(formatDateForDisplay('soon')).toBe('soon');
  expect(formatDateForDisplay(null)).toBe('');

  const log = vi.spyOn(console, 'error').mockReturnValue(undefined);
  // Intl throws on an unknown zone; `displayDate` logs that and falls back to the value's own
  // text. The spy keeps the log out of the test output.
  expect(formatDateForDisplay(instant, { timeZone: 'Nowhere' })).toBe(instant);
  expect(log).toHaveBeenCalledOnce();

  const config = { timezone: 'UTC', include_time: true, date_format: 'year_month_day' };
  // Hour 0 has to read 12 AM and hour 12 has to read 12 PM. This date format also leaves out the
  // seconds.
  expect(formatDateForConfig('2024-05-01T00:05:00Z', config, ON_DEVICE)).toBe('2024-05-01 12:05 AM');
  expect(formatDateForConfig('2024-05-01T12:00:00Z', config, ON_DEVICE)).toBe('2024-05-01 12:00 PM');
});

it.each([
  [{ start: '2024-05-01', end: '2024-05-03' }, 'May 1, 2024 → May 3, 2024'],
  [{ start: '2024-05-01', end: '2024-05-01' }, 'May 1, 2024'],
  [{ start: '2024-05-01' }, 'May 1, 2024'],
  ['', ''],
])('shows the date %j as "%s"', (value, text) => {
  expect(formatShownDate(value)).toBe(text);
});

it.each([
  ['day_month_year', false, '2027-01-05', '5 January 2027'],
  ['day_month_year', true, '2027-01-05T08:30:00Z', '5 January 2027 8:30:00 AM'],
  ['month_day_year', false, '2027-01-05', 'January 5, 2027'],
  ['relative', true, '2027-01-05T08:30:00Z', 'in 2 days, 8:30 AM'],
  ['relative', false, { start: '2027-01-02', end: '2027-01-04' }, 'yesterday → tomorrow'],
  ['relative', false, '2027-01-03T00:00:00Z', 'today'],
  ['relative', false, '2026-11-14', '2 months ago'],
  ['relative', false, '2032-01-03', 'in 5 years'],
])(
  'on the screen alone, the format "%s" (with time: %s) shows %j as "%s"',
  (date_format, include_time, value, text) => {
    const config = { date_format, include_time, timezone: 'UTC' };
    const time = { zone: 'UTC', now: new Date('2027-01-03T23:00:00Z') } as const;
    expect(compileDateRangeFormat(config, time, true)(value)).toBe(text);
    // Off the screen, the relative and day-first formats must read like `full`, since exported
    // text must not depend on when it was written.
    expect(compileDateRangeFormat(config, time)(value)).toBe(
      compileDateRangeFormat({ ...config, date_format: 'full' }, time)(value),
    );
  },
);

it.each([
  ['2026-02-30', '2028-02-29'],
  ['2026-06-31T10:00:00.000Z', '2026-07-31T10:00:00.000Z'],
  ['February 29, 2026', '29 February 2028'],
  ['2/30/2026', '1/30/2026'],
])('takes %s for no day, unlike %s', (none, day) => {
  expect(toStartDate(none, 'local')).toBeNull();
  // For a day that does not exist, the property's format shows nothing, while the general display
  // keeps the text as it was entered.
  expect(formatDateForConfig({ start: none }, {}, ON_DEVICE)).toBe('');
  expect(formatDateForDisplay(none)).toBe(none);
  expect(toStartDate(day, 'local')).not.toBeNull();
});

it('rejects what no date input gives and rolls days over', () => {
  const utc = { timezone: 'UTC' };
  expect(
    ['', '2024-0-10', '2024-05-00', '05/01/2024', 'x'].map((text) => fromDateInputValue(text, utc, ON_DEVICE)),
  ).toEqual(Array(5).fill(''));
  // February 2023 has 28 days, so the 31st lands three days later. `readDateText` in the form
  // values refuses such a day before it gets here.
  expect(fromDateInputValue('2023-02-31', utc, ON_DEVICE)).toBe('2023-03-03T00:00:00.000Z');
});

it('reads date settings and values under their older names and drops what is not known', () => {
  expect(normalizeDateConfig({ repeat: 'weekly', reminder_offset: 'x', recurrenceEndCount: 0.5 })).toMatchObject({
    recurrence: 'weekly',
    reminder: 'none',
    recurrence_end_count: 1,
    recurrence_days_of_month: [1, 15],
  });
  expect(normalizeDateValue('  ')).toBeNull();
  // The date is unwrapped, the unknown repetition and the foreign key are dropped, and an empty
  // list of days falls back to the 1st and 15th.
  expect(
    normalizeDateValue({ date: { start: '2024-05-01' }, repeat: 'sometimes', recurrence_days_of_month: [], other: 1 }),
  ).toEqual({ start: '2024-05-01', recurrence_days_of_month: [1, 15] });
  expect(normalizeDaysOfWeek([3, 1, 3, 7, '0'])).toEqual([0, 1, 3]);
});
