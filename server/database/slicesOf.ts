export interface StoredLength {
  id: string;
  bytes: number | null;
}

/** The ids of rows in their order, in slices that a transaction can read while a save waits. */
export function slicesOf(stored: readonly StoredLength[], most: { rows: number; bytes: number }): string[][] {
  const slices: string[][] = [];
  let total = 0;
  for (const { id, bytes } of stored) {
    const slice = slices.at(-1);
    total += bytes ?? 0;
    if (slice && slice.length < most.rows && total <= most.bytes) {
      slice.push(id);
    } else {
      slices.push([id]);
      total = bytes ?? 0;
    }
  }
  return slices;
}
