/*
 * Links rows through relation properties and lists what a row is linked to or could be. Changes go
 * through `changeLinks`, which posts all pairs at once and, once they are confirmed, lets
 * `reportLinks` clear the caches of both sides and call the listeners. Reads go through
 * `listRows`: first the kept list, then the relation behind the property, then the loader for that
 * kind of list. Three caches share one rule: a key contains the ids it depends on as text, so an
 * entry can be found by the id of its row.
 */
import { apiRequest } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { Readers } from '../../core/backend/missedChanges';
import { ExpiringCache } from '../../core/expiringCache';
import { batched } from '../../shared/batched';
import { chunksOf, IDS_PER_REQUEST } from '../../shared/chunks';
import type { BlockRecord } from '../../shared/records';
import { BacklinkService } from '../comments/BacklinkService';
import { onDatabaseSchemaChanged } from '../databases/schemaChanges';
import { subscribeToTable } from '../live/tableChanges';
import { logged } from '../logged';
import {
  EMPTY_LIST,
  listAvailableRows,
  listLinkedRows,
  type RelatedPage,
  type RelatedPageList,
  type RelationListOptions,
} from './relationLists';

export type { RelationListOptions } from './relationLists';

export interface RelationRecord {
  id: string;
  from_database_id: string;
  to_database_id: string;
  /** The relation property. */
  from_property_id: string;
  /** The matching property on the other side. */
  to_property_id: string | null;
  relation_type: string;
}

export interface RelationLink {
  id: string;
  relation_id: string;
  from_page_id: string;
  to_page_id: string;
  created_time: string;
}

/** How many pairs the server linked or unlinked. */
export interface LinkReply {
  success: number;
  failed: number;
  errors: unknown[];
}

type Ids = string | readonly string[];

export const RELATION_CACHE_TTL_MS = 300_000;
const CACHE_LIMIT = 1000;
const MAX_PAIRS = 1000;
/**
 * Page size of `getAllRelatedPages`. A row with 1200 links takes three readings: 500, 500 and 200.
 */
const PAGES_AT_ONCE = 500;
/**
 * PostgREST's code for a `.single()` request that did not match exactly one row.
 */
const NO_ROW = 'PGRST116';

const relations = new ExpiringCache<RelationRecord | null>(RELATION_CACHE_TTL_MS, CACHE_LIMIT);
const linkedIds = new ExpiringCache<string[]>(RELATION_CACHE_TTL_MS, CACHE_LIMIT);
const lists = new ExpiringCache<RelatedPageList>(RELATION_CACHE_TTL_MS, CACHE_LIMIT);
const caches = [relations, linkedIds, lists];

type LinkListener = (rowIds: readonly string[]) => void;

const linkListeners = new Set<LinkListener>();

/** Tells which rows have got or lost links: here, and elsewhere while somebody follows these. For caches. */
export function onLinksChanged(listener: LinkListener): () => void {
  // A set holds a function once: one that is added twice is still called once per change.
  linkListeners.add(listener);
  return () => linkListeners.delete(listener);
}

/** Clears every cache entry of a row. */
function clearPageCache(id: string): void {
  // Matches the id anywhere in the key. A new kind of key must therefore contain the row's id, or
  // its entries would survive a change of links.
  for (const cache of caches) cache.deleteWhere((key) => key.includes(id));
}

/**
 * All rows are cleared before the first listener runs. A listener that reads at once would
 * otherwise get the old lists.
 */
function reportLinks(rowIds: readonly string[]): void {
  for (const id of rowIds) {
    clearPageCache(id);
    BacklinkService.invalidateCache(id);
  }
  for (const listener of linkListeners) listener(rowIds);
}

const linkReaders = new Readers();
/**
 * Counts the callers of `followLinks`, which share one subscription. The first opens it and the
 * last one to stop closes it.
 */
let followers = 0;
let unfollow = () => {};

/**
 * Tells which rows have got or lost links, in this window or elsewhere, until the returned function is called. `read` is
 * called after a lost connection.
 */
export function followLinks(onChange: LinkListener, read: () => void): () => void {
  // `onChange` joins the ordinary listeners, so it hears of changes made here through
  // `changeLinks` as well as those the subscription brings.
  const stops = [onLinksChanged(onChange), linkReaders.add(read)];
  followers += 1;
  if (followers === 1) {
    unfollow = subscribeToTable(
      { channel: 'relation-links', table: 'relation_links' },
      (change) => {
        // A deleted link exists only as the old record; for other events the new one names the two
        // rows.
        const { from_page_id, to_page_id } = change.eventType === 'DELETE' ? change.old : change.new;
        reportLinks([String(from_page_id), String(to_page_id)]);
      },
      (wasLost) => {
        // Changes made while the connection was down brought no event, so nobody knows which rows
        // are outdated. Everything is cleared, and before the readers read again, so that they
        // don't get old entries.
        if (!wasLost) return;
        clearRelationCache();
        linkReaders.readAgain();
      },
    );
  }
  // To be called once per follower, because each call lowers the shared count.
  return () => {
    for (const stop of stops) stop();
    followers -= 1;
    if (followers === 0) unfollow();
  };
}

