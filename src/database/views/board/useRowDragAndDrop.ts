import type { RefObject } from 'react';
import { acceptsCards, type BoardColumnInfo } from '../../engine/layouts/board';
import { useDatabaseSession } from '../../session/session';
import { useCanReorderRows } from '../shared/canReorderRows';
import { type DragAreaProps, useDragStore } from '../shared/DragArea';
import { createDragSensors } from '../shared/dragSensors';
import { type BoardTarget, boardMove, boardTargetAfterKey, edgeBeside, findCard } from './boardDrop';
import { COLUMN_GAP } from './boardPaging';

const SENSORS = createDragSensors({ distance: 5, from: 'handle' });
/** In pixels a frame. */
const SCROLL_STEP = 10;

/** The gap above the first rendered card whose middle is below the pointer; beyond the column, the nearest one in sight. */
function gapAt(column: Element, y: number): number {
  const list = column.firstElementChild;
  const { top: start, bottom: end } = (list ?? column).getBoundingClientRect();
  const at = Math.max(start, Math.min(y, end));
  // Held over its heading or below it, a card makes a column scroll. That asks for the place again, up to the column's end.
  if (at !== y) list?.scrollBy(0, y < at ? -SCROLL_STEP : SCROLL_STEP);
  let gap = 0;
  for (const card of column.querySelectorAll('[data-drag-id]')) {
    const index = Number(card.closest('[data-index]')?.getAttribute('data-index'));
    const { top, height } = card.getBoundingClientRect();
    if (at < top + height / 2) return index;
    gap = index + 1;
  }
  return gap;
}

/** The drag state and handlers of a board, for its `DragArea`. `wrapper` holds the columns' elements. */
export function useRowDragAndDrop(
  columns: readonly BoardColumnInfo[],
  groupPropertyId: string | undefined,
  wrapper: RefObject<HTMLElement | null>,
): Omit<DragAreaProps<BoardTarget>, 'children'> {
  const { actions } = useDatabaseSession();
  const canReorder = useCanReorderRows();
  return {
    store: useDragStore<BoardTarget>(),
    sensors: SENSORS,
    targetAt(_rowId, element, point) {
      const { y } = point;
      const x = element ? point.x : edgeBeside(wrapper.current?.getBoundingClientRect(), point);
      if (x === null) return null;
      // A column reaches from its header to the bottom of the board, however short it is.
      const bodies = [...(wrapper.current?.querySelectorAll<HTMLElement>('[data-column-id]') ?? [])];
      const body = bodies.findLast((candidate) => candidate.getBoundingClientRect().left <= x);
      const columnId = body?.dataset.columnId;
      if (!body || columnId === undefined || !acceptsCards(columnId)) return null;
      if (x > body.getBoundingClientRect().right + COLUMN_GAP) return null;
      return { columnId, gap: canReorder ? gapAt(body, y) : null };
    },
    targetAfterKey: (rowId, target, step) => boardTargetAfterKey(columns, rowId, target, step, canReorder),
    describe({ columnId, gap }, rowId) {
      const name = columns.find(({ id }) => id === columnId)?.name;
      if (gap === null) return `${name}`;
      // The cards below the place that the card leaves move up.
      const home = findCard(columns, rowId);
      const isFurtherDown = home?.columnId === columnId && gap > home.index;
      return `${name}, position ${isFurtherDown ? gap : gap + 1}`;
    },
    onDrop(rowId, target) {
      const move = boardMove(columns, rowId, target, groupPropertyId);
      if (move) void actions.moveRow(rowId, move);
    },
  };
}
