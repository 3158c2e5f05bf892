import { dequal } from 'dequal';
import { registerAccountCache } from '../../core/accountCaches';
import { navigateInApp } from '../../core/links/openLink';
import type { Notifications } from '../../core/notices/NotificationProvider';
import { saveExport } from '../../core/saveExportFile';
import { DATABASE_ROW_SYNC_EVENT } from '../../data/live/rowSyncEvents';
import { isDesktopShell, mobilePlatform } from '../../platform/shells';
import type { RowSyncEvent, SchemaProperty } from '../../shared/databaseTypes';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../engine/layouts/links';
import { getRowOpenMode } from '../engine/layouts/viewFormats';
import { toggleToolbarPanel } from '../engine/layouts/visibility';
import { getRowPageSize } from '../engine/query/pagination';
import { applySchemaSyncEvent, databaseSnapshotCache } from '../engine/rows/rowSync';
import { stripUiState } from '../engine/rows/rows';
import type { DatabaseActions, ScreenActions } from './actions';
import { watchCellComments } from './cells/cellComments';
import type { OpenRow } from './cells/cellProps';
import { createCellSaves } from './cells/cellSave';
import { createEditActions } from './cells/editActions';
import { createScheduleActions } from './cells/scheduleSave';
import { createDatabaseActions } from './databaseActions';
import { databaseIdOf } from './databaseBlock';
import { withoutNetworkError } from './networkFailure';
import { createPropertyActions } from './propertyActions';
import { createDisplay } from './rows/displayedRows';
import { createNewRows, type NewRows } from './rows/newRows';
import { createRowActions } from './rows/rowActions';
import { createRowQueries, keepSnapshot } from './rows/rowQuery';
import { keepRowsCurrent } from './rows/rowSyncTimer';
import { type DatabaseServices, databaseServices } from './services';
import type { DatabaseSession } from './session';
import { createCommentStore } from './stores/commentStore';
import { createEditStore } from './stores/editStore';
import { createHostStore, type DatabaseProps } from './stores/hostStore';
import { createPagingStore } from './stores/pagingStore';
import { createPanelStore } from './stores/panelStore';
import { createRowStore, type RowStore } from './stores/rowStore';
import { createSchemaStore } from './stores/schemaStore';
import { createSelectionStore } from './stores/selectionStore';
import { createViewStore, currentViewOf } from './stores/viewStore';
import { createTransferActions } from './transfer';
import { createViewActions } from './views/viewActions';
import { createLinkActions } from './views/viewLinks';
import { createViewList, lastShownViews } from './views/viewList';
import { createViewPatches } from './views/viewPatches';

/** How often the rows of an open database are asked for again, for each page of them that is loaded. */
const REFRESH_MS = { desktop: 5000, elsewhere: 15_000 };

/**
 * The rows of databases that nobody looks at, with the cells that are still being saved or could not be: whoever comes
 * back finds them as they were left.
 */
const leftRows = new Map<string, { rows: RowStore; newRows: NewRows }>();
registerAccountCache(() => leftRows.clear());

function takeRows(databaseId: string): { rows: RowStore; newRows: NewRows } {
  const left = leftRows.get(databaseId);
  if (!left) {
    const rows = createRowStore(databaseSnapshotCache.get(databaseId)?.rows);
    return { rows, newRows: createNewRows(rows) };
  }
  leftRows.delete(databaseId);
  // A row that was new then does not ask for its name once more.
  const marked = [...left.rows.getState().rows.values()].filter(({ properties }) => properties._uiState);
  left.rows.change(
    marked.map(({ id }) => id),
    (row) => ({ ...row, properties: stripUiState(row.properties) }),
  );
  return left;
}

/** What a click in a row may mean besides opening it. */
const NOT_THE_ROW = '.notion-row-checkbox, input[type="checkbox"], .notion-cell-content, .notion-cell-input';

