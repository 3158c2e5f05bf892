/*
 * Answers row queries over HTTP: the rows of one database page by page, or a text search over the
 * workspace. For a database it reads the schema and access rules as the caller, matches the rows
 * in memory or on disk, and keeps the ordered ids in a cache under that caller. The cursor it
 * hands out points into that order, while the rows themselves are read and checked again for later
 * pages. Computed values are added last, to the rows of the page alone.
 */
import { Hono } from 'hono';
import { withComputedValues } from '../../../src/database/engine/computed/computeValues';
import { MAX_ROWS_PER_REQUEST } from '../../../src/database/engine/query/pagination';
import { withSystemProperties } from '../../../src/database/engine/rows/rows';
import { normalizeSchemaProperty } from '../../../src/database/engine/values/schema';
import type { DatabaseRow, SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord, PageRecord } from '../../../src/shared/records';
import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { bodyLimit, MEGABYTE } from '../../http/body';
import { Turns } from '../../workers/turns';
import { type ApiEnv, ApiFailure, readBody, wholeNumber } from '../frame';
import { searchWorkspace } from '../search/searchWorkspace';
import { computeContext, withLimitsAsErrors } from './computedRows';
import { listProperties } from './databaseSchemas';
import { findFirstPage } from './firstPage';
import { type MatchingRows, matchInMemory, matchOnDisk, onlyMatching, type RowMatcher } from './matchingRows';
import { orderedRowIds } from './rowOrder';
import { type Cursor, parseRowQuery, queriedFields, ResultCache, readCursor, writeCursor } from './rowQuery';
import { createRowStore } from './rowStore';

/** Whoever asks for more rows at once goes on to read them all. */
const MAX_FIRST_PAGE = 500;
/** A query is kept in memory with its result, and prepared anew for each piece of work. */
const MAX_QUERY_VALUES = 20_000;
/** The other requests of a screen that is opening come first. */
const CACHE_AFTER_MS = 500;

interface RowPage {
  rows: Array<DatabaseRow | Omit<PageRecord, 'content'>>;
  pageInfo: { hasMore: boolean; endCursor: string | null; totalCount: number; limit: number };
}

