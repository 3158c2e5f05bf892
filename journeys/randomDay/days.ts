/** The seeds to play: RANDOM_DAYS=50 gives 1 to 50, RANDOM_DAYS=7-9 those three. Without it, `count` from `start` on. */
export function randomDays(count: number, start = 1): number[] {
  const range = (process.env.RANDOM_DAYS ?? `${start}-${start + count - 1}`).split('-').map(Number);
  const [first = 1, last = 1] = range.length === 1 ? [1, ...range] : range;
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}
