import type { ViewRecord } from '../../data/databases/DatabaseViewService';
import type {
  DatabaseAccessConfig,
  DatabaseRow,
  FilterTree,
  GroupEntry,
  PropertyType,
  PropertyValue,
  RowProperties,
  SchemaProperty,
  SelectOption,
  SortDirection,
  SortEntry,
  ViewFormat,
} from '../../shared/databaseTypes';
import type { JsonRecord } from '../../shared/json';
import type { ViewType } from '../engine/layouts/layouts';
import type { DatabaseToolbarPanel } from '../engine/layouts/visibility';
import type { CellCommentsRequest, CellInputEvent, CellKeyEvent, OpenRow, SaveOptions } from './cells/cellProps';
import type { CellId } from './stores/editStore';
import type { EditedProperty } from './stores/panelStore';

export interface RowMove {
  /** The value that places the row in its new column or on its new day. */
  cell?: { propertyId: string; value: PropertyValue };
  /** Its new neighbors in the manual order; null at either end. */
  between?: { afterId: string | null; beforeId: string | null };
}

export interface NewRowOptions {
  /** Shown only once it is stored, and given up when that fails. */
  isQuiet?: boolean;
  /** Without the default template. */
  isEmpty?: boolean;
  /** The fields of the form or file that it comes from: those that are empty there get no default. */
  askedIds?: readonly string[];
  /** The date among its values that says on which day it was added. The dates of its template go there together. */
  dayOf?: string;
  /** The cursor stays where it is, instead of going into the row's name. */
  keepsCursor?: boolean;
  /** The rows to link it to, by relation. Ignored with `isQuiet`. */
  links?: DatabaseRow['computed'];
}

/** Everything about rows: each shows its result at once, saves it, and puts it back with a notice when that fails. */
export interface RowActions {
  /** What a row that is added now begins with, given the values of its template. */
  getFirstValues(template?: RowProperties): RowProperties;
  /** Gives the created row, or nothing after telling the user why not. */
  addDatabaseRow(values?: RowProperties, options?: NewRowOptions): Promise<DatabaseRow | undefined>;
  duplicateRow(row: DatabaseRow): Promise<void>;
  deleteRow(rowId: string): Promise<void>;
  /** True when the value is stored. A value equal to the stored one is not sent. */
  saveCell(rowId: string, propertyId: string, value: PropertyValue, options?: SaveOptions): Promise<boolean>;
  /** Sends a value again that could not be saved. */
  retryCell(rowId: string, propertyId: string): Promise<boolean>;
  reorderRows(draggedId: string, targetId: string): Promise<void>;
  /** Stores a drop on a board or a calendar. When any of it is refused, the row goes back and the user is told. */
  moveRow(rowId: string, move: RowMove): Promise<void>;
  openRow: OpenRow;
  openCellComments(request: CellCommentsRequest): void;
  setCellCommentCount(blockId: string, count: number): void;
}

/** The cell being edited. What is typed is a draft beside the rows until the edit ends. */
export interface EditActions {
  editCell(rowId: string, propertyId: string): void;
  /** Ends the edit of this cell and saves its draft. */
  endEdit(rowId: string, propertyId: string): void;
  typeInCell(event: CellInputEvent, rowId: string, propertyId: string): void;
  /** Ends the edit of a cell if something was typed in it: its editor is going away. */
  saveDraft(rowId: string, propertyId: string): void;
  pressKeyInCell(event: CellKeyEvent, rowId: string, propertyId: string): void;
  /** Ends the edit, saving a draft, and edits another cell, or none. */
  moveTo(cell: CellId | null): void;
}

export interface SelectionActions {
  /** With `isRange`, also the rows between this one and the one that was toggled last. */
  toggleRow(rowId: string, isSelected: boolean, options?: { isRange?: boolean }): void;
  /** All rows in view, or none when they all are. */
  selectAllRows(): void;
  clearSelection(): void;
  duplicateSelectedRows(): Promise<void>;
  deleteSelectedRows(): Promise<void>;
  copyLinksToAll(): Promise<void>;
}

