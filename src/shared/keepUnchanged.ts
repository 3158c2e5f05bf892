import { dequal } from 'dequal';

/**
 * The new list with the earlier objects where nothing changed, and the earlier list when that holds for all of it. What
 * is drawn from an unchanged object need not be drawn again.
 */
export function keepUnchanged<Item extends { id: string }>(before: readonly Item[], after: Item[]): Item[] {
  const known = new Map(before.map((item) => [item.id, item]));
  const kept = after.map((item) => {
    const earlier = known.get(item.id);
    return earlier && dequal(earlier, item) ? earlier : item;
  });
  const isUnchanged = kept.length === before.length && kept.every((item, index) => item === before[index]);
  return isUnchanged ? (before as Item[]) : kept;
}
