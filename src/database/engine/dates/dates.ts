import type {
  DateConfig,
  DateFormat,
  DateValue,
  Inherit,
  JsonRecord,
  SchemaProperty,
  TimeContext,
  TimeZoneMode,
  Zone,
} from '../../../shared/databaseTypes';
import {
  RECURRENCE_END_OPTIONS,
  RECURRENCE_PRESET_OPTIONS,
  RECURRENCE_UNIT_OPTIONS,
  REMINDER_OPTIONS,
  valuesOf,
} from '../../../shared/dateChoices';
import { isOneOf, isRecord } from '../../../shared/objects';
import { dayKeyOf, fromWallTime, MS_PER_DAY, readInstant, toWallTime } from './calendar';

export const DATE_FORMATS: readonly DateFormat[] = [
  'relative',
  'full',
  'month_day_year',
  'day_month_year',
  'year_month_day',
];
export const TIME_ZONE_MODES: readonly TimeZoneMode[] = ['local', 'UTC'];
export const REMINDER_OFFSETS = valuesOf(REMINDER_OPTIONS);
export const RECURRENCE_PRESETS = valuesOf(RECURRENCE_PRESET_OPTIONS);
export const RECURRENCE_UNITS = valuesOf(RECURRENCE_UNIT_OPTIONS);
export const RECURRENCE_END_TYPES = valuesOf(RECURRENCE_END_OPTIONS);
export const INHERIT_REMINDER: Inherit = 'inherit';
export const INHERIT_RECURRENCE: Inherit = 'inherit';
export const DEFAULT_DAYS_OF_MONTH: readonly number[] = [1, 15];

export function getDefaultDateConfig(): DateConfig {
  return normalizeDateConfig({});
}

export function normalizeDateConfig(config: unknown): DateConfig {
  const stored = isRecord(config) ? config : {};
  return {
    date_format: pick(DATE_FORMATS, stored.date_format ?? stored.format, 'month_day_year'),
    include_time: Boolean(stored.include_time),
    timezone: pick(TIME_ZONE_MODES, stored.timezone ?? stored.time_zone, 'local'),
    reminder: pick(REMINDER_OFFSETS, stored.reminder ?? stored.reminder_offset, 'none'),
    recurrence: pick(RECURRENCE_PRESETS, stored.recurrence ?? stored.repeat, 'none'),
    recurrence_end_type: pick(RECURRENCE_END_TYPES, detail(stored, 'recurrence_end_type'), 'never'),
    recurrence_end_date: toDateText(detail(stored, 'recurrence_end_date')) || null,
    recurrence_end_count: atLeastOne(detail(stored, 'recurrence_end_count'), 10),
    recurrence_days_of_month: normalizeDaysOfMonth(detail(stored, 'recurrence_days_of_month')),
    recurrence_days_of_week: normalizeDaysOfWeek(detail(stored, 'recurrence_days_of_week')),
    recurrence_interval: atLeastOne(detail(stored, 'recurrence_interval'), 1),
    recurrence_unit: pick(RECURRENCE_UNITS, detail(stored, 'recurrence_unit'), 'week'),
  };
}

function pick<Known extends string>(known: readonly Known[], value: unknown, fallback: Known): Known {
  return isOneOf(known, value) ? value : fallback;
}

/** A setting under its own key, else under the camel-case form of it that older clients wrote. */
export function detail(stored: JsonRecord, key: string): unknown {
  return stored[key] ?? stored[key.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())];
}

/** A number of at least 1; the fallback for a missing, zero or non-numeric one. */
export function atLeastOne(value: unknown, fallback: number): number {
  const number = Number(value);
  return Number.isFinite(number) && number !== 0 ? Math.max(1, number) : fallback;
}

export function normalizeDaysOfWeek(days: unknown): number[] {
  return uniqueDays(days, 0, 6);
}

export function normalizeDaysOfMonth(days: unknown, fallback: readonly number[] = DEFAULT_DAYS_OF_MONTH): number[] {
  return Array.isArray(days) && days.length > 0 ? uniqueDays(days, 1, 31) : [...fallback];
}

function uniqueDays(days: unknown, first: number, last: number): number[] {
  if (!Array.isArray(days)) return [];
  const valid = days.map(Number).filter((day) => Number.isInteger(day) && day >= first && day <= last);
  return [...new Set(valid)].sort((a, b) => a - b);
}

/** The value of a date property from any form it was stored in; null when it has no start. */
export function normalizeDateValue(value: unknown): DateValue | null {
  if (!isRecord(value)) {
    const start = toDateText(value).trim();
    return start ? { start } : null;
  }
  const start = toDateText(storedStart(value));
  if (!start) return null;

  const result: DateValue = { start };
  const end = toDateText(value.end);
  if (end) result.end = end;
  const reminder = value.reminder ?? value.reminder_offset;
  if (reminder === INHERIT_REMINDER || isOneOf(REMINDER_OFFSETS, reminder)) result.reminder = reminder;
  const recurrence = value.recurrence ?? value.repeat;
  if (recurrence === INHERIT_RECURRENCE || isOneOf(RECURRENCE_PRESETS, recurrence)) result.recurrence = recurrence;

  const endType = detail(value, 'recurrence_end_type');
  if (isOneOf(RECURRENCE_END_TYPES, endType)) result.recurrence_end_type = endType;
  const endDate = toDateText(detail(value, 'recurrence_end_date'));
  if (endDate) result.recurrence_end_date = endDate;
  const endCount = Number(detail(value, 'recurrence_end_count'));
  if (endCount) result.recurrence_end_count = endCount;
  const daysOfMonth = detail(value, 'recurrence_days_of_month');
  if (daysOfMonth) result.recurrence_days_of_month = normalizeDaysOfMonth(daysOfMonth);
  const daysOfWeek = detail(value, 'recurrence_days_of_week');
  if (daysOfWeek) result.recurrence_days_of_week = normalizeDaysOfWeek(daysOfWeek);
  const interval = detail(value, 'recurrence_interval');
  if (interval) result.recurrence_interval = atLeastOne(interval, 1);
  const unit = detail(value, 'recurrence_unit');
  if (isOneOf(RECURRENCE_UNITS, unit)) result.recurrence_unit = unit;
  const schedules = detail(value, 'reminder_schedules');
  if (Array.isArray(schedules) && schedules.length > 0) result.reminder_schedules = schedules;
  return result;
}

