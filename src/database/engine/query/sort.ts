import type { DatabaseRow, PropertyValue, SchemaProperty, TimeContext } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { formatFormulaValue, isDateResult } from '../computed/display';
import { compileDateReader } from '../dates/dates';
import { kindOf, measureOf } from '../values/propertyTypes';
import { extractTextFromRichText } from '../values/text';
import {
  compileAccessor,
  compileOptionLookup,
  formatPlaceValue,
  formatUniqueIdValue,
  getPropertyOptions,
  isChecked,
  isEmptyValue,
  toNumberValue,
} from '../values/values';
import { namesOf } from '../values/valueText';

/** An option sorts by its place among the options, then by name. */
export interface OptionSortKey {
  index: number;
  text: string;
}

/** null sorts last, whatever the direction. */
export type SortKey = number | string | OptionSortKey | null;

/** A fixed collation, so that every device and the server sort alike. */
const collator = new Intl.Collator('en');

/** Prepares the sort keys of one property's typed values. */
export function compileSortKey(property: SchemaProperty, context: TimeContext): (value: PropertyValue) => SortKey {
  const read = keyReader(property, context);
  return (value) => (isEmptyValue(value) ? null : read(value));
}

function keyReader(property: SchemaProperty, context: TimeContext): (value: PropertyValue) => SortKey {
  switch (kindOf(property.property_type)) {
    case 'id':
      return (value) => {
        const number = isRecord(value) ? value.number : undefined;
        return typeof number === 'number' && Number.isFinite(number)
          ? number
          : formatUniqueIdValue(value).toLowerCase();
      };
    case 'place':
      return (value) => formatPlaceValue(value).toLowerCase();
    case 'number':
      return toNumberValue;
    case 'date':
    case 'time': {
      const instantOf = compileDateReader(property, context);
      return (value) => {
        const instant = instantOf(value);
        return Number.isNaN(instant) ? null : instant;
      };
    }
    case 'checkbox':
      return (value) => (isChecked(value) ? 1 : 0);
    case 'option':
      return optionKeyReader(property);
    case 'options':
    case 'people':
    case 'files':
      return (value) => namesOf(value).join(', ').toLowerCase();
    case 'result':
    case 'links': {
      const instantOf = compileDateReader(property, context);
      const isDayCount = property.property_config.function === 'date_range';
      return (value) => {
        if (typeof value === 'number' || typeof value === 'boolean') return Number(value);
        if (isDateResult(value)) return instantOf(value);
        return isDayCount ? Number.parseFloat(String(value)) || 0 : formatFormulaValue(value, context).toLowerCase();
      };
    }
    case 'text':
    case 'url':
    case 'contact':
    case 'author':
    case 'button':
      return (value) => extractTextFromRichText(value).toLowerCase();
  }
}

function optionKeyReader(property: SchemaProperty): (value: PropertyValue) => SortKey {
  const find = compileOptionLookup(property);
  const places = new Map(getPropertyOptions(property).map((option, index) => [option, index]));
  const known = new Map<unknown, { name: unknown; key: OptionSortKey }>();
  return (value) => {
    const record = isRecord(value) ? value : { name: value };
    const id = record.id || record.name || record.value;
    const name = record.name || record.value || record.id || value;
    const last = known.get(id);
    if (last && last.name === name) return last.key;
    const option = find(id);
    const index = (option && places.get(option)) ?? Number.MAX_SAFE_INTEGER;
    const key = { index, text: extractTextFromRichText(name).toLowerCase() };
    known.set(id, { name, key });
    return key;
  };
}

function compareKeys(a: NonNullable<SortKey>, b: NonNullable<SortKey>): number {
  if (typeof a === 'number' && typeof b === 'number') return a - b;
  if (typeof a === 'object' && typeof b === 'object') return a.index - b.index || collator.compare(a.text, b.text);
  return collator.compare(keyText(a), keyText(b));
}

function keyText(key: NonNullable<SortKey>): string {
  return typeof key === 'object' ? key.text : String(key);
}

/** Compares two values of one property by their sort keys; an empty one comes last in either direction. */
export function comparePropertyValues(a: SortKey, b: SortKey, descending = false): number {
  if (a === null || b === null) return Number(a === null) - Number(b === null);
  return descending ? compareKeys(b, a) : compareKeys(a, b);
}

export function isDescending(direction: unknown): boolean {
  return typeof direction === 'string' && ['desc', 'descending'].includes(direction.toLowerCase());
}

/** Like `compileAccessor`, but a checkbox that nobody ever touched reads as unchecked. */
export function compileOrderedAccessor(property: SchemaProperty): (row: DatabaseRow) => PropertyValue {
  const read = compileAccessor(property);
  return kindOf(property.property_type) === 'checkbox' ? (row) => read(row) === true : read;
}