function clearRelationCache(): void {
  for (const cache of caches) cache.clear();
}
// A schema change can add or remove a relation, and the kept records and lists would not show it.
onDatabaseSchemaChanged(clearRelationCache);

/**
 * Removes duplicates and keeps the order. A repeated id would otherwise make pairs that occur
 * twice.
 */
const toList = (ids: Ids): string[] => [...new Set(typeof ids === 'string' ? [ids] : ids)];

/**
 * Links or unlinks every row in `fromIds` with every row in `toIds`: two and three ids make six
 * pairs. Resolves only when the server confirms all of them. `newRowId` marks a row that is just
 * being made.
 */
async function changeLinks(
  action: 'add' | 'remove',
  fromIds: Ids,
  toIds: Ids,
  propertyId: string,
  newRowId?: string,
): Promise<LinkReply> {
  const [from, to] = [toList(fromIds), toList(toIds)];
  const pairs = from.flatMap((from_page_id) => to.map((to_page_id) => ({ from_page_id, to_page_id })));
  // Checked after the multiplication, since the limit is on pairs and not on ids: 40 by 25 is
  // exactly 1000 and passes.
  if (pairs.length === 0 || pairs.length > MAX_PAIRS) {
    throw new Error('Select between 1 and 1000 relation pairs per operation');
  }
  const reply = await apiRequest<LinkReply | null>('/database-schema/relations/links', {
    method: 'POST',
    body: { property_id: propertyId, action, pairs, new_row_id: newRowId },
    fallbackMessage: 'Unable to confirm relation changes. Reload the rows before retrying.',
    noSessionMessage: 'Sign in before changing related rows',
  });
  // An empty reply fails here too, because undefined never equals the number of pairs. Partial
  // success is treated like failure.
  const isConfirmed =
    reply?.success === pairs.length && reply.failed === 0 && Array.isArray(reply.errors) && reply.errors.length === 0;
  if (!isConfirmed) {
    throw new Error('Unable to confirm every relation change. Reload the rows before retrying.');
  }
  // Both sides changed: the source has other related rows and the target has other backlinks.
  reportLinks([...from, ...to]);
  return reply;
}

/** Links a row to one target or a list of them; a list returns the server's reply. */
async function changePages(action: 'add' | 'remove', fromIds: Ids, toIds: Ids, propertyId: string) {
  const reply = await changeLinks(action, fromIds, toIds, propertyId);
  // A list on either side is enough to get the reply, even a list with one id.
  return typeof fromIds === 'string' && typeof toIds === 'string' ? undefined : reply;
}

/** The databases that rows belong to. */
const findDatabaseId = batched(async (rowIds: string[]): Promise<(string | null)[]> => {
  // Asks for each id once, in chunks that are read side by side.
  const found = await Promise.all(
    chunksOf([...new Set(rowIds)], IDS_PER_REQUEST).map(async (ids) => {
      const { data, error } = await BackendClient.from<BlockRecord>('blocks').select('id,database_id').in('id', ids);
      if (error) throw error;
      return data ?? [];
    }),
  );
  const databaseIds = new Map(found.flat().map((row) => [row.id, row.database_id]));
  // The answers must stand in the order of the ids asked for, with repeated ids answered each
  // time, because every caller gets the one at its own position.
  return rowIds.map((id) => {
    const databaseId = databaseIds.get(id);
    // A row that wasn't found gives null, just like a row outside any database.
    return databaseId === undefined ? null : databaseId;
  });
});

async function readRelation(databaseId: string, propertyId: string): Promise<RelationRecord | null> {
  const { data, error } = await BackendClient.from<RelationRecord>('relations')
    .select('*')
    .eq('from_database_id', databaseId)
    .eq('from_property_id', propertyId)
    .single();
  // Having no relation is a valid answer and gives null. Any other error is passed on.
  if (error && error.code !== NO_ROW) throw error;
  return data;
}

