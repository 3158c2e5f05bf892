import { createStore, type StoreApi } from 'zustand/vanilla';
import type { DatabaseRow, PropertyValue } from '../../../shared/databaseTypes';

export interface CellId {
  rowId: string;
  propertyId: string;
}

interface EditState {
  /** The cell being edited. */
  cell: CellId | null;
  /** Its row, as it was when the cell was reached. */
  rowBefore: DatabaseRow | null;
  /** The cell was reached by keyboard navigation, so popup editors stay closed until asked for. */
  isPassing: boolean;
  /** The row that was added last. */
  addedId: string | null;
  /** What was typed into a cell and is not saved yet; it never enters the rows. */
  draft: (CellId & { value: PropertyValue }) | null;
}

export type EditStore = StoreApi<EditState>;

export const createEditStore = (): EditStore =>
  createStore<EditState>(() => ({ cell: null, rowBefore: null, isPassing: false, addedId: null, draft: null }));

export const isSameCell = (one: CellId | null, other: CellId | null): boolean =>
  one === other || (one?.rowId === other?.rowId && one?.propertyId === other?.propertyId);

export const isCell = (cell: CellId | null, rowId: string, propertyId: string): boolean =>
  cell?.rowId === rowId && cell.propertyId === propertyId;
