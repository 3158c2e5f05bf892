import type { NumberConfig, NumberFormat, SchemaProperty, TimeContext, Zone } from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import {
  dayKeyOf,
  fromWallTime,
  isBareDay,
  MS_PER_DAY,
  ON_DEVICE,
  readInstant,
  toWallTime,
  twoDigits,
  wallDay,
  wallMidnight,
} from '../dates/calendar';
import { MONTHS } from '../dates/dateNames';
import { normalizeDateConfig, readStart, toStartDate, zoneOfConfig } from '../dates/dates';
import { roundAverage, withoutNoise } from './figures';
import { type DecimalSign, decimalSignOf } from './numberText';
import { toNumberValue } from './plainValues';
import { extractTextFromRichText } from './text';

export const NUMBER_FORMATS: readonly NumberFormat[] = [
  'number',
  'number_with_commas',
  'percent',
  'dollar',
  'euro',
  'pound',
  'yen',
  'progress_bar',
  'progress_ring',
];
const CURRENCY_SIGNS: Partial<Record<NumberFormat, string>> = { dollar: '$', euro: '€', pound: '£', yen: '¥' };
const MAX_PRECISION = 6;

export function getDefaultNumberConfig(): NumberConfig {
  return { format: 'number', progress_max: 100 };
}

export function normalizeNumberConfig(config: unknown): NumberConfig {
  const stored = isRecord(config) ? config : {};
  const precision = toNumberValue(stored.precision ?? stored.decimals);
  const progressMax = toNumberValue(stored.progress_max) ?? 100;
  return {
    format: isOneOf(NUMBER_FORMATS, stored.format) ? stored.format : 'number',
    ...(precision !== null && { precision: Math.min(MAX_PRECISION, Math.max(0, Math.trunc(precision))) }),
    progress_max: progressMax > 0 ? progressMax : 100,
  };
}

/** Intl formatters are cached because they are expensive to create. */
const numberFormatters = new Map<string, Intl.NumberFormat>();

function numberFormatter([fewest, most]: [number, number], useGrouping: boolean): Intl.NumberFormat {
  const key = `${fewest} ${most} ${useGrouping}`;
  let formatter = numberFormatters.get(key);
  if (!formatter) {
    formatter = new Intl.NumberFormat('en-US', {
      minimumFractionDigits: fewest,
      maximumFractionDigits: most,
      useGrouping,
      signDisplay: 'negative',
    });
    numberFormatters.set(key, formatter);
  }
  return formatter;
}

/** The fewest and the most decimals that a number shows. */
function decimalsOf(number: number, { format, precision }: NumberConfig): [number, number] {
  if (precision !== undefined) return [precision, precision];
  if (CURRENCY_SIGNS[format]) return Number.isInteger(number) ? [0, 0] : [2, 2];
  return [0, MAX_PRECISION];
}

const partsThousands = ({ format }: NumberConfig): boolean => format !== 'number';

const showsThousands = ({ property_type, property_config }: SchemaProperty): boolean =>
  property_type === 'rollup' || partsThousands(normalizeNumberConfig(property_config));

/**
 * Where decimals begin in what is typed for a property: as in the device's language, or as `sign` tells. But "€2,000", as
 * the property itself shows a number, means that number in every language: `hasThousands` says whether it is shown so.
 */
export function decimalSignIn(
  property: SchemaProperty,
  sign = decimalSignOf(),
  hasThousands = showsThousands(property),
): DecimalSign {
  const { precision = 0 } = normalizeNumberConfig(property.property_config);
  return sign === 'comma' && hasThousands && precision < 3 ? 'both' : sign;
}

export function formatNumberValue(value: unknown, config?: unknown): string {
  const number = toNumberValue(value);
  if (number === null) return '';
  const settings = normalizeNumberConfig(config);
  const { format } = settings;
  const text = numberFormatter(decimalsOf(number, settings), partsThousands(settings)).format(number);
  return `${CURRENCY_SIGNS[format] ?? ''}${text}${format === 'percent' ? '%' : ''}`;
}

/**
 * A number that was computed from the values of a property, as that property writes numbers. `averaged` are the numbers
 * of which it is the average.
 */
