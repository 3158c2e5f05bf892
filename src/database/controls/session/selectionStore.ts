/*
 * Creates a store for the rows that are ticked, hovered, last toggled or dragged, starting with
 * none. The set is read-only, so ticking a row means storing a new set.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';

export interface SelectionState {
  /** In the order in which the rows were ticked. */
  selectedIds: ReadonlySet<string>;
  hoveredRowId: string | null;
  lastToggledId: string | null;
  draggedRowId: string | null;
}

export type SelectionStore = StoreApi<SelectionState>;

export const createSelectionStore = (): SelectionStore =>
  createStore<SelectionState>(() => ({
    selectedIds: new Set(),
    hoveredRowId: null,
    lastToggledId: null,
    draggedRowId: null,
  }));