/** The relation behind a row's property; null when the property is none. */
function getRelationByProperty(rowId: string, propertyId: string): Promise<RelationRecord | null> {
  return logged('Error getting relation by property:', async () => {
    // The relation is kept under two keys. The row's own key saves the lookup of its database next
    // time; the database's key is shared, so 50 rows of one table need one reading of the
    // relation.
    const key = `relation_${rowId}_${propertyId}`;
    const known = relations.get(key);
    if (known) return known;
    const databaseId = await findDatabaseId(rowId);
    if (!databaseId) throw new Error('The row was not found.');
    const ofDatabase = `relation_${databaseId}_${propertyId}`;
    const relation = await relations.getOrLoad(ofDatabase, () => readRelation(databaseId, propertyId));
    // Only a relation that was found stays in the cache. A null is dropped again, so that a
    // relation made later is seen at the next call.
    if (relation) relations.set(key, relation);
    else relations.deleteWhere((candidate) => candidate === ofDatabase);
    return relation;
  });
}

function getLinkedPageIds(rowId: string, relationId: string): Promise<string[]> {
  return logged('Error getting linked page IDs:', () =>
    linkedIds.getOrLoad(`linked_${rowId}_${relationId}`, async () => {
      const { data, error } = await BackendClient.from<RelationLink>('relation_links')
        .select('to_page_id')
        .eq('relation_id', relationId)
        .eq('from_page_id', rowId);
      if (error) throw error;
      return (data ?? []).map((link) => link.to_page_id);
    }),
  );
}

/** How many links a relation property holds, in all rows. */
async function countLinks(databaseId: string, propertyId: string): Promise<number> {
  // Reads the relation past the cache, so the count rests on what the server has now.
  const relation = await readRelation(databaseId, propertyId);
  if (!relation) return 0;
  // `head` asks for the count alone, without sending the links.
  const links = BackendClient.from<RelationLink>('relation_links').select('id', { head: true, count: 'exact' });
  const { count, error } = await links.eq('relation_id', relation.id);
  if (error) throw error;
  return count ?? 0;
}

async function listRows(
  kind: 'related' | 'available',
  rowId: string,
  propertyId: string,
  options: RelationListOptions,
  load: (relation: RelationRecord) => Promise<RelatedPageList>,
): Promise<RelatedPageList> {
  // Every combination of limit, cursor, sorting and search gets its own entry. The order of the
  // fields in `options` counts too, since the JSON text differs.
  const key = `${kind}_${rowId}_${propertyId}_${JSON.stringify(options)}`;
  const useCache = options.useCache !== false;
  // Looked up before the relation, so a kept list costs no request at all.
  const kept = useCache ? lists.get(key) : undefined;
  if (kept) return kept;
  const relation = await getRelationByProperty(rowId, propertyId);
  if (!relation) return EMPTY_LIST;
  // Without the cache the list is neither taken from it nor put into it. The relation above still
  // comes from its own cache.
  return useCache ? lists.getOrLoad(key, () => load(relation)) : load(relation);
}

/** The rows that a row is linked to. */
function getRelatedPages(
  rowId: string,
  propertyId: string,
  options: RelationListOptions = {},
): Promise<RelatedPageList> {
  return logged('Error getting related pages:', () =>
    listRows('related', rowId, propertyId, options, (relation) => listLinkedRows(relation.id, rowId, options)),
  );
}

/** The same in one list, however many there are. */
async function getAllRelatedPages(
  rowId: string,
  propertyId: string,
  options: RelationListOptions = {},
): Promise<RelatedPage[]> {
  const rows: RelatedPage[] = [];
  let cursor: string | null = null;
  do {
    // Limit and cursor come after the caller's options and replace them; a limit of 20 from the
    // caller would not shorten the result.
    const part: RelatedPageList = await getRelatedPages(rowId, propertyId, {
      ...options,
      limit: PAGES_AT_ONCE,
      cursor,
    });
    for (const row of part.results) rows.push(row);
    cursor = part.nextCursor;
  } while (cursor !== null);
  return rows;
}

/** The rows that a row can still be linked to. */
function getAvailablePages(
  rowId: string,
  propertyId: string,
  options: RelationListOptions = {},
): Promise<RelatedPageList> {
  return logged('Error getting available pages:', () =>
    listRows('available', rowId, propertyId, options, async (relation) => {
      // These ids come through their own cache whatever `useCache` says, and are cleared when the
      // row's links change.
      const linked = options.excludeLinked === false ? [] : await getLinkedPageIds(rowId, relation.id);
      return listAvailableRows(relation, rowId, linked, options);
    }),
  );
}

/** The rows that relation properties link with each other. */
export const RelationEngine = {
  linkPages: (from: Ids, to: Ids, propertyId: string) => changePages('add', from, to, propertyId),
  /** The links that a row is made with. To automations they are no edits of it, just like its first values. */
  linkNewRow: (rowId: string, to: Ids, propertyId: string) => changeLinks('add', rowId, to, propertyId, rowId),
  unlinkPages: (from: Ids, to: Ids, propertyId: string) => changePages('remove', from, to, propertyId),
  getRelatedPages,
  getAllRelatedPages,
  getAvailablePages,
  getRelationByProperty,
  countLinks,
  clearPageCache,
};
