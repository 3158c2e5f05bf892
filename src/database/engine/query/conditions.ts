/*
 * Turns a filter rule into a test for the values of one property. compileCondition settles the
 * conditions about emptiness and relative days first, then picks a builder by what the property's
 * type is measured as. The builder reads the wanted value once and returns a closure that converts
 * each cell the same way and compares. Dates become half-open ranges of instants, text becomes
 * lower case, and choices are compared by name. Computed columns prepare several tests and choose
 * among them for each value.
 */
import type {
  FilterCondition,
  FilterRule,
  PropertyType,
  PropertyValue,
  RelativeDateCondition,
  SchemaProperty,
  TimeContext,
  Zone,
} from '../../../shared/databaseTypes';
import { isOneOf, isRecord } from '../../../shared/objects';
import { formatComputedValue, formatFormulaValue, isDateResult, roundAsShown } from '../computed/display';
import { fromWallTime, isBareDay, MS_PER_DAY, wallMidnight } from '../dates/calendar';
import { compileDateReader, normalizeDateConfig, readStart, zoneOfConfig, zoneOfResult } from '../dates/dates';
import { isChoice, kindOf, measureOf } from '../values/propertyTypes';
import { extractTextFromRichText } from '../values/text';
import { readTypedNumber } from '../values/typedNumbers';
import {
  compileNamedOptionLookup,
  formatPlaceValue,
  formatUniqueIdValue,
  isChecked,
  isEmptyValue,
  toNumberValue,
} from '../values/values';
import { nameOf } from '../values/valueText';

/** First and last day of each window, counted from today. */
const RELATIVE_DAYS: Record<RelativeDateCondition, readonly [number, number]> = {
  today: [0, 0],
  yesterday: [-1, -1],
  tomorrow: [1, 1],
  past_week: [-6, 0],
  next_week: [0, 6],
  past_month: [-29, 0],
  next_month: [0, 29],
};

/**
 * A condition added to the type is demanded by RELATIVE_DAYS but not by this list. Left out here,
 * it would be treated as unknown.
 */
export const RELATIVE_DATE_CONDITIONS: readonly RelativeDateCondition[] = [
  'today',
  'yesterday',
  'tomorrow',
  'past_week',
  'next_week',
  'past_month',
  'next_month',
];

/** Conditions that need no value. */
export const VALUELESS_FILTER_CONDITIONS: readonly FilterCondition[] = [
  'is_empty',
  'is_not_empty',
  ...RELATIVE_DATE_CONDITIONS,
];

/** A predicate on one typed value. */
export type ValueTest = (value: PropertyValue) => boolean;

/**
 * Shared by all calls for as long as the module lives, which is what makes a name appear once.
 */
const loggedConditions = new Set<string>();

/** Once each and only a few: the server prepares its users' filters again and again, whatever stands in them. */
function logUnknown(condition: string): void {
  // Names that agree in their first 40 characters count as one, which also bounds what the set
  // holds.
  const name = condition.slice(0, 40);
  if (loggedConditions.has(name) || loggedConditions.size === 20) return;
  loggedConditions.add(name);
  console.warn(`Unknown filter condition: ${name}`);
}

/** Prepares a rule for one property once, so that each row costs only the comparison. */
export function compileCondition(
  property: SchemaProperty,
  { condition, value: wanted }: Pick<FilterRule, 'condition' | 'value'>,
  context: TimeContext,
): ValueTest {
  // Decided before the type is looked at, so empty means the same for every property.
  if (condition === 'is_empty') return isEmptyValue;
  if (condition === 'is_not_empty') return (value) => !isEmptyValue(value);
  if (isOneOf(RELATIVE_DATE_CONDITIONS, condition)) {
    const zone = zoneOfConfig(normalizeDateConfig(property.property_config), context);
    // The window is fixed when the rule is compiled. A test kept past midnight still means the old
    // day, so it has to be compiled again.
    const days = relativeWindow(condition, zone, context);
    const read = compileDateReader(property, context);
    return (value) => matchesRelativeDate(read(value), days);
  }
  if (!isOneOf(VALUE_CONDITIONS, condition)) {
    logUnknown(condition);
    // An unknown condition lets every row through, so a filter that cannot be understood does not
    // empty the view.
    return () => true;
  }
  switch (measureOf(property.property_type)) {
    case 'number':
      return numberTest(condition, wantedNumber(wanted));
    case 'date':
      return dateTest(condition, wanted, property, context);
    case 'checkbox':
      return checkboxTest(condition, isChecked(wanted));
    case 'computed':
      return computedTest(condition, wanted, property, context);
    case 'text':
    case 'name':
      return textTest(condition, wanted, property);
  }
}

