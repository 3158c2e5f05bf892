import type { RefObject } from 'react';
import { acceptsCards, type BoardColumnInfo } from '../../engine/layouts/board';
import { useDatabaseSession } from '../../session/session';
import { useCanReorderRows } from '../dragging/canReorderRows';
import { type DragAreaProps, type Point, useDragStore } from '../dragging/DragArea';
import { type BoardTarget, boardMove, boardTargetAfterKey, edgeBeside, findCard } from './boardDrop';
import { COLUMN_GAP } from './boardPaging';

const LINE_HEIGHT = 2;

/** The gap above the first rendered card whose middle is below the pointer; beyond the column, the nearest one in sight. */
function gapAt(column: Element, y: number): number {
  const { top: start, bottom: end } = (column.firstElementChild ?? column).getBoundingClientRect();
  let gap = 0;
  for (const slot of column.querySelectorAll('[data-index]')) {
    const card = slot.querySelector('[data-drag-id]')?.getBoundingClientRect();
    if (!card) continue;
    const index = Number(slot.getAttribute('data-index'));
    const line = slot.getBoundingClientRect().top;
    if (y > end && line > end - LINE_HEIGHT) return Math.max(index - 1, 0);
    if (y < start ? line >= start : y < card.top + card.height / 2) return index;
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
  /** A column reaches from its header to the bottom of the board, however short it is. */
  const columnAt = (element: Element | null, point: Point): HTMLElement | null => {
    const x = element ? point.x : edgeBeside(wrapper.current?.getBoundingClientRect(), point);
    if (x === null) return null;
    const columnElements = [...(wrapper.current?.querySelectorAll<HTMLElement>('[data-column-id]') ?? [])];
    const column = columnElements.findLast((candidate) => candidate.getBoundingClientRect().left <= x);
    return column && x <= column.getBoundingClientRect().right + COLUMN_GAP ? column : null;
  };
  return {
    store: useDragStore<BoardTarget>(),
    sideways: wrapper,
    targetAt(_rowId, _element, point, scroller) {
      const column = scroller?.closest<HTMLElement>('[data-column-id]');
      const columnId = column?.dataset.columnId;
      if (!column || columnId === undefined || !acceptsCards(columnId)) return null;
      return { columnId, gap: canReorder ? gapAt(column, point.y) : null };
    },
    scrollerAt(element, point) {
      const list = columnAt(element, point)?.firstElementChild;
      return list instanceof HTMLElement ? list : null;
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
