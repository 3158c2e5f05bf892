/*
 * Checks how a date value's own reminder and repeat settings combine with its property's defaults,
 * and at which instant a reminder falls due. Several cases build a value with buildDateValue and
 * read it back through a resolver with the same defaults, so both halves must agree on what an
 * omitted field means. Expected instants are written in UTC, while the zone comes from the config,
 * the context or a device set by onDeviceIn. The cases keep no state between them, so their order
 * does not matter.
 */
import { describe, expect, it } from 'vitest';
import type { ReminderSchedule } from '../../../shared/databaseTypes';
import { onDeviceIn, ZONES } from '../testing';
import { ON_DEVICE, zoneNamed } from './calendar';
import {
  buildRecurrenceRule,
  getRecurrenceDefaults,
  getRecurrenceLabel,
  getRecurrenceSummary,
  normalizeRecurrenceRule,
  resolveRecurrenceDetails,
  resolveRecurrenceEnd,
  resolveRecurrencePreset,
  serializeRecurrenceRule,
} from './recurrence';
import {
  buildDateValue,
  computeReminderTime,
  computeScheduleEventTime,
  getReminderSchedules,
  hasActiveReminder,
  normalizeReminderSchedule,
  resolveReminderOffset,
  sanitizeReminderSchedules,
} from './reminders';

/**
 * The id repeats the offset, so an expected schedule with another id has to override it, as the
 * "legacy" one below does.
 */
const schedule = (offset: ReminderSchedule['offset'], time: string | null = null): ReminderSchedule => ({
  id: offset,
  offset,
  days_of_week: [],
  time,
});

it('normalizes repeat rules from records and from their stored text', () => {
  // Bad fields are repaired one by one instead of failing the rule: interval 0 and end count 0
  // rise to 1, the unit "hour" gives way to "week", and an unreadable anchor becomes null.
  const rule = normalizeRecurrenceRule({ preset: 'weekly', interval: 0, unit: 'hour', endCount: 0 }, 'no date');
  expect(rule).toMatchObject({ version: 1, interval: 1, unit: 'week', end_count: 1, anchor_at: null });
  // Stored text must read back as the same rule, or saving a rule unchanged would alter it.
  expect(normalizeRecurrenceRule(serializeRecurrenceRule(rule))).toEqual(rule);
  expect(serializeRecurrenceRule(rule)?.startsWith('{"version":1,')).toBe(true);
  // An unknown preset counts as no repeat, just like "none".
  expect(['none', 'sometimes'].map((preset) => normalizeRecurrenceRule({ preset }))).toEqual([null, null]);
  expect([buildRecurrenceRule(), normalizeRecurrenceRule('x'), serializeRecurrenceRule(null)]).toEqual([
    null,
    null,
    null,
  ]);
  // With no count in the value or the property, 10 is filled in.
  expect(resolveRecurrenceEnd({ start: '2024-05-01', recurrence: 'monthly' }, {}).end_count).toBe(10);
});

it('names repeats', () => {
  // Weekdays count from 0 for Sunday and are sorted before naming, so [5, 2] reads Tue, Fri.
  expect(getRecurrenceLabel('weekly_on_days', { days_of_week: [5, 2] })).toBe('Weekly on Tue, Fri');
  expect(getRecurrenceLabel('weekly_on_days')).toBe('On specific weekdays');
  expect(getRecurrenceLabel('twice_monthly', { days_of_month: [22, 3] })).toBe('Twice a month (3rd & 22nd)');
  // 11 takes "th" although it ends in 1, while 31 takes "st".
  expect(getRecurrenceLabel('twice_monthly', { days_of_month: [11, 31] })).toBe('Twice a month (11th & 31st)');
  expect(getRecurrenceLabel('custom', { interval: 3, unit: 'month' })).toBe('Every 3 months');
  expect(getRecurrenceLabel('custom')).toBe('Every 1 weeks');
  // Ordinary objects inherit a "constructor" key, so a plain lookup by preset would find a
  // function here instead of falling back to the label for no repeat.
  expect(getRecurrenceLabel('constructor')).toBe('Does not repeat');
  expect(getRecurrenceSummary({ repeat: 'twice_monthly' })).toBe('Twice a month (1st & 15th)');
});

