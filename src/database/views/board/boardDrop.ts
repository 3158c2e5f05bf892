import { SCROLL_EDGE } from '../../../kit/edgeScroll';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { acceptsCards, type BoardColumnInfo, boardColumnIdToValue } from '../../engine/layouts/board';
import type { RowMove } from '../../session/actions';

/** A gap in a column: 0 is above its first card. Null when the view's sort decides the place. */
export interface BoardTarget {
  columnId: string;
  gap: number | null;
}

type Columns = ReadonlyArray<Pick<BoardColumnInfo, 'id'> & { rows: ReadonlyArray<{ id: string }> }>;

export function findCard(columns: Columns, rowId: string): { columnId: string; index: number } | null {
  for (const { id, rows } of columns) {
    const index = rows.findIndex((row) => row.id === rowId);
    if (index >= 0) return { columnId: id, index };
  }
  return null;
}

/** A row as it would be in another column. */
export function setRowGroupValue(row: DatabaseRow, propertyId: string, columnId: string): DatabaseRow {
  const [stored, id] = [row.properties[propertyId], boardColumnIdToValue(columnId)];
  const value = id !== null && isRecord(stored) ? { ...stored, id } : id;
  return { ...row, properties: { ...row.properties, [propertyId]: value } };
}

/** In pixels; as wide as the margin beside a board on a phone. */
const REACH = 32;

/** The edge of a board next to a point. Whoever holds a card there to make the board scroll still means its column. */
export function edgeBeside(
  board: Record<'left' | 'right' | 'top' | 'bottom', number> | undefined,
  { x, y }: { x: number; y: number },
): number | null {
  // Above the board a card means the top of a column: the page that scrolls back brings the board down from under it.
  const isScrolling = y > window.innerHeight - SCROLL_EDGE;
  if (!board || (y > board.bottom && !isScrolling)) return null;
  const edge = Math.max(board.left, Math.min(x, board.right));
  return Math.abs(x - edge) <= REACH ? edge : null;
}

/** Where an arrow key takes a picked-up card. */
export function boardTargetAfterKey(
  columns: Columns,
  rowId: string,
  target: BoardTarget | null,
  step: { x: number; y: number },
  canReorder: boolean,
): BoardTarget | null {
  const home = findCard(columns, rowId);
  if (!home) return null;
  const open = columns.filter(({ id }) => id === home.columnId || acceptsCards(id));
  const column = open[open.findIndex(({ id }) => id === (target ?? home).columnId) + step.x];
  if (!column) return null;
  if (!canReorder) return { columnId: column.id, gap: null };
  let gap = (target?.gap ?? home.index) + step.y;
  // The gaps above and below the card are the same place.
  if (column.id === home.columnId && gap === home.index + 1) gap += step.y;
  return { columnId: column.id, gap: Math.max(0, Math.min(column.rows.length, gap)) };
}

/** What a drop stores; null when it changes nothing. */
export function boardMove(
  columns: Columns,
  rowId: string,
  { columnId, gap }: BoardTarget,
  groupPropertyId: string | undefined,
): RowMove | null {
  const home = findCard(columns, rowId);
  const column = columns.find(({ id }) => id === columnId);
  if (!home || !column || !acceptsCards(columnId)) return null;
  const isSameColumn = home.columnId === columnId;
  if (isSameColumn && (gap === null || gap === home.index || gap === home.index + 1)) return null;
  return {
    ...(!isSameColumn &&
      groupPropertyId && { cell: { propertyId: groupPropertyId, value: boardColumnIdToValue(columnId) } }),
    ...(gap !== null && {
      between: { afterId: column.rows[gap - 1]?.id ?? null, beforeId: column.rows[gap]?.id ?? null },
    }),
  };
}
