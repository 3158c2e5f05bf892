/*
 * Pairs a catalog of functions, shown to formula writers, with the code that runs them, in two
 * tables that share their keys. An implementation gets its arguments already evaluated, plus a
 * call that carries the clock, the zone and the offset reported in errors. The two tables differ
 * on purpose: `if`, `and` and `or` are only in the catalog, while `count`, `sum` and `average`
 * only have implementations and so list their own arguments. Numbers pass through `finite` and
 * growing texts through `joinTexts`, which turn a useless or oversized result into a FormulaError.
 * Calendar work is done in wall time and converted back to an instant at the end.
 */
import type { FormulaValue, TimeContext } from '../../../shared/databaseTypes';
import { lookupTable } from '../../../shared/objects';
import { fromWallTime, MS_PER_DAY, toWallTime, wallMidnight } from '../dates/calendar';
import { UtcDate, zoneOfResult } from '../dates/dates';
import { roundTo, Tally, withoutNoise } from '../values/figures';
import { toNumberValue } from '../values/values';
import { areEqual, compareValues, isEmpty, toBoolean, toDate, toNumber, toText } from './convert';
import { FormulaError } from './tokenize';

export interface FormulaFunction {
  name: string;
  description: string;
  /** "...numbers" takes any number of values, "end?" may be left out. */
  args: readonly string[];
}

const entries: Array<[name: string, args: string, description: string]> = [
  ['abs', 'number', 'Absolute value'],
  ['ceil', 'number', 'Round up to nearest integer'],
  ['floor', 'number', 'Round down to nearest integer'],
  ['round', 'number', 'Round to nearest integer'],
  ['max', '...numbers', 'Maximum value'],
  ['min', '...numbers', 'Minimum value'],
  ['sqrt', 'number', 'Square root'],
  ['pow', 'base exponent', 'Power'],
  ['length', 'text', 'String length'],
  ['upper', 'text', 'Convert to uppercase'],
  ['lower', 'text', 'Convert to lowercase'],
  ['trim', 'text', 'Remove whitespace'],
  ['concat', '...texts', 'Concatenate strings'],
  ['substring', 'text start end?', 'Extract substring'],
  ['replace', 'text search replace', 'Replace text'],
  ['contains', 'text search', 'Check if text contains substring'],
  ['now', '', 'Current date and time'],
  ['today', '', 'Current date'],
  ['year', 'date', 'Extract year from date'],
  ['month', 'date', 'Extract month from date'],
  ['day', 'date', 'Extract day from date'],
  ['dateadd', 'date amount unit', 'Add time to date'],
  ['datediff', 'date1 date2 unit', 'Difference between dates'],
  ['if', 'condition true_value false_value?', 'Conditional expression'],
  ['and', '...conditions', 'Logical AND'],
  ['or', '...conditions', 'Logical OR'],
  ['not', 'condition', 'Logical NOT'],
  ['empty', 'value', 'Check if value is empty'],
  ['format', 'value', 'Format value'],
  ['tostring', 'value', 'Convert to string'],
  ['tonumber', 'value', 'Convert to number'],
  ['todate', 'value', 'Convert to date'],
];

/**
 * An empty argument string is handled apart because splitting it would give one argument with an
 * empty name. So `now` gets no arguments, while 'text start end?' becomes three.
 */
export const FORMULA_FUNCTIONS: Readonly<Record<string, FormulaFunction | undefined>> = lookupTable(
  Object.fromEntries(
    entries.map(([name, args, description]) => [name, { name, description, args: args ? args.split(' ') : [] }]),
  ),
);

/** The functions offered to whoever writes a formula. */
export const getAvailableFunctions = (): FormulaFunction[] =>
  Object.values(FORMULA_FUNCTIONS).filter((entry) => entry !== undefined);

export interface Call {
  time: TimeContext;
  /** The offset of the function's name in the formula. */
  at: number | undefined;
}

export interface Implementation {
  /**
   * Values come by position. An argument that was left out is undefined, which is why the
   * implementations default it to null.
   */
  run: (values: FormulaValue[], call: Call) => FormulaValue;
  /** What it takes, when that is more than the catalog says or the function is not in it. */
  args?: readonly string[];
  /** The places of arguments in which a quoted text is always that text, also when it names a property. */
  texts?: readonly number[] | 'all';
}

/**
 * An empty argument gives null instead of counting as 0. The result is checked too, so the square
 * root of -1 is an error and not NaN.
 */
const numeric = (work: (number: number) => number): Implementation => ({
  run: ([value = null], { at }) => (isEmpty(value) ? null : finite(work(toNumber(value, at)), at)),
});

