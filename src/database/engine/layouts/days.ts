import type { DatabaseRow, PropertyValue, SchemaProperty, Zone } from '../../../shared/databaseTypes';
import { isRecord, memoizeByText } from '../../../shared/objects';
import { dayKeyOf, fromWallTime, MS_PER_DAY, readInstant, toWallTime } from '../dates/calendar';
import { normalizeDateConfig, zoneOfConfig } from '../dates/dates';
import { compileAccessor, getRawPropertyValue } from '../values/values';
import { moveDateValue } from './timeline';

/** A calendar day, counted from January 1, 1970. Adding 1 gives the next day, whatever the clocks do. */
export type Day = number;

export const dayOf = (instant: number, zone: Zone = 'local'): Day => Math.floor(toWallTime(instant, zone) / MS_PER_DAY);

export const today = (): Day => dayOf(Date.now());

/** The midnight that begins a day. */
export const dateOfDay = (day: Day, zone: Zone = 'local'): Date => new Date(fromWallTime(day * MS_PER_DAY, zone));

/** "YYYY-MM-DD" */
export const dayKey = (day: Day): string => dayKeyOf(day * MS_PER_DAY);

/** A day with the time on its clocks as the fraction. */
function parseDayTime(text: unknown, zone: Zone): number | null {
  const instant = typeof text === 'string' && text !== '' ? readInstant(text, zone) : Number.NaN;
  return Number.isNaN(instant) ? null : toWallTime(instant, zone) / MS_PER_DAY;
}

const wholeDay = (time: number | null): Day | null => (time === null ? null : Math.floor(time));

export const parseDay = (text: unknown, zone: Zone = 'local'): Day | null => wholeDay(parseDayTime(text, zone));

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
  zoneOfConfig(normalizeDateConfig(property.property_config));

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

/** A row's date moved so that it starts on another day. It keeps its length, its time of day and its form. */
export function moveDateToDay(row: DatabaseRow, property: SchemaProperty, day: Day): PropertyValue {
  const zone = zoneOfProperty(property);
  return moveDateValue(getRawPropertyValue(row, property), dateOfDay(day, zone), 'start', zone);
}
