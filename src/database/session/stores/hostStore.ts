import { createStore, type StoreApi } from 'zustand/vanilla';
import type { DatabaseOperations } from '../../../data/databases/databaseOperations';
import type { ScrollPlace } from '../../../kit/scrollPlace';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import type { EditorBlock, JsonRecord } from '../../../shared/records';
import type { DatabaseRecord } from '../databaseSetup';
import type { ViewState } from './viewStore';

export interface RowOpenOptions {
  openMode: string;
  viewId: string | undefined;
}

/** What the page around a database hands in. */
export interface DatabaseProps {
  /** The block of the database, or one that refers to it. */
  data: EditorBlock;
  /** Receives the block after its name, description or access was saved. */
  onChange?: (block: EditorBlock) => void;
  isActive?: boolean;
  /** The page that shows the database takes no edits. */
  isLocked?: boolean;
  /** Whoever is signed in when it is left out. */
  userId?: string | null;
  /** Opens a row; without it, the row's page is opened in the app. */
  onRowClick?: (event: unknown, row: DatabaseRow, options: RowOpenOptions) => void;
  parentPageTitle?: string;
}

/** Where somebody is in a database: the view, the part of its rows, and how far that is scrolled. */
export interface DatabasePlace {
  view: Pick<ViewState, 'currentViewId' | 'search' | 'pageIndex' | 'calendarDay'>;
  scrolled: Map<string, ScrollPlace>;
}

export interface SessionProps extends DatabaseProps {
  operations: DatabaseOperations;
}

export interface HostState extends SessionProps {
  /** As it was found or set up; null until then. */
  database: DatabaseRecord | null;
  /** Keys of the block's properties that were saved since it was opened: the page's copy of the block may be older. */
  saved: JsonRecord;
  /** The same for what is being saved, each change over those before it. */
  unsaved: readonly JsonRecord[];
}

export type HostStore = StoreApi<HostState>;

export const createHostStore = (props: SessionProps): HostStore =>
  createStore<HostState>(() => ({ ...props, database: null, saved: {}, unsaved: [] }));
