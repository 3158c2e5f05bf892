import { registerAccountCache, watchAccount } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import { areLiveChangesPaused, deliverLiveChange } from '../../core/backend/liveChanges';
import { reportMissedChanges } from '../../core/backend/missedChanges';
import { resolveApiBaseUrl } from '../../core/config';
import { invalidateSchemaCaches } from '../../data/databases/schemaChanges';
import {
  dispatchDatabaseRowSync,
  dispatchRowInserted,
  dispatchRowPropertiesUpdated,
} from '../../data/live/rowSyncEvents';
import { reportSavedPage } from '../../data/live/savedPages';
import { fetchWorkspaceData } from '../../data/live/workspaceDataService';
import {
  startWorkspaceSyncFallback,
  subscribeWorkspaceChanges,
  type WorkspaceChangeEvent,
} from '../../data/live/workspaceFeed';
import { findDocument } from '../../data/pages/openPages';
import { getAllPages } from '../../data/pages/pageList';
import { isAnythingTrashed, refreshTrashStateSoon } from '../../data/pages/trashState';
import { clearAllDatabaseSnapshots, clearDatabaseSnapshot } from '../../database/engine/rows/rowSync';
import { asRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { toListedPage } from '../../shared/pageRecords';
import type { BlockRecord, JsonRecord, PageRecord } from '../../shared/records';
import { isTemplatePage } from '../../shared/titles';
import { isHomeDatabase } from './homeDatabase';
import { isPageFavorite, isPageGone } from './pageMarks';
import { collectDescendantIds, insertByPosition } from './pageOrder';
import { findPage, pageStore, setPages, upsertPageInList } from './pageStore';
import { receivePages, withLaterChanges } from './receivedPages';

export const PAGES_FAILED = 'Could not load your pages. Check your connection and try again.';
const REFRESH_DELAY_MS = 150;
const CHANGES_DELAY_MS = 50;
/** An import makes thousands of pages and rows, dozens a second. They show as they come; one reload follows at the end. */
const BURST_PER_SECOND = 20;
const BURST_QUIET_MS = 5000;

let timer: ReturnType<typeof setTimeout> | undefined;
let quietUntil = 0;

registerAccountCache(() => {
  clearTimeout(timer);
  clearTimeout(changesTimer);
  changesTimer = undefined;
  changes.clear();
  quietUntil = 0;
  clearAllDatabaseSnapshots();
});

/** Reloads the whole workspace and merges what is new. Never rejects: the status says what failed. */
export async function refreshWorkspace(): Promise<void> {
  const hasLeftAccount = watchAccount();
  const { pages: atStart } = pageStore.getState();
  if (atStart.length === 0) pageStore.setState({ isLoading: true });
  const { pages, teamspaces, errors } = await fetchWorkspaceData({ force: true });
  if (hasLeftAccount()) {
    logger.info('[refreshWorkspace] Ignoring the workspace of the previous account.');
    return;
  }
  const hasFailed = errors.some(({ source }) => source === 'pages');
  if (!hasFailed) {
    // The list shows open pages as their documents have them.
    for (const page of pages) findDocument(page.id)?.receiveFields(page);
    const { pages: before, byId } = pageStore.getState();
    setPages(receivePages(before, byId, withLaterChanges(pages, atStart, before)));
  }
  if (!errors.some(({ source }) => source === 'teamspaces')) {
    pageStore.setState({ teamspaces, lacksTeamspaces: false });
  }
  pageStore.setState({ isLoading: false, error: hasFailed ? PAGES_FAILED : null });
}

/** Postpones background refreshes for a while; they run afterward. */
export function postponeRefreshes(milliseconds: number): void {
  quietUntil = Math.max(quietUntil, Date.now() + milliseconds);
}

/** Debounces the refresh: one for a burst of changes. */
function refreshSoon(): void {
  clearTimeout(timer);
  timer = setTimeout(
    () => {
      if (Date.now() < quietUntil || areLiveChangesPaused()) refreshSoon();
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
function notifyDatabaseViews(eventType: WorkspaceChangeEvent['eventType'], row: JsonRecord): void {
  const databaseId = nonEmptyText(row.database_id) ?? nonEmptyText(row.parent_id);
  const rowId = nonEmptyText(row.id);
  if (row.type === 'database' && rowId && eventType === 'UPDATE' && row.properties) {
    dispatchDatabaseRowSync({ type: 'database-updated', databaseId: rowId, properties: asRecord(row.properties) });
  }
  if (row.type !== 'database_row' || !databaseId || !rowId || eventType === 'DELETE') return;
  clearDatabaseSnapshot(databaseId);
  if (eventType === 'INSERT') dispatchRowInserted(databaseId, toPage(row));
  else if (row.in_trash === true) dispatchDatabaseRowSync({ type: 'row-trashed', databaseId, rowId });
  else {
    const updatedAt = nonEmptyText(row.updated_at);
    dispatchRowPropertiesUpdated(databaseId, rowId, asRecord(row.properties), updatedAt, row.position);
  }
}

/** A row of the change feed as a listed page: neither text nor the history of versions, as in a list from the server. */
function toPage(row: JsonRecord): PageRecord {
  const properties = asRecord(row.properties);
  const { version_history, ...metadata } = asRecord(properties.metadata);
  const listed = version_history ? { ...row, properties: { ...properties, metadata } } : row;
  // The feed sends whole rows of the table.
  return toListedPage(listed as unknown as BlockRecord);
}

/** Changed pages as they are now; null for one that is gone. */
const changes = new Map<string, PageRecord | null>();
let changesTimer: ReturnType<typeof setTimeout> | undefined;

function queueChange(pageId: string, page: PageRecord | null): void {
  changes.set(pageId, page);
  changesTimer ??= setTimeout(applyChanges, CHANGES_DELAY_MS);
}

/** Applies the queued changes in one batch, because each pass walks the whole list. */
function applyChanges(): void {
  changesTimer = undefined;
  const { pages, byId, selectedPage } = pageStore.getState();
  const received = [...changes.values()].filter((page) => page !== null);
  const gone = new Set<string>();
  for (const [id, page] of changes) {
    if (page === null && byId.has(id)) for (const below of collectDescendantIds(pages, id).add(id)) gone.add(below);
  }
  changes.clear();

  const held = received.flatMap(({ id }) => findPage(id) ?? []);
  const merged = new Map(
    receivePages(held, new Map(held.map((page) => [page.id, page])), received).map((page) => [page.id, page]),
  );
  const added = [...merged.values()].filter((page) => !byId.has(page.id) && isListed(page));
  const staying = gone.size > 0 ? pages.filter(({ id }) => !gone.has(id)) : pages;
  setPages(
    insertByPosition(
      staying.map((page) => merged.get(page.id) ?? page),
      added,
    ),
  );
  const selected = merged.get(selectedPage?.id ?? '');
  if (selected) upsertPageInList(selected);
}

/** Of the rows of databases, only favorites are listed, and those of the home database. */
const isListed = (page: PageRecord) =>
  !isPageGone(page) &&
  !isTemplatePage(page) &&
  (page.type !== 'database_row' || isPageFavorite(page) || isHomeDatabase(findPage(page.parent_id)));

/**
 * Applies a change at once, and returns whether the workspace must be reloaded as well. Saving a listed page needs
 * no reload: such saves are frequent, often the user's own, and with thousands of pages a reload would slow down
 * typing.
 */
function applyPageChange({ eventType }: WorkspaceChangeEvent, row: JsonRecord): boolean {
  const page = toPage(row);
  if (eventType === 'UPDATE') reportSavedPage(page);
  const held = findPage(page.id);
  if (eventType === 'DELETE' || isPageGone(page) || isAnythingTrashed()) refreshTrashStateSoon();
  const stays = eventType !== 'DELETE' && (isListed(page) || (held?.type === 'database_row' && !isPageGone(page)));
  if (!held && !stays) return false;
  queueChange(page.id, stays ? page : null);
  // A new row of the home database comes whole. An old one that the list lacks comes with each edit.
  if (!held && page.type === 'database_row' && !isPageFavorite(page)) return false;
  // The open page is still held after it went to the trash. When it returns, the pages below it must return too.
  const isAdded = isListed(page) && !pageStore.getState().byId.has(page.id);
  return isAdded || !stays || PLACE.some((key) => held?.[key] !== page[key]);
}

/** The fields that decide which section shows a page, and where. */
const PLACE = ['type', 'parent_id', 'teamspace_id', 'position'] as const;

const PAGE_TYPES = new Set<unknown>(['page', 'database', 'database_row']);
const LISTED_TABLES = new Set<unknown>(['blocks', 'teamspaces', undefined]);

/** Databases whose columns or views have changed; arranging columns changes many at once. */
const changedDatabases = new Set<string>();

/** Schemas and views are not in the page list, but open databases must follow their changes. */
function notifyDatabaseSettings(change: WorkspaceChangeEvent): void {
  const databaseId = nonEmptyText(changedRow(change)?.database_id);
  if (!databaseId || changedDatabases.has(databaseId)) return;
  changedDatabases.add(databaseId);
  setTimeout(() => {
    changedDatabases.delete(databaseId);
    invalidateSchemaCaches(databaseId);
    dispatchDatabaseRowSync({ type: 'settings-changed', databaseId });
  }, REFRESH_DELAY_MS);
}

let inserts = { since: 0, count: 0 };

function postponeDuringBurst(): void {
  if (Date.now() - inserts.since > 1000) inserts = { since: Date.now(), count: 0 };
  inserts.count += 1;
  if (inserts.count >= BURST_PER_SECOND) postponeRefreshes(BURST_QUIET_MS);
}

export function handleWorkspaceChange(change: WorkspaceChangeEvent): void {
  if (change.table === 'database_schemas' || change.table === 'database_views') notifyDatabaseSettings(change);
  if (!LISTED_TABLES.has(change.table)) return;
  const row = change.table === 'blocks' ? changedRow(change) : null;
  if (!row) {
    refreshSoon();
    return;
  }
  const isPage = PAGE_TYPES.has(row.type);
  // The editor handles changes of blocks by itself.
  if (!isPage && row.parent_id) return;
  if (change.eventType === 'INSERT') postponeDuringBurst();
  if (isPage) notifyDatabaseViews(change.eventType, row);
  if (!isPage || applyPageChange(change, row)) refreshSoon();
}

/** Whether a page changed after it was listed here, or is new. */
async function isOutdated(): Promise<boolean> {
  const [newest] = await getAllPages({ sortBy: 'updated_at', sortOrder: 'desc', limit: 1, force: true });
  const held = findPage(newest?.id);
  return newest !== undefined && !(held && Date.parse(held.updated_at) >= Date.parse(newest.updated_at));
}

/** Loads the workspace and keeps it up to date until the returned function is called. */
export function startWorkspaceSync(userId: string): () => void {
  const hasLeftAccount = watchAccount();
  const firstLoad = refreshWorkspace();
  const onJoin = async (wasLost: boolean) => {
    if (wasLost) reportMissedChanges();
    await firstLoad;
    // The first list was often read a moment before the channel began to tell of changes. The next one is a minute away.
    const mustReload = wasLost || (await isOutdated().catch(() => true));
    if (mustReload && !hasLeftAccount()) refreshSoon();
  };
  const unsubscribe = subscribeWorkspaceChanges({
    apiOrigin: resolveApiBaseUrl(),
    getAccessToken: async () => {
      const { data } = await BackendClient.auth.getSession({ refreshIfNeeded: true });
      return data.session?.access_token ?? '';
    },
    logger,
    onPayload: (change) => deliverLiveChange(() => handleWorkspaceChange(change)),
    onJoin,
    platformClient: BackendClient,
    userId,
  });
  const stopFallback = startWorkspaceSyncFallback({
    user: { id: userId },
    fetchWorkspace: async () => refreshSoon(),
    logger,
  });
  return () => {
    unsubscribe();
    stopFallback?.();
    clearTimeout(timer);
  };
}
