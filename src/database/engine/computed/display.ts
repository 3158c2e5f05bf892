import type { PropertyValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { dayKeyOf, toWallTime } from '../dates/calendar';
import { toStartDate, zoneOfResult } from '../dates/dates';
import { roundTo } from '../values/figures';
import { formatDateForDisplay, formatFigure, RANGE_ARROW } from '../values/format';
import { extractTextFromRichText } from '../values/text';

/** The most that a result shows. */
const DECIMALS = { formula: 2, rollup: 3 };

export const isDateResult = (value: PropertyValue): boolean =>
  value instanceof Date || (isRecord(value) && typeof value.start === 'string');

/** Days of the calendar in which the date is read; a range with both its ends. */
function formatDays(value: PropertyValue, time: TimeContext): string {
  const zone = zoneOfResult(value, time);
  const edges = isRecord(value) && value.end ? [value, value.end] : [value];
  const days = edges.flatMap((edge) => {
    const date = toStartDate(edge, zone);
    return date ? formatDateForDisplay(dayKeyOf(toWallTime(date.getTime(), zone))) : [];
  });
  return [...new Set(days)].join(RANGE_ARROW);
}

/** The text of a formula's result, and of one item of a rollup's or relation's list. */
export function formatFormulaValue(value: PropertyValue, time: TimeContext): string {
  if (typeof value === 'number') return formatFigure(value, DECIMALS.formula, false);
  if (Array.isArray(value)) return value.map((item) => formatFormulaValue(item, time)).join(', ');
  if (isDateResult(value)) return formatDays(value, time);
  return extractTextFromRichText(isRecord(value) ? (value.name ?? value.title ?? value) : value);
}

/** The text of a rollup's result; empty when it has none. */
export function formatRollupValue(value: PropertyValue, functionId: unknown, time: TimeContext): string {
  if (value === null || value === undefined || value === '') return '';
  if (String(functionId).startsWith('percent_')) return `${value}%`;
  if (functionId === 'earliest_date' || functionId === 'latest_date') return formatDays(value, time);
  return typeof value === 'number' ? formatFigure(value, DECIMALS.rollup, true) : formatFormulaValue(value, time);
}

/** What the cell of a formula, relation or rollup shows, as one text. */
export function formatComputedValue(value: PropertyValue, property: SchemaProperty, time: TimeContext): string {
  return property.property_type === 'rollup'
    ? formatRollupValue(value, property.property_config.function, time)
    : formatFormulaValue(value, time);
}

/** A computed number with as many decimals as its cell shows. */
export const roundAsShown = (number: number, { property_type }: SchemaProperty): number =>
  roundTo(number, property_type === 'rollup' ? DECIMALS.rollup : DECIMALS.formula);
