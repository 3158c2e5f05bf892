import type { DatabaseRow, PropertyValue, SchemaProperty, SelectOption } from '../../../shared/databaseTypes';
import type { JsonRecord } from '../../../shared/json';

/** A typed change: what counts is the target's `value`, undefined if the cell cannot hold it. An input's own event fits. */
export interface CellInputEvent {
  target: { value: unknown };
}

/** A key in a cell's editor. */
export interface CellKeyEvent {
  key: string;
  target: EventTarget | null;
  preventDefault(): void;
  stopPropagation(): void;
}

export interface SaveOptions {
  /** Leaves it to the caller to report a failure. */
  isQuiet?: boolean;
  /** The caller goes on holding a value that could not be saved: it is given up here, and not sent again. */
  isHeld?: boolean;
  /** The row as it was last shown. An upload may end after a search has taken the row from the loaded ones. */
  shownRow?: DatabaseRow;
}

export interface CellCommentsRequest {
  blockId: string;
  /** The row. */
  pageId: string;
  count: number;
  label: string;
  rowId: string;
  propertyId: string;
}

/** Opens a row as a page. An event without its usual members is fine. */
export type OpenRow = (event: { preventDefault?: () => void } | undefined, row: DatabaseRow) => void;

/** The input of the cell being edited; a cell sets it while `isEditing`, and the table gives it the focus. */
export interface CellInputRef {
  current: HTMLElement | null;
}

/**
 * What the table gives the cell that knows the types. The table's own cell draws the save marks around it and decides
 * when it is drawn anew; every function stays the same for as long as the table is mounted.
 *
 * A typed text is a draft until the edit ends: `onCellChange` keeps it, `onCellBlur` saves it, and an edit without a
 * change saves nothing. Enter and Escape in `onCellKeyDown` end the edit and take the focus away; after Escape the
 * draft is gone. So a cell shows its typed text while its input has the focus, and the value again afterwards.
 *
 * `isEditing` can be true for every type, as the keyboard moves through all columns: a type that has no text must not
 * answer with a text input.
 */
export interface DatabaseTableCellProps {
  /** As it is held, with the marks of unsaved cells in `properties._uiState`. */
  row: DatabaseRow;
  property: SchemaProperty;
  isEditing?: boolean;
  editInputRef?: CellInputRef | null;
  /** Asks to edit this cell. */
  onCellClick?: (rowId: string, propertyId: string) => void;
  onCellChange?: (event: CellInputEvent) => void;
  onCellBlur?: (event: CellInputEvent, rowId: string, propertyId: string) => void;
  onCellKeyDown?: (event: CellKeyEvent, rowId: string, propertyId: string) => void;
  /** Saves a value now; true when it is stored. A value equal to the stored one is not sent. */
  onUpdateCell?: (rowId: string, propertyId: string, value: PropertyValue, options?: SaveOptions) => Promise<boolean>;
  onRowClick?: OpenRow;
  databaseId?: string | null;
  /** The properties as they are when it is called: a button sets those of its row. */
  schema?: () => readonly SchemaProperty[];
  /** Stores a property's settings, and names the option that they add; true when they are stored. */
  onPropertyConfigUpdate?: ((propertyId: string, config: JsonRecord, added?: SelectOption) => Promise<boolean>) | null;
  /** Opens a property's settings: a value may need some that are missing. */
  onEditProperty?: (property: SchemaProperty) => void;
  /** Computed values come with the row query, so a cell that lacks its own waits for it before loading. */
  expectsComputedValues?: boolean;
  /** A row's page names the row already, and has room for a message below a value. */
  isOnRowPage?: boolean;
  commentCount?: number;
  /** Without it the cell has no comment button. */
  onOpenCellComments?: ((request: CellCommentsRequest) => void) | null;
  /** The cell ended an edit by itself. */
  onCellEditComplete?: ((rowId: string, propertyId: string) => void) | null;
}
