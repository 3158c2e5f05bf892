import type { DatabaseRow } from '../../../shared/databaseTypes';
import { moveItem } from '../../engine/values/options';

/** The distance between neighbours after a move. */
const ROW_POSITION_STEP = 10;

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

interface RowPositionUpdate {
  id: string;
  position: number;
}

/** The places of all rows after one was dropped on another; nothing when that changes nothing. */
export function computeRowReorder(
  rows: readonly Pick<DatabaseRow, 'id'>[],
  draggedId: string,
  targetId: string,
): RowPositionUpdate[] {
  const from = rows.findIndex((row) => row.id === draggedId);
  const to = rows.findIndex((row) => row.id === targetId);
  if (from < 0 || to < 0 || from === to) return [];
  return moveItem([...rows], from, to).map(({ id }, index) => ({ id, position: (index + 1) * ROW_POSITION_STEP }));
}

/** The rows at their new places; those without a place come last, as they came. */
export function mergeRowPositions<Row extends DatabaseRow>(
  rows: readonly Row[],
  updates: readonly RowPositionUpdate[],
): Row[] {
  const places = new Map(
    updates.filter(({ id, position }) => id && Number.isFinite(position)).map(({ id, position }) => [id, position]),
  );
  const placeOf = ({ position }: Row) => (typeof position === 'number' ? position : Number.MAX_VALUE);
  return rows
    .map((row) => (places.has(row.id) ? { ...row, position: places.get(row.id) } : row))
    .sort((one, other) => placeOf(one) - placeOf(other));
}
