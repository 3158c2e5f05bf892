import type { DatabaseRow, PropertyValue, SchemaProperty, Zone } from '../../../shared/databaseTypes';
import { isRecord, memoizeByText } from '../../../shared/objects';
import { dayKeyOf, fromWallTime, isBareDay, MS_PER_DAY, ON_DEVICE, readInstant, toWallTime } from '../dates/calendar';
import { addCalendarDays, compileTimeTest, normalizeDateConfig, zoneOfConfig } from '../dates/dates';
import { clockTime, RANGE_ARROW } from '../values/format';
import { compileAccessor, getPropertyValue } from '../values/values';

/** A calendar day, counted from January 1, 1970. Adding 1 gives the next day, whatever the clocks do. */
export type Day = number;

export const dayOf = (instant: number, zone: Zone): Day => Math.floor(toWallTime(instant, zone) / MS_PER_DAY);

export const today = (): Day => dayOf(Date.now(), 'local');

/** The midnight that begins a day. */
export const dateOfDay = (day: Day, zone: Zone): Date => new Date(fromWallTime(day * MS_PER_DAY, zone));

/** "YYYY-MM-DD" */
export const dayKey = (day: Day): string => dayKeyOf(day * MS_PER_DAY);

/** A day with the time on its clocks as the fraction. */
function parseDayTime(text: unknown, zone: Zone): number | null {
  const instant = typeof text === 'string' && text !== '' ? readInstant(text, zone) : Number.NaN;
  return Number.isNaN(instant) ? null : toWallTime(instant, zone) / MS_PER_DAY;
}

const wholeDay = (time: number | null): Day | null => (time === null ? null : Math.floor(time));

export const parseDay = (text: unknown, zone: Zone): Day | null => wholeDay(parseDayTime(text, zone));

/** `month` counts from 0, `weekday` from Sunday. */
export function partsOfDay(day: Day) {
  const date = new Date(day * MS_PER_DAY);
  return { year: date.getUTCFullYear(), month: date.getUTCMonth(), date: date.getUTCDate(), weekday: date.getUTCDay() };
}

const FORMATS = {
  short: { month: 'short', day: 'numeric' },
  shortWithYear: { month: 'short', day: 'numeric', year: 'numeric' },
  long: { month: 'long', day: 'numeric', year: 'numeric' },
  numeric: { month: 'numeric', day: 'numeric', year: 'numeric' },
  month: { month: 'long', year: 'numeric' },
  shortMonth: { month: 'short', year: 'numeric' },
  monthName: { month: 'short' },
  weekday: { weekday: 'short' },
} as const;
const formatters = new Map<string, Intl.DateTimeFormat>();

export function formatDay(day: Day, style: keyof typeof FORMATS): string {
  const formatter = formatters.get(style) ?? new Intl.DateTimeFormat('en-US', { ...FORMATS[style], timeZone: 'UTC' });
  formatters.set(style, formatter);
  return formatter.format(day * MS_PER_DAY);
}

/** The zone in which a property's cells show their dates, so that a view puts a row on the day that its cell says. */
export const zoneOfProperty = (property: SchemaProperty): Zone =>
  zoneOfConfig(normalizeDateConfig(property.property_config), ON_DEVICE);

/**
 * Reads when a row's date starts or ends, as a day with the time as its fraction. A date with only one of the two gives
 * that one.
 */
export function compileDayTimeReader(
  property: SchemaProperty | null | undefined,
  edge: 'start' | 'end' = 'start',
): (row: DatabaseRow) => number | null {
  if (!property) return () => null;
  const read = compileAccessor(property);
  const zone = zoneOfProperty(property);
  const parse = memoizeByText((text) => parseDayTime(text, zone));
  return (row) => {
    const value = read(row);
    const text = isRecord(value) ? value[edge] || value.start || value.end : value;
    return typeof text === 'string' ? parse(text) : null;
  };
}

export function compileDayReader(property: SchemaProperty | null | undefined, edge: 'start' | 'end' = 'start') {
  const read = compileDayTimeReader(property, edge);
  return (row: DatabaseRow): Day | null => wholeDay(read(row));
}

/**
 * Reads at what time of its day a row's date starts or ends, in days. It is 0 for a date without a time, which is stored as
 * midnight.
 */
export function compileClockReader(
  property: SchemaProperty | null | undefined,
  edge: 'start' | 'end' = 'start',
): (row: DatabaseRow) => number {
  if (!property) return () => 0;
  const read = compileAccessor(property);
  const readTime = compileDayTimeReader(property, edge);
  const showsTime = compileTimeTest(property, ON_DEVICE);
  return (row) => {
    const time = showsTime(read(row)) ? (readTime(row) ?? 0) : 0;
    return time - Math.floor(time);
  };
}