function storedStart(value: JsonRecord): unknown {
  return value.start || (isRecord(value.date) && value.date.start) || value.value;
}

function toDateText(value: unknown): string {
  if (typeof value === 'string') return value;
  const instant = value ? readInstant(value, 'UTC') : Number.NaN;
  return Number.isNaN(instant) ? '' : new Date(instant).toISOString();
}

/** The text or instant at which any date-like value starts. */
export function readStart(value: unknown): unknown {
  return isRecord(value) ? storedStart(value) || value.created_time || value.last_edited_time : value;
}

/** The instant at which any date-like value starts; a bare day starts at the zone's midnight. */
export function toStartDate(value: unknown, zone: Zone): Date | null {
  const start = readStart(value);
  const instant = start ? readInstant(start, zone) : Number.NaN;
  return Number.isNaN(instant) ? null : new Date(instant);
}

/** The zone in which a property's dates are entered and shown. */
export function zoneOfConfig(config: Pick<DateConfig, 'timezone'>, { zone }: TimeContext): Zone {
  return config.timezone === 'UTC' ? 'UTC' : zone;
}

/** A time whose property shows it in UTC: it is on another day there than where it is read. */
export class UtcDate extends Date {}

/** The zone in which a date is read that was computed from others; as a value it says so. */
export const zoneOfResult = (date: unknown, { zone }: TimeContext): Zone =>
  date instanceof UtcDate || (isRecord(date) && date.timezone === 'UTC') ? 'UTC' : zone;

const isDueDate = ({ property_id, property_name, name = '' }: SchemaProperty): boolean =>
  [property_id, property_name || name].some((text) => text.trim().toLowerCase() === 'due');

/** Whether a date is shown with its time. A due date that holds one is, whatever the property is set to. */
export function compileTimeTest(property: SchemaProperty, context: TimeContext): (value: unknown) => boolean {
  const config = normalizeDateConfig(property.property_config ?? property.config);
  if (config.include_time || !isDueDate(property)) return () => config.include_time;
  const zone = zoneOfConfig(config, context);
  return (value) => {
    const start = toStartDate(value, zone);
    return start !== null && toWallTime(start.getTime(), zone) % MS_PER_DAY !== 0;
  };
}

/** How a date is shown. */
export const dateConfigOf = (property: SchemaProperty, value: unknown, context: TimeContext): DateConfig => ({
  ...normalizeDateConfig(property.property_config ?? property.config),
  include_time: compileTimeTest(property, context)(value),
});

/** How a date is edited, and whether it must have a time. A due date can always get one. */
export function editedDateConfigOf(property: SchemaProperty): { config: DateConfig; needsTime: boolean } {
  const config = normalizeDateConfig(property.property_config ?? property.config);
  const needsTime = config.include_time;
  return { config: { ...config, include_time: needsTime || isDueDate(property) }, needsTime };
}

/** Parses one date property's values to epoch milliseconds; NaN when empty. */
export function compileDateReader(property: SchemaProperty, context: TimeContext): (value: unknown) => number {
  const { property_type: type, property_config } = property;
  const config = normalizeDateConfig(property_config);
  const zone = zoneOfConfig(config, context);
  const days = new Map<string, number>();
  const read = (value: unknown) => {
    const start = readStart(value);
    if (typeof start !== 'string' || start.length !== BARE_DAY_LENGTH) {
      return start ? readInstant(start, zone) : Number.NaN;
    }
    let instant = days.get(start);
    if (instant === undefined) {
      instant = readInstant(start, zone);
      days.set(start, instant);
    }
    return instant;
  };
  if (typeof zone !== 'number' || type !== 'date' || config.include_time) return read;

  // Days are stored as their midnight. A fixed distance from UTC knows no summer time, so that a midnight on the other
  // side of a clock change looks like 11 p.m. of the day before.
  return (value) => {
    const instant = read(value);
    const timeOfDay = toWallTime(instant, zone) % MS_PER_DAY;
    return timeOfDay === ELEVEN_PM ? instant + MS_PER_HOUR : instant;
  };
}

const BARE_DAY_LENGTH = 10;
const MS_PER_HOUR = 3_600_000;
const ELEVEN_PM = MS_PER_DAY - MS_PER_HOUR;

/** The calendar day of an instant as "YYYY-MM-DD". */
export function toLocalDateKey(date: Date, zone: Zone): string {
  return dayKeyOf(toWallTime(date.getTime(), zone));
}

/** The same time of day some calendar days later, whatever the clocks do in between. */
export function addCalendarDays(date: Date, days: number, zone: Zone): Date {
  return new Date(fromWallTime(toWallTime(date.getTime(), zone) + days * MS_PER_DAY, zone));
}

export { MS_PER_DAY };
