import type { DateValue, Zone } from '../../../shared/databaseTypes';
import { dayKeyOf, fromWallTime, LONGEST_DATE, wallDay } from './calendar';

/** Files name the months and weekdays in the language of the person who made them. */
const LANGUAGES = ['en', 'de', 'fr', 'es', 'pt', 'it', 'nl', 'sv', 'da', 'nb', 'fi', 'ru'];

/** The months by their names in any of the languages, and the names of the weekdays. Only files and texts need them. */
let names: { months: Map<string, number>; weekdays: Set<string> } | undefined;

function dateNames() {
  if (names) return names;
  const months = new Map<string, number>([['sept', 9]]);
  const weekdays = new Set<string>();
  for (const language of LANGUAGES) {
    for (const length of ['long', 'short'] as const) {
      const format = new Intl.DateTimeFormat(language, {
        day: 'numeric',
        month: length,
        weekday: length,
        timeZone: 'UTC',
      });
      for (let number = 1; number <= 12; number += 1) {
        // The first days of the months of 2001 fall on every weekday.
        for (const { type, value } of format.formatToParts(wallDay(2001, number, 1))) {
          const key = value.toLowerCase().replace('.', '');
          if (type === 'weekday') weekdays.add(key);
          if (type === 'month' && !months.has(key)) months.set(key, number);
        }
      }
    }
  }
  names = { months, weekdays };
  return names;
}

const NUMERIC_DAY = /^(\d{1,2})([/.-])(\d{1,2})\2(\d{4})$/;
const TIME =
  /(?:^|,? (?:at )?|(?<=\d)T)(\d{1,2}):(\d{2})(?::(\d{2}(?:\.\d+)?))?(?: ?([ap])\.?m\.?)?(?: \(([^)]+)\)| ?(Z|UTC|GMT|[+-]\d{2}:?\d{2}))?$/i;
const RANGE = / ?(?:→|->|–|—) ?| (?:-|to) /;

/** Hours east of UTC. Short names that mean two zones are left out, and such a date stays text. */
const ZONE_NAMES = new Map(
  Object.entries({ EST: -5, EDT: -4, CDT: -5, MST: -7, MDT: -6, PST: -8, PDT: -7, CET: 1, CEST: 2, JST: 9, KST: 9 }),
);

export type DayOrder = 'day first' | 'month first' | 'unknown';

/** What "03/04/2024" means shows only in the column's other values. */
export function findDayOrder(texts: readonly string[]): DayOrder {
  for (const text of texts) {
    for (const [, first, second] of text.matchAll(/(?<![\d/-])(\d{1,2})[/-](\d{1,2})[/-]\d{4}\b/g)) {
      if (Number(first) > 12) return 'day first';
      if (Number(second) > 12) return 'month first';
    }
  }
  return 'unknown';
}

function dayParts(text: string, order: DayOrder): unknown[] | null {
  const monthOf = (name = '') => dateNames().months.get(name.toLowerCase());
  const yearFirst = /^(\d{4})(?:[-/]|\. ?|[年년] ?)(\d{1,2})(?:[-/]|\. ?|[月월] ?)(\d{1,2})[日일.]?$/.exec(text);
  if (yearFirst) return yearFirst.slice(1);
  const monthFirst = /^(\p{L}+)\.? (\d{1,2})(?:st|nd|rd|th)?,? (\d{4})$/u.exec(text);
  if (monthFirst) return [monthFirst[3], monthOf(monthFirst[1]), monthFirst[2]];
  const dayFirst = /^(\d{1,2})(?:\.|st|nd|rd|th)?[ -](?:de )?(\p{L}+)\.?,?[ -](?:de )?(\d{4}|\d{2})(?: г\.)?$/u.exec(
    text,
  );
  if (dayFirst) return [fullYear(dayFirst[3]), monthOf(dayFirst[2]), dayFirst[1]];
  const [, first, separator, second, year] = NUMERIC_DAY.exec(text) ?? [];
  if (separator === '.' || order === 'day first') return [year, second, first];
  return order === 'month first' ? [year, first, second] : null;
}

/** Spreadsheets take the years 30 to 99 for those of the last century. */
const fullYear = (year = ''): number => Number(year) + (year.length > 2 ? 0 : Number(year) < 30 ? 2000 : 1900);