export function databaseQuery(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;
  const store = createRowStore(context);
  const results = new ResultCache();
  api.use('/v1/database-query', bodyLimit(MEGABYTE, MAX_QUERY_VALUES));

  api.post('/v1/database-query', async (c) => {
    const body = await readBody(c);
    const limit = wholeNumber(body.limit, 100, 1, MAX_ROWS_PER_REQUEST);
    const databaseId = nonEmptyText(body.databaseId);
    const caller = c.get('caller');
    // A database id decides by itself, whatever scope the body names.
    if (databaseId) {
      return c.json(await Turns.run(caller.userId, (turns) => queryRows(caller, databaseId, body, limit, turns)));
    }

    if (body.scope !== 'workspace') throw new ApiFailure(400, 'The query names no database.', 'no_database');
    const search = String(body.search ?? '').trim();
    // An empty search gives an empty list without a search of the database.
    const rows = search ? await searchWorkspace(database, caller, search, limit) : [];
    const result: RowPage = { rows, pageInfo: { hasMore: false, endCursor: null, totalCount: rows.length, limit } };
    return c.json(result);
  });

  async function queryRows(
    caller: Caller,
    databaseId: string,
    body: JsonRecord,
    limit: number,
    turns: Turns,
  ): Promise<RowPage> {
    // Comes first because it fails with 404 when the caller cannot see the database.
    const { schema, access } = await database.asUser(caller, (sql) => readDatabase(sql, databaseId));
    const query = parseRowQuery(body, context.now());
    const queried = { schema, access, userId: caller.userId };
    const computing = computeContext(database, caller, turns, query.time);
    const matcher: RowMatcher = { query, queried, computing, turns };
    // The time differs between requests. In the key it would keep the next page from finding the
    // cached result.
    const { time: _now, ...stable } = query;
    const cacheKey = { databaseId, userId: caller.userId, ...stable };
    const cursor = readCursor(body.cursor);

    // The cursor also carries the id of the last row sent, so that the place can be found again
    // without the cached order.
    const toRowPage = async (page: readonly DatabaseRow[], next: Omit<Cursor, 'last'> | null, totalCount: number) => ({
      rows: [...(await withComputedValues(page, schema, schema, withLimitsAsErrors(computing)))],
      pageInfo: {
        hasMore: next !== null,
        endCursor: next && writeCursor({ ...next, last: page.at(-1)?.id ?? '' }),
        totalCount,
        limit,
      },
    });

    async function readPage(rows: MatchingRows): Promise<RowPage> {
      if (isFirstPage) {
        // The ids form the page in its final order, and the others match but are not sorted yet.
        // With a limit of 100 and 250 matches, 100 ids are in order and the remaining 150 are
        // marked as unordered from place 100.
        const { ids, otherIds } = await findFirstPage(rows, limit, matcher);
        const rowIds = ids.concat(otherIds);
        const result = results.keep(caller.userId, { query: cacheKey, rowIds, unorderedFrom: ids.length });
        const next = otherIds.length > 0 ? { result, read: ids.length } : null;
        return toRowPage(await rows.read(ids), next, rowIds.length);
      }
      const cached = cursor && results.find(cursor.result, cacheKey);
      let result = cursor?.result ?? '';
      let place = cursor?.read ?? 0;
      let order = cached?.rowIds ?? [];
      // Without a cached result all matching rows are found and sorted. With a partly ordered one
      // only its unordered end is sorted, and the beginning stays as it is, so the place in the
      // cursor remains right.
      if (!cached || cached.unorderedFrom !== undefined) {
        const rest = await rows.find(cached ? new Set(order.slice(cached.unorderedFrom)) : undefined);
        order = order.slice(0, cached?.unorderedFrom).concat(await orderedRowIds(rest, query, schema, turns));
        // The new result id goes into the next cursor, so later pages find the full order. If the
        // last row sent is not in a rebuilt order, indexOf gives -1, the sum is 0, and the count
        // from the cursor is used instead.
        result = results.keep(caller.userId, { query: cacheKey, rowIds: order });
        // A result that is not cached, as in another process, continues after the row that the client got last.
        if (cursor && !cached) place = order.indexOf(cursor.last) + 1 || place;
      }

      // Rows that went away or no longer match since the result was cached are left out.
      const found: DatabaseRow[] = [];
      // Reads one row more than the page holds, to learn whether another page follows. With a
      // limit of 10 it reads 11 ids. If three of them drop out, 8 are left and the next 11 are
      // read.
      for (let next = place; next < order.length && found.length <= limit; next += limit + 1) {
        found.push(...(await onlyMatching(await rows.read(order.slice(next, next + limit + 1)), matcher)));
      }
      const following = found[limit];
      // The next page starts at the place of the extra row in the full order, which already skips
      // the rows dropped before it.
      const next = following ? { result, read: order.indexOf(following.id, place) } : null;
      return toRowPage(found.slice(0, limit), next, order.length);
    }

    // A function, so that nothing is read from the disk unless this way is taken.
    const onDisk = () => matchOnDisk({ database, caller, databaseId }, matcher);
    const isFirstPage = !cursor && limit <= MAX_FIRST_PAGE && query.groups.length === 0;
    // The first page of a database that is not in memory does not wait until all of it is.
    if (isFirstPage && !store.has(caller, databaseId) && queriedFields(query, queried)) {
      const first = await readPage(onDisk());
      // The answer does not wait for this; later queries can then use the rows in memory.
      cacheRowsSoon(caller, databaseId);
      return first;
    }
    return store.withRows(caller, databaseId, async (stored) =>
      readPage(stored ? await matchInMemory(stored, matcher) : onDisk()),
    );
  }

  // No request waits for this work, so a failure is logged here instead of becoming an unhandled
  // rejection. The timer does not keep the process alive.
  function cacheRowsSoon(caller: Caller, databaseId: string): void {
    const cacheRows = () =>
      store
        .withRows(caller, databaseId, async () => {})
        .catch((error) => context.log.warn('The rows of a database were not cached', { reason: String(error) }));
    setTimeout(cacheRows, CACHE_AFTER_MS).unref();
  }

  return api;
}

/**
 * Looks with the rights of the connection it is given, so a missing database and one hidden from
 * the caller end in the same 404.
 */
export async function readDatabase(sql: Sql, id: string): Promise<{ schema: SchemaProperty[]; access: unknown }> {
  const [found] = await sql.query<{ properties: JsonRecord }>(
    `select properties from talvo_mindra.blocks where id = $1 and type = 'database'`,
    [id],
  );
  if (!found) throw new ApiFailure(404, 'This database does not exist, or you have no access to it.', 'not_found');
  const { metadata, database_access, schema: inline } = found.properties;
  const stored = await listProperties(sql, id);
  // Stored properties win as a whole. The schema inside the database block is used only if there
  // are none, with its keys passed along for the entries.
  const schema =
    stored.length > 0
      ? stored.map((property) => normalizeSchemaProperty(property))
      : Object.entries(asRecord(inline)).map(([key, entry]) => normalizeSchemaProperty(asRecord(entry), key));
  // Access rules in the metadata take precedence over those directly among the properties.
  return {
    // Times and authors can be filtered and sorted by, whether or not somebody has shown them as properties yet.
    schema: withSystemProperties(id, schema),
    access: asRecord(metadata).database_access ?? database_access,
  };
}
