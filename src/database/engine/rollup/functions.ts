/*
 * Calculates the result of a rollup property from the values on its related rows. A caller first
 * collects the values with extractPropertyValues, then passes them with a function id to
 * executeRollupFunction, which finds the step in STEPS and runs it. Steps share one signature and
 * keep no state; most are made by small factories for counting, percentages and number work. min
 * and max hand over to the date steps when the values are dates.
 */
import type { DatabaseRow, JsonRecord, PropertyValue, RollupFunctionId, Zone } from '../../../shared/databaseTypes';
import { isRecord, lookupTable } from '../../../shared/objects';
import { MS_PER_DAY, toWallTime } from '../dates/calendar';
import { readStart, toStartDate } from '../dates/dates';
import { readAmounts } from '../values/amounts';
import { roundAverage, roundTo, Tally } from '../values/figures';
import { compileAccessor, isRowField, propertyStub, toNumberValue } from '../values/values';

export interface RollupOptions {
  /** The related rows in all, of which only some may have been read. */
  totalPages?: number;
  /**
   * Adds the figures behind the result to the outcome; without it they are not even computed.
   */
  includeDetails?: boolean;
  /** Whose calendar dates are read in. */
  zone: Zone;
}

export interface RollupOutcome {
  /**
   * null when there is nothing to answer with, such as the minimum of no numbers. Dates are ISO
   * texts in UTC.
   */
  value: number | string | PropertyValue[] | null;
  details?: JsonRecord;
  /** How many values should have been a number and are none. */
  uncounted?: number;
}

type RollupStep = (values: readonly PropertyValue[], options: RollupOptions) => RollupOutcome;

/**
 * These two limits shorten only the lists in the details, never the value itself.
 */
const DISPLAYED_VALUES = 50;
const SORTED_VALUES = 20;

/**
 * Only null, undefined and the empty text are empty here: 0, false and an empty list count as
 * filled.
 */
function isEmpty(value: PropertyValue): boolean {
  return value === null || value === undefined || value === '';
}

/**
 * Takes the details as a function, so that their extra filtering and slicing runs only on request.
 */
function outcome(
  value: RollupOutcome['value'],
  { includeDetails = false }: RollupOptions,
  details: () => JsonRecord,
): RollupOutcome {
  return includeDetails ? { value, details: details() } : { value };
}

/**
 * Trusts totalPages over the length of the list: with 750 of 1500 rows read, the result is 1500.
 */
export const countAll: RollupStep = (values, options) => {
  const { totalPages = values.length } = options;
  return outcome(totalPages, options, () => ({ totalPages, processedValues: values.length }));
};

/**
 * Counts among the values that were passed in and does not use totalPages, unlike countAll and
 * percentOf.
 */
function countBy(wanted: 'empty' | 'filled'): RollupStep {
  return (values, options) => {
    const emptyValues = values.filter(isEmpty).length;
    const nonEmptyValues = values.length - emptyValues;
    return outcome(wanted === 'empty' ? emptyValues : nonEmptyValues, options, () => ({
      totalValues: values.length,
      nonEmptyValues,
      emptyValues,
    }));
  };
}

export const countValues = countBy('filled');
export const countNotEmpty = countBy('filled');
export const countEmpty = countBy('empty');

/** The distinct non-empty values by their JSON text, in order of appearance. */
function distinct(values: readonly PropertyValue[]) {
  const filled = values.filter((value) => !isEmpty(value));
  // Objects with equal content become one value, while 1 and '1' stay apart. The order of keys
  // matters, so { a, b } and { b, a } are two values.
  const texts = new Set(filled.map((value) => JSON.stringify(value)));
  return {
    texts,
    counts: {
      totalValues: values.length,
      nonEmptyValues: filled.length,
      uniqueValues: texts.size,
      duplicateValues: filled.length - texts.size,
    },
  };
}

export const countUniqueValues: RollupStep = (values, options) => {
  const { texts, counts } = distinct(values);
  return outcome(texts.size, options, () => counts);
};

/**
 * Compares strictly with true and false, so a null or a text such as 'true' counts for neither
 * side, and the two counts need not add up to the total.
 */
function countCheckboxes(wanted: boolean): RollupStep {
  return (values, options) => {
    const checkedValues = values.filter((value) => value === true).length;
    const uncheckedValues = values.filter((value) => value === false).length;
    return outcome(wanted ? checkedValues : uncheckedValues, options, () => ({
      totalValues: values.length,
      checkedValues,
      uncheckedValues,
      nullValues: values.filter((value) => value === null).length,
    }));
  };
}

export const countChecked = countCheckboxes(true);
export const countUnchecked = countCheckboxes(false);

/**
 * Measures the matches among the read values against all related rows. When some rows were not
 * read, the opposite percentages do not add up to 100: 750 filled values of 1500 rows give 50%
 * filled and 0% empty.
 */
