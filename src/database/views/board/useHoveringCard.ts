import { useStore } from 'zustand';
import type { BoardColumnInfo } from '../../engine/layouts/board';
import type { DragStore } from '../dragging/DragArea';
import type { BoardTarget } from './boardDrop';

/**
 * 1 while a card of another column is held over this one, -1 while one of its own is held over another. The card shows
 * and counts there at once, but the rows change only with the drop.
 */
export function useHoveringCard({ id, rows }: BoardColumnInfo, drag: DragStore<BoardTarget>): number {
  return useStore(drag, ({ id: rowId, target, isKeyboard }) => {
    if (!target || isKeyboard) return 0;
    return Number(target.columnId === id) - Number(rows.some((row) => row.id === rowId));
  });
}
