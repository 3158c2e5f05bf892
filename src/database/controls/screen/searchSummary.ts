/** Says how many rows a search found, as far as that is known. */
export function searchSummary({
  totalCount,
  loaded,
  hasMore,
}: {
  /** All matching rows, when the server counts them. */
  totalCount: number | undefined;
  loaded: number;
  hasMore: boolean;
}): string {
  // Once all rows are loaded, they count: some may have been deleted or added since the server's answer.
  const isCounted = hasMore && typeof totalCount === 'number' && Number.isFinite(totalCount);
  const count = isCounted ? totalCount : loaded;
  if (count === 0 && hasMore) return 'More results may be available';
  return `${count}${hasMore && !isCounted ? '+' : ''} ${count === 1 && !hasMore ? 'result' : 'results'}`;
}
