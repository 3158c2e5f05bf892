import type { JsonRecord } from './databaseTypes';

/** A plain object: not a list, not a date. */
export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date);
}

/** A value under a name that a user may have chosen: built-in members such as "constructor" are never found. */
export function ownValue(record: unknown, key: string): unknown {
  return isRecord(record) && Object.hasOwn(record, key) ? record[key] : undefined;
}

/** A fixed table that can be asked for any name and knows only its own. */
export function lookupTable<Key extends string, Value>(
  entries: Record<Key, Value>,
): Readonly<Record<Key, Value> & Record<string, Value | undefined>> {
  return Object.freeze(Object.assign(Object.create(null), entries));
}

export function isOneOf<Known extends string>(known: readonly Known[], value: unknown): value is Known {
  return known.some((entry) => entry === value);
}

/** Whether two lists hold the same items in the same order. */
export const isSameList = (one: readonly unknown[], other: readonly unknown[]): boolean =>
  one.length === other.length && one.every((item, index) => Object.is(item, other[index]));

/** A copy that shares nothing with the original, for values as JSON holds them. */
export function copyValue<Value>(value: Value): Value {
  return typeof value === 'object' && value !== null ? structuredClone(value) : value;
}

const REMEMBERED_TEXTS = 5000;

/**
 * Memoizes a parser, for long columns that repeat a few texts. It stops caching when most of many texts are distinct.
 * Results are shared, so they must not be mutated.
 */
export function memoizeByText<Result>(read: (text: string) => Result): (text: string) => Result {
  let known: Map<string, { result: Result }> | null = new Map();
  let repeats = 0;
  return (text) => {
    const found = known?.get(text);
    if (found) {
      repeats += 1;
      return found.result;
    }
    const result = read(text);
    if (known && known.size >= REMEMBERED_TEXTS && repeats < known.size) known = null;
    known?.set(text, { result });
    return result;
  };
}

export function groupBy<Item, Key>(items: Iterable<Item>, keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>();
  for (const item of items) {
    const key = keyOf(item);
    if (!groups.get(key)?.push(item)) groups.set(key, [item]);
  }
  return groups;
}