/** Everything that a mounted database holds and does. `start` once it is known to exist; `stop` when it is left. */
export function createSession(
  props: DatabaseProps,
  notify: Notifications['showNotification'],
  services: DatabaseServices = databaseServices,
): { session: DatabaseSession; start: () => void; stop: () => void } {
  const databaseId = databaseIdOf(props.data);
  const snapshot = databaseSnapshotCache.get(databaseId);
  const isNativeAndroid = mobilePlatform() === 'android';
  const limit = getRowPageSize({ isNativeAndroid });

  const host = createHostStore(props);
  const { rows, newRows } = takeRows(databaseId);
  const schema = createSchemaStore(snapshot?.properties);
  const paging = createPagingStore({ ...snapshot?.rowPage, limit });
  const known = lastShownViews(databaseId);
  const views = createViewStore(known);
  const edit = createEditStore();
  const selection = createSelectionStore();
  const comments = createCommentStore();
  const panels = createPanelStore();
  const { display, follow } = createDisplay({ rows, schema, views, host, isNativeAndroid });

  const userId = () => host.getState().userId ?? null;
  const notifyPlainly: typeof notify = (notice) =>
    notify(notice.component ? notice : { ...notice, message: withoutNetworkError(notice.message) });
  let operationsOf: { userId: string | null; operations: ReturnType<DatabaseServices['createOperations']> } | undefined;
  const operations = () => {
    if (operationsOf?.userId !== userId()) {
      operationsOf = { userId: userId(), operations: services.createOperations(userId(), notifyPlainly) };
    }
    return operationsOf.operations;
  };

  let firstProperties: Promise<unknown> | undefined;
  const loadedSchema = async () => {
    await firstProperties;
    return schema.getState().properties;
  };

  const patches = createViewPatches({ store: views, updateView: services.views.updateView, notify });
  const viewList = createViewList({
    databaseId,
    store: views,
    service: services.views,
    patches,
    databaseExists: () => services.databaseExists(databaseId),
    schema: () => schema.getState().properties,
    loadedSchema,
    notify,
  });
  const queries = createRowQueries({
    databaseId,
    limit,
    rows,
    paging,
    views,
    host,
    edit,
    queryRows: services.rows.queryRows,
    notify,
  });
  const { saveCell, retryCell } = createCellSaves({ rows, newRows, schema, operations });

  async function reloadProperties(): Promise<readonly SchemaProperty[] | undefined> {
    const before = schema.getState().properties;
    try {
      const loaded = await operations().loadProperties(databaseId);
      // An edit made here meanwhile is newer than the answer.
      if (schema.getState().properties !== before) return schema.getState().properties;
      if (!dequal(before, loaded)) schema.setProperties(loaded);
      keepSnapshot(databaseId, { properties: loaded });
      return loaded;
    } catch (error) {
      logger.error('Error loading properties:', error);
      return undefined;
    }
  }

  function focusRow(rowId: string, propertyId: string): void {
    const { accessibleIds, paging: pages } = display.getState();
    const place = accessibleIds.indexOf(rowId);
    if (pages.enabled && place >= 0) views.setState({ pageIndex: Math.floor(place / pages.pageSize) });
    actions.moveTo({ rowId, propertyId });
  }

  const openRow: OpenRow = (event, row) => {
    const target = event && 'target' in event ? event.target : null;
    if (target instanceof Element && target.closest(NOT_THE_ROW)) return;
    if (event && 'stopPropagation' in event && typeof event.stopPropagation === 'function') event.stopPropagation();
    const view = currentViewOf(views.getState());
    const { onRowClick } = host.getState();
    const open = () => {
      if (onRowClick) onRowClick(event, row, { openMode: getRowOpenMode(view?.format), viewId: view?.id });
      else navigateInApp(buildPagePath(row.id));
    };
    // A row that was just made has no page yet. When there will be none, the row says so itself.
    if (newRows.isWaiting(row.id)) newRows.stored(row.id).then(open, () => {});
    else open();
  };

  const screen: ScreenActions = {
    search: (text) => views.setState({ search: text }),
    showPage: (pageIndex) => views.setState({ pageIndex }),
    loadMoreRows: queries.loadMoreRows,
    loadAllRows: queries.loadAllRows,
    refreshLoadedRows: queries.refreshLoadedRows,
    togglePanel: (panel) =>
      panels.setState(({ toolbarPanel }) => ({ toolbarPanel: toggleToolbarPanel(toolbarPanel, panel) })),
    closePanels: () => panels.setState({ toolbarPanel: null }),
  };

  const shared = { databaseId, rows, schema, views, panels, userId, operations, notify };
  const rowActions = createRowActions({
    ...shared,
    newRows,
    loadedSchema,
    edit,
    selection,
    display,
    service: services.rows,
    focusRow,
  });
  const actions: DatabaseActions = {
    ...rowActions,
    ...createScheduleActions({
      ...shared,
      updateRowProperties: services.rows.updateRowProperties,
      refreshRows: queries.refreshLoadedRows,
    }),
    ...createTransferActions({
      ...shared,
      display,
      loadAllRows: queries.loadAllRows,
      addRow: rowActions.addDatabaseRow,
      saveFile: saveExport,
    }),
    ...createLinkActions(shared),
    ...createEditActions({ edit, schema, saveCell }),
    ...createPropertyActions({
      ...shared,
      patches,
      service: services.rows,
      reloadProperties,
      loadAllRows: queries.loadAllRows,
      refreshRows: queries.refreshLoadedRows,
    }),
    ...createViewActions({ views, panels, patches, list: viewList, notify }),
    ...createDatabaseActions({ host, schema, userId, updateDatabaseBlock: services.rows.updateDatabaseBlock, notify }),
    ...screen,
    saveCell,
    retryCell,
    openRow,
    openCellComments: (open) => comments.setState({ open }),
    setCellCommentCount: (blockId, count) =>
      comments.setState(({ counts }) => ({ counts: { ...counts, [blockId]: count } })),
  };

  /** The first page again for another view, search or order. */
  let shownView = '';
  const showFirstPage = () => {
    const { search, currentViewId, pageIndex } = views.getState();
    const query = currentViewOf(views.getState())?.query;
    const next = JSON.stringify([search, currentViewId, query]);
    if (next === shownView) return;
    shownView = next;
    if (pageIndex !== 0) views.setState({ pageIndex: 0 });
  };

  const onRowSync = (event: Event) => {
    if (!(event instanceof CustomEvent)) return;
    const detail: RowSyncEvent | null = event.detail;
    if (detail?.databaseId !== databaseId) return;
    const properties = [...schema.getState().properties];
    const changed = applySchemaSyncEvent(properties, detail, databaseId);
    if (changed !== properties) schema.setProperties(changed);
    if (detail.type === 'settings-changed') void Promise.all([reloadProperties(), viewList.refresh()]);
    else if (detail.type === 'row-properties-updated') {
      rows.change([detail.rowId], (row) => ({ ...row, properties: { ...row.properties, ...detail.properties } }));
    } else if (detail.type === 'row-inserted') {
      rows.add([detail.row]);
      void queries
        .refreshLoadedRows()
        .catch((error: unknown) => logger.error('Error refreshing database rows:', error));
    }
  };

  const listeners = new Set<() => void>();
  const tellAll = () => {
    for (const listener of listeners) listener();
  };

  let stops: Array<() => void> = [];

  return {
    session: {
      databaseId,
      host,
      rows,
      paging,
      schema,
      views,
      display,
      edit,
      selection,
      comments,
      panels,
      viewList,
      actions,
      subscribe: (listener) => {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
      editInputRef: { current: null },
    },

    start() {
      const base = isDesktopShell() ? REFRESH_MS.desktop : REFRESH_MS.elsewhere;
      window.addEventListener(DATABASE_ROW_SYNC_EVENT, onRowSync);
      if (leftRows.get(databaseId)?.rows === rows) leftRows.delete(databaseId);
      let isSameAccount = true;
      const forget = registerAccountCache(() => {
        isSameAccount = false;
      });
      stops = [
        () => {
          forget();
          if (isSameAccount) leftRows.set(databaseId, { rows, newRows });
        },
        () => window.removeEventListener(DATABASE_ROW_SYNC_EVENT, onRowSync),
        follow(),
        ...[rows, schema, views, edit, selection, comments].map((store) => store.subscribe(tellAll)),
        views.subscribe(showFirstPage),
        keepRowsCurrent({
          intervalMs: () => base * Math.max(1, Math.ceil(rows.getState().order.length / limit)),
          refreshRows: async () => {
            await Promise.all([queries.refreshLoadedRows(), reloadProperties()]);
          },
        }),
        queries.stop,
        watchCellComments({
          databaseId,
          display,
          schema,
          views,
          comments,
          getPageComments: services.getPageComments,
        }),
      ];
      firstProperties = reloadProperties();
      void viewList.load();
      queries.start();
    },

    stop() {
      const { draft } = edit.getState();
      if (draft) void saveCell(draft.rowId, draft.propertyId, draft.value);
      for (const stop of stops) stop();
      stops = [];
    },
  };
}