function percentOf(matches: (value: PropertyValue) => boolean, countName: string): RollupStep {
  return (values, options) => {
    const { totalPages = values.length } = options;
    const count = values.filter(matches).length;
    // Without related rows the division would give NaN, so the result is 0.
    const percentage = totalPages === 0 ? 0 : (count / totalPages) * 100;
    // The value is rounded, 1 of 3 giving 33, while the details keep the unrounded percentage.
    return outcome(roundTo(percentage), options, () => ({ [countName]: count, totalPages, percentage }));
  };
}

export const percentEmpty = percentOf(isEmpty, 'emptyCount');
export const percentNotEmpty = percentOf((value) => !isEmpty(value), 'nonEmptyCount');
export const percentChecked = percentOf((value) => value === true, 'checkedCount');
export const percentUnchecked = percentOf((value) => value === false, 'uncheckedCount');

/** Calculates with the numbers in the values, and tells how many values hold none. */
function withNumbers(calculate: (numbers: number[]) => { value: number | null; details: JsonRecord }): RollupStep {
  return (values, options) => {
    const { numbers, uncounted } = readAmounts(values);
    const { value, details } = calculate(numbers);
    const totals = { totalValues: values.length, numericValues: numbers.length };
    // uncounted is set only when some values held no number, and then also without includeDetails,
    // since it belongs to the result.
    return { ...outcome(value, options, () => ({ ...totals, ...details })), ...(uncounted > 0 && { uncounted }) };
  };
}

export const sum = withNumbers((numbers) => {
  const { sum: total } = Tally.of(numbers);
  return { value: total, details: { sum: total } };
});

export const average = withNumbers((numbers) => {
  const { sum: total, average: mean } = Tally.of(numbers);
  // roundAverage also gets the numbers themselves: 1, 2 and 2 give 1.67, but 1.0853 and 1.0857
  // keep four decimals as 1.0855.
  return { value: roundAverage(mean, numbers), details: { sum: total, average: mean } };
});

export const median = withNumbers((numbers) => {
  const sorted = numbers.toSorted((a, b) => a - b);
  // With an odd count both indexes meet: for three numbers each is 1. For four they are 2 and 1,
  // so 1, 2, 3, 4 gives (2 + 3) / 2 = 2.5. An empty list falls back to 0 on both sides.
  const upper = sorted[Math.floor(sorted.length / 2)] ?? 0;
  const lower = sorted[Math.ceil(sorted.length / 2) - 1] ?? 0;
  const middle = (lower + upper) / 2;
  return {
    value: roundAverage(middle, numbers),
    details: { sortedValues: sorted.slice(0, SORTED_VALUES), median: middle },
  };
});

function extremes(numbers: readonly number[]): { min: number | null; max: number | null; range: number | null } {
  const { count, min, max, range } = Tally.of(numbers);
  // An empty list has no extremes, and null keeps that apart from a real 0.
  return count === 0 ? { min: null, max: null, range: null } : { min, max, range };
}

/**
 * A full date at the start, followed by nothing but spaces or by a T and a time. A bare year or
 * number does not match and stays a number.
 */
const DATE_TEXT = /^\s*\d{4}-\d{2}-\d{2}(?:\s*$|T)/;

/** Min and max also apply to dates, whose text must not be parsed as the year number. */
function holdsDates(values: readonly PropertyValue[]): boolean {
  // The first filled value decides for the whole list, so a list that mixes numbers and dates is
  // treated as whatever comes first.
  const first = values.find((value) => !isEmpty(value));
  const start = readStart(first);
  // A record that yields a number counts as a number, even if it also has a start that looks like
  // a date.
  return (isRecord(first) ? toNumberValue(first) === null : true) && typeof start === 'string' && DATE_TEXT.test(start);
}

/**
 * Chooses between numbers and dates on each call, because the step sees only the values and not
 * the property's type.
 */
function extremeOf(name: 'min' | 'max'): RollupStep {
  const ofNumbers = withNumbers((numbers) => {
    const value = extremes(numbers)[name];
    return { value, details: { [name]: value } };
  });
  return (values, options) => {
    // earliestDate and latestDate are constants defined further down. Naming them inside the
    // returned function works because it runs after the module has loaded; reading them while min
    // and max are being created would throw.
    if (holdsDates(values)) return name === 'min' ? earliestDate(values, options) : latestDate(values, options);
    return ofNumbers(values, options);
  };
}

export const min = extremeOf('min');
export const max = extremeOf('max');

export const range = withNumbers((numbers) => {
  const ends = extremes(numbers);
  return { value: ends.range, details: ends };
});