export function formatResult(
  result: number,
  { property_config }: SchemaProperty,
  averaged?: readonly number[],
): string {
  const settings = normalizeNumberConfig(property_config);
  const isLong = averaged && settings.precision === undefined;
  const [, most] = decimalsOf(result, settings);
  return formatNumberValue(isLong ? roundAverage(result, averaged, most) : withoutNoise(result), settings);
}

/** A computed number with at most so many decimals. */
export const formatFigure = (figure: number, decimals: number, useGrouping: boolean): string =>
  numberFormatter([0, decimals], useGrouping).format(withoutNoise(figure));

/** How full a progress bar or ring is, from 0 to 100. */
export function getNumberProgressPercent(value: unknown, config?: unknown): number {
  const share = (toNumberValue(value) ?? 0) / normalizeNumberConfig(config).progress_max;
  return Math.min(100, Math.max(0, share * 100));
}

function longDate(wallTime: number, isDayFirst = false): string {
  const wall = new Date(wallTime);
  const [month, day, year] = [MONTHS[wall.getUTCMonth()], wall.getUTCDate(), wall.getUTCFullYear()];
  return isDayFirst ? `${day} ${month} ${year}` : `${month} ${day}, ${year}`;
}

/** "8:30 AM" */
export function clockTime(wallTime: number, withSeconds: boolean): string {
  const wall = new Date(wallTime);
  const hour = wall.getUTCHours();
  const seconds = withSeconds ? `:${twoDigits(wall.getUTCSeconds())}` : '';
  return `${hour % 12 || 12}:${twoDigits(wall.getUTCMinutes())}${seconds} ${hour < 12 ? 'AM' : 'PM'}`;
}

/** A named time zone instead of the device's, and other parts of the time than hour, minute and second. */
export interface DateDisplayOptions extends Pick<Intl.DateTimeFormatOptions, 'hour' | 'minute' | 'second' | 'hour12'> {
  timeZone?: string;
}

const dateFormatters = new Map<string, Intl.DateTimeFormat>();

function dateFormatter(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = JSON.stringify(options);
  let formatter = dateFormatters.get(key);
  if (!formatter) {
    formatter = new Intl.DateTimeFormat('en-US', options);
    dateFormatters.set(key, formatter);
  }
  return formatter;
}

/** "May 1, 2024"; a value that is no date is shown as its own text. */
export function formatDateForDisplay(value: unknown, options: DateDisplayOptions = {}): string {
  return displayDate(value, options, 'Error formatting date for display:', (instant, zone) => {
    if (zone) return longDate(toWallTime(instant, zone));
    return dateFormatter({ timeZone: options.timeZone, year: 'numeric', month: 'long', day: 'numeric' }).format(
      instant,
    );
  });
}

/** "May 1, 2024 3:04:05 PM"; a value that is no date is shown as its own text. */
export function formatDateTimeForDisplay(value: unknown, options: DateDisplayOptions = {}): string {
  const { timeZone, ...parts } = options;
  return displayDate(value, options, 'Error formatting date and time for display:', (instant, zone) => {
    if (zone && Object.keys(parts).length === 0) {
      const wallTime = toWallTime(instant, zone);
      return `${longDate(wallTime)} ${clockTime(wallTime, true)}`;
    }
    const time = { timeZone, hour: 'numeric', minute: '2-digit', second: '2-digit', hour12: true, ...parts } as const;
    // The platform puts a narrow space before AM and PM.
    const timeText = dateFormatter(time)
      .format(instant)
      .replace(/\u202f/g, ' ');
    return `${formatDateForDisplay(new Date(instant), { timeZone })} ${timeText}`;
  });
}

function displayDate(
  value: unknown,
  { timeZone }: DateDisplayOptions,
  failure: string,
  format: (instant: number, zone: Zone | undefined) => string,
): string {
  const start = readStart(value);
  // A bare day is that day in every zone.
  const zone = timeZone === 'UTC' || isBareDay(start) ? 'UTC' : timeZone ? undefined : 'local';
  const instant = start ? readInstant(start, zone ?? 'local') : Number.NaN;
  if (Number.isNaN(instant)) return value ? extractTextFromRichText(value) : '';
  try {
    return format(instant, zone);
  } catch (error) {
    console.error(failure, error);
    return extractTextFromRichText(value);
  }
}