/** What a row's date says besides the day on which it starts: "8:30 AM", "8:30 AM → 9:00 AM", "→ Jan 8". */
export function compileTextWithinDay(property: SchemaProperty | null | undefined): (row: DatabaseRow) => string {
  const readSpan = compileSpanReader(property);
  const readStart = compileClockReader(property);
  const readEnd = compileClockReader(property, 'end');
  const clockText = (clock: number) => (clock === 0 ? '' : clockTime(Math.round(clock * MS_PER_DAY), false));
  return (row) => {
    const span = readSpan(row);
    if (!span) return '';
    const start = clockText(readStart(row));
    const endDay = Math.floor(span.end);
    const day = endDay > Math.floor(span.start) ? formatDay(endDay, 'short') : '';
    const end = `${day} ${clockText(readEnd(row))}`.trim();
    return (end && end !== start ? `${start}${RANGE_ARROW}${end}` : start).trim();
  };
}

/** From the start of a row to its end, in days with the time of day as the fraction. */
export interface DaySpan {
  start: number;
  end: number;
}

/** Reads when a row starts and ends; null for one without a start. An end before the start counts as that start. */
export function compileSpanReader(startProperty?: SchemaProperty | null, endProperty?: SchemaProperty | null) {
  const readStart = compileDayTimeReader(startProperty);
  const readEnd = compileDayTimeReader(endProperty, 'end');
  // A start can be a range of its own, which counts until the row has a value in the end property.
  const readRange = compileDayTimeReader(startProperty, 'end');
  return (row: DatabaseRow): DaySpan | null => {
    const start = readStart(row);
    return start === null ? null : { start, end: Math.max(start, readEnd(row) ?? readRange(row) ?? start) };
  };
}

/** A date in its stored form some days later: a bare day as such, any other with the same time on the clocks. */
function addDays(text: unknown, days: number, zone: Zone): unknown {
  if (isBareDay(text)) return dayKey((parseDay(text, 'UTC') ?? 0) + days);
  const instant = readInstant(text, zone);
  return Number.isNaN(instant) ? text : addCalendarDays(new Date(instant), days, zone).toISOString();
}

/** A date some days later, with its end. All else in it stays. */
function shiftDate(value: PropertyValue, days: number, zone: Zone): PropertyValue {
  if (!isRecord(value)) return addDays(value, days, zone);
  return {
    ...value,
    start: addDays(value.start, days, zone),
    ...(value.end ? { end: addDays(value.end, days, zone) } : {}),
  };
}

export const moveDate = (row: DatabaseRow, property: SchemaProperty, days: number): PropertyValue =>
  shiftDate(getPropertyValue(row, property), days, zoneOfProperty(property));

/** A date that starts on another day, or at another time. Its length, its reminder and its repeat stay. */
export function moveDateTo(value: PropertyValue, start: string, zone: Zone): PropertyValue {
  const from = parseDay(isRecord(value) ? value.start : value, zone);
  const to = parseDay(start, zone);
  const moved = from === null || to === null ? value : shiftDate(value, to - from, zone);
  if (from !== null && isBareDay(start)) return moved;
  if (!isRecord(moved)) return start;
  // On its new day, the end goes on by as much as the start does.
  const clockOf = (text: unknown) => toWallTime(readInstant(text, zone), zone);
  const end = clockOf(moved.end) + clockOf(start) - clockOf(moved.start);
  const isTimed = !isBareDay(moved.end) && !Number.isNaN(end);
  return { ...moved, start, ...(isTimed && { end: new Date(fromWallTime(end, zone)).toISOString() }) };
}

/** A row's date with one of its ends on another day, while the other end stays. */
export function moveDateEdge(
  row: DatabaseRow,
  property: SchemaProperty,
  edge: 'start' | 'end',
  days: number,
): PropertyValue {
  const value = getPropertyValue(row, property);
  const date = isRecord(value) ? value : { start: value };
  const ends = { start: date.start, end: date.end || date.start };
  return { ...date, ...ends, [edge]: addDays(ends[edge], days, zoneOfProperty(property)) };
}

/** All dates of a row, moved together so that one of them starts on the day of `given`. */
export function moveDatesTo(row: DatabaseRow, given: DatabaseRow, dateId: string, schema: readonly SchemaProperty[]) {
  const dates = schema.filter(({ property_type }) => property_type === 'date');
  const dayIn = compileDayReader(dates.find(({ property_id }) => property_id === dateId));
  const [from, to] = [dayIn(row), dayIn(given)];
  if (from === null || to === null) return {};
  const filled = dates.filter((property) => compileDayReader(property)(row) !== null);
  return Object.fromEntries(filled.map((property) => [property.property_id, moveDate(row, property, to - from)]));
}

export const moveDateToDay = (row: DatabaseRow, property: SchemaProperty, day: Day): PropertyValue =>
  moveDateTo(getPropertyValue(row, property), dayKey(day), zoneOfProperty(property));
