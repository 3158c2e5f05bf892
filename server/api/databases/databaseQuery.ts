import { Hono } from 'hono';
import { withComputedValues } from '../../../src/database/engine/computed/computeValues';
import { MAX_ROWS_PER_REQUEST } from '../../../src/database/engine/query/pagination';
import { withSystemProperties } from '../../../src/database/engine/rows/rows';
import { normalizeSchemaProperty } from '../../../src/database/engine/values/values';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow, SchemaProperty } from '../../../src/shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, JsonRecord, PageRecord } from '../../../src/shared/records';
import { RESERVED_ROW_KEYS } from '../../../src/shared/records';
import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { BELOW_TRASH, PAGE_COLUMNS, toPage } from '../pages/blockRecords';
import { wholeNumber } from '../pages/pages';
import { relatedRowSource, withQueriedValues } from './computedRows';
import { listProperties } from './databaseSchemas';
import { compileRowFilter, orderRows, parseRowQuery, ResultCache, readCursor, writeCursor } from './rowQuery';
import { containsText } from './rowSearch';
import { createRowStore } from './rowStore';

interface RowPage {
  rows: Array<DatabaseRow | Omit<PageRecord, 'content'>>;
  pageInfo: { hasMore: boolean; endCursor: string | null; totalCount: number; limit: number };
}

export function databaseQuery(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;
  const store = createRowStore(database);
  const results = new ResultCache();

  api.post('/v1/database-query', async (c) => {
    const body = await readBody(c);
    const limit = wholeNumber(body.limit, 100, 1, MAX_ROWS_PER_REQUEST);
    const databaseId = nonEmptyText(body.databaseId);
    if (databaseId) return c.json(await queryRows(c.get('caller'), databaseId, body, limit));

    if (body.scope !== 'workspace') throw new ApiFailure(400, 'The query names no database.', 'no_database');
    const search = String(body.search ?? '').trim();
    const rows = search ? await database.asUser(c.get('caller'), (sql) => searchWorkspace(sql, search, limit)) : [];
    const result: RowPage = { rows, pageInfo: { hasMore: false, endCursor: null, totalCount: rows.length, limit } };
    return c.json(result);
  });

  async function queryRows(caller: Caller, databaseId: string, body: JsonRecord, limit: number): Promise<RowPage> {
    const {
      rows: stored,
      schema,
      access,
    } = await database.asUser(caller, async (sql) => ({
      ...(await readDatabase(sql, databaseId)),
      rows: await store.rowsOf(sql, caller, databaseId),
    }));
    const query = parseRowQuery(body, context.now());
    const source = relatedRowSource((work) => database.asUser(caller, work));
    const rows = await withQueriedValues(stored, query, schema, source);
    const passes = compileRowFilter(query, { schema, access, userId: caller.userId });

    const { time: _now, ...stable } = query;
    const cacheKey = { databaseId, userId: caller.userId, ...stable };
    const cursor = readCursor(body.cursor);
    let result = cursor?.result ?? '';
    let place = cursor?.read ?? 0;
    let order = cursor && results.find(cursor.result, cacheKey);
    if (!order) {
      order = orderRows(rows.inOrder.filter(passes), query, schema).map((row) => row.id);
      result = results.keep({ query: cacheKey, rowIds: order });
      // An result that is no longer known goes on behind the row that the client got last.
      if (cursor) place = order.indexOf(cursor.last) + 1 || place;
    }

    const page: DatabaseRow[] = [];
    for (; place < order.length; place++) {
      // Rows that went away or no longer match since the result was begun are left out.
      const row = rows.find(order[place] ?? '');
      if (!row || !passes(row)) continue;
      if (page.length === limit) break;
      page.push(row);
    }
    const hasMore = place < order.length;
    const last = page.at(-1)?.id ?? '';
    return {
      rows: [...(await withComputedValues(page, schema, schema, { source, time: query.time }))],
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

/** Keys of a page's properties that hold its settings and files, in which nobody searches. */
const UNSEARCHED_KEYS = [...RESERVED_ROW_KEYS, 'audioFilePath', 'mimeType', 'recordedAt'];

/** How many pages are looked into for a search: words of the storage format, such as "text", stand in all of them. */
const MAX_CANDIDATES = 2000;
const CANDIDATES_AT_ONCE = 200;

/** Pages, databases and rows that hold the text, those with it in their title first. */
async function searchWorkspace(sql: Sql, search: string, limit: number): Promise<RowPage['rows']> {
  const inJson = JSON.stringify(search).slice(1, -1);
  const pattern = (text: string) => `%${text.replace(/[\\%_]/g, '\\$&')}%`;
  const candidates = await sql.query<{ id: string; in_title: boolean }>(
    `${BELOW_TRASH}, pages as (
       select id, content, updated_at, (properties - $4::text[])::text ilike $2 as in_properties,
         coalesce(talvo_mindra.title_text(coalesce(properties -> 'title', properties -> 'Name')), '') ilike $1 as in_title
       from talvo_mindra.blocks
       where type in ('page', 'database', 'database_row') and not in_trash and not archived
         and id not in (select id from gone) and coalesce(properties #>> '{metadata,is_template}', '') <> 'true'
     )
     select id, in_title from pages where in_title or in_properties or content ilike $2
     order by in_title desc, in_properties desc, updated_at desc limit $3`,
    [pattern(search), pattern(inJson), MAX_CANDIDATES, UNSEARCHED_KEYS],
  );
  const wanted = search.toLowerCase();
  const found: RowPage['rows'] = [];
  for (const chunk of chunksOf(candidates, CANDIDATES_AT_ONCE)) {
    const rows = await sql.query<BlockRecord>(
      `select ${PAGE_COLUMNS} from talvo_mindra.blocks where id = any($1::text[]) order by array_position($1::text[], id)`,
      [chunk.map(({ id }) => id)],
    );
    for (const [index, row] of rows.entries()) {
      const values = Object.entries(row.properties).filter(([key]) => !UNSEARCHED_KEYS.includes(key));
      if (chunk[index]?.in_title || containsText(Object.fromEntries(values), wanted)) found.push(toListedPage(row));
      else {
        // The text of a page travels along only where it is what was found.
        const page = toPage(row);
        if (containsText(parse(page.content ?? ''), wanted)) found.push(page);
      }
      if (found.length === limit) return found;
    }
  }
  return found;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
