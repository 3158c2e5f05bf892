/*
 * Turns property values into sort keys and orders rows by them. `compileSortKey` picks a reader by
 * property type once and returns a function to run on many values, and `compareSortKeys` compares
 * two keys made for the same property. `sortRows` joins the two: it matches stored sorts to schema
 * properties, computes the keys up front, then compares only those. A null key stands for an empty
 * value or an unreadable date.
 */
import { compileDateReader } from './dates';
import { isRecord } from './records';
import { extractTextFromRichText } from './text';
import type { DatabaseRow, PropertyValue, SchemaProperty, SchemaPropertyInput, TimeContext } from './types';
import {
  compileAccessor,
  compileOptionLookup,
  formatPlaceValue,
  formatUniqueIdValue,
  getPropertyOptions,
  normalizeSchemaProperty,
  toNumberValue,
} from './values';

/** Nothing to sort or group by. False and 0 are values. */
export function isEmptyValue(value: PropertyValue): boolean {
  if (value === null || value === undefined || value === '') return true;
  if (Array.isArray(value)) return value.length === 0;
  if (!isRecord(value)) return false;
  // A place counts as empty when it formats to no text, even if its record has keys; other records
  // are empty only without keys.
  return value.type === 'place' ? formatPlaceValue(value) === '' : Object.keys(value).length === 0;
}

/** An option sorts by its place among the options, then by name. */
export interface OptionSortKey {
  index: number;
  text: string;
}

/** null sorts last, whatever the direction. */
export type SortKey = number | string | OptionSortKey | null;

/** One order of letters for every device and the server. */
const collator = new Intl.Collator('en');

/** Prepares the sort keys of one property's typed values. */
export function compileSortKey(input: SchemaPropertyInput, context?: TimeContext): (value: PropertyValue) => SortKey {
  const read = keyReader(normalizeSchemaProperty(input), context);
  // The empty check runs first, so the readers below don't have to handle empty values.
  return (value) => (isEmptyValue(value) ? null : read(value));
}

function keyReader(property: SchemaProperty, context?: TimeContext): (value: PropertyValue) => SortKey {
  switch (property.property_type) {
    case 'unique_id':
      return (value) => {
        const number = isRecord(value) ? value.number : undefined;
        return typeof number === 'number' && Number.isFinite(number)
          ? number
          : formatUniqueIdValue(value).toLowerCase();
      };
    case 'place':
      return (value) => formatPlaceValue(value).toLowerCase();
    case 'number':
      // Text that is no number as a whole falls back to its leading digits. `|| 0` turns NaN into
      // 0, since a NaN difference would keep `sortRows` from reaching its next sort.
      return (value) => toNumberValue(value) ?? (Number.parseFloat(extractTextFromRichText(value)) || 0);
    case 'date':
    case 'created_time':
    case 'last_edited_time': {
      const instantOf = compileDateReader(property, context);
      return (value) => {
        const instant = instantOf(value);
        return Number.isNaN(instant) ? null : instant;
      };
    }
    case 'checkbox':
      return (value) => (value === true || value === 'true' ? 1 : 0);
    case 'select':
    case 'status':
      return optionKeyReader(property);
    case 'multi_select':
      return (value) => joinNames(value, 'value');
    case 'people':
      return (value) => joinNames(value, 'email');
    default:
      return (value) => extractTextFromRichText(value).toLowerCase();
  }
}

function optionKeyReader(property: SchemaProperty): (value: PropertyValue) => SortKey {
  const find = compileOptionLookup(property);
  // Keyed by the option object itself, so `find` has to return the same objects that
  // `getPropertyOptions` lists.
  const places = new Map(getPropertyOptions(property).map((option, index) => [option, index]));
  return (value) => {
    const record = isRecord(value) ? value : { name: value };
    const option = find(record.id || record.name || record.value);
    // `??` keeps place 0 of the first option. A value that matches no option gets the largest
    // index: after the known ones when ascending, before them when descending, but ahead of empty
    // values both ways.
    return {
      index: (option && places.get(option)) ?? Number.MAX_SAFE_INTEGER,
      text: extractTextFromRichText(record.name || record.value || record.id || value).toLowerCase(),
    };
  };
}

