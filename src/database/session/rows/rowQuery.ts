import { dequal } from 'dequal';
import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { DatabaseQuery, DatabaseQueryResult } from '../../../data/databases/databaseRows';
import type { DatabaseRow, DatabaseSnapshot, FilterTree } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { logger } from '../../../shared/logger';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { needsAllRows, shownGroups, showsAllRows } from '../../engine/layouts/layouts';
import { compileFilter, mergeViewFilters, normalizeFilterTree } from '../../engine/query/filter';
import { MAX_AUTO_LOADED_ROWS, MAX_ROWS_PER_REQUEST } from '../../engine/query/pagination';
import { databaseSnapshotCache } from '../../engine/rows/rowSync';
import { databaseSetting, isHomeDatabase } from '../databaseBlock';
import type { HostStore } from '../stores/hostStore';
import type { PagingStore } from '../stores/pagingStore';
import type { RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';
import type { HiddenRows } from './hiddenRows';
import type { RowsInUse } from './rowsInUse';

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
  inUse,
  queryRows,
  onRowsMissing,
  hiddenRows,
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
  inUse: RowsInUse;
  /** Somebody works in the view, and an answer lacks rows that are shown. */
  onRowsMissing: (rowIds: readonly string[]) => void;
  hiddenRows: HiddenRows;
  queryRows: (query: DatabaseQuery) => Promise<DatabaseQueryResult>;
  notify: Notifications['showNotification'];
}): RowQueries {
  let requests = 0;
  let refreshesInFlight = 0;
  let lastQuery: ViewQuery | null = null;
  /** The query that the loaded rows and the cursor belong to. */
  let loadedQuery: ViewQuery | null = null;
  /** How many rows the server has answered with. */
  let answeredCount = 0;
  /** The newest order, for as long as somebody works in the view. */
  let waiting: { answer: readonly DatabaseRow[]; askedAt: number; isSorted: boolean; hasMore: boolean } | null = null;
  let lastViewId: string | null = null;
  let loadingRest: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopListening: (() => void) | null = null;

  function currentQuery(): ViewQuery {
    const view = currentViewOf(views.getState());
    return {
      scope: isHomeDatabase(host.getState()) ? 'workspace' : 'database',
      databaseId,
      search: views.getState().search,
      filters: mergedFilter(host, views),
      sorts: view?.query?.sorts ?? [],
      groups: [...shownGroups(view)],
    };
  }

  /** The new rows of the page whose places are behind the loaded rows. The page goes on showing them. */
  function findLaterIds(): string[] {
    const { search, filters } = currentQuery();
    const isFound = compileFilter(filters, schema.getState().properties, ON_DEVICE);
    return views.getState().addedIds.filter((id) => {
      const row = rows.getRow(id);
      return row && !search && isFound?.(row) !== false;
    });
  }

  function takeOrder(): void {
    if (!waiting) return;
    const { answer, hasMore, ...options } = waiting;
    waiting = null;
    const keptIds = hasMore ? findLaterIds() : [];
    hiddenRows.look(options.askedAt, () => rows.receive(answer, { ...options, keptIds }));
  }

  /** Shows the new rows below the one that somebody works in. */
  function takeNewRows(): void {
    const usedId = inUse.findId();
    if (waiting && usedId) rows.receiveInPlace(waiting.answer, { askedAt: waiting.askedAt, belowId: usedId });
    inUse.whenFree(takeOrder);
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

    loadedQuery = wanted;
    const isSorted = [wanted.sorts, wanted.groups].some((list) => list?.length);
    if (cursor === null) {
      answeredCount = gathered.length;
      waiting = { answer: gathered, askedAt, isSorted, hasMore: answer.pageInfo.hasMore };
      if (inUse.isPressed()) rows.receiveInPlace(gathered, { askedAt });
      inUse.whenLifted(takeNewRows);
      const answered = new Set(gathered.map(({ id }) => id));
      const missingIds = inUse.isHeld() ? rows.getState().order.filter((id) => !answered.has(id)) : [];
      if (missingIds.length > 0) onRowsMissing(missingIds);
    } else {
      answeredCount += gathered.length;
      const { order, rows: held } = rows.getState();
      const answered = new Set(gathered.map(({ id }) => id));
      // A row that was added here stands below the others only until its own place is loaded.
      const isPlaced = gathered.some(({ id }) => held.has(id));
      const above = waiting?.answer ?? order.flatMap((id) => (answered.has(id) ? [] : (held.get(id) ?? [])));
      rows.receive(gathered, { askedAt, append: true, isSorted });
      if (waiting || isPlaced) {
        waiting = { askedAt, isSorted, ...waiting, answer: [...above, ...gathered], hasMore: answer.pageInfo.hasMore };
        inUse.whenFree(takeOrder);
      }
    }
    const { order, rows: held } = rows.getState();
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
  function reloadCount(): number {
    const count = paging.getState().hasMore ? answeredCount : loadedCount();
    return Math.max(1, Math.ceil(count / limit)) * limit;
  }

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
    waiting = null;
    clearTimeout(timer);
    if (isFirst) void queryNow();
    else timer = setTimeout(() => void queryNow(), QUERY_DELAY_MS);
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
