/*
 * Lists, page by page, the rows that a row is linked to and those it could still be linked to.
 * Both list functions build a reader for the wanted order and hand it to one paging loop, which
 * drops templates and false search matches and reads on until a page is full or the rows run out.
 * Paging is by keyset: a cursor given to the caller is a readable time or title, while the exact
 * position behind it is kept in a module-wide cache that expires. Failed reads throw, whereas a
 * failed count is logged and taken as 0.
 */
import { BackendClient } from '../../core/backend/BackendClient';
import type { RowQuery } from '../../core/backend/types';
import { ExpiringCache } from '../../core/expiringCache';
import { asRecord, isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import type { JsonRecord } from '../../shared/records';
import { runsToText } from '../../shared/textRuns';
import { containsPattern, containsText, quoteValue, titleContains } from '../textSearch';

/**
 * The field names are aliases made by `ROW_COLUMNS`; in the table the two times are `created_at`
 * and `updated_at`.
 */
interface StoredRow {
  id: string;
  properties: JsonRecord;
  created_time: string;
  last_edited_time: string;
  created_by: string | null;
  last_edited_by: string | null;
}

export interface RelatedPage extends StoredRow {
  title: string;
  /** When the row was linked; on linked rows only. */
  relationCreatedTime?: string;
}

/** One page of rows. */
export interface RelatedPageList {
  results: RelatedPage[];
  hasMore: boolean;
  /** The `cursor` of the next page. */
  nextCursor: string | null;
  /** 0 unless it was asked for. */
  totalCount: number;
}

/**
 * Each name is also a field of `RelatedPage`, which lets `readPage` take the cursor text straight
 * from the last row.
 */
export type RelationSort = 'created_time' | 'last_edited_time' | 'title';

/**
 * Left out, these mean 50 rows from the start, without a search or a count, newest first.
 */
export interface RelationListOptions {
  limit?: number;
  cursor?: string | null;
  search?: string;
  sortBy?: RelationSort;
  sortOrder?: 'asc' | 'desc';
  useCache?: boolean;
  includeCount?: boolean;
  /** For available rows. */
  excludeLinked?: boolean;
}

/** The column of `blocks` behind each order. */
export const RELATION_SORT_COLUMNS: Readonly<Record<RelationSort, string>> = {
  created_time: 'created_at',
  last_edited_time: 'updated_at',
  title: 'properties->>title',
};

/**
 * One shared object that callers receive as it is, so its `results` must not be changed in place.
 */
export const EMPTY_LIST: RelatedPageList = { results: [], hasMore: false, nextCursor: null, totalCount: 0 };

/** A keyset cursor: the last row's sort value, and its id as the tie-breaker. */
interface Place {
  /**
   * Null when the row has nothing in the sorted column; such rows come last in both directions.
   */
  value: string | null;
  /**
   * The id of the link, not of the row, when the list is ordered by the time of the links.
   */
  id: string;
}

interface FoundRow {
  row: StoredRow;
  place: Place;
  linkedAt?: string;
}

/** Reads a batch of rows in order, from the start or after a cursor. */
type Reader = (after: Place | null, count: number) => Promise<FoundRow[]>;

/** A row's title from its values, whatever its property is called. */
export function extractPageTitle(properties: JsonRecord | null | undefined): string {
  // The first entry that is keyed `title` or typed `title` wins. A typed value such as { type:
  // 'title', title: [...] } gives its inner runs, a plain string is returned as it is, and null
  // under `title` gives an empty text. 'Untitled' is only for rows without such an entry.
  for (const [key, value] of Object.entries(properties ?? {})) {
    const isTitle = isPlainRecord(value) && value.type === 'title';
    if (key !== 'title' && !isTitle) continue;
    const runs = isTitle && Array.isArray(value.title) ? value.title : value;
    return Array.isArray(runs) || isPlainRecord(runs) ? runsToText(runs) : String(runs ?? '');
  }
  return 'Untitled';
}

/**
 * Once a position is pushed out or expires, `readPage` falls back to the cursor's own text as the
 * sort value.
 */
const CURSOR_CACHE_SIZE = 1000;
const CURSOR_LIFETIME_MS = 60 * 60_000;

/** The keyset position behind each issued cursor; the cursor text holds only the last row's title or time. */
const places = new ExpiringCache<Place>(CURSOR_LIFETIME_MS, CURSOR_CACHE_SIZE);

/** Two pages may end with the same title; an invisible suffix keeps their cursors distinct. */
function rememberCursor(list: string, text: string, place: Place): string {
  // If 'Notes' already stands for row a, a page that ends with another 'Notes', row b, gets the
  // same text plus one zero-width space, and a third gets two. Asking again for a page that ends
  // at the same id finds its own entry and keeps the same cursor.
  let cursor = text;
  for (;;) {
    const known = places.get(`${list} ${cursor}`);
    if (!known || known.id === place.id) break;
    cursor += '\u200b';
  }
  places.set(`${list} ${cursor}`, place);
  return cursor;
}

/**
 * Sorts by the column, then by id, and skips what was already read. After value 'B' and id '7',
 * ascending, it takes rows above 'B', rows equal to 'B' with an id above '7', and rows without a
 * value. Ids ascend whichever way the column goes, so the tie test is `gt` in both directions.
 * After a row without a value, only others without one and with a higher id are left.
 */
function inOrder<Row>(
  query: RowQuery<Row, Row[]>,
  column: string,
  ascending: boolean,
  after: Place | null,
): RowQuery<Row, Row[]> {
  const ordered = query.order(column, { ascending, nullsFirst: false }).order('id');
  if (!after) return ordered;
  const tied = `id.gt.${quoteValue(after.id)}`;
  if (after.value === null) return ordered.or(`and(${column}.is.null,${tied})`);
  const value = quoteValue(after.value);
  return ordered.or(
    `${column}.${ascending ? 'gt' : 'lt'}.${value},and(${column}.eq.${value},${tied}),${column}.is.null`,
  );
}

const ROW_COLUMNS = 'id,properties,created_time:created_at,last_edited_time:updated_at,created_by,last_edited_by';
/**
 * The foreign key through which a link embeds the row it points to, rather than the row it starts
 * from.
 */
const LINK = 'relation_links_to_page_id_fkey';

/**
 * Turns a reply into its rows: an error is thrown, and missing data counts as no rows.
 */
function failing<Data>({ data, error }: { data: Data[] | null; error: unknown }): Data[] {
  if (error) throw error;
  return data ?? [];
}

/** The rows that a row is linked to, by the time of their links. */
function readLinksByTime(relationId: string, rowId: string, search: string, ascending: boolean): Reader {
  // The query runs over the links, so the position holds the link's time and id. `!inner` makes
  // the conditions on the embedded row drop the whole link, where otherwise the link would stay
  // with an empty row.
  return async (after, count) => {
    let query = BackendClient.from<{ id: string; created_time: string; row: StoredRow }>('relation_links')
      .select(`id,created_time,row:blocks!${LINK}!inner(${ROW_COLUMNS})`)
      .eq('relation_id', relationId)
      .eq('from_page_id', rowId)
      .eq('row.in_trash', false)
      .eq('row.archived', false);
    // The pattern may match too much; `readPage` checks the titles again.
    if (search) query = query.ilike('row.properties->>title', containsPattern(search));
    const found = failing(await inOrder(query, 'created_time', ascending, after).limit(count));
    return found.map(({ id, created_time, row }) => ({
      row,
      place: { value: created_time, id },
      linkedAt: created_time,
    }));
  };
}

/**
 * `sort_value` is the sorted column under a fixed name, so that the position can be taken from any
 * order. `links` comes only with `withLinks`.
 */
interface SortedRow extends StoredRow {
  sort_value: string | null;
  links?: { created_time: string }[];
}

/** Rows by a column of their own; `narrow` says which. */
function readRowsByColumn(
  sortBy: RelationSort,
  search: string,
  ascending: boolean,
  withLinks: boolean,
  narrow: (query: RowQuery<SortedRow, SortedRow[]>) => RowQuery<SortedRow, SortedRow[]>,
): Reader {
  // Titles of available rows are ordered by `name_order` from `named_rows`; linked rows need the
  // embedded links and are read from `blocks` by the plain title. The position of a row can
  // therefore differ from the title shown in its cursor.
  const isByName = sortBy === 'title' && !withLinks;
  // A sort name that is not in the table falls back to the creation time.
  const column = isByName ? 'name_order' : (RELATION_SORT_COLUMNS[sortBy] ?? RELATION_SORT_COLUMNS.created_time);
  const links = withLinks ? `,links:relation_links!${LINK}!inner(created_time)` : '';
  return async (after, count) => {
    let query = narrow(
      BackendClient.from<SortedRow>(isByName ? 'named_rows' : 'blocks')
        .select(`${ROW_COLUMNS},sort_value:${column}${links}`)
        .eq('in_trash', false)
        .eq('archived', false),
    );
    if (search) query = query.or(titleContains(search));
    const found = failing(await inOrder(query, column, ascending, after).limit(count));
    return found.map((row) => ({
      row,
      place: { value: row.sort_value, id: row.id },
      linkedAt: row.links?.[0]?.created_time,
    }));
  };
}

/** The batch size of a search whose matches are filtered further on the client. */
const SEARCH_CHUNK = 200;

/** A template is stored as a row of its database, but is not one of its pages. */
const isTemplate = ({ properties }: StoredRow) => asRecord(asRecord(properties).metadata).is_template === true;

async function readPage(
  read: Reader,
  list: string,
  { limit = 50, cursor = null, search = '', sortBy = 'created_time' }: RelationListOptions,
  isWanted: (row: StoredRow) => boolean = () => true,
): Promise<RelatedPageList> {
  // A cursor from before a reload is the plain time or title.
  let after = cursor === null ? null : (places.get(`${list} ${cursor}`) ?? { value: cursor, id: '\uffff' });
  const found: FoundRow[] = [];
  // The first read asks for one row more than the page holds, which tells whether more follow.
  // With a limit of 50 it asks for 51; if 3 of those are dropped, 48 remain and the next read
  // takes 200.
  for (let count = limit + 1; ; count = SEARCH_CHUNK) {
    const rows = await read(after, count);
    found.push(
      ...rows.filter(
        ({ row }) =>
          !isTemplate(row) && isWanted(row) && (!search || containsText(extractPageTitle(row.properties), search)),
      ),
    );
    // Goes on from the last row read, not the last one kept, or dropped rows at the end of a batch
    // would be read again.
    after = rows.at(-1)?.place ?? null;
    // A batch shorter than asked for means that the rows have run out.
    if (found.length > limit || rows.length < count) break;
  }
  const hasMore = found.length > limit;
  const shown = found.slice(0, limit);
  const results = shown.map(({ row, linkedAt }): RelatedPage => {
    const { id, properties, created_time, last_edited_time, created_by, last_edited_by } = row;
    return {
      id,
      properties,
      created_time,
      last_edited_time,
      created_by,
      last_edited_by,
      title: extractPageTitle(properties),
      ...(linkedAt !== undefined && { relationCreatedTime: linkedAt }),
    };
  });
  // The cursor stands at the last row shown. Surplus rows that were found beyond it are read again
  // for the next page.
  const last = results.at(-1);
  const place = shown.at(-1)?.place;
  if (!hasMore || !last || !place) return { results, hasMore, nextCursor: null, totalCount: 0 };
  // Linked rows sorted by creation time are sorted by the time of the link, so that time comes
  // before the row's own.
  const text = sortBy === 'created_time' ? (last.relationCreatedTime ?? last.created_time) : last[sortBy];
  return { results, hasMore, nextCursor: rememberCursor(list, text, place), totalCount: 0 };
}

async function countOf(query: RowQuery<unknown, unknown[]>): Promise<number> {
  const { count, error } = await query;
  if (error) logger.warn('[RelationEngine] Rows could not be counted:', error);
  return count ?? 0;
}

/**
 * With `head` the reply carries the number alone and no rows.
 */
const counting = { head: true, count: 'exact' } as const;
/**
 * Keeps the cursors of different lists, orders and searches apart in `places`. The limit is left
 * out, so a cursor still holds when the page size changes.
 */
const listKey = (kind: string, relationId: string, rowId: string, { sortBy, sortOrder, search }: RelationListOptions) =>
  JSON.stringify([kind, relationId, rowId, sortBy, sortOrder, search]);

export async function listLinkedRows(
  relationId: string,
  rowId: string,
  options: RelationListOptions,
): Promise<RelatedPageList> {
  const { search = '', sortBy = 'created_time', sortOrder = 'desc', includeCount = false } = options;
  const ascending = sortOrder === 'asc';
  const read =
    sortBy === 'created_time'
      ? readLinksByTime(relationId, rowId, search, ascending)
      : readRowsByColumn(sortBy, search, ascending, true, (query) =>
          query.eq('links.relation_id', relationId).eq('links.from_page_id', rowId),
        );
  const [page, totalCount] = await Promise.all([
    readPage(read, listKey('linked', relationId, rowId, options), options),
    includeCount
      ? countOf(
          BackendClient.from('relation_links')
            .select('id', counting)
            .eq('relation_id', relationId)
            .eq('from_page_id', rowId),
        )
      : 0,
  ]);
  return { ...page, totalCount };
}

/** Rows lie in the trash with their database, or with a page above it, though they are not marked themselves. */
export async function isLiveDatabase(databaseId: string): Promise<boolean> {
  // A failed request throws, so a server that cannot be reached is not mistaken for a database in
  // the trash.
  const live = BackendClient.from<{ id: string }>('live_pages').select('id').eq('id', databaseId);
  return failing(await live).length > 0;
}

/** The most linked ids that fit in a URL; the rest are excluded on the client. */
const IDS_IN_ADDRESS = 100;

/**
 * Offers the rows of the target database except the row itself and those linked already. With 150
 * linked ids the query excludes the first 100, and `readPage` drops the other 50 by the check
 * passed to it.
 */
export async function listAvailableRows(
  relation: { id: string; to_database_id: string },
  rowId: string,
  linkedIds: readonly string[],
  options: RelationListOptions,
): Promise<RelatedPageList> {
  const { search = '', sortBy = 'created_time', sortOrder = 'desc', includeCount = false } = options;
  const linked = new Set(linkedIds);
  // Shared by the list and its count, so that both start from the same rows.
  const ofTarget = <Row>(query: RowQuery<Row, Row[]>) =>
    query.eq('type', 'database_row').eq('database_id', relation.to_database_id).neq('id', rowId);
  const read = readRowsByColumn(sortBy, search, sortOrder === 'asc', false, (query) => {
    const rows = ofTarget(query);
    return linked.size === 0
      ? rows
      : rows.not('id', 'in', `(${linkedIds.slice(0, IDS_IN_ADDRESS).map(quoteValue).join()})`);
  });

  // Counts what matches and subtracts what is linked among it: 40 matching rows of which 3 are
  // linked give 37. The linked ones are found through a join, so their number is not bound by the
  // length of a URL.
  const count = async () => {
    const matching = (columns: string) => {
      const rows = ofTarget(BackendClient.from('blocks').select(columns, counting))
        .eq('in_trash', false)
        .eq('archived', false);
      return search ? rows.or(titleContains(search)) : rows;
    };
    const all = countOf(matching('id'));
    if (linked.size === 0) return all;
    const taken = matching(`id,links:relation_links!${LINK}!inner(id)`)
      .eq('links.relation_id', relation.id)
      .eq('links.from_page_id', rowId);
    return (await all) - (await countOf(taken));
  };
  // The page is read without waiting to hear whether the database is live, and is thrown away if
  // it is not.
  const [isLive, page, totalCount] = await Promise.all([
    isLiveDatabase(relation.to_database_id),
    readPage(read, listKey('available', relation.id, rowId, options), options, (row) => !linked.has(row.id)),
    includeCount ? count() : 0,
  ]);
  return isLive ? { ...page, totalCount } : EMPTY_LIST;
}
