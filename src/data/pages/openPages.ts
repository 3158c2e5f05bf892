import { useSyncExternalStore } from 'react';
import { registerAccountCache } from '../../core/accountCaches';
import { ApiError } from '../../core/backend/apiRequest';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { withLocalSyncTimestamp } from './localStamps';
import { getPageViaApi } from './pageApi';
import { isPageTrashed } from './pageFlags';
import {
  hydrateRoutePage,
  isWholePage,
  type LoadedPage,
  type PageCache,
  rememberCachedPage,
  takeCachedPage,
  toPageSummary,
} from './routePages';

/*
 * The one owner of the pages that are open in an editor, text included. The page list holds only summaries: it can
 * update the title or the settings of an open page, but nothing that happens to the list takes the page or its text away.
 */

type EditListener = (summary: PageRecord, before: PageRecord) => void;

/** How many screens show each page; null until it is loaded. */
const open = new Map<string, { screens: number; page: PageRecord | null }>();
const recent: PageCache = new Map();
const listeners = new Set<() => void>();
const editListeners = new Set<EditListener>();

registerAccountCache(() => {
  open.clear();
  recent.clear();
});

/** A page that is on screen, with what was edited in it and may not be saved yet. */
export const findShownPage = (pageId: string): PageRecord | null => open.get(pageId)?.page ?? null;

/** A page that is open, or was a moment ago. */
export const findOpenPage = (pageId: string | null | undefined): PageRecord | null =>
  (pageId && (findShownPage(pageId) ?? recent.get(pageId))) || null;

function store(page: PageRecord): void {
  const entry = open.get(page.id);
  if (entry) entry.page = page;
  rememberCachedPage(recent, page);
  for (const listener of listeners) listener();
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export const useOpenPageRecord = (pageId: string | null | undefined): PageRecord | null =>
  useSyncExternalStore(subscribe, () => findOpenPage(pageId));

/** Keeps a page for a screen until the returned function is called. */
export function holdOpenPage(pageId: string): () => void {
  const entry = open.get(pageId) ?? { screens: 0, page: takeCachedPage(recent, pageId) };
  entry.screens += 1;
  open.set(pageId, entry);
  return () => {
    entry.screens -= 1;
    if (entry.screens === 0 && open.get(pageId) === entry) open.delete(pageId);
  };
}

const trashStateOf = ({ in_trash = false, trashed_with = null }: Partial<PageRecord>) => ({ in_trash, trashed_with });

/** A page came from the server. What was edited here since the request started wins over it. */
export function receiveLoadedPage(loaded: PageRecord, requestStartedAt: number): PageRecord {
  const shown = hydrateRoutePage(findOpenPage(loaded.id), loaded, Date.now(), requestStartedAt);
  const page = { ...shown, ...trashStateOf(loaded) };
  store(page);
  return page;
}

/** Applies an edit, and tells the page list of it. The caller saves it. */
export function editOpenPage(pageId: string, change: (page: PageRecord) => PageRecord | null): void {
  const page = findOpenPage(pageId);
  const next = page && change(page);
  if (next?.id !== pageId || !page) return;
  store(withLocalSyncTimestamp({ ...next, ...trashStateOf(page) }));
  for (const listener of editListeners) listener(toPageSummary(next), page);
}

/** Applies a change that was made and saved elsewhere. */
export function mergeIntoOpenPage(pageId: string, change: (page: PageRecord) => PageRecord): void {
  const page = findOpenPage(pageId);
  const next = page && change(page);
  if (next && next !== page) store(next);
}

/** Takes over everything but the text from the list's copy. A copy that is complete can be shown before it is loaded. */
export function mergeListedPage(listed: LoadedPage): void {
  const page = findOpenPage(listed.id);
  if (page) store({ ...page, ...toPageSummary(listed), ...trashStateOf(page) });
  else if (isWholePage(listed)) store(listed);
}

export function onOpenPageEdit(listener: EditListener): () => void {
  editListeners.add(listener);
  return () => editListeners.delete(listener);
}

export const isAnyOpenPageTrashed = (): boolean => [...open.values()].some(({ page }) => isPageTrashed(page));

/** Asks the server whether the open pages are in the trash: one goes there with any of its ancestors. */
export async function refreshTrashState(): Promise<void> {
  const refresh = async (pageId: string) => {
    try {
      const state = await getPageViaApi(pageId, { includeChildren: false }).then(trashStateOf, (error: unknown) => {
        if (error instanceof ApiError && error.status === 404) return trashStateOf({ in_trash: true });
        throw error;
      });
      mergeIntoOpenPage(pageId, (page) => ({ ...page, ...state }));
    } catch (error) {
      logger.warn('[openPages] Could not check whether a page is in the trash:', pageId, error);
    }
  };
  await Promise.all([...open.keys()].map(refresh));
}