const textual = (work: (text: string) => FormulaValue): Implementation => ({
  texts: 'all',
  run: ([value = null], { time }) => work(toText(value, time)),
});

/**
 * The instant is shifted to wall time and then read with the UTC getters. Local getters would
 * apply the zone of the machine on top of that. A missing date passes through as null.
 */
const datePart = (part: (wall: Date) => number): Implementation => ({
  run: ([value = null], { time, at }) => {
    const date = toDate(value, time, at);
    return date && part(new Date(toWallTime(date.getTime(), zoneOfResult(date, time))));
  },
});

/**
 * One loop serves both directions: the comparison is multiplied by the wanted sign, so for `min` a
 * candidate that compares as -1 gives -1 * -1 = 1 and wins. Equal values give 0 and keep the
 * earlier one. Without any filled value the result is null.
 */
const extreme = (wanted: 1 | -1): Implementation => ({
  run: (values, { time, at }) => {
    let best: FormulaValue = null;
    for (const value of filled(values)) {
      // Dates stay dates, so the latest of several dates is again a date; everything else must
      // convert to a number.
      const candidate = value instanceof Date ? value : toNumber(value, at);
      // The first candidate has nothing to be compared with. Using the wanted sign as its order
      // makes the product 1, so it is taken in both directions.
      const order = best === null ? wanted : compareValues(candidate, best, time);
      if (order === undefined) throw new FormulaError('Dates and numbers cannot be compared', at);
      if (order * wanted > 0) best = candidate;
    }
    return best;
  },
});

/**
 * Groups thousands and keeps at most ten decimals, so 1234.5 is shown as 1,234.5. It is built once
 * because creating a formatter is costly.
 */
const numberFormat = new Intl.NumberFormat('en-US', { maximumFractionDigits: 10 });

const implementations: Record<string, Implementation> = {
  abs: numeric(Math.abs),
  ceil: numeric((number) => Math.ceil(withoutNoise(number))),
  floor: numeric((number) => Math.floor(withoutNoise(number))),
  round: {
    args: ['number', 'digits?'],
    // Digits are cut to a whole number first, so 1.9 digits rounds to one decimal.
    run: ([value = null, digits = 0], { at }) =>
      isEmpty(value) ? null : finite(roundTo(toNumber(value, at), Math.trunc(toNumber(digits, at))), at),
  },
  max: extreme(1),
  min: extreme(-1),
  sqrt: numeric(Math.sqrt),
  pow: { run: ([base = null, exponent = null], { at }) => finite(toNumber(base, at) ** toNumber(exponent, at), at) },
  length: {
    texts: 'all',
    // A list gives its number of elements. A text is counted by character, so an emoji made of two
    // UTF-16 units counts as one.
    run: ([value = null], { time }) => (Array.isArray(value) ? value.length : characters(toText(value, time)).length),
  },
  upper: textual((text) => text.toUpperCase()),
  lower: textual((text) => text.toLowerCase()),
  trim: textual((text) => text.trim()),
  concat: {
    texts: 'all',
    run: (values, { time, at }) =>
      joinTexts(
        values.map((value) => toText(value, time)),
        '',
        at,
      ),
  },
  substring: {
    texts: [0],
    run: ([value = null, start = null, end = null], { time, at }) => {
      const text = characters(toText(value, time));
      // A negative start is raised to 0, as slice would otherwise count it from the end of the
      // text.
      const from = Math.max(0, toNumber(start, at));
      // The end never lies before the start: from 3 to 1 becomes from 3 to 3, an empty text.
      // Without an end, the rest of the text is taken.
      const part = text.slice(from, end === null ? undefined : Math.max(from, toNumber(end, at)));
      // slice works on both forms that `characters` returns, but an array has to be joined into a
      // text again.
      return typeof part === 'string' ? part : part.join('');
    },
  },
  replace: {
    texts: 'all',
    run: ([value = null, search = null, replacement = null], { time, at }) => {
      const wanted = toText(search, time);
      const text = toText(value, time);
      // Splitting and joining replaces every occurrence literally: "a-b-c" with "+" for "-"
      // becomes "a+b+c". An empty search leaves the text alone, since splitting by it would put
      // the replacement between all units.
      return wanted === '' ? text : joinTexts(text.split(wanted), toText(replacement, time), at);
    },
  },
  contains: {
    texts: 'all',
    // A list is compared through `areEqual` rather than searched as one text. In a text, upper and
    // lower case count as the same.
    run: ([value = null, search = null], { time }) =>
      Array.isArray(value)
        ? areEqual(value, search, time)
        : toText(value, time).toLowerCase().includes(toText(search, time).toLowerCase()),
  },
  now: { run: (_, { time }) => new Date(time.now ?? Date.now()) },
  today: {
    // The day is cut off at midnight in the zone of the context and turned back into an instant,
    // so the result is the start of the local day, not of the UTC day.
    run: (_, { time }) => {
      const now = time.now?.getTime() ?? Date.now();
      return new Date(fromWallTime(wallMidnight(now, time.zone), time.zone));
    },
  },
  year: datePart((wall) => wall.getUTCFullYear()),
  month: datePart((wall) => wall.getUTCMonth() + 1),
  day: datePart((wall) => wall.getUTCDate()),
  dateadd: {
    texts: [2],
    run: ([value = null, amount = null, unit = null], { time, at }) => {
      const date = toDate(value, time, at);
      // Without a date the result is null before amount and unit are read, so an unknown unit
      // raises no error then.
      return date && addTime(date, toNumber(amount, at), readUnit(unit, time, at), time, at);
    },
  },
  datediff: {
    texts: [2],
    run: ([from = null, to = null, unit = null], { time, at }) => {
      const start = toDate(from, time, at);
      const end = toDate(to, time, at);
      return start && end && wholeUnitsBetween(start, end, readUnit(unit, time, at), time);
    },
  },
  not: { run: ([value = null]) => !toBoolean(value) },
  empty: { run: ([value = null]) => isEmpty(value) },
  format: {
    run: ([value = null], { time }) => (typeof value === 'number' ? numberFormat.format(value) : toText(value, time)),
  },
  tostring: { run: ([value = null], { time }) => toText(value, time) },
  tonumber: {
    run: ([value = null]) => {
      // A date becomes its milliseconds since the epoch.
      if (value instanceof Date) return value.getTime();
      return Array.isArray(value) ? null : toNumberValue(value);
    },
  },
  todate: { run: ([value = null], { time, at }) => toDate(value, time, at) },
  count: { args: ['...values'], run: (values) => filled(values).length },
  sum: { args: ['...numbers'], run: (values, { at }) => tallyOf(values, at).sum },
  average: {
    args: ['...numbers'],
    // With no filled values there is nothing to divide by, so the average is empty.
    run: (values, { at }) => (filled(values).length === 0 ? null : tallyOf(values, at).average),
  },
};

