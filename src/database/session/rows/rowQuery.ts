import { dequal } from 'dequal';
import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { DatabaseQuery, DatabaseQueryResult } from '../../../data/databases/databaseRows';
import type { DatabaseRow, DatabaseSnapshot, FilterTree } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { logger } from '../../../shared/logger';
import { mergeViewFilters, normalizeFilterTree } from '../../engine/query/filter';
import { databaseSnapshotCache } from '../../engine/rows/rowSync';
import { databaseSetting, isHomeDatabase } from '../databaseBlock';
import type { EditStore } from '../stores/editStore';
import type { HostStore } from '../stores/hostStore';
import type { PagingStore } from '../stores/pagingStore';
import type { RowStore } from '../stores/rowStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';

const QUERY_DELAY_MS = 150;

export interface RowQueries {
  /** From now on the rows follow the view: its filter, sorts and groups, and the search. */
  start(): void;
  stop(): void;
  loadMoreRows(): Promise<void>;
  /** Asks again for as many rows as are loaded. */
  refreshLoadedRows(): Promise<void>;
  /** Every row of the view, also those not loaded yet. */
  loadAllRows(): Promise<void>;
}

type ViewQuery = Omit<DatabaseQuery, 'cursor' | 'timezoneOffsetMinutes'>;

function mergedFilter(host: HostStore, views: ViewStore): FilterTree {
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
  rows,
  paging,
  views,
  host,
  edit,
  queryRows,
  notify,
}: {
  databaseId: string;
  limit: number;
  rows: RowStore;
  paging: PagingStore;
  views: ViewStore;
  host: HostStore;
  edit: EditStore;
  queryRows: (query: DatabaseQuery) => Promise<DatabaseQueryResult>;
  notify: Notifications['showNotification'];
}): RowQueries {
  let requests = 0;
  let lastQuery: ViewQuery | null = null;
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
      limit,
    };
  }

  async function runRowQuery({
    cursor = null,
    append = false,
    pages = 1,
  }: {
    cursor?: string | null;
    append?: boolean;
    pages?: number;
  } = {}): Promise<void> {
    requests += 1;
    const request = requests;
    const askedAt = rows.now();
    const wanted = currentQuery();
    lastQuery = wanted;
    const gathered: DatabaseRow[] = [];
    let next = cursor;
    let answer: DatabaseQueryResult;
    let fetched = 0;
    do {
      answer = await queryRows({ ...wanted, timezoneOffsetMinutes: new Date().getTimezoneOffset(), cursor: next });
      if (request !== requests) return;
      for (const row of answer.rows) gathered.push(row);
      next = answer.pageInfo.endCursor;
      fetched += 1;
    } while (fetched < pages && answer.pageInfo.hasMore && next);

    const { cell, draft } = edit.getState();
    rows.receive(gathered, { askedAt, append, keepId: (draft ?? cell)?.rowId });
    const { order } = rows.getState();
    const info = { ...answer.pageInfo, totalLoaded: order.length };
    paging.setState({ ...info, hasAnswer: true });
    const held = rows.getState().rows;
    keepSnapshot(databaseId, { rows: order.flatMap((id) => held.get(id) ?? []), rowPage: info });
  }

  async function queryNow(): Promise<void> {
    try {
      await runRowQuery();
    } catch (error) {
      logger.error('Error querying database rows:', error);
      notify({ message: errorText(error, 'Failed to query database rows.'), type: 'error' });
    }
  }

  /** The first query is sent at once; later ones are debounced. */
  function follow(): void {
    if (views.getState().isLoading && views.getState().views.length === 0) return;
    if (lastQuery && dequal(lastQuery, currentQuery())) return;
    const isFirst = lastQuery === null;
    lastQuery = currentQuery();
    clearTimeout(timer);
    if (isFirst) void queryNow();
    else timer = setTimeout(() => void queryNow(), QUERY_DELAY_MS);
  }

  const queries: RowQueries = {
    start() {
      if (stopListening) return;
      const stops = [views.subscribe(follow), host.subscribe(follow)];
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

    async loadMoreRows() {
      const { hasMore, endCursor, isLoadingMore } = paging.getState();
      if (!hasMore || !endCursor || isLoadingMore) return;
      paging.setState({ isLoadingMore: true });
      try {
        await runRowQuery({ cursor: endCursor, append: true });
      } catch (error) {
        logger.error('Error loading more rows:', error);
        notify({ message: errorText(error, 'Failed to load more database rows.'), type: 'error' });
      } finally {
        paging.setState({ isLoadingMore: false });
      }
    },

    async refreshLoadedRows() {
      if (paging.getState().isLoadingMore || !stopListening) return;
      await runRowQuery({ pages: Math.max(1, Math.ceil(rows.getState().order.length / limit)) });
    },

    async loadAllRows() {
      // A refresh meanwhile would start over.
      paging.setState({ isLoadingMore: true });
      try {
        while (paging.getState().hasMore && paging.getState().endCursor) {
          const before = paging.getState().endCursor;
          await runRowQuery({ cursor: before, append: true });
          if (paging.getState().endCursor === before) throw new Error('The remaining rows could not be loaded.');
        }
      } finally {
        paging.setState({ isLoadingMore: false });
      }
    },
  };
  return queries;
}
