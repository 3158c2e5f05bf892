import type { PageRecord } from '../../shared/records';
import { isTemplatePage } from '../../shared/titles';

export type PageSortColumn = 'position' | 'updated_at' | 'created_at';

export interface PageSort {
  column: PageSortColumn;
  ascending: boolean;
}

export interface PageListOptions {
  /** One type only; wins over `types`. */
  pageType?: string | null;
  types?: string[];
  /** Adds database rows; at the top level, rows and databases are listed whatever their parent. */
  includeDatabaseRowsInGlobalList?: boolean;
  /** "root" for the top level. */
  parentId?: string | null;
  favoritesOnly?: boolean;
  /** Database rows only: those that were opened last. */
  openedOnly?: boolean;
  /** Database rows only: the newest ones of the home database. */
  homeOnly?: boolean;
  /** Everything, instead of the first `limit` items. */
  fetchAll?: boolean;
  limit?: number | null;
  sortBy?: string;
  sortOrder?: string;
  excludeTemplates?: boolean;
  includeArchived?: boolean;
  includeTrash?: boolean;
  /** "none" for pages outside any teamspace. */
  teamspaceId?: string | null;
  /** Asks the server even when a list is at hand. */
  force?: boolean;
}

export const PAGE_SIZE = 500;
/** Whole lists are fetched in large batches, because each batch costs the server as much as the whole list. */
export const WHOLE_LIST_PAGE_SIZE = 20_000;

export function resolvePageTypes({ pageType, types, includeDatabaseRowsInGlobalList }: PageListOptions): string[] {
  if (pageType) return [pageType];
  const resolved = types && types.length > 0 ? [...types] : ['page', 'database'];
  if (includeDatabaseRowsInGlobalList && !resolved.includes('database_row')) resolved.push('database_row');
  return resolved;
}

export function resolvePageSort(sortBy?: string, sortOrder?: string): PageSort {
  const column = sortBy === 'updated_at' || sortBy === 'created_at' ? sortBy : 'position';
  const ascending = sortOrder === 'asc' || (sortOrder !== 'desc' && column === 'position');
  return { column, ascending };
}

/** The page list of the API knows neither archived nor trashed items, nor teamspaces. */
export function canUsePageListApi({ includeArchived, includeTrash, teamspaceId }: PageListOptions): boolean {
  return !includeArchived && !includeTrash && !teamspaceId;
}

function compare(one: string | number | null | undefined, other: string | number | null | undefined): number {
  if (one === other || (one ?? null) === (other ?? null)) return 0;
  if (one === null || one === undefined) return -1;
  if (other === null || other === undefined) return 1;
  return one < other ? -1 : 1;
}

export interface SortablePage {
  id: string;
  position: number | null;
  created_at: string;
  updated_at: string;
}

export function sortPagesStable<Item extends SortablePage>(
  items: readonly Item[],
  { column, ascending }: PageSort,
): Item[] {
  const direction = ascending ? 1 : -1;
  return [...items].sort(
    (a, b) =>
      direction * compare(a[column], b[column]) ||
      (column === 'position' ? 0 : compare(a.position, b.position)) ||
      (column === 'updated_at' ? 0 : -compare(a.updated_at, b.updated_at)) ||
      compare(a.id, b.id),
  );
}

/** The items of a reply that were asked for; older servers answer with more. */
export function filterPages(pages: readonly PageRecord[], options: PageListOptions): PageRecord[] {
  const types = new Set(resolvePageTypes(options));
  const { parentId, includeDatabaseRowsInGlobalList, excludeTemplates = true } = options;
  const isBelowParent = (page: PageRecord) => {
    if (!parentId) return true;
    if (parentId !== 'root') return page.parent_id === parentId;
    return !page.parent_id || (includeDatabaseRowsInGlobalList && page.type !== 'page');
  };
  return pages.filter(
    (page) => types.has(page.type) && isBelowParent(page) && !(excludeTemplates && isTemplatePage(page)),
  );
}