/** The function implementations, except `if`, `and` and `or`, which short-circuit. */
export const IMPLEMENTATIONS: Readonly<Record<string, Implementation | undefined>> = lookupTable(implementations);

/** The values of an argument list and of the lists in it, without the empty ones. */
function filled(values: FormulaValue[]): FormulaValue[] {
  // Lists are opened one level deep; a list inside a list would remain a single value.
  return values.flat().filter((value) => !isEmpty(value));
}

const tallyOf = (values: FormulaValue[], at: number | undefined): Tally =>
  Tally.of(filled(values).map((value) => toNumber(value, at)));

/** The server evaluates formulas too, and a few nested calls can multiply a text until memory runs out. */
const MAX_TEXT_LENGTH = 100_000;

/** Every operation that can lengthen a text goes through here. The length is checked before the text is built. */
export function joinTexts(texts: readonly string[], separator: string, at: number | undefined): string {
  // Adds up the parts and the separators between them: "ab", "c" and "d" joined by "--" need 4 + 2
  // * 2 = 8 units.
  const length = texts.reduce((sum, text) => sum + text.length, separator.length * (texts.length - 1));
  if (length > MAX_TEXT_LENGTH) throw new FormulaError('The text is too long', at);
  return texts.join(separator);
}

/**
 * Rejects NaN and both infinities. `addTime` uses it for dates as well, because an invalid Date
 * has NaN as its time.
 */
export function finite(number: number, at: number | undefined): number {
  if (!Number.isFinite(number)) throw new FormulaError('The calculation has no result', at);
  return number;
}

/** Splits text by character rather than by UTF-16 unit; plain text needs no splitting. */
function characters(text: string): string | string[] {
  // Only characters outside the basic plane use surrogates, so a text without them can be indexed
  // directly. Array.from keeps each surrogate pair together.
  return /[\ud800-\udfff]/.test(text) ? Array.from(text) : text;
}

type Unit = 'year' | 'month' | 'week' | 'day' | 'hour' | 'minute' | 'second' | 'millisecond';

const UNIT_NAMES: Readonly<Record<string, Unit | undefined>> = lookupTable<string, Unit>({
  year: 'year',
  y: 'year',
  month: 'month',
  m: 'month',
  week: 'week',
  w: 'week',
  day: 'day',
  d: 'day',
  hour: 'hour',
  h: 'hour',
  minute: 'minute',
  second: 'second',
  millisecond: 'millisecond',
  ms: 'millisecond',
});

/**
 * Months and years are missing because their length varies; they are handled by `addMonths`.
 */
