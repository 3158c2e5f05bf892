/** The seeds to play: RANDOM_DAYS=50 gives 1 to 50, RANDOM_DAYS=7-9 those three. Without it, the first `count`. */
export function randomDays(count: number): number[] {
  const range = (process.env.RANDOM_DAYS ?? String(count)).split('-').map(Number);
  const [first = 1, last = 1] = range.length === 1 ? [1, ...range] : range;
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}