/** A view's stored sorts, each with the reader of its key; those of unknown properties are left out. */
function compileSorts(sorts: unknown, schema: readonly SchemaProperty[], context: TimeContext) {
  return (Array.isArray(sorts) ? sorts.filter(isRecord) : []).flatMap((sort) => {
    const id = sort.property_id || sort.property;
    const property = schema.find((candidate) => candidate.property_id === id);
    if (!property) return [];
    const read = compileOrderedAccessor(property);
    const getSortKey = compileSortKey(property, context);
    return { property, descending: isDescending(sort.direction), keyOf: (row: DatabaseRow) => getSortKey(read(row)) };
  });
}

/** The sort that decides first; null when a view has none. */
export function compileFirstSort(sorts: unknown, schema: readonly SchemaProperty[], context: TimeContext) {
  const [first] = compileSorts(sorts, schema, context);
  return first
    ? { ...first, compare: (a: SortKey, b: SortKey) => comparePropertyValues(a, b, first.descending) }
    : null;
}

/** The rows in the order of a view's stored sorts, the first being the primary one; equal rows keep their order. */
export function sortRows<Row extends DatabaseRow>(
  rows: Row[],
  sorts: unknown,
  schema: readonly SchemaProperty[],
  context: TimeContext,
): Row[] {
  const columns = compileSorts(sorts, schema, context);
  if (columns.length === 0) return rows;

  const order = orderByKeys(readColumns(rows, columns));
  const sorted = [...rows];
  order.forEach((place, at) => {
    const row = rows[place];
    // A test of truthiness would fetch each row from memory, in random order, which takes longer than the rest.
    if (row !== undefined) sorted[at] = row;
  });
  return sorted;
}

/** Whether all of a property's sort keys are numbers. */
const isNumeric = ({ property_type }: SchemaProperty): boolean =>
  ['number', 'date', 'checkbox'].includes(measureOf(property_type));

/** So few rows that they stay in the processor's cache while one column after the other reads its keys. */
const BLOCK = 500;

function readColumns<Row extends DatabaseRow>(
  rows: readonly Row[],
  columns: ReturnType<typeof compileSorts>,
): SortColumn[] {
  const readers = columns.map(({ property, descending, keyOf }) => {
    // A typed array avoids boxing. Empty keys become NaN.
    const keys = isNumeric(property) ? new Float64Array(rows.length) : new Array<SortKey>(rows.length).fill(null);
    return { keys, descending, keyOf };
  });
  for (let start = 0; start < rows.length; start += BLOCK) {
    const block = rows.slice(start, start + BLOCK);
    for (const { keys, keyOf } of readers) {
      block.forEach((row, at) => {
        const key = keyOf(row);
        if (!(keys instanceof Float64Array)) keys[start + at] = key;
        else keys[start + at] = typeof key === 'number' ? key : Number.NaN;
      });
    }
  }
  return readers;
}

export interface SortColumn {
  keys: readonly SortKey[] | Float64Array;
  descending: boolean;
}

interface ComparedColumn {
  keys: SortColumn['keys'];
  compare: (a: number, b: number) => number;
}

/** The row indexes in sorted order: by the first column, with later columns breaking ties. */
export function orderByKeys(columns: readonly SortColumn[]): Uint32Array {
  const compared = columns.map((column): ComparedColumn => ({ keys: column.keys, compare: compareByPosition(column) }));
  const order = new Uint32Array(columns[0]?.keys.length ?? 0).map((_, place) => place);
  sortTies(order, compared, 0);
  return order;
}

/** Sorts by one column and then each run of ties by the next: one comparison at a time is fastest. */
function sortTies(order: Uint32Array, columns: readonly ComparedColumn[], level: number): void {
  const column = columns[level];
  if (!column || order.length < 2) return;
  const { compare } = column;
  if (level === columns.length - 1) {
    order.sort((a, b) => compare(a, b) || a - b);
    return;
  }
  sortByColumn(order, column);
  let start = 0;
  for (let end = 1; end <= order.length; end += 1) {
    if (end < order.length && compare(order[start] ?? 0, order[end] ?? 0) === 0) continue;
    if (end - start > 1) sortTies(order.subarray(start, end), columns, level + 1);
    start = end;
  }
}

const FEW = 1 / 8;

/** For columns with few distinct keys, such as options and days: sorts only the distinct keys. */
function sortByColumn(order: Uint32Array, { keys, compare }: ComparedColumn): void {
  const numbers = new Map<SortKey | undefined, number>();
  const runs: { place: number; size: number; start: number }[] = [];
  const runAt = new Uint32Array(order.length);
  for (let at = 0; at < order.length; at += 1) {
    const place = order[at] ?? 0;
    const key = keys[place];
    let number = numbers.get(key);
    if (number === undefined) {
      if (runs.length >= order.length * FEW) {
        order.sort(compare);
        return;
      }
      number = runs.length;
      numbers.set(key, number);
      runs.push({ place, size: 0, start: 0 });
    }
    runAt[at] = number;
    const run = runs[number];
    if (run) run.size += 1;
  }

  let start = 0;
  for (const run of [...runs].sort((a, b) => compare(a.place, b.place))) {
    run.start = start;
    start += run.size;
  }
  order.slice().forEach((place, at) => {
    const run = runs[runAt[at] ?? 0];
    if (run) order[run.start++] = place;
  });
}

