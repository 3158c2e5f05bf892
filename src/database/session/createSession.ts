/*
 * Assembles the state, queries and actions of one open database, and ties their listeners and
 * timers to a start and a stop. Stores come first, filled from cached data where there is some,
 * then the loaders and queries that write to them, then the actions that use both. `start`
 * connects the listeners before it requests data, and `stop` runs the functions that `start`
 * collected. Screens read the stores, call the actions and can subscribe to one common change
 * signal.
 */
import type { Notifications } from '../../core/notices/NotificationProvider';
import { dispatchDatabaseRowSync } from '../../data/live/rowSyncEvents';
import { onEachMinute } from '../../kit/useMinutes';
import { isDesktopShell, mobilePlatform } from '../../platform/shells';
import { logger } from '../../shared/logger';
import { getRowPageSize } from '../engine/query/pagination';
import { databaseSnapshotCache } from '../engine/rows/rowSync';
import { watchCellComments } from './cells/cellComments';
import { showUnsavedCells } from './cells/unsavedCells';
import { createActions } from './createActions';
import { databaseIdOf } from './databaseId';
import { withLock } from './lockedActions';
import { keepComputedValuesCurrent } from './rows/computedRefresh';
import { createDisplay } from './rows/displayedRows';
import { followEditedRow } from './rows/editedRow';
import { createHiddenRows } from './rows/hiddenRows';
import { restoreRows, retainRowsOnClose } from './rows/retainedRows';
import { createRowQueries } from './rows/rowQuery';
import { listenToRowSync } from './rows/rowSyncListener';
import { keepRowsCurrent } from './rows/rowSyncTimer';
import { createRowsInUse } from './rows/rowsInUse';
import { createSchemaLoader } from './schemaLoader';
import { type DatabaseServices, databaseServices } from './services';
import type { DatabaseSession, SessionStores } from './session';
import { createCommentStore } from './stores/commentStore';
import { createEditStore } from './stores/editStore';
import { createHostStore, type DatabasePlace, type SessionProps } from './stores/hostStore';
import { createPagingStore } from './stores/pagingStore';
import { createPanelStore } from './stores/panelStore';
import { createSchemaStore } from './stores/schemaStore';
import { createSelectionStore, keepSelectionCurrent } from './stores/selectionStore';
import { createTemplateStore } from './stores/templateStore';
import { createViewStore } from './stores/viewStore';
import { resetPageOnQueryChange } from './views/pageReset';
import { createViewList, lastShownViews } from './views/viewList';
import { createViewPatches } from './views/viewPatches';

/** The pause between refreshes of an open database, for every `ROWS_PER_PAUSE` loaded rows. */
const REFRESH_MS = { desktop: 5000, elsewhere: 15_000 };
const ROWS_PER_PAUSE = 1000;