const UNIT_MS = {
  week: 7 * MS_PER_DAY,
  day: MS_PER_DAY,
  hour: 3_600_000,
  minute: 60_000,
  second: 1000,
  millisecond: 1,
};

function readUnit(value: FormulaValue, time: TimeContext, at: number | undefined): Unit {
  const name = toText(value, time).trim().toLowerCase();
  // The exact name is tried before a final "s" is removed. In the other order "ms" would turn into
  // "m" and mean months. "days" is not listed and is found as "day".
  const unit = UNIT_NAMES[name] ?? UNIT_NAMES[name.replace(/s$/, '')];
  if (unit) return unit;
  throw new FormulaError(
    `"${name}" is not a unit of time; use years, months, weeks, days, hours, minutes or seconds`,
    at,
  );
}

/** Days, months and years keep the time of day; a month's end stays in its month. */
function addTime(date: Date, amount: number, unit: Unit, time: TimeContext, at: number | undefined): Date {
  // Days and longer units are added to the wall time, so 9:00 stays 9:00 across a clock change.
  // Hours and shorter units are added to the instant and measure elapsed time.
  const zone = zoneOfResult(date, time);
  const wall = toWallTime(date.getTime(), zone);
  const instant =
    unit === 'year' || unit === 'month'
      ? fromWallTime(addMonths(wall, Math.trunc(amount) * (unit === 'year' ? 12 : 1)), zone)
      : unit === 'week' || unit === 'day'
        ? fromWallTime(wall + amount * UNIT_MS[unit], zone)
        : date.getTime() + amount * UNIT_MS[unit];
  // The class of the date is kept, so further steps still see a UtcDate as one.
  const result = date instanceof UtcDate ? new UtcDate(instant) : new Date(instant);
  // An amount that leads beyond the range of Date gives an invalid date, which becomes an error
  // here.
  finite(result.getTime(), at);
  return result;
}

function addMonths(wall: number, months: number): number {
  const date = new Date(wall);
  const day = date.getUTCDate();
  // The day is set to 1 together with the month, since a 31st would otherwise spill over into the
  // following month. From 31 January, one month leads to 1 February, and the day is then set to
  // the smaller of 31 and the month's last day.
  date.setUTCMonth(date.getUTCMonth() + months, 1);
  // Day 0 of the next month is the last day of this one.
  const lastDay = new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0)).getUTCDate();
  return date.setUTCDate(Math.min(day, lastDay));
}

/** Counted from the first date to the second. Days and longer units look at the calendar, not at the time of day. */
function wholeUnitsBetween(start: Date, end: Date, unit: Unit, time: TimeContext): number {
  if (unit === 'hour' || unit === 'minute' || unit === 'second' || unit === 'millisecond') {
    // Truncation turns half an hour backwards into -0; the fallback makes it a plain 0.
    return Math.trunc((end.getTime() - start.getTime()) / UNIT_MS[unit]) || 0;
  }
  // Each date is reduced to midnight in its own zone, so from 23:00 to 1:00 the next day is one
  // day.
  const from = wallMidnight(start.getTime(), zoneOfResult(start, time));
  const to = wallMidnight(end.getTime(), zoneOfResult(end, time));
  if (unit === 'day' || unit === 'week') return Math.trunc((to - from) / UNIT_MS[unit]) || 0;
  // Months are counted forwards from the earlier date, and the sign is put back at the end.
  const [earlier, later] = from <= to ? [from, to] : [to, from];
  const first = new Date(earlier);
  const last = new Date(later);
  let months = (last.getUTCFullYear() - first.getUTCFullYear()) * 12 + last.getUTCMonth() - first.getUTCMonth();
  // The last month counts only when it is complete. From 15 January to 14 March the calendar gives
  // 2, but two months lead to 15 March, so 1 remains. From 31 January to the last day of February
  // is a full month, as `addMonths` ends there.
  if (addMonths(earlier, months) > later) months -= 1;
  const units = unit === 'year' ? Math.floor(months / 12) : months;
  return from <= to ? units : -units || 0;
}

/** The days from one date to another, with the time of day as a fraction. */
export function daysBetween(start: Date, end: Date, time: TimeContext): number {
  // Wall times are subtracted, so a day with a clock change still counts as 1. Monday 12:00 to
  // Tuesday 18:00 gives 1.25.
  return (toWallTime(end.getTime(), time.zone) - toWallTime(start.getTime(), time.zone)) / MS_PER_DAY;
}

/** A date moved by days, of which there may be a fraction. */
export function addDays(date: Date, days: number, time: TimeContext, at: number | undefined): Date {
  return addTime(date, days, 'day', time, at);
}
