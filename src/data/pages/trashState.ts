import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { registerAccountCache } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import { readAfterGaps } from '../../core/backend/missedChanges';
import { holdFailedRequest } from '../../kit/failedRequests';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import { logger } from '../../shared/logger';
import { isUnreachable } from '../autosave/reconnect';
import { findDocument, shownPageIds } from './openPages';

/*
 * Where the pages on screen are, as far as the trash is concerned: whoever shows a page, a row, a database or a link asks
 * here. A page goes to the trash with any of its ancestors, though only that one is marked.
 */

/** Deleted for good, or in the trash together with a page: itself or one above it. */
export type TrashPlace = 'deleted' | { trashedWith: string };

/** By the ids of the pages. Null stands for those that are in the workspace. */
const places = createStore<Readonly<Record<string, TrashPlace | null | undefined>>>(() => ({}));

/** What is shown of pages that are not open themselves, such as links to them, by how many show it. */
const shown = new Map<string, number>();

interface FoundPage {
  page_id: string;
  trashed_with: string | null;
}

async function readPages(page_ids: readonly string[]): Promise<FoundPage[]> {
  const { data, error } = await BackendClient.rpc<FoundPage[]>('places_in_trash', { page_ids });
  if (error) throw error;
  return data ?? [];
}

let latest = 0;
let stopHolding = () => {};
registerAccountCache(() => {
  latest += 1;
  stopHolding();
  places.setState({}, true);
});

/** Asks the server where everything on screen is. */
export async function refreshTrashState(): Promise<void> {
  const own = ++latest;
  stopHolding();
  const pageIds = [...new Set([...shownPageIds(), ...shown.keys()])];
  try {
    const pages = await Promise.all(chunksOf(pageIds, IDS_PER_REQUEST).map(readPages));
    if (own === latest) show(pageIds, new Map(pages.flat().map((page) => [page.page_id, page.trashed_with])));
  } catch (error) {
    logger.warn('[trashState] Could not check which pages are in the trash:', error);
    if (own === latest && isUnreachable(error)) stopHolding = holdFailedRequest(refreshTrashState);
  }
}

function show(pageIds: readonly string[], found: ReadonlyMap<string, string | null>): void {
  const before = places.getState();
  const findPlace = (id: string): TrashPlace | null | undefined => {
    if (returning.has(id)) return null;
    const trashedWith = found.get(id);
    if (trashedWith !== undefined) return trashedWith === null ? null : { trashedWith };
    // What was never there may be about to be made.
    return before[id] !== undefined || findDocument(id) ? 'deleted' : undefined;
  };
  const read = pageIds.map((id) => [id, findPlace(id)] as const);
  places.setState(Object.fromEntries(read), true);
  for (const [id, place] of read) {
    const trashed_with = (place !== 'deleted' && place?.trashedWith) || null;
    const in_trash = place === 'deleted' || trashed_with === id;
    findDocument(id)?.show((page) => ({ ...page, in_trash, trashed_with }));
  }
}

/** The pages that this window is bringing back. They count as returned. */
const returning = new Map<string, Promise<unknown>>();

export function expectReturn(pageId: string, returned: Promise<unknown>): void {
  returning.set(pageId, returned);
  void returned.finally(() => {
    if (returning.get(pageId) === returned) returning.delete(pageId);
    refreshTrashStateSoon();
  });
}

const REFRESH_DELAY_MS = 150;
let timer: ReturnType<typeof setTimeout> | undefined;

/** Debounces the question: many pages can come on screen, enter or leave the trash at once. */
export function refreshTrashStateSoon(): void {
  clearTimeout(timer);
  timer = setTimeout(refreshTrashState, REFRESH_DELAY_MS);
}
readAfterGaps(refreshTrashStateSoon);

/** Whether anything on screen lies in the trash, and may return from there with any change of a page. */
export const isAnythingTrashed = (): boolean => Object.values(places.getState()).some(Boolean);

/** Where a page lies that is not in the workspace any more, for as long as something of it is shown. */
export function useTrashPlace(pageId: string | null): TrashPlace | null {
  useEffect(() => {
    if (!pageId) return;
    shown.set(pageId, (shown.get(pageId) ?? 0) + 1);
    refreshTrashStateSoon();
    return () => {
      const count = (shown.get(pageId) ?? 0) - 1;
      if (count > 0) shown.set(pageId, count);
      else shown.delete(pageId);
    };
  }, [pageId]);
  return useStore(places, (all) => all[pageId ?? '']) ?? null;
}