/** Writes out years such as that of "12/25/26". Where nothing else tells that a text is a date, it may be a version. */
export const withFullYears = (text: string): string =>
  text.replace(
    /(?<![\d/.])(\d{1,2}([/.])\d{1,2}\2)(\d{2})(?![\d/.:])/g,
    (_, day, _separator, year) => `${day}${fullYear(year)}`,
  );

/** The wall time of a day's start; null for a day that no calendar has. */
function readDay(text: string, order: DayOrder): number | null {
  const [year = Number.NaN, month = 0, day = 0] = dayParts(text, order)?.map(Number) ?? [];
  const wall = new Date(wallDay(year, month, day));
  if (wall.getUTCMonth() + 1 === month && wall.getUTCDate() === day) return wall.getTime();
  // Only now, because "Mar" is a month in one language and a Tuesday in another.
  const [weekday = '', name = ''] = /^([\p{L}-]+)\.?,? (?:den )?/u.exec(text) ?? [];
  return dateNames().weekdays.has(name.toLowerCase()) ? readDay(text.slice(weekday.length), order) : null;
}

function readZone(name: string): Zone | null {
  const [whole, sign, hours = 0, minutes = 0] = /^(?:GMT|UTC|Z)?(?:([+-])(\d{1,2})(?::?(\d{2}))?)?$/i.exec(name) ?? [];
  if (whole) return (sign === '-' ? 1 : -1) * (Number(hours) * 60 + Number(minutes));
  const known = ZONE_NAMES.get(name);
  return known === undefined ? null : -known * 60;
}

interface Moment {
  day: number;
  /** Milliseconds since the day's start; null for the whole day. */
  time: number | null;
  zoneName: string | undefined;
}

/** The end of a range within one day is a time alone. */
function readMoment(text: string, order: DayOrder, startDay: number | null): Moment | null {
  const [time = '', hours, minutes, seconds = 0, half, zoneInBrackets, zone] = TIME.exec(text) ?? [];
  const dayText = text.slice(0, text.length - time.length);
  const day = dayText === '' && time ? startDay : readDay(dayText, order);
  if (day === null || Number(hours) > (half ? 12 : 23) || Number(minutes) > 59) return null;
  const hour = half ? (Number(hours) % 12) + (half.toLowerCase() === 'p' ? 12 : 0) : Number(hours);
  return {
    day,
    time: time ? (hour * 60 + Number(minutes)) * 60_000 + Math.round(Number(seconds) * 1000) : null,
    zoneName: zoneInBrackets ?? zone,
  };
}

/**
 * A day, a time or a range as people and spreadsheets write it. A time without a zone is one of `ownZone`, and is left
 * without one where that is null.
 */
export function readDate(written: string, order: DayOrder, ownZone: Zone | null): DateValue | null {
  const text = written.replace(/\s+/g, ' ').trim().replace(/^@/, '');
  if (text.length > 2 * LONGEST_DATE) return null;
  const [startText = '', endText, ...more] = text.split(RANGE);
  const start = readMoment(startText, order, null);
  if (!start || more.length > 0) return null;
  const end = endText === undefined ? undefined : readMoment(endText, order, start.day);
  // Only one of the ends may name the zone. Where both do, a clock change can lie between them.
  const namedZone = start.zoneName ?? end?.zoneName;
  const zoneOf = ({ zoneName = namedZone }: Moment) => (zoneName ? readZone(zoneName) : ownZone);
  if (end === null || (namedZone && [start, end ?? start].some((edge) => zoneOf(edge) === null))) return null;
  const stored = (edge: Moment) => {
    const { day, time } = edge;
    if (time === null) return dayKeyOf(day);
    const zone = zoneOf(edge);
    const instant = new Date(zone === null ? day + time : fromWallTime(day + time, zone)).toISOString();
    return zone === null ? instant.slice(0, 'YYYY-MM-DDThh:mm:ss'.length) : instant;
  };
  return { start: stored(start), ...(end && { end: stored(end) }) };
}

/** The order in which the device's language writes day and month. */
export function dayOrderOf(locale?: string): DayOrder {
  const parts = new Intl.DateTimeFormat(locale).formatToParts().map(({ type }) => type);
  return parts.indexOf('day') < parts.indexOf('month') ? 'day first' : 'month first';
}
