/** A column's id, or the number of neighboring columns that are left out. */
export type DrawnColumn = string | number;

/** Up to this many columns all are drawn, so that the browser's own search finds their values. */
export const MAX_WHOLE_COLUMNS = 30;

/** The columns that reach into a range of pixels, the first one with its row's handle, and the one that is edited. */
export function pickDrawnColumns(
  ids: readonly string[],
  widths: readonly number[],
  range: { left: number; right: number },
  editedId: string | undefined,
): DrawnColumn[] {
  const drawn: DrawnColumn[] = [];
  let right = 0;
  for (const [index, id] of ids.entries()) {
    const left = right;
    right += widths[index] ?? 0;
    const last = drawn.at(-1);
    if (index === 0 || id === editedId || (right > range.left && left < range.right)) drawn.push(id);
    else if (typeof last === 'number') drawn[drawn.length - 1] = last + 1;
    else drawn.push(1);
  }
  return drawn;
}
