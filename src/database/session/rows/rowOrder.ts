import type { DatabaseRow } from '../../../shared/databaseTypes';
import { moveItem } from '../../engine/values/options';

/** The distance between neighbours after a move. */
export const ROW_POSITION_STEP = 10;

const DRAG_PREFIX = 'database-table-row:';

export const toTableRowDragId = (rowId: string): string => `${DRAG_PREFIX}${rowId}`;

/** The row that a drag id names; null for everything else that can be dragged. */
export function parseTableRowDragId(dragId: unknown): string | null {
  const text = String(dragId ?? '');
  return text.startsWith(DRAG_PREFIX) ? text.slice(DRAG_PREFIX.length) : null;
}

/** Whether a view shows the rows in their own order, so that a person may arrange them. */
export const isViewQueryEmpty = ({
  filters = [],
  sorts = [],
  groups = [],
  searchQuery = '',
}: {
  filters?: readonly unknown[];
  sorts?: readonly unknown[];
  groups?: readonly unknown[];
  searchQuery?: string;
}): boolean => filters.length + sorts.length + groups.length === 0 && searchQuery.trim() === '';

export interface RowPositionUpdate {
  id: string;
  position: number;
}

export const renumberRowPositions = <Row extends object>(rows: readonly Row[]): Array<Row & { position: number }> =>
  rows.map((row, index) => ({ ...row, position: (index + 1) * ROW_POSITION_STEP }));

type PlacedRow = Pick<DatabaseRow, 'id' | 'position'>;

/**
 * The places of all rows after one was dropped on another; nothing when that changes nothing. When `hasLaterRows` are not
 * loaded, the numbers stay below theirs.
 */
export function computeRowReorder(
  rows: readonly PlacedRow[],
  draggedId: string,
  targetId: string,
  hasLaterRows = false,
): RowPositionUpdate[] {
  const from = rows.findIndex((row) => row.id === draggedId);
  const to = rows.findIndex((row) => row.id === targetId);
  if (from < 0 || to < 0 || from === to) return [];
  const moved = renumberRowPositions(
    moveItem(
      rows.map(({ id }) => ({ id })),
      from,
      to,
    ),
  );
  const last = rows.reduce((highest, { position }) => Math.max(highest, position ?? highest), Number.NEGATIVE_INFINITY);
  const excess = moved.length * ROW_POSITION_STEP - last;
  if (!hasLaterRows || !Number.isFinite(last) || excess <= 0) return moved;
  return moved.map(({ id, position }) => ({ id, position: position - excess }));
}

/** Below this gap, halving it again would soon lose precision. */
const MIN_POSITION_GAP = 1e-6;

/**
 * The fewest position updates that put a card between two cards of a column; null at either end. `rows` are all rows in
 * their stored order, in which those without a position come last.
 */
export function planRowMove(
  rows: readonly PlacedRow[],
  rowId: string,
  { afterId, beforeId }: { afterId: string | null; beforeId: string | null },
): RowPositionUpdate[] {
  const indexOf = (id: string | null) => rows.findIndex((row) => row.id === id);
  const [from, after, before] = [indexOf(rowId), indexOf(afterId), indexOf(beforeId)];
  const isTooEarly = after > from;
  if (from < 0 || (!isTooEarly && (before < 0 || before > from))) return [];
  const to = isTooEarly ? after : before;
  const moved = moveItem([...rows], from, to);

  const previous = moved[to - 1];
  const high = moved[to + 1]?.position ?? null;
  if (!previous) return [{ id: rowId, position: high === null ? ROW_POSITION_STEP : high - ROW_POSITION_STEP }];
  const low = previous.position ?? null;
  if (low !== null && high === null) return [{ id: rowId, position: low + ROW_POSITION_STEP }];
  if (low !== null && high !== null && high - low > MIN_POSITION_GAP)
    return [{ id: rowId, position: (low + high) / 2 }];

  // There is no gap to use: number the rows up to the card, and push later ones only as far as they are in the way.
  const updates: RowPositionUpdate[] = [];
  let last = Number.NEGATIVE_INFINITY;
  for (const [index, { id, position = null }] of moved.entries()) {
    const isInOrder = id !== rowId && position !== null && position > last;
    if (index > to && (isInOrder || position === null)) break;
    last = isInOrder ? position : (Number.isFinite(last) ? last : 0) + ROW_POSITION_STEP;
    if (!isInOrder) updates.push({ id, position: last });
  }
  return updates;
}