export interface PropertyActions {
  /**
   * Creates a property, shows it in the view and lets its name be written; opens the dialog for types that need settings
   * first.
   */
  addPropertyFromMenu(type: PropertyType, name?: string, config?: JsonRecord): Promise<SchemaProperty | undefined>;
  renameProperty(propertyId: string, name: string): Promise<boolean>;
  retryProperties(): Promise<void>;
  duplicateProperty(property: SchemaProperty): Promise<void>;
  deleteProperty(property: SchemaProperty): Promise<void>;
  /** True when the settings are stored. An option that they add is stored later if the server is away. */
  updatePropertyConfig(propertyId: string, config: JsonRecord, added?: SelectOption): Promise<boolean>;
  reorderSchemaProperties(movedId: string, targetId: string): Promise<void>;
  moveProperty(propertyId: string, direction: 'up' | 'down'): Promise<void>;
  /** Adds a new property to the columns of the current view. */
  showProperty(propertyId: string): Promise<void>;
  toggleProperty(propertyId: string): Promise<void>;
  showAllProperties(): Promise<void>;
  hideAllProperties(): Promise<void>;
  openPropertyDialog(property: EditedProperty): void;
  /** After the dialog stored a property. */
  afterPropertySave(saved: { property_id: string; name: string }, isNew: boolean): Promise<void>;
}

/** Settings of the current view. Quick changes follow each other, each over the one before. */
export interface ViewActions {
  queueViewFormatUpdate(patch: ViewFormat): Promise<ViewRecord | undefined>;
  changeFilters(filter: FilterTree): Promise<void>;
  changeSorts(sorts: SortEntry[]): Promise<void>;
  changeGroups(groups: GroupEntry[]): Promise<void>;
  sortByColumn(property: SchemaProperty, direction: SortDirection): Promise<void>;
  /** "none" takes the calculation away. */
  setColumnCalculation(propertyId: string, calculationId: string): Promise<void>;
  /** Another layout with its own settings. */
  switchLayout(layout: ViewType): Promise<void>;
  selectView(viewId: string): void;
  retryViews(): void;
}

export interface ScreenActions {
  search(text: string): void;
  showPage(pageIndex: number): void;
  loadMoreRows(): Promise<void>;
  retryRows(): Promise<void>;
  /** Loads every row of the view that is still on the server. */
  loadAllRows(): Promise<void>;
  /** Asks again for the rows that are loaded. */
  refreshLoadedRows(): Promise<void>;
  /** Opens a panel of the toolbar, or closes it when it is the open one. */
  togglePanel(panel: DatabaseToolbarPanel): void;
  closePanels(): void;
}

/** Dates of one row, or of a row and all that follow from it. A failure is shown, rolled back and rethrown. */
export interface ScheduleActions {
  updateScheduledRowDates(rowId: string, updates: RowProperties): Promise<void>;
  shiftDependentRows(shifts: ReadonlyArray<{ rowId: string; propertyUpdates: RowProperties }>): Promise<void>;
}

export interface TransferActions {
  /** Every row of the view that the user may see. */
  exportDatabaseView(format: 'csv' | 'markdown' | 'pdf'): Promise<void>;
  /** Adds a row for each line whose columns are named like properties. */
  mergeCsvIntoDatabase(file: File | null | undefined): Promise<void>;
}

export interface TemplateActions {
  applyRowTemplate(templateId: string): Promise<void>;
  /** Loads the templates unless they are loaded; also the retry after a failure. */
  loadRowTemplates(): Promise<void>;
  saveRowAsTemplate(row: DatabaseRow): Promise<void>;
  showTemplateGallery(isOpen: boolean): void;
  /** After the gallery stored another default template, or none. */
  afterDefaultTemplateChange(templateId: string | null): void;
}

/** Each means the current view when none is named. */
export interface LinkActions {
  copyViewLink(viewId?: string | null): Promise<void>;
  openAsFullPage(viewId?: string | null): void;
}

/** The database's own name, description and access; true when they are stored. */
export interface DatabaseInfoActions {
  saveDatabaseTitle(text: string): Promise<boolean>;
  saveDatabaseDescription(text: string): Promise<boolean>;
  updateDatabaseAccess(changes: Partial<DatabaseAccessConfig>): Promise<boolean>;
}

/** Made once for each mounted database. They read the latest state when called, so a cell may keep them for good. */
export interface DatabaseActions
  extends RowActions,
    EditActions,
    SelectionActions,
    PropertyActions,
    ViewActions,
    ScreenActions,
    ScheduleActions,
    TransferActions,
    TemplateActions,
    LinkActions,
    DatabaseInfoActions {}
