import { createContext, use } from 'react';
import type { ScrollPlace } from '../../kit/scrollPlace';
import type { DatabaseActions } from './actions';
import type { CellInputRef } from './cells/cellProps';
import type { HiddenRows } from './rows/hiddenRows';
import type { CommentStore } from './stores/commentStore';
import type { DisplayStore } from './stores/displayStore';
import type { EditStore } from './stores/editStore';
import type { HostStore } from './stores/hostStore';
import type { PagingStore } from './stores/pagingStore';
import type { PanelStore } from './stores/panelStore';
import type { RowStore } from './stores/rowStore';
import type { SchemaStore } from './stores/schemaStore';
import type { SelectionStore } from './stores/selectionStore';
import type { TemplateStore } from './stores/templateStore';
import type { ViewStore } from './stores/viewStore';
import type { ViewList } from './views/viewList';

export interface SessionStores {
  host: HostStore;
  rows: RowStore;
  paging: PagingStore;
  schema: SchemaStore;
  views: ViewStore;
  display: DisplayStore;
  edit: EditStore;
  selection: SelectionStore;
  comments: CommentStore;
  panels: PanelStore;
  templates: TemplateStore;
}

/**
 * One mounted database. The record never changes while it is mounted, so the context never causes a render: a component reads
 * the slice that it draws with `useStore(session.rows, (state) => ...)`, and changes anything through `actions`.
 */
export interface DatabaseSession extends SessionStores {
  databaseId: string;
  viewList: ViewList;
  hiddenRows: HiddenRows;
  actions: DatabaseActions;
  /**
   * The listener is called on every change in any of the stores that a row or a cell is drawn from, and every minute: a window
   * may stay open overnight, and then another day is today.
   */
  subscribe: (listener: () => void) => () => void;
  /** The input of the cell being edited. */
  editInputRef: CellInputRef;
  /** How far the parts of each view are scrolled. */
  scrolled: Map<string, ScrollPlace>;
}

export const DatabaseSessionContext = createContext<DatabaseSession | null>(null);

export function useDatabaseSession(): DatabaseSession {
  const session = use(DatabaseSessionContext);
  if (!session) throw new Error('This part of a database needs the database around it.');
  return session;
}
