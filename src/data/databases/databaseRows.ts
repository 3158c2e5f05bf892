import { registerAccountCache } from '../../core/accountCaches';
import { type ApiRequestOptions, apiFetch, readApiError } from '../../core/backend/apiRequest';
import { assignUniqueIds, buildDuplicateRow, newRowRecord, stripUiState } from '../../database/engine/rows/rows';
import { toRichText } from '../../database/engine/values/text';
import { deviceTimeZone } from '../../platform/deviceZone';
import { normalizeBlockContent } from '../../shared/blockContent';
import { copyBlocks } from '../../shared/copyBlocks';
import type {
  DatabaseRow,
  FilterRule,
  FilterTree,
  GroupEntry,
  RowProperties,
  SchemaProperty,
  SortEntry,
} from '../../shared/databaseTypes';
import { isPlainRecord } from '../../shared/json';
import type { BlockRecord, EditorBlock } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { getPage } from '../pages/pageApi';

/** The request body of the server's row query. */
export interface DatabaseQuery {
  /** "workspace" searches everywhere; with a database's id it stands for the home database. */
  scope: 'database' | 'workspace';
  databaseId?: string | null;
  search?: string;
  filters?: FilterTree | FilterRule[] | null;
  sorts?: SortEntry[];
  groups?: GroupEntry[];
  limit?: number;
  /** As `Date.getTimezoneOffset` gives it. */
  timezoneOffsetMinutes?: number;
  /** The `endCursor` of the page before. */
  cursor?: string | null;
}

export interface DatabaseQueryResult {
  /** In the order in which they are shown. */
  rows: DatabaseRow[];
  pageInfo: { hasMore: boolean; endCursor: string | null; totalCount?: number; limit?: number };
}

export interface NewRowOptions {
  rowId: string;
  userId?: string | null;
  titlePropertyId?: string;
  initialProps?: RowProperties;
  schema?: readonly SchemaProperty[];
  /** Rows whose unique ids are taken. */
  rows?: readonly DatabaseRow[];
  now?: string;
  /** When it was added, for a row that is sent later: rows without a position are listed by this. */
  createdAt?: string;
}

export interface DuplicateRowOptions {
  sourceRow: DatabaseRow;
  databaseId: string;
  rowId: string;
  userId?: string | null;
  schema?: readonly SchemaProperty[];
  rows?: readonly DatabaseRow[];
  /** As for a new row. */
  createdAt?: string;
}

async function post<Reply>(
  path: string,
  fallbackMessage: string,
  options: Pick<ApiRequestOptions, 'body' | 'cache' | 'noSessionMessage' | 'isRepeatable'>,
): Promise<Reply> {
  const reply = await apiFetch(path, { method: 'POST', ...options });
  if (!reply.ok) throw await readApiError(reply, { fallbackMessage: reply.statusText || fallbackMessage });
  return reply.json();
}

/** One page of a database's rows, filtered and sorted by the server, or what a search finds in the workspace. */
export async function queryRows(query: DatabaseQuery): Promise<DatabaseQueryResult> {
  const result = await post<DatabaseQueryResult>('/v1/database-query', 'Failed to query database rows', {
    body: { ...query, timeZone: deviceTimeZone() },
    cache: 'no-store',
    isRepeatable: true,
  });
  if (!Array.isArray(result?.rows) || !isPlainRecord(result.pageInfo)) {
    throw new Error('Database query returned an invalid response');
  }
  return result;
}

export function buildNewRowData(
  databaseId: string,
  {
    rowId,
    userId = null,
    titlePropertyId = 'title',
    initialProps = {},
    schema = [],
    rows = [],
    now = new Date().toISOString(),
    createdAt = now,
  }: NewRowOptions,
) {
  const properties = assignUniqueIds(stripUiState(initialProps), schema, rows);
  return {
    ...newRowRecord({ databaseId, rowId, userId, now }),
    created_at: createdAt,
    properties: { ...properties, [titlePropertyId]: properties[titlePropertyId] || toRichText('') },
  };
}

export function createBlock(record: object): Promise<BlockRecord> {
  return post('/v1/blocks', 'Failed to create block', {
    body: record,
    noSessionMessage: 'Not authenticated',
    // One id makes one block.
    isRepeatable: 'id' in record || 'request_id' in record,
  });
}

const numberedProperties = (schema: readonly SchemaProperty[]) =>
  schema.filter((property) => property.property_type === 'unique_id' && property.property_id !== '');

/** The last numbered row of each database; trashed rows are missing from query results, so it is remembered here. */
const lastNumbered = new Map<string, DatabaseRow>();
registerAccountCache(() => lastNumbered.clear());

/**
 * The rows with the highest unique ids, for whoever numbers new rows: a screen holds only some of a database's rows, and
 * counting on from those would give numbers twice.
 */
export async function findHighestNumbers(
  databaseId: string,
  schema: readonly SchemaProperty[],
): Promise<DatabaseRow[]> {
  const answers = await Promise.all(
    numberedProperties(schema).map(({ property_id }) =>
      queryRows({
        scope: 'database',
        databaseId,
        sorts: [{ id: 'highest', property_id, property: property_id, direction: 'desc', order_index: 0 }],
        limit: 1,
        timezoneOffsetMinutes: new Date().getTimezoneOffset(),
      }),
    ),
  );
  const last = lastNumbered.get(databaseId);
  return [...answers.flatMap(({ rows }) => rows), ...(last ? [last] : [])];
}

/** Stores a new row. Those with unique ids are made one after the other, so that each knows the number before it. */
async function createNumbered(
  databaseId: string,
  schema: readonly SchemaProperty[],
  known: readonly DatabaseRow[],
  build: (rows: readonly DatabaseRow[]) => DatabaseRow,
): Promise<BlockRecord> {
  // The server plans the reminders of dates that the row holds already.
  const store = (row: DatabaseRow) => createBlock({ ...row, reminder_timezone: deviceTimeZone() });
  if (numberedProperties(schema).length === 0) return store(build(known));
  return runSerially(`numbers ${databaseId}`, async () => {
    const row = build([...known, ...(await findHighestNumbers(databaseId, schema))]);
    const created = await store(row);
    lastNumbered.set(databaseId, row);
    return created;
  });
}

export function createRow(databaseId: string, options: NewRowOptions): Promise<BlockRecord> {
  const { schema = [], rows = [] } = options;
  return createNumbered(databaseId, schema, rows, (taken) =>
    buildNewRowData(databaseId, { ...options, schema, rows: taken }),
  );
}

/** Loads a row's page content for duplication; row lists omit it. */
async function copyContent({ id, content }: DatabaseRow): Promise<EditorBlock[]> {
  return copyBlocks(normalizeBlockContent(content ?? (await getPage(id)).content, { recoverImages: false }));
}

export async function duplicateRow({
  sourceRow,
  schema = [],
  rows = [],
  createdAt,
  ...copy
}: DuplicateRowOptions): Promise<BlockRecord> {
  const source = { ...sourceRow, content: await copyContent(sourceRow) };
  return createNumbered(copy.databaseId, schema, rows, (taken) => ({
    ...buildDuplicateRow({ ...copy, sourceRow: source, schema, rows: taken }),
    ...(createdAt && { created_at: createdAt }),
  }));
}