/** Without a word for it, a day is told apart by its distance: "tomorrow", "in 2 days", "3 months ago". */
const DISTANCES = {
  day: new Intl.RelativeTimeFormat('en-US', { numeric: 'auto' }),
  other: new Intl.RelativeTimeFormat('en-US'),
};

function dayDistance(days: number): string {
  const size = Math.abs(days);
  if (size < 31) return DISTANCES.day.format(days, 'day');
  if (size < 730) return DISTANCES.other.format(Math.round(days / 30.44), 'month');
  return DISTANCES.other.format(Math.round(days / 365.25), 'year');
}

/** `formatDateForConfig` for many values of one property. */
export function compileDateFormat(
  config: unknown,
  context: TimeContext,
  isOnScreen = false,
): (value: unknown) => string {
  const normalized = normalizeDateConfig(config);
  const { date_format, include_time } = normalized;
  const zone = zoneOfConfig(normalized, context);
  const numeric = date_format === 'year_month_day';
  const isRelative = isOnScreen && date_format === 'relative';
  const dayText = (wallTime: number) => {
    if (numeric) return dayKeyOf(wallTime);
    if (isRelative) {
      const today = wallMidnight(context.now?.getTime() ?? Date.now(), zone);
      return dayDistance(Math.floor((wallTime - today) / MS_PER_DAY));
    }
    return longDate(wallTime, isOnScreen && date_format === 'day_month_year');
  };
  return (value) => {
    const date = toStartDate(value, zone);
    if (!date) return '';
    const wallTime = toWallTime(date.getTime(), zone);
    if (!include_time) return dayText(wallTime);
    return `${dayText(wallTime)}${isRelative ? ',' : ''} ${clockTime(wallTime, !numeric && !isRelative)}`;
  };
}

/** Stands between the two ends of a date range, also in exports and imports. */
export const RANGE_ARROW = ' → ';

/**
 * A date value as its property shows it, with its end where it is a range. The day comes first, or its distance stands for it,
 * only `isOnScreen`: what is sent, exported or copied must say the same to everybody, and can be read again.
 */
export function compileDateRangeFormat(
  config: unknown,
  context: TimeContext,
  isOnScreen = false,
): (value: unknown) => string {
  const format = compileDateFormat(config, context, isOnScreen);
  return (value) => {
    const ends = [value, isRecord(value) && value.end].map(format).filter(Boolean);
    return [...new Set(ends)].join(RANGE_ARROW);
  };
}

/** A date value on the screen. */
export const formatShownDate = (value: unknown, config?: unknown): string =>
  compileDateRangeFormat(config, ON_DEVICE, true)(value);

/** The same for its tooltip, which tells the date itself. */
export function formatDateTitle(value: unknown, config: unknown): string {
  const settings = normalizeDateConfig(config);
  return formatShownDate(value, settings.date_format === 'relative' ? { ...settings, date_format: 'full' } : settings);
}

/** The start of a date value as its property shows it. */
export function formatDateForConfig(value: unknown, config: unknown, context: TimeContext): string {
  return compileDateFormat(config, context)(value);
}

/** The text of a date input, or of a date-time input when the property has times. */
export function toDateInputValue(value: unknown, config: unknown, context: TimeContext): string {
  const normalized = normalizeDateConfig(config);
  const zone = zoneOfConfig(normalized, context);
  const date = toStartDate(value, zone);
  if (!date) return '';
  const wallTime = toWallTime(date.getTime(), zone);
  const time = new Date(wallTime).toISOString().slice(-13, -8);
  return normalized.include_time ? `${dayKeyOf(wallTime)}T${time}` : dayKeyOf(wallTime);
}

/** The ISO instant that the text of a date input means; empty when it means none. */
export function fromDateInputValue(text: string, config: unknown, context: TimeContext): string {
  const normalized = normalizeDateConfig(config);
  const [dayText = '', timeText = '00:00'] = normalized.include_time ? text.split('T') : [text];
  const [year, month, day] = dayText.split('-').map(Number);
  if (!year || !month || !day) return '';
  const [hour = 0, minute = 0] = normalized.include_time ? timeText.split(':').map(Number) : [];
  const wallTime = wallDay(year, month, day) + (hour * 60 + minute) * 60_000;
  const date = new Date(fromWallTime(wallTime, zoneOfConfig(normalized, context)));
  return Number.isNaN(date.getTime()) ? '' : date.toISOString();
}
