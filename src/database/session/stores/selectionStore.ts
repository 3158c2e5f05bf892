import { createStore, type StoreApi } from 'zustand/vanilla';
import type { CellId } from './editStore';
import type { RowStore } from './rowStore';

interface SelectionState {
  /** In the order in which the rows were ticked. */
  selectedIds: ReadonlySet<string>;
  /** While the selected rows are being duplicated or deleted. */
  isBusy: boolean;
  /** The row that was toggled last, where a range begins. */
  anchorRowId: string | null;
  /** The row under the pointer, or the one that holds the focus. */
  hoveredRowId: string | null;
  /** The same for the cell. */
  hoveredCell: CellId | null;
  /** The pointer has come to the table's head, and has not left the table since. */
  isHeadHovered: boolean;
  draggedRowId: string | null;
}

export type SelectionStore = StoreApi<SelectionState>;

export const createSelectionStore = (): SelectionStore =>
  createStore<SelectionState>(() => ({
    selectedIds: new Set(),
    isBusy: false,
    anchorRowId: null,
    hoveredRowId: null,
    isHeadHovered: false,
    hoveredCell: null,
    draggedRowId: null,
  }));

/** A row that was deleted or has left the view is not selected any more, until the returned function is called. */
export const keepSelectionCurrent = (selection: SelectionStore, rows: RowStore): (() => void) =>
  rows.subscribe(({ rows: held }) => {
    const ids = [...selection.getState().selectedIds];
    const heldIds = ids.filter((id) => held.has(id));
    if (heldIds.length < ids.length) selection.setState({ selectedIds: new Set(heldIds) });
  });
