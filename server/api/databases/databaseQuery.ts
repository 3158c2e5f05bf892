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
import { TimeSlices } from '../../workers/timeSlices';
import { type ApiEnv, ApiFailure, readBody, wholeNumber } from '../frame';
import { searchWorkspace } from '../search/searchWorkspace';
import { computeContext, withLimitsAsErrors, withQueriedValues } from './computedRows';
import { listProperties } from './databaseSchemas';
import { type FirstPage, FirstPageFinder } from './firstPage';
import { orderedRowIds } from './rowOrder';
import {
  type Cursor,
  compileRowFilter,
  parseRowQuery,
  queriedFields,
  ResultCache,
  readCursor,
  writeCursor,
} from './rowQuery';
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
    if (databaseId) {
      return c.json(
        await TimeSlices.run(caller.userId, (slices) => queryRows(caller, databaseId, body, limit, slices)),
      );
    }

    if (body.scope !== 'workspace') throw new ApiFailure(400, 'The query names no database.', 'no_database');
    const search = String(body.search ?? '').trim();
    const rows = search ? await searchWorkspace(database, caller, search, limit) : [];
    const result: RowPage = { rows, pageInfo: { hasMore: false, endCursor: null, totalCount: rows.length, limit } };
    return c.json(result);
  });

  async function queryRows(
    caller: Caller,
    databaseId: string,
    body: JsonRecord,
    limit: number,
    slices: TimeSlices,
  ): Promise<RowPage> {
    const { schema, access } = await database.asUser(caller, (sql) => readDatabase(sql, databaseId));
    const query = parseRowQuery(body, context.now());
    const queried = { schema, access, userId: caller.userId };
    const computing = computeContext(database, caller, slices, query.time);
    const { time: _now, ...stable } = query;
    const cacheKey = { databaseId, userId: caller.userId, ...stable };
    const cursor = readCursor(body.cursor);

    const toRowPage = async (page: DatabaseRow[], next: Omit<Cursor, 'last'> | null, totalCount: number) => ({
      rows: [...(await withComputedValues(page, schema, schema, withLimitsAsErrors(computing)))],
      pageInfo: {
        hasMore: next !== null,
        endCursor: next && writeCursor({ ...next, last: page.at(-1)?.id ?? '' }),
        totalCount,
        limit,
      },
    });
    const toFirstRowPage = ({ rows, otherIds }: FirstPage) => {
      const rowIds = rows.map(({ id }) => id).concat(otherIds);
      const result = results.keep({ query: cacheKey, rowIds, unorderedFrom: rows.length });
      return toRowPage(rows, otherIds.length > 0 ? { result, read: rows.length } : null, rowIds.length);
    };

    const isFirstPage = !cursor && limit <= MAX_FIRST_PAGE && query.groups.length === 0;
    const finder = isFirstPage ? new FirstPageFinder(query, queried, limit, slices) : null;
    // The first page of a database that is not in memory does not wait until all of it is.
    const fields = finder && !store.has(caller, databaseId) && queriedFields(query, queried);
    if (finder && fields) {
      const first = await finder.onDisk({ database, caller, databaseId }, fields);
      cacheRowsSoon(caller, databaseId);
      return toFirstRowPage(first);
    }
    const rows = await withQueriedValues(await store.rowsOf(caller, databaseId), query, schema, computing);
    if (finder) return toFirstRowPage(await finder.inMemory(rows.inOrder));

    const matching = (candidates: DatabaseRow[]) => slices.filter(candidates, () => compileRowFilter(query, queried));
    const cached = cursor && results.find(cursor.result, cacheKey);
    let result = cursor?.result ?? '';
    let place = cursor?.read ?? 0;
    let order = cached?.rowIds ?? [];
    if (!cached || cached.unorderedFrom !== undefined) {
      const unordered = cached && new Set(order.slice(cached.unorderedFrom));
      const rest = await matching(unordered ? rows.inOrder.filter(({ id }) => unordered.has(id)) : rows.inOrder);
      order = order.slice(0, cached?.unorderedFrom).concat(await orderedRowIds(rest, query, schema, slices));
      result = results.keep({ query: cacheKey, rowIds: order });
      // A result that is not cached, as in another process, continues after the row that the client got last.
      if (cursor && !cached) place = order.indexOf(cursor.last) + 1 || place;
    }

    // Rows that went away or no longer match since the result was cached are left out.
    const found: DatabaseRow[] = [];
    for (let next = place; next < order.length && found.length <= limit; next += limit + 1) {
      found.push(...(await matching(order.slice(next, next + limit + 1).flatMap((id) => rows.find(id) ?? []))));
    }
    const following = found[limit];
    const next = following ? { result, read: order.indexOf(following.id, place) } : null;
    return toRowPage(found.slice(0, limit), next, order.length);
  }

  function cacheRowsSoon(caller: Caller, databaseId: string): void {
    const cacheRows = () =>
      store
        .rowsOf(caller, databaseId)
        .catch((error) => context.log.warn('The rows of a database were not cached', { reason: String(error) }));
    setTimeout(cacheRows, CACHE_AFTER_MS).unref();
  }

  return api;
}

export async function readDatabase(sql: Sql, id: string): Promise<{ schema: SchemaProperty[]; access: unknown }> {
  const [found] = await sql.query<{ properties: JsonRecord }>(
    `select properties from talvo_mindra.blocks where id = $1 and type = 'database'`,
    [id],
  );
  if (!found) throw new ApiFailure(404, 'This database does not exist, or you have no access to it.', 'not_found');
  const { metadata, database_access, schema: inline } = found.properties;
  const stored = await listProperties(sql, id);
  const schema =
    stored.length > 0
      ? stored.map((property) => normalizeSchemaProperty(property))
      : Object.entries(asRecord(inline)).map(([key, entry]) => normalizeSchemaProperty(asRecord(entry), key));
  return {
    // Times and authors can be filtered and sorted by, whether or not somebody has shown them as properties yet.
    schema: withSystemProperties(id, schema),
    access: asRecord(metadata).database_access ?? database_access,
  };
}
