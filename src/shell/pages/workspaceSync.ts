import { registerAccountCache } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import { resolveApiBaseUrl } from '../../core/config';
import { logger } from '../../core/logger';
import { asRecord, nonEmptyText } from '../../data/jsonRecord';
import { transformBlockToPage } from '../../data/pageRecords';
import type { BlockRecord, JsonRecord, PageRecord } from '../../data/records';
import { isTemplatePage } from '../../data/titles';
import {
  fetchWorkspaceData,
  startWorkspaceSyncFallback,
  subscribeWorkspaceChanges,
  type WorkspaceChangeEvent,
} from '../../data/workspaceDataService';
import {
  clearAllDatabaseSnapshots,
  clearDatabaseSnapshot,
  dispatchRowInserted,
  dispatchRowPropertiesUpdated,
} from '../../database/engine/rowSync';
import { isPageFavorite, isPageGone } from './pageMarks';
import { findPage, pageStore, putPage, setPages } from './pageStore';
import { receivePages } from './receivedPages';

export const PAGES_FAILED = 'Could not load your pages. Check your connection and try again.';
const REFRESH_DELAY_MS = 150;
const CHANGES_DELAY_MS = 50;

/** Grows with each account, so that answers for the one before are dropped. */
let account = 0;
let timer: ReturnType<typeof setTimeout> | undefined;
let quietUntil = 0;

registerAccountCache(() => {
  account += 1;
  clearTimeout(timer);
  clearTimeout(changesTimer);
  changesTimer = undefined;
  changes.clear();
  quietUntil = 0;
  clearAllDatabaseSnapshots();
});

/** Loads the whole workspace again and takes over what is new. Never rejects: the status says what failed. */
export async function refreshWorkspace(): Promise<void> {
  const asked = account;
  if (pageStore.getState().pages.length === 0) pageStore.setState({ isLoading: true });
  const { pages, teamspaces, errors } = await fetchWorkspaceData({ force: true });
  if (asked !== account) {
    logger.info('[refreshWorkspace] Ignoring the workspace of the previous account.');
    return;
  }
  const hasFailed = errors.some(({ source }) => source === 'pages');
  if (!hasFailed) {
    const { pages: before, byId } = pageStore.getState();
    setPages(receivePages(before, byId, pages));
  }
  pageStore.setState({ teamspaces, isLoading: false, error: hasFailed ? PAGES_FAILED : null });
}

/** Keeps refreshes that nobody asked for away for a while. They are made up for afterwards. */
export function waitWithRefreshes(milliseconds: number): void {
  quietUntil = Math.max(quietUntil, Date.now() + milliseconds);
}

/** One refresh for many changes: a moment after the last of them. */
export function refreshSoon(): void {
  clearTimeout(timer);
  timer = setTimeout(
    () => {
      if (Date.now() < quietUntil) refreshSoon();
      else void refreshWorkspace();
    },
    Math.max(REFRESH_DELAY_MS, quietUntil - Date.now()),
  );
}

/** The row that a change is about; the feeds send an empty one where there is none. */
function changedRow(change: WorkspaceChangeEvent): JsonRecord | null {
  const rows = [change.new, change.record, change.old, change.old_record];
  return rows.find((row) => row && Object.keys(row).length > 0) ?? null;
}

/** Open database views follow changed rows at once. */
function tellDatabaseViews(eventType: WorkspaceChangeEvent['eventType'], row: JsonRecord): void {
  const databaseId = nonEmptyText(row.database_id) ?? nonEmptyText(row.parent_id);
  const rowId = nonEmptyText(row.id);
  if (row.type !== 'database_row' || !databaseId || !rowId || eventType === 'DELETE') return;
  clearDatabaseSnapshot(databaseId);
  if (eventType === 'INSERT') dispatchRowInserted(databaseId, toPage(row));
  else dispatchRowPropertiesUpdated(databaseId, rowId, asRecord(row.properties));
}

/** A row of the change feed as a listed page: neither text nor the history of versions, as in a list from the server. */
function toPage(row: JsonRecord): PageRecord {
  const properties = asRecord(row.properties);
  const { version_history, ...metadata } = asRecord(properties.metadata);
  const listed = version_history ? { ...row, properties: { ...properties, metadata } } : row;
  // The feed sends whole rows of the table.
  const { content: _content, ...page } = transformBlockToPage(listed as unknown as BlockRecord);
  return page;
}

const PLACE = ['parent_id', 'teamspace_id', 'position'] as const;

const changes = new Map<string, PageRecord>();
let changesTimer: ReturnType<typeof setTimeout> | undefined;

/** Lays changed pages over the held ones, all at once: each pass costs as much as the list is long. */
function applyChanges(): void {
  const { pages, byId, selectedPage } = pageStore.getState();
  const received = [...changes.values()];
  changes.clear();
  const held = received.flatMap(({ id }) => byId.get(id) ?? (selectedPage?.id === id ? selectedPage : []));
  const merged = new Map(receivePages(held, byId, received).map((page) => [page.id, page]));
  setPages(pages.map((page) => merged.get(page.id) ?? page));
  const selected = merged.get(selectedPage?.id ?? '');
  if (selected) putPage(selected);
}

/**
 * Takes a change over without loading the workspace again. Most changes are saves of a page that is listed, often one's
 * own; with thousands of pages a load for each of them would be felt in the writing.
 */
function takeOver({ eventType }: WorkspaceChangeEvent, row: JsonRecord): boolean {
  const held = findPage(nonEmptyText(row.id));
  if (!held) return row.type === 'database_row' && !isPageFavorite(toPage(row));
  if (eventType !== 'UPDATE' || held.type !== row.type) return false;
  const page = toPage(row);
  if (isPageGone(page) || isTemplatePage(page)) return false;
  changes.set(page.id, page);
  changesTimer ??= setTimeout(() => {
    changesTimer = undefined;
    applyChanges();
  }, CHANGES_DELAY_MS);
  // A page that came from elsewhere may change which pages a section shows.
  return PLACE.every((key) => held[key] === page[key]);
}

const PAGE_TYPES = new Set<unknown>(['page', 'database', 'database_row']);

export function receiveChange(change: WorkspaceChangeEvent): void {
  const row = change.table === 'blocks' ? changedRow(change) : null;
  if (!row) {
    refreshSoon();
    return;
  }
  const isPage = PAGE_TYPES.has(row.type);
  // Blocks inside a page are the editor's business.
  if (!isPage && row.parent_id) return;
  if (isPage) tellDatabaseViews(change.eventType, row);
  if (!isPage || !takeOver(change, row)) refreshSoon();
}

/** Loads the workspace and keeps it up to date until the returned function is called. */
export function startWorkspaceSync(userId: string): () => void {
  const unsubscribe = subscribeWorkspaceChanges({
    apiOrigin: resolveApiBaseUrl(),
    getAccessToken: async () => {
      const { data } = await BackendClient.auth.getSession({ refreshIfNeeded: true });
      return data.session?.access_token ?? '';
    },
    logger,
    onPayload: receiveChange,
    platformClient: BackendClient,
    userId,
  });
  const stopFallback = startWorkspaceSyncFallback({
    user: { id: userId },
    fetchWorkspace: async () => refreshSoon(),
    logger,
  });
  void refreshWorkspace();
  return () => {
    unsubscribe();
    stopFallback?.();
    clearTimeout(timer);
  };
}