it('offers defaults for the picked day, wherever the device is', () => {
  for (const zone of ZONES) {
    onDeviceIn(zone, () => {
      expect(getRecurrenceDefaults('weekly_on_days', '2024-05-01').days_of_week).toEqual([3]);
      // Midnight UTC on the 20th is still the 19th on a device west of Greenwich, so the day has
      // to be read in UTC.
      expect(getRecurrenceDefaults('twice_monthly', new Date('2024-05-20T00:00:00Z')).days_of_month).toEqual([20, 28]);
    });
  }
  // The second day on offer is the 28th, so picking that day leaves one entry and not the same day
  // twice.
  expect(getRecurrenceDefaults('twice_monthly', '2024-05-28').days_of_month).toEqual([28]);
  expect(getRecurrenceDefaults('weekly_on_days').days_of_week).toEqual([1]);
  expect(getRecurrenceDefaults('custom').unit).toBe('day');
});

describe("a value under its property's defaults", () => {
  const start = '2024-05-01T15:00:00.000Z';
  const config = { reminder: '1_day_before', recurrence: 'weekly', recurrence_end_type: 'on_date' };

  it('takes what it does not decide itself', () => {
    expect(resolveRecurrencePreset({ start, recurrence: 'inherit' }, config)).toBe('weekly');
    expect(resolveReminderOffset({ start }, config)).toBe('1_day_before');
    expect(resolveReminderOffset({ start, reminder: 'none' }, config)).toBe('none');
    expect(hasActiveReminder({ start, reminder: 'none' }, config)).toBe(false);
    // A list of the value's own outranks the property even when nothing in it is active: "inherit"
    // inside a schedule has no lead time, and the property's 1_day_before is not consulted.
    expect(hasActiveReminder({ start, reminder_schedules: [schedule('inherit')] }, config)).toBe(false);
    expect(getReminderSchedules(start, config)).toEqual([{ ...schedule('1_day_before'), id: 'legacy' }]);
    expect(getReminderSchedules({ start, reminder: 'none' }, config)).toEqual([]);
  });

  it('stores only what differs from them', () => {
    expect(buildDateValue('', 'at_time')).toBe('');
    expect(buildDateValue(start, 'inherit', { start: 'x', end: 'y', reminder: 'none' })).toEqual({ start, end: 'y' });
    const schedules = [schedule('none'), schedule('1_hour_before')];
    // The whole list is stored, the "none" entry included, while the single reminder field takes
    // the first offset that is not "none".
    expect(buildDateValue(start, 'inherit', null, 'inherit', null, null, schedules)).toEqual({
      start,
      reminder: '1_hour_before',
      reminder_schedules: schedules,
    });
  });

  it('can repeat for ever although the property says when repeats end', () => {
    const forever = { end_type: 'never' } as const;
    expect(buildDateValue(start, 'inherit', null, 'daily', forever)).toEqual({ start, recurrence: 'daily' });
    // A missing end type would read back as the property's on_date, so "never" has to be written
    // out here. Without defaults, as above, there is no end to override and it is left out.
    const value = buildDateValue(start, 'inherit', null, 'daily', forever, null, null, config);
    expect(resolveRecurrenceEnd(value, config).end_type).toBe('never');
  });

  it('can have none of the weekdays that the property repeats on', () => {
    const defaults = { recurrence: 'weekly_on_days', recurrence_days_of_week: [2, 5] };
    const none = { days_of_week: [] };
    const value = buildDateValue(start, 'inherit', null, 'weekly_on_days', null, none, null, defaults);
    expect(resolveRecurrenceDetails(value, defaults).days_of_week).toEqual([]);
  });
});

it('keeps only the end of the stored value, so that an edit can take a reminder away', () => {
  const stored = { start: 'a', end: 'b', reminder: 'at_time' };
  expect(buildDateValue('c', 'inherit', stored)).toEqual({ start: 'c', end: 'b' });
  // "none" is stored where "inherit" is left out, because a missing reminder hands the choice to
  // the property.
  expect(buildDateValue('c', 'none', stored)).toEqual({ start: 'c', end: 'b', reminder: 'none' });
  expect(buildDateValue('', 'inherit', stored)).toBe('');
});

