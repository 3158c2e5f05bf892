import type { PageRecord } from '../../shared/records';
import { isFreshLocalSyncTimestamp } from './localStamps';

/** A loaded copy carries when its load began (`performance.now()`) and ended (`Date.now()`). */
export interface LoadedPage extends PageRecord {
  _routeHydratedAt?: number;
  _routeRequestStartedAt?: number;
  /** The server's revision that the text came with. Other fields may be newer, the text is never older. */
  _textRevision?: string;
}

/** Pages shown a moment ago, the latest last, so that going back to one shows it at once. */
export type PageCache = Map<string, PageRecord>;

export const PAGE_CACHE_LIMIT = 8;

export function rememberCachedPage(cache: PageCache, page: PageRecord, limit = PAGE_CACHE_LIMIT): void {
  cache.delete(page.id);
  cache.set(page.id, page);
  for (const id of cache.keys()) {
    if (cache.size <= limit) return;
    cache.delete(id);
  }
}

export function takeCachedPage(cache: PageCache, pageId: string): PageRecord | null {
  const page = cache.get(pageId);
  if (page) rememberCachedPage(cache, page);
  return page ?? null;
}

/** Listed pages come without their text: they say what a page is called, and cannot be edited. */
export const isWholePage = (page: PageRecord): boolean => 'content' in page || page.type === 'database';

/** The copy to show when a page has been loaded: the shown one, if it was edited since the request started. */
export function hydrateRoutePage(
  shown: PageRecord | null,
  loaded: PageRecord,
  now: number,
  requestStartedAt: number,
): LoadedPage {
  const isEdited = shown?.id === loaded.id && isFreshLocalSyncTimestamp(shown._localSyncTimestamp, requestStartedAt);
  if (isEdited) return shown;
  const { updated_at: _textRevision } = loaded;
  return { ...loaded, _routeHydratedAt: now, _routeRequestStartedAt: requestStartedAt, _textRevision };
}

/** A page as lists hold it: without its text, and without what only its editor needs. */
export function toPageSummary(page: LoadedPage): PageRecord {
  if (!('content' in page || 'children' in page || '_localSyncTimestamp' in page)) return page;
  const { content, children, _localSyncTimestamp, _textDigest, ...listed } = page;
  const { _routeHydratedAt, _routeRequestStartedAt, _textRevision, ...rest } = listed;
  const { content: _copy, ...properties } = page.properties ?? {};
  return { ...rest, properties };
}