/** The number in a rule, which people type as they do in a cell. */
const wantedNumber = (wanted: unknown): number | null =>
  (typeof wanted === 'string' ? readTypedNumber(wanted) : toNumberValue(wanted)) ?? null;

/** A computed column can hold any kind of value; each is compared the way its cell shows it. */
function computedTest(
  condition: ValueCondition,
  wanted: unknown,
  property: SchemaProperty,
  context: TimeContext,
): ValueTest {
  // The type of a result is known only once a value is there, so a number, a date and a text test
  // are prepared from the same wanted value. Those that the value cannot serve are null and are
  // passed over.
  const number = wantedNumber(wanted);
  const onNumber = number === null ? null : numberTest(condition, number);
  // Just a plain day is tried as a date; other wanted values are left to the number and text
  // tests.
  const onDateIn = (zone: Zone) =>
    isBareDay(wanted) ? dateTest(condition, wanted, property, { ...context, zone }) : null;
  // Results may belong to the reader's zone or to UTC, and the same day begins at different
  // instants in the two, so both tests are kept ready.
  const [onDate, onUtcDate] = [onDateIn(context.zone), onDateIn('UTC')];
  const onText = textTest(condition, typeof wanted === 'string' ? wanted.trim() : wanted, property);
  return (value) => {
    // Rounding first lets a typed number match the cell that shows it, even if the stored result
    // has more digits.
    if (onNumber && typeof value === 'number') return onNumber(roundAsShown(value, property));
    const onDay = zoneOfResult(value, context) === 'UTC' ? onUtcDate : onDate;
    if (onDay && isDateResult(value)) return onDay(value);
    // A list stays a list of texts, so the list conditions can look at its entries one by one.
    if (Array.isArray(value)) return onText(value.map((item) => formatFormulaValue(item, context)));
    return onText(formatComputedValue(value, property, context));
  };
}

const VALUE_CONDITIONS = [
  'equals',
  'not_equals',
  'contains',
  'not_contains',
  'contains_any',
  'contains_all',
  'contains_none',
  'starts_with',
  'ends_with',
  'greater_than',
  'less_than',
  'greater_than_or_equal',
  'less_than_or_equal',
  'before',
  'after',
  'on_or_before',
  'on_or_after',
] as const;
type ValueCondition = (typeof VALUE_CONDITIONS)[number];

/**
 * Stands for a known condition that does not suit the type. It matches no row, whereas an unknown
 * condition matches every row.
 */
const never: ValueTest = () => false;

function numberTest(condition: ValueCondition, wanted: number | null): ValueTest {
  // Without a readable number to compare with, no condition holds, not even not_equals.
  if (wanted === null) return never;
  const compare = (matches: (number: number) => boolean, whenEmpty = false): ValueTest => {
    return (value) => {
      const number = toNumberValue(value);
      return number === null ? whenEmpty : matches(number);
    };
  };
  switch (condition) {
    case 'equals':
    // For numbers this means equality: 12 does not contain 2.
    case 'contains':
      return compare((number) => number === wanted);
    case 'not_equals':
      // A cell without a number differs from any number, so it passes.
      return compare((number) => number !== wanted, true);
    case 'not_contains':
      return compare((number) => number !== wanted);
    case 'greater_than':
      return compare((number) => number > wanted);
    case 'less_than':
      return compare((number) => number < wanted);
    case 'greater_than_or_equal':
      return compare((number) => number >= wanted);
    case 'less_than_or_equal':
      return compare((number) => number <= wanted);
    default:
      return never;
  }
}

