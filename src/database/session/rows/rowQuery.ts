import { dequal } from 'dequal';
import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { DatabaseQuery, DatabaseQueryResult } from '../../../data/databases/databaseRows';
import type { DatabaseRow, DatabaseSnapshot, FilterTree } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { logger } from '../../../shared/logger';
import { compileFilter, filteredPropertyIds, mergeViewFilters, normalizeFilterTree } from '../../engine/query/filter';
import { MAX_AUTO_LOADED_ROWS, MAX_ROWS_PER_REQUEST, needsAllRows, showsAllRows } from '../../engine/query/pagination';
import { databaseSnapshotCache } from '../../engine/rows/rowSync';
import { databaseSetting, isHomeDatabase } from '../databaseBlock';
import type { DisplayStore } from '../stores/displayStore';
import type { EditStore } from '../stores/editStore';
import type { HostStore } from '../stores/hostStore';
import type { PagingStore } from '../stores/pagingStore';
import type { RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';
import { createRowPins, mustStayPut, noteMovedRows } from './rowPins';

const QUERY_DELAY_MS = 150;

export interface RowQueries {
  /** From now on the rows follow the view: its filter, sorts and groups, and the search. */
  start(): void;
  stop(): void;
  loadMoreRows(): Promise<void>;
  /** Asks again after a query has failed. */
  retryRows(): Promise<void>;
  /** Asks again for as many rows as are loaded. */
  refreshLoadedRows(): Promise<void>;
  /** Leaves a new row in sight until the focus moves on, whether or not the filter lets it through. */
  keepNewRow(rowId: string): void;
  /** Every row of the view, also those not loaded yet. */
  loadAllRows(): Promise<void>;
}

type ViewQuery = Omit<DatabaseQuery, 'cursor' | 'limit' | 'timezoneOffsetMinutes'>;

export function mergedFilter(host: HostStore, views: ViewStore): FilterTree {
  return normalizeFilterTree(
    mergeViewFilters({
      viewFilter: currentViewOf(views.getState())?.query?.filter,
      defaultFilter: databaseSetting(host.getState(), 'default_filter') ?? [],
    }),
  );
}

/** Merges changes into the cached snapshot of a database. */
export function keepSnapshot(databaseId: string, changes: DatabaseSnapshot): void {
  databaseSnapshotCache.set(databaseId, { ...databaseSnapshotCache.get(databaseId), ...changes });
}

/** Asks the server for the rows of a view. Responses may come in any order: only the newest request counts. */
export function createRowQueries({
  databaseId,
  limit,
  isNativeAndroid,
  rows,
  paging,
  views,
  host,
  schema,
  edit,
  display,
  queryRows,
  onEditedRowMissing,
  notify,
}: {
  databaseId: string;
  limit: number;
  isNativeAndroid: boolean;
  rows: RowStore;
  paging: PagingStore;
  views: ViewStore;
  host: HostStore;
  schema: SchemaStore;
  edit: EditStore;
  display: DisplayStore;
  onEditedRowMissing: (rowId: string) => void;
  queryRows: (query: DatabaseQuery) => Promise<DatabaseQueryResult>;
  notify: Notifications['showNotification'];
}): RowQueries {
  const pins = createRowPins({ rows, edit, display, placesRows, isPlaced });
  let requests = 0;
  let refreshesInFlight = 0;
  let lastQuery: ViewQuery | null = null;
  /** The query that the loaded rows and the cursor belong to. */
  let loadedQuery: ViewQuery | null = null;
  /** Rows that are shown although their place is beyond the loaded ones. */
  let keptCount = 0;
  let lastViewId: string | null = null;
  /** Since when rows wait for their new places. */
  let dueAt = Number.POSITIVE_INFINITY;
  let loadingRest: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopListening: (() => void) | null = null;

  function currentQuery(): ViewQuery {
    const { query } = currentViewOf(views.getState()) ?? {};
    return {
      scope: isHomeDatabase(host.getState()) ? 'workspace' : 'database',
      databaseId,
      search: views.getState().search,
      filters: mergedFilter(host, views),
      sorts: query?.sorts ?? [],
      groups: query?.groups ?? [],
    };
  }

  /** Whether a row's values decide where it stands, or whether it is shown. */
  function placesRows(): boolean {
    const { search, sorts, filters } = currentQuery();
    return Boolean(search || sorts?.length) || filteredPropertyIds(filters).length > 0;
  }

  function isPlaced(rowId: string): boolean {
    const { search, sorts, groups, filters } = currentQuery();
    if (search || sorts?.length || groups?.length) return true;
    const row = rows.getRow(rowId);
    return row !== undefined && compileFilter(filters, schema.getState().properties)?.(row) === false;
  }

  function mustWait(): boolean {
    dueAt = Math.min(dueAt, performance.now());
    return mustStayPut(dueAt);
  }

  const loadedCount = () => rows.getState().order.length;
  const wantsAllRows = () => !isNativeAndroid && needsAllRows(currentViewOf(views.getState()));

  /** Fetches `count` rows in as few requests as the server allows; false when a newer query took over. */
  async function runRowQuery({ cursor = null, count = limit }: { cursor?: string | null; count?: number } = {}) {
    requests += 1;
    const request = requests;
    const askedAt = rows.now();
    const wanted = currentQuery();
    lastQuery = wanted;
    const gathered: DatabaseRow[] = [];
    let next = cursor;
    let answer: DatabaseQueryResult;
    do {
      try {
        answer = await queryRows({
          ...wanted,
          limit: Math.min(count - gathered.length, MAX_ROWS_PER_REQUEST),
          timezoneOffsetMinutes: new Date().getTimezoneOffset(),
          cursor: next,
        });
      } catch (error) {
        if (request !== requests) return false;
        paging.setState({ hasFailed: true });
        throw error;
      }
      if (request !== requests) return false;
      for (const row of answer.rows) gathered.push(row);
      next = answer.pageInfo.endCursor;
    } while (gathered.length < count && answer.rows.length > 0 && answer.pageInfo.hasMore && next);

    const keepId = edit.getState().draft?.rowId ?? pins.findUsedId();
    const isRefresh = cursor === null && dequal(loadedQuery, wanted);
    loadedQuery = wanted;
    const pinnedIds = isRefresh ? pins.pinnedIds(gathered.map(({ id }) => id)) : [];
    const isSorted = [wanted.sorts, wanted.groups].some((list) => list?.length);
    const stayPut = isRefresh && mustWait();
    const { order: earlier } = rows.getState();
    rows.receive(gathered, { askedAt, append: cursor !== null, keepId, pinnedIds, isSorted, stayPut });
    if (isRefresh && !dequal(earlier, rows.getState().order)) noteMovedRows();
    const isInPlace = () => rows.getState().order.every((id, index) => id === gathered[index]?.id);
    if (stayPut && !isInPlace()) refreshSoon();
    else dueAt = Number.POSITIVE_INFINITY;
    if (isRefresh && keepId && !gathered.some(({ id }) => id === keepId)) onEditedRowMissing(keepId);
    const { order, rows: held } = rows.getState();
    if (cursor === null) keptCount = answer.pageInfo.hasMore ? Math.max(0, order.length - gathered.length) : 0;
    const info = { ...answer.pageInfo, limit, totalLoaded: order.length };
    paging.setState({ ...info, hasAnswer: true, hasFailed: false, isOutdated: !dequal(wanted, currentQuery()) });
    keepSnapshot(databaseId, { rows: order.flatMap((id) => held.get(id) ?? []), rowPage: info });
    return true;
  }

  async function appendRows(count: number): Promise<void> {
    const cursor = paging.getState().endCursor;
    const isApplied = await runRowQuery({ cursor, count });
    if (isApplied && paging.getState().endCursor === cursor) throw new Error('The remaining rows could not be loaded.');
  }

  function canAppend(): boolean {
    const { hasMore, endCursor } = paging.getState();
    return hasMore && endCursor !== null && stopListening !== null && dequal(loadedQuery, currentQuery());
  }

  function reportLoadFailure(error: unknown): void {
    logger.error('Error loading more rows:', error);
    notify({ message: errorText(error, 'Failed to load more database rows.'), type: 'error' });
  }

  /** Completes the rows of a view that counts or places them. */
  function loadRest(): void {
    const isIncomplete = () => wantsAllRows() && canAppend() && loadedCount() < MAX_AUTO_LOADED_ROWS;
    if (paging.getState().isLoadingMore || !isIncomplete()) return;
    paging.setState({ isLoadingMore: true, isLoadingRest: true });
    const load = async () => {
      while (isIncomplete()) await appendRows(Math.min(MAX_ROWS_PER_REQUEST, MAX_AUTO_LOADED_ROWS - loadedCount()));
    };
    loadingRest = load()
      .catch(reportLoadFailure)
      .finally(() => paging.setState({ isLoadingMore: false, isLoadingRest: false }));
  }

  /** As many rows as are loaded, in whole pages. */
  const reloadCount = () => Math.max(1, Math.ceil((loadedCount() - keptCount) / limit)) * limit;

  async function queryNow(): Promise<void> {
    try {
      // A chart that is already complete must not fall back to its first page in between.
      const isComplete = wantsAllRows() && showsAllRows(currentViewOf(views.getState()));
      if (await runRowQuery({ count: isComplete ? reloadCount() : limit })) loadRest();
    } catch (error) {
      logger.error('Error querying database rows:', error);
      notify({ message: errorText(error, 'Failed to query database rows.'), type: 'error' });
    }
  }

  /** The first query of a view is sent at once; changes to it are debounced. */
  function follow(): void {
    const { isLoading, views: list, currentViewId } = views.getState();
    if (isLoading && list.length === 0) return;
    const isFirst = lastQuery === null || currentViewId !== lastViewId;
    lastViewId = currentViewId;
    if (lastQuery && dequal(lastQuery, currentQuery())) {
      loadRest();
      return;
    }
    if (lastQuery) paging.setState({ isOutdated: true, hasFailed: false });
    lastQuery = currentQuery();
    loadedQuery = null;
    pins.clear();
    clearTimeout(timer);
    if (isFirst) void queryNow();
    else timer = setTimeout(() => void queryNow(), QUERY_DELAY_MS);
  }

  function refreshSoon(): void {
    const refresh = () =>
      queries.refreshLoadedRows().catch((error: unknown) => logger.error('Error refreshing database rows:', error));
    // A query that is about to be sent does it as well.
    if (!dequal(loadedQuery, currentQuery())) return;
    clearTimeout(timer);
    timer = setTimeout(() => void (mustWait() ? refreshSoon() : refresh()), QUERY_DELAY_MS);
  }

  /** Loads the first page anew when all loaded rows were removed and the server has others. */
  function replaceRemovedRows(): void {
    if (loadedCount() > 0 || paging.getState().isLoadingMore || !canAppend()) return;
    paging.setState({ hasAnswer: false });
    void queries.retryRows();
  }

  const queries: RowQueries = {
    start() {
      if (stopListening) return;
      const stops = [
        views.subscribe(follow),
        host.subscribe(follow),
        pins.watch(() => {
          // The row that was just left has not waited yet: rows ticked off quickly, one by one, go together at the end.
          dueAt = Number.POSITIVE_INFINITY;
          refreshSoon();
        }),
        rows.subscribe(({ order }, before) => {
          // An answer without rows also says, in the same turn, whether there are more.
          if (order.length === 0 && before.order.length > 0) queueMicrotask(replaceRemovedRows);
        }),
      ];
      stopListening = () => stops.forEach((stop) => void stop());
      follow();
    },

    stop() {
      clearTimeout(timer);
      stopListening?.();
      stopListening = null;
      requests += 1;
      lastQuery = null;
    },

    keepNewRow: pins.add,

    retryRows() {
      paging.setState({ hasFailed: false });
      return queryNow();
    },

    async loadMoreRows() {
      if (!canAppend() || paging.getState().isLoadingMore) return;
      paging.setState({ isLoadingMore: true });
      try {
        await appendRows(limit);
      } catch (error) {
        reportLoadFailure(error);
        return;
      } finally {
        paging.setState({ isLoadingMore: false });
      }
      loadRest();
    },

    async refreshLoadedRows() {
      if (paging.getState().isLoadingMore || !stopListening) return;
      refreshesInFlight += 1;
      try {
        if (await runRowQuery({ count: reloadCount() })) loadRest();
      } finally {
        refreshesInFlight -= 1;
      }
    },

    async loadAllRows() {
      await loadingRest;
      // A refresh meanwhile would start over.
      paging.setState({ isLoadingMore: true });
      try {
        // What is shown may be about to change, as after a CSV merge or a change of the filter.
        const isChanging = refreshesInFlight > 0 || !dequal(loadedQuery, currentQuery());
        if (isChanging || (paging.getState().hasMore && !canAppend())) {
          clearTimeout(timer);
          await runRowQuery();
        }
        while (canAppend()) await appendRows(MAX_ROWS_PER_REQUEST);
        if (paging.getState().hasMore) throw new Error('The remaining rows could not be loaded.');
      } finally {
        paging.setState({ isLoadingMore: false });
      }
    },
  };
  return queries;
}
