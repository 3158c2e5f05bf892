import { createStore, type StoreApi } from 'zustand/vanilla';
import type { DatabaseRow, PropertyType, SchemaProperty } from '../../../shared/databaseTypes';
import type { DatabaseToolbarPanel } from '../../engine/layouts/visibility';

/** What the property dialog was opened with: an existing property, a new one of a type, or a new one of any type. */
export type EditedProperty = SchemaProperty | { property_id?: undefined; property_type: PropertyType } | null;

interface PanelState {
  /** At most one of the toolbar's panels is open. */
  toolbarPanel: DatabaseToolbarPanel | null;
  isAddPropertyMenuOpen: boolean;
  /** The property whose header menu is open. */
  columnMenuId: string | null;
  /** The new property whose name is being written. */
  namedPropertyId: string | null;
  /** The property whose calculation menu is open. */
  calculationMenuId: string | null;
  /** In the window's coordinates. */
  rowMenu: { x: number; y: number; row: DatabaseRow } | null;
  bulkMenu: { x: number; y: number } | null;
  propertyDialog: { property: EditedProperty } | null;
  /** Waits for the user's answer. */
  propertyToDelete: SchemaProperty | null;
  isSearchOpen: boolean;
  /** The progress of a running CSV merge. */
  csvMerge: { done: number; total: number } | null;
}

export type PanelStore = StoreApi<PanelState>;

export const createPanelStore = (): PanelStore =>
  createStore<PanelState>(() => ({
    toolbarPanel: null,
    isAddPropertyMenuOpen: false,
    columnMenuId: null,
    namedPropertyId: null,
    calculationMenuId: null,
    rowMenu: null,
    bulkMenu: null,
    propertyDialog: null,
    propertyToDelete: null,
    isSearchOpen: false,
    csvMerge: null,
  }));