/** A bare day stands for all of that day, anything else for its instant. */
function dateTest(
  condition: ValueCondition,
  wanted: unknown,
  property: SchemaProperty,
  context: TimeContext,
): ValueTest {
  const read = compileDateReader(property, context);
  const from = read(wanted);
  const zone = zoneOfConfig(normalizeDateConfig(property.property_config), context);
  // The end is the next midnight in the property's zone. It is found through wall time, because a
  // day on which the clocks change lasts 23 or 25 hours and adding 24 would miss it. With May 1 in
  // UTC the range runs from its midnight up to, but not including, that of May 2. A wanted instant
  // gets a range of one millisecond.
  const to = isBareDay(readStart(wanted)) ? fromWallTime(wallMidnight(from, zone) + MS_PER_DAY, zone) : from + 1;
  const equals: ValueTest = (value) => {
    const instant = read(value);
    // If the wanted date cannot be read, it equals the cells without a readable date. Comparisons
    // such as before and after are then false for all cells, as NaN is neither smaller nor larger
    // than anything.
    return Number.isNaN(from) ? Number.isNaN(instant) : instant >= from && instant < to;
  };
  switch (condition) {
    case 'equals':
    case 'contains':
      return equals;
    case 'not_equals':
    case 'not_contains':
      return (value) => !equals(value);
    case 'before':
    case 'less_than':
      // Before ends at the start of the range and after begins at its end, so noon on May 1 is
      // neither before nor after May 1.
      return (value) => read(value) < from;
    case 'after':
    case 'greater_than':
      return (value) => read(value) >= to;
    case 'on_or_before':
    case 'less_than_or_equal':
      return (value) => read(value) < to;
    case 'on_or_after':
    case 'greater_than_or_equal':
      return (value) => read(value) >= from;
    default:
      return never;
  }
}

/**
 * The wanted value has been through isChecked as well, so two booleans are compared.
 */
function checkboxTest(condition: ValueCondition, wanted: boolean): ValueTest {
  switch (condition) {
    case 'equals':
    case 'contains':
      return (value) => isChecked(value) === wanted;
    case 'not_equals':
    case 'not_contains':
      return (value) => isChecked(value) !== wanted;
    default:
      return never;
  }
}

/** What text conditions compare: one text, or a list of them. */
type Comparable = string | string[];

function textTest(condition: ValueCondition, wantedValue: unknown, property: SchemaProperty): ValueTest {
  const type = property.property_type;
  const toComparable = comparableReader(type);
  // The wanted value takes the same path as the cells, so capitals make no difference on either
  // side.
  const wanted = toComparable(resolveOptions(property, wantedValue));
  // A list equals a single text if it holds that text, and another list if both have the same
  // length and every wanted text occurs, in whatever order. A single text does not equal a list.
  const holds = (cell: Comparable): boolean => {
    if (typeof cell === 'string') return cell === wanted;
    if (typeof wanted === 'string') return cell.includes(wanted);
    return cell.length === wanted.length && wanted.every((text) => cell.includes(text));
  };
  const isText = measureOf(type) === 'text';
  // In a name it means "equals".
  const contains = isText ? (cell: Comparable) => typeof wanted === 'string' && cell.includes(wanted) : holds;
  const test = (matches: (cell: Comparable) => boolean): ValueTest => {
    return (value) => matches(toComparable(value));
  };
  // Asking for a beginning or an end needs one text on both sides; a list on either side matches
  // nothing.
  const onTexts = (matches: (cell: string, text: string) => boolean): ValueTest =>
    typeof wanted === 'string' ? test((cell) => typeof cell === 'string' && matches(cell, wanted)) : never;
  // A view's filter stays when a list of choices becomes a single one, which then is a list of one, or a text that names all.
  const onLists = (matches: (cell: Comparable, list: string[]) => boolean): ValueTest => {
    // Makes a single wanted text a list of one and leaves a list as it is.
    const list = [wanted].flat();
    // In a text column the cell stays a string, so includes finds parts of it: 'homework' contains
    // 'home'. In other columns the text is wrapped in a list, where includes needs the whole
    // entry, and the same pair does not match.
    return test((cell) => matches(isText || Array.isArray(cell) ? cell : [cell], list));
  };

  switch (condition) {
    case 'equals':
      return test(holds);
    case 'not_equals':
      return test((cell) => !holds(cell));
    case 'contains':
      return test(contains);
    case 'not_contains':
      return test((cell) => !contains(cell));
    case 'contains_any':
      // An empty wanted list matches nothing here, but everything in contains_all and
      // contains_none, as some is false and every is true for no elements.
      return onLists((cell, list) => list.some((text) => cell.includes(text)));
    case 'contains_all':
      return onLists((cell, list) => list.every((text) => cell.includes(text)));
    case 'contains_none':
      return onLists((cell, list) => !list.some((text) => cell.includes(text)));
    case 'starts_with':
      return onTexts((cell, text) => cell.startsWith(text));
    case 'ends_with':
      return onTexts((cell, text) => cell.endsWith(text));
    default:
      return never;
  }
}

