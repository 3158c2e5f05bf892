import { Hono } from 'hono';
import { withComputedValues } from '../../../src/database/engine/computed/computeValues';
import { MAX_ROWS_PER_REQUEST } from '../../../src/database/engine/query/pagination';
import { withSystemProperties } from '../../../src/database/engine/rows/rows';
import { normalizeSchemaProperty } from '../../../src/database/engine/values/values';
import type { DatabaseRow, SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord, PageRecord } from '../../../src/shared/records';
import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { TimeSlices } from '../../workers/timeSlices';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { wholeNumber } from '../pages/pages';
import { searchWorkspace } from '../search/searchWorkspace';
import { computeContext, withLimitsAsErrors, withQueriedValues } from './computedRows';
import { listProperties } from './databaseSchemas';
import { orderedRowIds } from './rowOrder';
import { compileRowFilter, parseRowQuery, ResultCache, readCursor, unneededKeys, writeCursor } from './rowQuery';
import { createRowStore } from './rowStore';

interface RowPage {
  rows: Array<DatabaseRow | Omit<PageRecord, 'content'>>;
  pageInfo: { hasMore: boolean; endCursor: string | null; totalCount: number; limit: number };
}

export function databaseQuery(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;
  const store = createRowStore(context);
  const results = new ResultCache();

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
    const stored = await store.rowsOf(caller, databaseId, unneededKeys(query, { schema, access }));
    const computing = computeContext(database, caller, slices, query.time);
    const rows = await withQueriedValues(stored, query, schema, computing);
    const matching = (candidates: DatabaseRow[]) =>
      slices.filter(candidates, () => compileRowFilter(query, { schema, access, userId: caller.userId }));

    const { time: _now, ...stable } = query;
    const cacheKey = { databaseId, userId: caller.userId, ...stable };
    const cursor = readCursor(body.cursor);
    let result = cursor?.result ?? '';
    let place = cursor?.read ?? 0;
    let order = cursor && results.find(cursor.result, cacheKey);
    if (!order) {
      order = await orderedRowIds(await matching(rows.inOrder), query, schema, slices);
      result = results.keep({ query: cacheKey, rowIds: order });
      // A result that is not cached, as in another process, continues after the row that the client got last.
      if (cursor) place = order.indexOf(cursor.last) + 1 || place;
    }

    // Rows that went away or no longer match since the result was cached are left out.
    const found: DatabaseRow[] = [];
    for (let next = place; next < order.length && found.length <= limit; next += limit + 1) {
      found.push(...(await matching(order.slice(next, next + limit + 1).flatMap((id) => rows.find(id) ?? []))));
    }
    const page = found.slice(0, limit);
    const following = found[limit];
    const hasMore = following !== undefined;
    if (following) place = order.indexOf(following.id, place);
    const last = page.at(-1)?.id ?? '';
    return {
      rows: [...(await withComputedValues(await stored.complete(page), schema, schema, withLimitsAsErrors(computing)))],
      pageInfo: {
        hasMore,
        endCursor: hasMore ? writeCursor({ result, read: place, last }) : null,
        totalCount: order.length,
        limit,
      },
    };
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
