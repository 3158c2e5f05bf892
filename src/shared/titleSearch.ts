import { groupBy } from './objects';

/**
 * How well a title fits what was typed: it is just that, begins with it, has a word that does, or holds it elsewhere. Both
 * come in the same letter case.
 */
export function rankTitle(title: string, typed: string): 0 | 1 | 2 | 3 | 4 {
  if (title === typed) return 0;
  if (title.startsWith(typed)) return 1;
  if (!title.includes(typed)) return 4;
  const words = [...title.matchAll(/[\p{L}\p{N}]+/gu)];
  return words.some(({ index }) => title.startsWith(typed, index)) ? 2 : 3;
}

/** The entries whose title holds what was typed, those first that fit best. Among equals, the order stays. */
export function findByTitle<Entry>(
  entries: readonly Entry[],
  typed: string,
  titleOf: (entry: Entry) => string,
): Entry[] {
  const wanted = typed.trim().toLowerCase();
  if (wanted === '') return [...entries];
  const byRank = groupBy(entries, (entry) => rankTitle(titleOf(entry).toLowerCase(), wanted));
  return ([0, 1, 2, 3] as const).flatMap((rank) => byRank.get(rank) ?? []);
}
