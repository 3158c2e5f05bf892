import { isPlainRecord } from './jsonRecord';

function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((item, index) => isSame(item, other[index]));
  }
  if (!isPlainRecord(one) || !isPlainRecord(other)) return false;
  const keys = Object.keys(one);
  return keys.length === Object.keys(other).length && keys.every((key) => key in other && isSame(one[key], other[key]));
}

/**
 * The new list with the earlier objects where nothing changed, and the earlier list when that holds for all of it. What
 * is drawn from an unchanged object need not be drawn again.
 */
export function keepUnchanged<Item extends { id: string }>(before: readonly Item[], after: Item[]): Item[] {
  const known = new Map(before.map((item) => [item.id, item]));
  const kept = after.map((item) => {
    const earlier = known.get(item.id);
    return earlier && isSame(earlier, item) ? earlier : item;
  });
  const isUnchanged = kept.length === before.length && kept.every((item, index) => item === before[index]);
  return isUnchanged ? (before as Item[]) : kept;
}