/** Everything that a mounted database holds and does. `start` once it is known to exist; `stop` when it is left. */
export function createSession(
  { place, ...props }: SessionProps & { place?: DatabasePlace },
  notify: Notifications['showNotification'],
  services: DatabaseServices = databaseServices,
): { session: DatabaseSession; start: () => void; stop: () => void } {
  const databaseId = databaseIdOf(props.data);
  // A cached snapshot fills the schema and paging stores before the first load. Without one, the
  // schema store gets undefined and the paging store just the limit, which comes last so that a
  // cached limit cannot replace it.
  const snapshot = databaseSnapshotCache.get(databaseId);
  const isNativeAndroid = mobilePlatform() === 'android';
  const limit = getRowPageSize({ isNativeAndroid });

  const host = createHostStore(props);
  const { rows, newRows } = restoreRows(databaseId);
  const schema = createSchemaStore(snapshot?.properties);
  // A given place overrides the last shown view state key by key.
  const views = createViewStore({ ...lastShownViews(databaseId), ...place?.view });
  const edit = createEditStore();
  // The order of these lines follows their needs: this takes the rows and edit stores, and the
  // display below takes this.
  const inUse = createRowsInUse({ rows, edit });
  const { display, follow } = createDisplay({ rows, schema, views, host, inUse, isNativeAndroid });
  const stores: SessionStores = {
    host,
    rows,
    schema,
    views,
    display,
    paging: createPagingStore({ ...snapshot?.rowPage, limit }),
    edit,
    selection: createSelectionStore(),
    comments: createCommentStore(),
    panels: createPanelStore(),
    templates: createTemplateStore(),
  };
  const hiddenRows = createHiddenRows({
    ...stores,
    ...{ inUse, newRows, notify },
    findTrashedRows: services.findTrashedRows,
    // `actions` is declared further down, so this may run only after setup. A call while the
    // session is still being built would throw.
    openRow: (row) => actions.openRow(undefined, row),
  });
  const context = { ...stores, inUse, hiddenRows, databaseId, notify };

  const loader = createSchemaLoader({ ...context, operations: () => host.getState().operations });
  const patches = createViewPatches({ store: views, updateView: services.views.updateView, notify });
  const viewList = createViewList({
    databaseId,
    store: views,
    service: services.views,
    patches,
    databaseExists: () => services.databaseExists(databaseId),
    schema: () => schema.getState().properties,
    loadedSchema: loader.loadedSchema,
    notify,
  });
  const queries = createRowQueries({
    ...context,
    limit,
    isNativeAndroid,
    queryRows: services.rows.queryRows,
    // The live feed tells of a trashed row, but not while its connection is down.
    onRowsMissing: (rowIds) =>
      services.findTrashedRows(rowIds).then(
        (trashedIds) => {
          for (const rowId of trashedIds) dispatchDatabaseRowSync({ type: 'row-trashed', databaseId, rowId });
        },
        (error: unknown) => logger.warn('[NotionDatabase] It is unknown which rows are in the trash:', error),
      ),
  });
  // Callers outside get the wrapped actions, and so does the `openRow` callback of the hidden rows
  // above.
  const actions = withLock(
    createActions({ ...context, ...loader, newRows, queries, patches, viewList, services }),
    context,
  );

  // One set serves several stores: a change in rows, schema, views, edit, selection or comments
  // calls each listener, and so does the minute timer.
  const listeners = new Set<() => void>();
  const notifyListeners = () => {
    for (const listener of listeners) listener();
  };
  // Empty before `start` and again after `stop`, so a second `stop` has nothing left to run. Call
  // `start` once per `stop`, because it replaces this list and the earlier functions would be
  // lost.
  let stops: Array<() => void> = [];

  return {
    session: {
      ...stores,
      databaseId,
      viewList,
      hiddenRows,
      actions,
      // A function subscribed twice is held once, so the first unsubscribe removes it.
      subscribe: (listener) => {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
      editInputRef: { current: null },
      scrolled: place?.scrolled ?? new Map(),
    },

    start() {
      const refreshMs = isDesktopShell() ? REFRESH_MS.desktop : REFRESH_MS.elsewhere;
      const { selection, comments } = stores;
      const cellComments = watchCellComments({ ...context, countOpenThreads: services.countOpenThreads });
      const { readAgain, stop: stopRefreshing } = keepRowsCurrent({
        // A function, so the pause can follow the number of loaded rows. 2500 rows count as three
        // steps: 15 seconds on the desktop, 45 elsewhere. The minimum of one keeps an empty
        // database from a pause of zero.
        intervalMs: () => refreshMs * Math.max(1, Math.ceil(rows.getState().order.length / ROWS_PER_PAUSE)),
        refreshRows: async (reason) => {
          // The live feed tells of changed views, unless the window has missed something.
          if (reason !== 'periodic') void viewList.refresh();
          // The three reads run together, and comments are recounted after all have succeeded. If
          // one fails, the recount is skipped and the error goes to the caller.
          await Promise.all([
            queries.refreshLoadedRows(),
            loader.loadDatabaseProperties(),
            services.refreshSettings(databaseId),
          ]);
          cellComments.recount();
        },
      });
      // Whatever is connected here must leave its stop function in this list, or it would go on
      // after the database is left.
      stops = [
        stopRefreshing,
        retainRowsOnClose(databaseId, { rows, newRows }),
        listenToRowSync({
          ...context,
          refreshRows: queries.refreshLoadedRows,
          reloadSettings: () => void Promise.all([loader.loadDatabaseProperties(), viewList.refresh()]),
          showProperty: actions.showProperty,
          readAgain,
        }),
        showUnsavedCells(rows),
        follow(),
        inUse.watch(),
        followEditedRow(stores),
        keepSelectionCurrent(stores.selection, rows),
        ...[rows, schema, views, edit, selection, comments].map((store) => store.subscribe(notifyListeners)),
        onEachMinute(notifyListeners),
        resetPageOnQueryChange(views),
        keepComputedValuesCurrent({ ...context, refreshRows: queries.refreshLoadedRows }),
        queries.stop,
        cellComments.stop,
      ];
      // The first loads come after the listeners are connected, so that no change they make to the
      // stores is missed. None is awaited, so `start` returns at once.
      void loader.loadDatabaseProperties();
      void viewList.load();
      void services.refreshSettings(databaseId);
      queries.start();
    },

    stop() {
      // The open cell is closed while the subscriptions still stand, so that those following the
      // edit store learn of it.
      edit.setState({ cell: null });
      for (const stop of stops) stop();
      stops = [];
    },
  };
}
