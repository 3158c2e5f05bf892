import type { PropertyValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { dayKeyOf, toWallTime } from '../dates/calendar';
import { toStartDate } from '../dates/dates';
import { formatDateForDisplay } from '../values/format';
import { extractTextFromRichText } from '../values/text';

export const isDateResult = (value: PropertyValue): boolean =>
  value instanceof Date || (isRecord(value) && typeof value.start === 'string');

function formatDate(value: PropertyValue, { zone = 'local' }: TimeContext): string {
  const date = toStartDate(value, zone);
  return date ? formatDateForDisplay(dayKeyOf(toWallTime(date.getTime(), zone))) : '';
}

/** The text of a formula's result, and of one item of a rollup's or relation's list. */
export function formatFormulaValue(value: PropertyValue, time: TimeContext = {}): string {
  if (typeof value === 'number') return String(Number.isInteger(value) ? value : Number(value.toFixed(2)));
  if (Array.isArray(value)) return value.map((item) => formatFormulaValue(item, time)).join(', ');
  if (isDateResult(value)) return formatDate(value, time);
  return extractTextFromRichText(isRecord(value) ? (value.name ?? value.title ?? value) : value);
}

const groupedNumber = new Intl.NumberFormat(undefined, { maximumFractionDigits: 3 });

/** The text of a rollup's result; empty when it has none. */
export function formatRollupValue(value: PropertyValue, functionId: unknown, time: TimeContext = {}): string {
  if (value === null || value === undefined || value === '') return '';
  if (String(functionId).startsWith('percent_')) return `${value}%`;
  if (functionId === 'earliest_date' || functionId === 'latest_date') return formatDate(value, time);
  return typeof value === 'number' ? groupedNumber.format(value) : formatFormulaValue(value, time);
}

/** What the cell of a formula, relation or rollup shows, as one text. */
export function formatComputedValue(value: PropertyValue, property: SchemaProperty, time?: TimeContext): string {
  return property.property_type === 'rollup'
    ? formatRollupValue(value, property.property_config.function, time)
    : formatFormulaValue(value, time);
}

/** A computed number with as many decimals as its cell shows. */
export const roundAsShown = (number: number, { property_type }: SchemaProperty): number =>
  Number(number.toFixed(property_type === 'rollup' ? 3 : 2));
