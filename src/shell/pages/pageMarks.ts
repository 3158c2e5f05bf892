import { asRecord } from '../../shared/json';
import type { PageRecord } from '../../shared/records';
import { isTemplatePage } from '../../shared/titles';

/** Marks that a page carries in several places, because older clients wrote them elsewhere. */

export function isPageFavorite(page: PageRecord | null | undefined): boolean {
  if (!page) return false;
  // A hot path: called for every page of a list.
  return Boolean(page.properties?.is_favorite || page.metadata?.is_favorite || asRecord(page).is_favorite);
}

function favoritePosition({ metadata, properties, position }: PageRecord): PageRecord['position'] {
  const own = metadata?.favorite_position ?? asRecord(asRecord(properties).metadata).favorite_position;
  return typeof own === 'number' ? own : position;
}

/** Favorites come from everywhere and have an order of their own; without one, that of their places. */
export const asFavorite = (page: PageRecord): PageRecord => ({ ...page, position: favoritePosition(page) });

function openedTime(place: unknown): number {
  const { last_opened_at } = asRecord(place);
  return typeof last_opened_at === 'string' ? Date.parse(last_opened_at) || 0 : 0;
}

/** When the page was last opened, in milliseconds; 0 when it never was. */
export function getLastOpenedAt(page: PageRecord): number {
  const { metadata, properties } = page;
  return Math.max(
    openedTime(page),
    openedTime(metadata),
    openedTime(properties),
    openedTime(asRecord(properties).metadata),
  );
}

export function markPageOpenedLocally(page: PageRecord, openedAt?: string | null): PageRecord {
  const latest = Math.max(getLastOpenedAt(page), Date.parse(openedAt ?? '') || 0);
  if (latest === 0) return page;
  return { ...page, metadata: { ...page.metadata, last_opened_at: new Date(latest).toISOString() } };
}

/** Archived or in the trash. */
export function isPageGone(page: PageRecord): boolean {
  return [page, page.properties].some((place) => {
    const { archived, in_trash } = asRecord(place);
    return Boolean(archived || in_trash);
  });
}

/** Whether two copies of a page belong at the same place of the same lists. */
export function isSamePlace(one: PageRecord, other: PageRecord): boolean {
  return (
    one === other ||
    (one.id === other.id &&
      one.type === other.type &&
      one.parent_id === other.parent_id &&
      one.teamspace_id === other.teamspace_id &&
      one.position === other.position &&
      isPageFavorite(one) === isPageFavorite(other) &&
      favoritePosition(one) === favoritePosition(other) &&
      getLastOpenedAt(one) === getLastOpenedAt(other) &&
      isPageGone(one) === isPageGone(other))
  );
}

/** The pages opened last, newest first. Templates are reached through their databases. */
export function getRecentPages(pages: readonly PageRecord[], count = 5): PageRecord[] {
  return pages
    .map((page) => ({ page, openedAt: getLastOpenedAt(page) }))
    .filter(({ page, openedAt }) => page.id && openedAt > 0 && !isPageGone(page) && !isTemplatePage(page))
    .sort((a, b) => b.openedAt - a.openedAt)
    .slice(0, count)
    .map(({ page }) => page);
}