function joinNames(value: PropertyValue, second: 'value' | 'email'): string {
  // A single value is treated as a list of one. Names keep their stored order, so "a, b" and "b,
  // a" are different keys.
  const elements: unknown[] = Array.isArray(value) ? value : [value];
  const names = elements.map((element) =>
    isRecord(element) ? element.name || element[second] || element.id || element : element,
  );
  return names.map(extractTextFromRichText).join(', ').toLowerCase();
}

function compareKeys(a: NonNullable<SortKey>, b: NonNullable<SortKey>): number {
  if (typeof a === 'number' && typeof b === 'number') return a - b;
  // Equal indexes fall through to the text, which is how two values without a known option are
  // ordered by name.
  if (typeof a === 'object' && typeof b === 'object') return a.index - b.index || collator.compare(a.text, b.text);
  // Keys of mixed kinds, such as a unique id's number beside a text, compare as text, where "10"
  // comes before "9".
  return collator.compare(keyText(a), keyText(b));
}

function keyText(key: NonNullable<SortKey>): string {
  return typeof key === 'object' ? key.text : String(key);
}

/** Compares two keys of one property; an empty one comes last in either direction. */
export function compareSortKeys(a: SortKey, b: SortKey, descending = false): number {
  // Decided before the direction is looked at: null against 5 gives 1 - 0 = 1, so null goes last,
  // and two nulls give 0.
  if (a === null || b === null) return Number(a === null) - Number(b === null);
  return descending ? compareKeys(b, a) : compareKeys(a, b);
}

export function getSortKey(property: SchemaPropertyInput, value: PropertyValue, context?: TimeContext): SortKey {
  return compileSortKey(property, context)(value);
}

export function comparePropertyValues(
  property: SchemaPropertyInput,
  a: PropertyValue,
  b: PropertyValue,
  context?: TimeContext,
): number {
  const toKey = compileSortKey(property, context);
  return compareSortKeys(toKey(a), toKey(b));
}

export function isDescending(direction: unknown): boolean {
  return typeof direction === 'string' && ['desc', 'descending'].includes(direction.toLowerCase());
}

/** Like `compileAccessor`, but a checkbox that nobody ever touched reads as unticked. */
export function compileOrderedAccessor(property: SchemaProperty): (row: DatabaseRow) => PropertyValue {
  const read = compileAccessor(property);
  // A missing value would otherwise get a null key and sort last in both directions, apart from
  // the boxes that were unticked.
  return property.property_type === 'checkbox' ? (row) => read(row) === true : read;
}

/** The rows in the order of a view's stored sorts, the first being the primary one; equal rows keep their order. */
export function sortRows<Row extends DatabaseRow>(
  rows: Row[],
  sorts: unknown,
  schema: readonly SchemaPropertyInput[],
  context?: TimeContext,
): Row[] {
  const properties = schema.map((input) => normalizeSchemaProperty(input));
  const columns = (Array.isArray(sorts) ? sorts.filter(isRecord) : []).flatMap((sort) => {
    const id = sort.property_id || sort.property;
    const property = properties.find((candidate) => candidate.property_id === id);
    // A sort whose property is not in the schema is dropped, and the remaining ones still apply.
    if (!property) return [];
    const read = compileOrderedAccessor(property);
    const toKey = compileSortKey(property, context);
    // Keys are computed once per row, not once per comparison, and sit at the row's position in
    // `rows`.
    return { keys: rows.map((row) => toKey(read(row))), descending: isDescending(sort.direction) };
  });
  // With no usable sort the caller gets its own array back, not a copy.
  if (columns.length === 0) return rows;

  // Sorting moves the entries, so each carries its original index to find its keys.
  const order = rows.map((row, index) => ({ row, index }));
  order.sort((a, b) => {
    for (const { keys, descending } of columns) {
      const difference = compareSortKeys(keys[a.index] ?? null, keys[b.index] ?? null, descending);
      if (difference !== 0) return difference;
    }
    return 0;
  });
  return order.map((entry) => entry.row);
}