it('finds the instants of reminders', () => {
  const value = { start: '2024-05-01T15:00:00.000Z' };
  const utc = { timezone: 'UTC' };
  // The schedule's time replaces the value's 15:00 but keeps its day: midnight UTC plus 7 hours
  // and 30 minutes.
  expect(computeScheduleEventTime(value, utc, schedule('at_time', '7:30'), ON_DEVICE)).toBe('2024-05-01T07:30:00.000Z');
  // The lead time is taken from the schedule's hour, not from the value's start: 07:30 less 30
  // minutes.
  expect(computeReminderTime(value, utc, schedule('30_minutes_before', '7:30'), ON_DEVICE)).toBe(
    '2024-05-01T07:00:00.000Z',
  );
  // An "inherit" that nobody resolved has no lead time, so there is no instant to give.
  expect(computeReminderTime(value, utc, schedule('inherit'), ON_DEVICE)).toBeNull();
  expect(computeReminderTime('', utc, schedule('at_time'), ON_DEVICE)).toBeNull();
  // New York is four hours behind UTC in May, so 09:00 there is 13:00 UTC.
  const local = onDeviceIn('America/New_York', () =>
    computeReminderTime('2024-05-01', {}, schedule('at_time', '09:00'), ON_DEVICE),
  );
  expect(local).toBe('2024-05-01T13:00:00.000Z');
});

// Berlin is two hours ahead of UTC in May, so the default 09:00 becomes 07:00 UTC, and 22:00 UTC
// on 3 May is already midnight of 4 May there. Such a midnight counts as a whole day unless
// include_time is set; then the reminder stays at midnight itself. With the timezone UTC, the day
// comes from UTC but its 09:00 still from Berlin's clocks.
it.each<[string, unknown, object, ReminderSchedule['offset'], string, string?]>([
  ['a day', '2026-05-04', {}, 'at_time', '2026-05-04T07:00:00.000Z'],
  ['a day, an hour before', { start: '2026-05-04' }, {}, '1_hour_before', '2026-05-04T06:00:00.000Z'],
  ['the midnight of a column without times', '2026-05-03T22:00:00.000Z', {}, 'at_time', '2026-05-04T07:00:00.000Z'],
  [
    'a day of UTC, by the clocks of its reader',
    '2026-05-04',
    { timezone: 'UTC' },
    'at_time',
    '2026-05-04T07:00:00.000Z',
  ],
  ['a time that is only hidden', '2026-05-04T13:00:00.000Z', {}, 'at_time', '2026-05-04T13:00:00.000Z'],
  [
    'a midnight that is shown',
    '2026-05-03T22:00:00.000Z',
    { include_time: true },
    'at_time',
    '2026-05-03T22:00:00.000Z',
  ],
  ['a day, at an hour of its own', '2026-05-04', {}, 'at_time', '2026-05-04T16:30:00.000Z', '18:30'],
])('reminds of %s', (_what, value, config, offset, expected, time) => {
  const berlin = { zone: zoneNamed('Europe/Berlin') };
  expect(computeReminderTime(value, config, schedule(offset, time), berlin)).toBe(expected);
});

it('reads stored schedules and keeps the active ones', () => {
  // 24:00 fits the pattern but exceeds hour 23, and 7:5 fails it for want of a second minute
  // digit.
  const times = ['9:05', ' 23:59 ', '24:00', '7:5', null].map((time) => normalizeReminderSchedule({ time }).time);
  expect(times).toEqual(['09:05', '23:59', null, null, null]);
  // reminder_offset is read where offset is absent, and daysOfWeek stands in for days_of_week. The
  // unknown "x" falls back to at_time, and 9 is dropped because it is no weekday.
  expect(normalizeReminderSchedule({ id: 'a', reminder_offset: 'x', daysOfWeek: [2, 9] })).toEqual({
    ...schedule('at_time'),
    id: 'a',
    days_of_week: [2],
  });
  expect(sanitizeReminderSchedules([schedule('none'), schedule('inherit'), schedule('at_time')])).toEqual([
    schedule('at_time'),
  ]);
});