function compareNumbers(keys: Float64Array, descending: boolean): (a: number, b: number) => number {
  // A loop, because a callback would get each number boxed.
  const numbers = new Float64Array(keys.length);
  for (let place = 0; place < keys.length; place += 1) {
    const key = keys[place] ?? Number.NaN;
    numbers[place] = Number.isNaN(key) ? Number.POSITIVE_INFINITY : descending ? -key : key;
  }
  return (a, b) => {
    const x = numbers[a] ?? 0;
    const y = numbers[b] ?? 0;
    return x < y ? -1 : x > y ? 1 : 0;
  };
}

/** Compares numeric prefix ranks first, and falls back to a full comparison on a tie. */
function compareByPosition({ keys, descending }: SortColumn): (a: number, b: number) => number {
  if (keys instanceof Float64Array) return compareNumbers(keys, descending);
  const isText = typeof keys.find((key) => key !== null) === 'string';
  const start = isText ? sharedLength(keys) : 0;
  const partCount = isText ? 2 : 1;
  const end = start + partCount * PART_LENGTH;
  const parts: Float64Array[] = [];
  /** Ranks one part of all keys. It waits until two keys tie in the parts before, because most texts never do. */
  const rankPart = (part: number) => {
    const numbers = toNumbers(keys, descending ? -1 : 1, start + part * PART_LENGTH);
    parts[part] = numbers;
    return numbers;
  };
  const isFullyRanked = keys.every((key) =>
    typeof key === 'string' ? key.length <= end : typeof key !== 'object' || !key,
  );
  const compareFully = (a: number, b: number) => {
    const first = keys[a] ?? null;
    const second = keys[b] ?? null;
    return first === second ? 0 : comparePropertyValues(first, second, descending);
  };
  return (a, b) => {
    for (let part = 0; part < partCount; part += 1) {
      const numbers = parts[part] ?? rankPart(part);
      const x = numbers[a] ?? 0;
      const y = numbers[b] ?? 0;
      if (x < y) return -1;
      if (x > y) return 1;
      if (x !== y) return compareFully(a, b);
    }
    return isFullyRanked ? 0 : compareFully(a, b);
  };
}

/** The length of the prefix common to all texts, such as a URL's host; sorting skips it. */
function sharedLength(keys: readonly SortKey[]): number {
  let shared: string | undefined;
  for (const key of keys) {
    if (typeof key !== 'string') continue;
    shared ??= key;
    let length = 0;
    while (length < shared.length && shared.charCodeAt(length) === key.charCodeAt(length)) length += 1;
    if (length < shared.length) shared = shared.slice(0, length);
    if (length === 0) break;
  }
  return shared?.length ?? 0;
}

function toNumbers(keys: readonly SortKey[], sign: number, start: number): Float64Array {
  const numbers = new Float64Array(keys.length);
  let kind: string | undefined;
  for (let place = 0; place < keys.length; place += 1) {
    const key = keys[place] ?? null;
    if (key === null) {
      numbers[place] = Number.POSITIVE_INFINITY;
      continue;
    }
    kind ??= typeof key;
    // A number and a text compare as text, which their ranks cannot express.
    if (kind !== typeof key) return numbers.fill(Number.NaN);
    numbers[place] =
      sign * (typeof key === 'number' ? key : typeof key === 'string' ? textNumber(key, start) : key.index);
  }
  return numbers;
}

const FIRST_LETTER = 32;
const LAST_LETTER = 126;
const PART_LENGTH = 8;

/** The 1-based collation rank of each plain letter. */
const letterRanks = rankLetters();

function rankLetters(): Uint8Array {
  const letters = Array.from({ length: LAST_LETTER - FIRST_LETTER + 1 }, (_, index) =>
    String.fromCharCode(FIRST_LETTER + index),
  );
  const ranks = new Uint8Array(LAST_LETTER + 1);
  letters
    .filter((letter) => letter === letter.toLowerCase())
    .sort(collator.compare)
    .forEach((letter, index) => {
      ranks[letter.charCodeAt(0)] = index + 1;
    });
  return ranks;
}

/** A number that orders texts by some of their letters as the collator does; NaN when a letter needs the collator. */
function textNumber(text: string, start: number): number {
  let number = 0;
  for (let index = start; index < start + PART_LENGTH; index += 1) {
    const rank = index < text.length ? letterRanks[text.charCodeAt(index)] : 0;
    if (rank === undefined || (rank === 0 && index < text.length)) return Number.NaN;
    number = number * 70 + rank;
  }
  return number;
}
