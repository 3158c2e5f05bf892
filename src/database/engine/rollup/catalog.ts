/*
 * Describes every rollup function that a rollup property can use: its label, its kind of result
 * and the property types it accepts. The calculations live in the steps of functions.ts, which are
 * looked up by the same ids, so an id added here needs a step there as well. Entries are built
 * once when the module loads, and several of them share the same type lists.
 */
import type { KnownPropertyType, RollupFunctionId } from '../../../shared/databaseTypes';
import { lookupTable } from '../../../shared/objects';
import { CHECKBOX_TYPES, DATE_TYPES, NUMBER_TYPES, typesHolding } from '../values/propertyTypes';

export interface RollupFunction {
  name: string;
  description: string;
  /**
   * The kind of the result, not of the values read: date_range reads dates but gives a text such
   * as '2 days', and the percentages are plain numbers in which 25 means 25%.
   */
  returnType: 'number' | 'date' | 'text' | 'array';
  /**
   * Independent of returnType: count, percentage and numeric entries all return numbers.
   */
  category: 'count' | 'percentage' | 'numeric' | 'date' | 'display';
  /** Left out when the function takes values of any type. */
  supportedTypes?: KnownPropertyType[];
}

/**
 * Fills one entry from positional arguments; leaving out the last one means that the function is
 * open to every type.
 */
function rollup(
  name: string,
  description: string,
  returnType: RollupFunction['returnType'],
  category: RollupFunction['category'],
  supportedTypes?: KnownPropertyType[],
): RollupFunction {
  // Spreading undefined adds nothing, so an unrestricted entry has no supportedTypes key at all
  // instead of one that holds undefined.
  return { name, description, returnType, category, ...(supportedTypes && { supportedTypes }) };
}

/**
 * For min and max, whose steps switch to comparing dates when the first filled value is one. range
 * accepts numbers only; the span between dates has its own entry, date_range.
 */
const numberOrDate = [...NUMBER_TYPES, ...typesHolding('date')];

/** What a rollup property can make of the related values, in the order of the picker. */
export const ROLLUP_FUNCTIONS = lookupTable<RollupFunctionId, RollupFunction>({
  count_all: rollup('Count all', 'Count all values including empty ones', 'number', 'count'),
  count_values: rollup('Count values', 'Count non-empty values only', 'number', 'count'),
  count_unique_values: rollup('Count unique values', 'Count unique non-empty values', 'number', 'count'),
  count_empty: rollup('Count empty', 'Count empty values', 'number', 'count'),
  count_not_empty: rollup('Count not empty', 'Count non-empty values', 'number', 'count'),
  percent_empty: rollup('Percent empty', 'Percentage of empty values', 'number', 'percentage'),
  percent_not_empty: rollup('Percent not empty', 'Percentage of non-empty values', 'number', 'percentage'),
  count_checked: rollup('Count checked', 'Count checked checkbox values', 'number', 'count', CHECKBOX_TYPES),
  count_unchecked: rollup('Count unchecked', 'Count unchecked checkbox values', 'number', 'count', CHECKBOX_TYPES),
  percent_checked: rollup(
    'Percent checked',
    'Percentage of checked checkbox values',
    'number',
    'percentage',
    CHECKBOX_TYPES,
  ),
  percent_unchecked: rollup(
    'Percent unchecked',
    'Percentage of unchecked checkbox values',
    'number',
    'percentage',
    CHECKBOX_TYPES,
  ),
  sum: rollup('Sum', 'Sum of all numeric values', 'number', 'numeric', NUMBER_TYPES),
  average: rollup('Average', 'Average of all numeric values', 'number', 'numeric', NUMBER_TYPES),
  median: rollup('Median', 'Median of all numeric values', 'number', 'numeric', NUMBER_TYPES),
  min: rollup('Min', 'Minimum value', 'number', 'numeric', numberOrDate),
  max: rollup('Max', 'Maximum value', 'number', 'numeric', numberOrDate),
  range: rollup('Range', 'Difference between max and min values', 'number', 'numeric', NUMBER_TYPES),
  earliest_date: rollup('Earliest date', 'Earliest date across related values', 'date', 'date', DATE_TYPES),
  latest_date: rollup('Latest date', 'Latest date across related values', 'date', 'date', DATE_TYPES),
  date_range: rollup('Date range', 'Date range from earliest to latest related values', 'text', 'date', DATE_TYPES),
  show_original: rollup('Show original', 'Show all original values', 'array', 'display'),
  show_unique: rollup('Show unique', 'Show unique values only', 'array', 'display'),
});