/** From the earliest start to the latest end. */
function readDates(values: readonly PropertyValue[], { zone }: RollupOptions) {
  // An edge that gives no date becomes an empty list, which flatMap drops.
  const toInstants = (edges: readonly unknown[]) => edges.flatMap((edge) => toStartDate(edge, zone)?.getTime() ?? []);
  const starts = toInstants(values);
  const ends = toInstants(values.map((value) => isRecord(value) && value.end));
  // count covers the starts only, so a value with an end is still one valid date. A span needs two
  // edges, which may be the start and end of a single value. The extremes run over both kinds, so
  // the latest date can be an end.
  return { count: starts.length, hasSpan: starts.length + ends.length > 1, ...extremes([...starts, ...ends]) };
}

function toIso(instant: number | null): string | null {
  return instant === null ? null : new Date(instant).toISOString();
}

export const earliestDate: RollupStep = (values, options) => {
  const dates = readDates(values, options);
  const earliest = toIso(dates.min);
  return outcome(earliest, options, () => ({
    totalValues: values.length,
    validDates: dates.count,
    invalidDates: values.length - dates.count,
    earliest,
  }));
};

export const latestDate: RollupStep = (values, options) => {
  const dates = readDates(values, options);
  const latest = toIso(dates.max);
  return outcome(latest, options, () => ({
    totalValues: values.length,
    validDates: dates.count,
    invalidDates: values.length - dates.count,
    latest,
  }));
};

export const dateRange: RollupStep = (values, options) => {
  const dates = readDates(values, options);
  // Wall time, because a day on which the clocks go back has 25 hours.
  const wall = (instant: number) => toWallTime(instant, options.zone);
  // A started day counts as a whole one: from midnight to noon on the next day is 1.5 days and
  // gives '2 days'. Two equal dates give '0 days', but a lone date gives null. Across a 25-hour
  // day, elapsed time would round up to one day too many.
  const value =
    !dates.hasSpan || dates.min === null || dates.max === null
      ? null
      : `${Math.ceil((wall(dates.max) - wall(dates.min)) / MS_PER_DAY)} days`;
  return outcome(value, options, () => ({
    totalValues: values.length,
    validDates: dates.count,
    earliest: toIso(dates.min),
    latest: toIso(dates.max),
    range: value,
  }));
};

/**
 * Drops the empty values but keeps duplicates and the order of the rows.
 */
export const showOriginal: RollupStep = (values, options) => {
  const filled = values.filter((value) => !isEmpty(value));
  return outcome(filled, options, () => ({
    totalValues: values.length,
    nonEmptyValues: filled.length,
    displayedValues: filled.slice(0, DISPLAYED_VALUES),
  }));
};

export const showUnique: RollupStep = (values, options) => {
  const { texts, counts } = distinct(values);
  // Parsing the texts back yields fresh copies, so the results are not the same objects as the
  // stored values.
  const unique = [...texts].map((text): PropertyValue => JSON.parse(text));
  return outcome(unique, options, () => ({ ...counts, displayedValues: unique.slice(0, DISPLAYED_VALUES) }));
};

const STEPS = lookupTable<RollupFunctionId, RollupStep>({
  count_all: countAll,
  count_values: countValues,
  count_unique_values: countUniqueValues,
  count_empty: countEmpty,
  count_not_empty: countNotEmpty,
  percent_empty: percentEmpty,
  percent_not_empty: percentNotEmpty,
  count_checked: countChecked,
  count_unchecked: countUnchecked,
  percent_checked: percentChecked,
  percent_unchecked: percentUnchecked,
  sum,
  average,
  median,
  min,
  max,
  range,
  earliest_date: earliestDate,
  latest_date: latestDate,
  date_range: dateRange,
  show_original: showOriginal,
  show_unique: showUnique,
});

/**
 * Narrows a stored id of unknown type; checking it first avoids the error that
 * executeRollupFunction throws.
 */
export function isRollupFunction(id: unknown): id is RollupFunctionId {
  return typeof id === 'string' && STEPS[id] !== undefined;
}

export function executeRollupFunction(
  id: string,
  values: readonly PropertyValue[],
  options: RollupOptions,
): RollupOutcome {
  const step = STEPS[id];
  if (!step) throw new Error(`Unknown rollup function: ${id}`);
  return step(values, options);
}

/** The values of one property on the related rows; rows that never had one are left out. */
export function extractPropertyValues(rows: readonly DatabaseRow[], propertyId: string): PropertyValue[] {
  // The reader for fields such as the creation time, which sit on the row itself, is compiled once
  // for all rows.
  const readField = isRowField(propertyId) ? compileAccessor(propertyStub(propertyId, propertyId)) : undefined;
  return rows.flatMap((row): PropertyValue[] => {
    // An own key counts even when it holds null, and inherited names such as 'constructor' do not.
    // The value is wrapped in a list because flatMap flattens one level; otherwise a value that is
    // itself a list would split into several.
    if (isRecord(row.properties) && Object.hasOwn(row.properties, propertyId)) return [row.properties[propertyId]];
    // A stored property takes precedence, and the row's own field is read only when there is none.
    return readField ? [readField(row)] : [];
  });
}
