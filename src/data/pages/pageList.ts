/*
 * Lists the signed-in user's pages, databases and rows, either from the page list API or straight
 * from the blocks table when archived, trashed or teamspace items are involved. Both routes fetch
 * through collect, which merges batches by id, and both end in sortPagesStable, so their order
 * follows the same rules. The API route turns an option set into an address, fetches it through a
 * shared ten-second cache, adds the databases of listed rows and only then filters, sorts and
 * cuts. That cache is the one state shared between calls, so code that writes pages has to clear
 * it, or a list may be up to ten seconds old.
 */
import { apiFetch } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { createSharedRequest } from '../../core/sharedRequest';
import { toListedPage } from '../../shared/pageRecords';
import type { BlockRecord, PageRecord } from '../../shared/records';
import { isTemplatePage } from '../../shared/titles';
import { buildVisibilityFilter, requireUserId } from '../currentUser';
import { logged } from '../logged';
import { failedReply, getNativeDatabaseParentViaApi } from './pageApi';
import {
  canUsePageListApi,
  filterPages,
  PAGE_SIZE,
  type PageListOptions,
  resolvePageSort,
  resolvePageTypes,
  sortPagesStable,
  WHOLE_LIST_PAGE_SIZE,
} from './pageListRules';

const LIST_LIFETIME_MS = 10_000;
const MAX_MISSING_DATABASES = 25;
const NO_PROGRESS = 'Page pagination made no progress. Retry loading your workspace.';

/** A part of a list. Without an end, its length tells whether there are more items. */
interface Piece<Item> {
  items: Item[];
  /**
   * True ends collect at once; false or absent leaves the decision to the length of the batch.
   */
  isEnd?: boolean;
}

async function fetchNativePageListViaApi(address: string): Promise<Piece<PageRecord | BlockRecord>> {
  const reply = await apiFetch(address);
  if (!reply.ok) throw await failedReply(reply, 'Failed to fetch pages');
  // Refused outright, because collect would take a shortened batch for the end of the list.
  if (reply.headers.has('X-Partial-Results')) {
    throw new Error('The page list is incomplete. Retry loading your workspace.');
  }
  // A body that is not JSON becomes null and so fails the array check below with the same message.
  const items: unknown = await reply.json().catch(() => null);
  if (!Array.isArray(items)) throw new Error('Invalid page list response. Retry loading your workspace.');
  return { items, isEnd: reply.headers.has('X-TalvoMindra-List-End') };
}

const pageLists = createSharedRequest({ lifetime: LIST_LIFETIME_MS, load: fetchNativePageListViaApi });

/** Every write of a page invalidates the cached lists. */
export const clearNativePageListCache = (): void => pageLists.clear();

/**
 * Fetches a list batch by batch, stopping if a batch repeats. A server may return fewer items than requested, but never
 * fewer than 500 while there are more.
 */
async function collect<Item extends { id: string }>(
  size: number,
  fetchAll: boolean,
  load: (offset: number) => Promise<Piece<Item>>,
): Promise<Item[]> {
  // Keyed by id, so an item that shifts into a later batch is kept once, at its first place.
  const items = new Map<string, Item>();
  for (let offset = 0; ; ) {
    const piece = await load(offset);
    const known = items.size;
    for (const item of piece.items) if (!items.has(item.id)) items.set(item.id, item);
    // The limit is the smaller of both sizes: with a size of 20,000, a batch of 500 means there
    // may be more, while 3 items end the list. An empty batch ends it too.
    const isEnd = piece.isEnd || piece.items.length < Math.min(size, PAGE_SIZE);
    if (!fetchAll || isEnd) return [...items.values()];
    if (items.size === known) throw new Error(NO_PROGRESS);
    // Moves by what arrived, not by what was asked for. If 20,000 were requested and 500 came, the
    // next offset is 500; adding the size would skip items.
    offset += piece.items.length;
  }
}

/** Servers answer with stored rows when they can, which are half as long as the pages made of them. */
function toEntry(item: PageRecord | BlockRecord): PageRecord {
  return 'title' in item && item.title ? item : toListedPage(item as BlockRecord);
}

function listAddress(options: PageListOptions, size: number): string {
  const { pageType, parentId, includeDatabaseRowsInGlobalList, excludeTemplates } = options;
  const sort = resolvePageSort(options.sortBy, options.sortOrder);
  const query = new URLSearchParams({
    limit: String(size),
    sortBy: sort.column,
    sortOrder: sort.ascending ? 'asc' : 'desc',
    excludeTemplates: String(excludeTemplates !== false),
  });
  if (pageType) query.set('pageType', pageType);
  else query.set('types', resolvePageTypes(options).join(','));
  if (parentId) query.set('parentId', parentId);
  for (const only of ['favoritesOnly', 'openedOnly', 'homeOnly'] as const) if (options[only]) query.set(only, 'true');
  if (includeDatabaseRowsInGlobalList) query.set('includeDatabaseRowsInGlobalList', 'true');
  query.set('form', 'rows');
  // The shared request receives nothing but this address, so an option that changes the reply must
  // be part of it.
  return `/v1/pages?${query}`;
}

/** Adds the databases of listed rows, so that no row stands without its database. */
export async function hydrateMissingDatabaseParentsFromRows(
  pages: readonly PageRecord[],
  options: PageListOptions,
): Promise<PageRecord[]> {
  const asked = options.pageType ? [options.pageType] : options.types;
  const canHoldDatabases = !asked || asked.includes('database');
  // Under a specific parent, or when databases were not asked for, filterPages would drop the
  // added databases again, so none are fetched.
  if (!canHoldDatabases || (options.parentId && options.parentId !== 'root')) return [...pages];
  const listed = new Set(pages.map(({ id }) => id));
  // A set, so many rows of one database cause a single request.
  const missing = new Set<string>();
  for (const { type, parent_database_id, database_id, parent_id } of pages) {
    const databaseId = type === 'database_row' ? parent_database_id || database_id || parent_id : null;
    if (databaseId && !listed.has(databaseId)) missing.add(databaseId);
  }
  const databases = await Promise.all(
    [...missing].slice(0, MAX_MISSING_DATABASES).map((id) => getNativeDatabaseParentViaApi(id)),
  );
  return [...pages, ...databases.filter((database) => database !== null)];
}

