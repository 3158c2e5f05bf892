import { dequal } from 'dequal';
import { isSameList } from './objects';

/**
 * Returns the new list, reusing the old objects that are equal (and the old list if all are), so that memoized
 * components do not render again.
 */
export function keepUnchanged<Item extends { id: string }>(before: readonly Item[], after: Item[]): Item[] {
  const known = new Map(before.map((item) => [item.id, item]));
  const kept = after.map((item) => {
    const earlier = known.get(item.id);
    return earlier && dequal(earlier, item) ? earlier : item;
  });
  const isUnchanged = isSameList(kept, before);
  return isUnchanged ? (before as Item[]) : kept;
}
