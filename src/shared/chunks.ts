/** Keeps URLs that list ids under the length that servers accept. */
export const IDS_PER_REQUEST = 100;

export function chunksOf<Item>(items: readonly Item[], size: number): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}