export async function getAllPagesViaApi(options: PageListOptions = {}): Promise<PageRecord[]> {
  const { parentId, limit, fetchAll = false, force = false, favoritesOnly } = options;
  const usualSize = fetchAll ? WHOLE_LIST_PAGE_SIZE : PAGE_SIZE;
  // At the top level at least 500 items are requested, since filterPages may drop some of them
  // afterwards: a limit of 50 asks for 500 and is applied at the end. Elsewhere a limit of 0
  // counts as none.
  const size = parentId === 'root' ? Math.max(limit ?? usualSize, PAGE_SIZE) : limit || usualSize;
  const address = listAddress(options, size);
  const ask = force ? pageLists.refresh : pageLists.get;
  const items = await collect(size, fetchAll, (offset) => ask(offset === 0 ? address : `${address}&offset=${offset}`));
  // Favourites are picked before databases are added, so the database of a favourite row stays
  // even if it is no favourite itself.
  const pages = items.map(toEntry).filter((page) => !favoritesOnly || page.properties?.is_favorite === true);
  const complete = filterPages(await hydrateMissingDatabaseParentsFromRows(pages, options), options);
  const sorted = sortPagesStable(complete, resolvePageSort(options.sortBy, options.sortOrder));
  // The cut follows the sort, and added databases count towards the limit.
  return fetchAll || !limit ? sorted : sorted.slice(0, limit);
}

/** Archived, trashed and teamspace lists come from the table itself. */
async function getAllPagesFromTable(options: PageListOptions): Promise<PageRecord[]> {
  const { pageType, parentId, teamspaceId, favoritesOnly, fetchAll = false, excludeTemplates = true } = options;
  const userId = await requireUserId();
  const types = resolvePageTypes(options);
  const sort = resolvePageSort(options.sortBy, options.sortOrder);
  const size = options.limit || PAGE_SIZE;
  // Here rows are wanted whatever their parent, so the query cannot demand an empty parent_id;
  // nested pages are removed after loading instead.
  const withRowsAtRoot =
    parentId === 'root' && Boolean(options.includeDatabaseRowsInGlobalList) && types.includes('database_row');

  // For both flags, undefined means no condition, while null and false are matched separately,
  // because in SQL a comparison with false does not find NULL.
  const load = async (archived: boolean | null | undefined, inTrash: boolean | null | undefined, offset: number) => {
    let query = BackendClient.from<BlockRecord>('blocks')
      .select('*')
      .in('type', types)
      .or(buildVisibilityFilter(userId));
    if (favoritesOnly) query = query.contains('properties', { is_favorite: true });
    if (archived !== undefined) query = archived === null ? query.is('archived', null) : query.eq('archived', archived);
    if (inTrash !== undefined) query = inTrash === null ? query.is('in_trash', null) : query.eq('in_trash', inTrash);
    if (pageType) query = query.eq('type', pageType);
    if (parentId && parentId !== 'root') query = query.eq('parent_id', parentId);
    else if (parentId === 'root' && !withRowsAtRoot) query = query.is('parent_id', null);
    if (teamspaceId) {
      query = teamspaceId === 'none' ? query.is('teamspace_id', null) : query.eq('teamspace_id', teamspaceId);
    }
    // Nulls count as the smallest value, as in sortPagesStable, and the further sort keys match it
    // as well.
    query = query.order(sort.column, { ascending: sort.ascending, nullsFirst: sort.ascending });
    if (sort.column !== 'position') query = query.order('position', { ascending: true, nullsFirst: true });
    if (sort.column !== 'updated_at') query = query.order('updated_at', { ascending: false });
    // The unique id settles ties, so that batches fetched by offset do not overlap or leave gaps
    // between equal rows. The range includes both ends: offset 0 and size 500 give 0 to 499.
    const { data, error } = await query.order('id', { ascending: true }).range(offset, offset + size - 1);
    if (error) throw error;
    return { items: data ?? [] };
  };

  // Without archived and trashed items this makes four queries, false and null for each flag;
  // including one kind leaves two, including both leaves one. Each pages through its own offsets.
  const archivedStates = options.includeArchived ? [undefined] : [false, null];
  const trashStates = options.includeTrash ? [undefined] : [false, null];
  const lists = await Promise.all(
    archivedStates.flatMap((archived) =>
      trashStates.map((inTrash) => collect(size, fetchAll, (offset) => load(archived, inTrash, offset))),
    ),
  );
  // A row whose flags change between the queries can turn up in two lists, so ids are made unique
  // before the merged lists are sorted again.
  const rows = [...new Map(lists.flat().map((row) => [row.id, row])).values()];
  return sortPagesStable(rows, sort)
    .filter((row) => !withRowsAtRoot || row.type !== 'page' || !row.parent_id)
    .filter((row) => !excludeTemplates || !isTemplatePage(row))
    .map(toListedPage);
}

/** The pages, databases or rows of the signed-in user. Listed pages come without their text. */
export function getAllPages(options: PageListOptions = {}): Promise<PageRecord[]> {
  const load = canUsePageListApi(options) ? getAllPagesViaApi : getAllPagesFromTable;
  return logged('Error fetching pages:', () => load(options));
}