/** A rule may name an option by its id, while values are compared by the option's name. */
function resolveOptions(property: SchemaProperty, wanted: unknown): unknown {
  if (!isChoice(property.property_type)) return wanted;
  const find = compileNamedOptionLookup(property);
  // A record is passed on, as its name can be read from it. A value that matches no option stays
  // as it is, so it can still be compared by its own text.
  const resolve = (value: unknown) => (isRecord(value) ? value : (find(value) ?? value));
  return Array.isArray(wanted) ? wanted.map(resolve) : resolve(wanted);
}

function comparableReader(type: PropertyType): (value: unknown) => Comparable {
  switch (kindOf(type)) {
    case 'id':
      // A value that gives no text as a unique id is read as ordinary text instead.
      return (value) => (formatUniqueIdValue(value) || extractTextFromRichText(value)).toLowerCase();
    case 'place':
      return (value) => formatPlaceValue(value).toLowerCase();
    case 'people':
    case 'options':
      // A missing value is treated like an empty list.
      return (value) => (isEmptyValue(value) ? [] : comparable(value));
    default:
      return comparable;
  }
}

function comparable(value: unknown): Comparable {
  // Anything falsy, 0 and false included, becomes the empty text.
  if (!value) return '';
  return Array.isArray(value) ? comparableNames(value) : nameOf(value).toLowerCase();
}

/**
 * Flattens nested lists and skips empty elements, so [null, ['A']] becomes ['a'].
 */
function comparableNames(list: readonly unknown[]): string[] {
  const names: string[] = [];
  for (const element of list) {
    if (Array.isArray(element)) names.push(...comparableNames(element));
    else if (element) names.push(nameOf(element).toLowerCase());
  }
  return names;
}

interface DateWindow {
  from: number;
  /** The first instant outside it. */
  to: number;
}

/** The instants from the first day's midnight to the one after the last day. Today is the reader's, the days are the zone's. */
function relativeWindow(condition: RelativeDateCondition, zone: Zone, context: TimeContext): DateWindow {
  // Midnight is taken in the reader's zone and kept as wall time. Days can then be added before
  // the property's zone turns the result into an instant.
  const today = wallMidnight((context.now ?? new Date()).getTime(), context.zone);
  const [first, last] = RELATIVE_DAYS[condition];
  return {
    from: fromWallTime(today + first * MS_PER_DAY, zone),
    to: fromWallTime(today + (last + 1) * MS_PER_DAY, zone),
  };
}

function matchesRelativeDate(instant: number, { from, to }: DateWindow): boolean {
  // A cell without a date gives NaN, which fails both comparisons and so lies outside every
  // window.
  return instant >= from && instant < to;
}
