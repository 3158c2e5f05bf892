import { fromWallTime, MS_PER_DAY, toWallTime, zoneNamed } from '../../../src/database/engine/dates/calendar';
import { normalizeDaysOfMonth, normalizeDaysOfWeek } from '../../../src/database/engine/dates/dates';
import type { Zone } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';

/** Later years have five digits, in a form that the database does not read. */
const LAST_DAY = Date.UTC(9999, 11, 29) / MS_PER_DAY;
/** Nothing repeats more rarely than this. */
const LONGEST_SEARCH_DAYS = 200 * 366;

interface Day {
  /** Days since 1970. */
  number: number;
  weekday: number;
  month: number;
  date: number;
  lastDate: number;
}

function dayOf(wall: number): Day {
  const date = new Date(wall);
  const month = date.getUTCFullYear() * 12 + date.getUTCMonth();
  return {
    number: Math.floor(wall / MS_PER_DAY),
    weekday: date.getUTCDay(),
    month,
    date: date.getUTCDate(),
    lastDate: new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0)).getUTCDate(),
  };
}

/** 0 when a series falls on this day; else a number of days to go forward, which passes none of its days. */
type DayGap = (day: Day) => number;

const onDays =
  (test: (day: Day) => boolean): DayGap =>
  (day) =>
    test(day) ? 0 : 1;
const modulo = (value: number, by: number) => (value % by < 0 ? (value % by) + by : value % by);

/** The days of a series that began on a day. A month without the 31st has its last day instead. */
function compileSeries(rule: Record<string, unknown>, anchor: Day): DayGap | null {
  const weekdays = normalizeDaysOfWeek(rule.days_of_week);
  const dates = normalizeDaysOfMonth(rule.days_of_month);
  const interval = Math.max(1, Math.trunc(Number(rule.interval)) || 1);
  const everyDays = (count: number) => (day: Day) => modulo(anchor.number - day.number, count);
  const everyMonths = (count: number) => (day: Day) => {
    const months = modulo(anchor.month - day.month, count);
    if (months > 1) return (months - 1) * 28;
    return months === 0 && day.date === Math.min(anchor.date, day.lastDate) ? 0 : 1;
  };
  switch (rule.preset) {
    case 'daily':
      return () => 0;
    case 'weekdays':
      return onDays(({ weekday }) => weekday > 0 && weekday < 6);
    case 'weekends':
      return onDays(({ weekday }) => weekday === 0 || weekday === 6);
    case 'weekly':
      return everyDays(7);
    case 'weekly_on_days':
      return weekdays.length > 0 ? onDays(({ weekday }) => weekdays.includes(weekday)) : everyDays(7);
    case 'biweekly':
      return everyDays(14);
    case 'monthly':
      return everyMonths(1);
    case 'twice_monthly':
      return onDays((day) => dates.some((date) => day.date === Math.min(date, day.lastDate)));
    case 'quarterly':
      return everyMonths(3);
    case 'yearly':
      return everyMonths(12);
    case 'custom':
      if (rule.unit === 'day') return everyDays(interval);
      if (rule.unit === 'month') return everyMonths(interval);
      if (rule.unit === 'year') return everyMonths(12 * interval);
      return everyDays(7 * interval);
    default:
      return null;
  }
}

/** The last day of a series; the first or last second of a day in UTC, as the editor stores it, names that day itself. */
function lastDayOf(rule: Record<string, unknown>, zone: Zone): number {
  const end = rule.end_type === 'on_date' ? Date.parse(String(rule.end_date)) : Number.NaN;
  if (Number.isNaN(end)) return Number.POSITIVE_INFINITY;
  const namesDay = end % MS_PER_DAY === 0 || end % MS_PER_DAY >= MS_PER_DAY - 1000;
  return Math.floor((namesDay ? end : toWallTime(end, zone)) / MS_PER_DAY);
}

/** No weekdays stand for all of them. */
const isOneOf = (weekdays: readonly number[], { weekday }: Day) => weekdays.length === 0 || weekdays.includes(weekday);

/** Whether an event falls on one of these weekdays, on the clocks of its zone. */
export function isOnWeekdays(weekdays: readonly number[], due: Date, zoneName: string): boolean {
  return isOneOf(weekdays, dayOf(toWallTime(due.getTime(), zoneNamed(zoneName))));
}

export interface Occurrence {
  due: Date;
  /** The rule with its updated count of past occurrences. */
  rule: string;
}

/**
 * The first occurrence of a repeating event after `due` that is still to come, on the clocks of the event's zone.
 * null when the series has ended or the rule is invalid. Those on other days than `weekdays` are passed over.
 */
export function nextOccurrence(
  ruleText: string | null,
  due: Date,
  zoneName: string,
  now: Date,
  weekdays: readonly number[] = [],
): Occurrence | null {
  let rule: Record<string, unknown>;
  try {
    rule = asRecord(JSON.parse(ruleText ?? 'null'));
  } catch {
    return null;
  }
  const zone = zoneNamed(zoneName);
  const anchorAt = Date.parse(String(rule.anchor_at));
  const anchorWall = toWallTime(Number.isNaN(anchorAt) ? due.getTime() : anchorAt, zone);
  const gapAt = compileSeries(rule, dayOf(anchorWall));
  if (!gapAt) return null;

  const timeOfDay = anchorWall - Math.floor(anchorWall / MS_PER_DAY) * MS_PER_DAY;
  const lastDay = Math.min(lastDayOf(rule, zone), LAST_DAY);
  const most = rule.end_type === 'after_count' ? Math.max(1, Number(rule.end_count) || 1) : Number.POSITIVE_INFINITY;
  const dueDay = dayOf(toWallTime(due.getTime(), zone));
  // A date that begins on a day which its series leaves out has not repeated yet.
  const isCounted = isOneOf(weekdays, dueDay) || gapAt(dueDay) === 0;
  let count = (Number(rule.occurrence_count) || 0) + (isCounted ? 1 : 0);
  const lastSearched = Math.min(lastDay, dueDay.number + LONGEST_SEARCH_DAYS);
  for (let number = dueDay.number + 1; number <= lastSearched && count < most; number++) {
    const day = dayOf(number * MS_PER_DAY);
    const gap = gapAt(day);
    if (gap !== 0) {
      number += gap - 1;
      continue;
    }
    const wall = number * MS_PER_DAY + timeOfDay;
    // Looking up a zone's offset is slow, and no offset brings an occurrence of days ago into the future.
    if (isOneOf(weekdays, day) && wall + MS_PER_DAY >= now.getTime()) {
      const due = new Date(fromWallTime(wall, zone));
      if (due > now) return { due, rule: JSON.stringify({ ...rule, occurrence_count: count }) };
    }
    count += 1;
  }
  return null;
}
