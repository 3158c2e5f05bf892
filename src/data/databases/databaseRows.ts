import { registerAccountCache } from '../../core/accountCaches';
import { type ApiRequestOptions, apiFetch, readApiError } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { assignUniqueIds, buildDuplicateRow, newRowRecord, stripUiState } from '../../database/engine/rows/rows';
import { toRichText } from '../../database/engine/values/text';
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
import { asRecord, isPlainRecord } from '../../shared/json';
import type { BlockRecord, EditorBlock } from '../../shared/records';
import { runSerially } from '../../shared/runSerially';
import { getPage } from '../pages/pageApi';

/** The columns to select when page content is not needed. */
export const DATABASE_ROW_COLUMNS = [
  'id',
  'parent_id',
  'database_id',
  'created_at',
  'updated_at',
  'created_by',
  'last_edited_by',
  'archived',
  'in_trash',
  'type',
  'position',
  'teamspace_id',
  'properties',
];

export const DEFAULT_ROW_LIMIT = 100;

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

export interface RowPage {
  rows: DatabaseRow[];
  hasMore: boolean;
  limit: number;
  offset: number;
  nextOffset: number | null;
  totalLoaded: number;
}

export interface RowWindow {
  userId?: string | null;
  includeTrashed?: boolean;
  limit?: number;
  offset?: number;
  includeContent?: boolean;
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
}

export interface DuplicateRowOptions {
  sourceRow: DatabaseRow;
  databaseId: string;
  rowId: string;
  userId?: string | null;
  schema?: readonly SchemaProperty[];
  rows?: readonly DatabaseRow[];
}

async function post<Reply>(
  path: string,
  fallbackMessage: string,
  options: Pick<ApiRequestOptions, 'body' | 'cache' | 'noSessionMessage'>,
): Promise<Reply> {
  const reply = await apiFetch(path, { method: 'POST', ...options });
  if (!reply.ok) throw await readApiError(reply, { fallbackMessage: reply.statusText || fallbackMessage });
  return reply.json();
}

/** One page of a database's rows, filtered and sorted by the server, or what a search finds in the workspace. */
export async function queryRows(query: DatabaseQuery): Promise<DatabaseQueryResult> {
  const result = await post<DatabaseQueryResult>('/v1/database-query', 'Failed to query database rows', {
    body: { ...query, timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone },
    cache: 'no-store',
  });
  if (!Array.isArray(result?.rows) || !isPlainRecord(result.pageInfo)) {
    throw new Error('Database query returned an invalid response');
  }
  return result;
}

/** A user sees their own rows and those that belong to nobody. */
export const buildVisibilityFilter = (userId?: string | null): string =>
  userId ? `created_by.eq.${userId},created_by.is.null` : 'created_by.is.null';

function withoutContent(row: DatabaseRow): DatabaseRow {
  if (!Object.hasOwn(asRecord(row.properties), 'content')) return row;
  const { content: _content, ...properties } = row.properties;
  return { ...row, properties };
}

/** Rows with a position come first, in that order; the rest keep their order. */
function byPosition(a: DatabaseRow, b: DatabaseRow): number {
  const place = ({ position }: DatabaseRow) =>
    Number.isFinite(position) ? Number(position) : Number.POSITIVE_INFINITY;
  return place(a) === place(b) ? 0 : place(a) - place(b);
}

async function readWindow(
  databaseId: string,
  { userId, includeTrashed, includeContent }: RowWindow,
  from: number,
  to: number,
): Promise<DatabaseRow[]> {
  let query = BackendClient.from<DatabaseRow>('blocks')
    .select(includeContent ? '*' : DATABASE_ROW_COLUMNS.join(', '))
    .eq('database_id', databaseId)
    .eq('type', 'database_row')
    .or('properties->metadata->>is_template.is.null,properties->metadata->>is_template.neq.true')
    .or(buildVisibilityFilter(userId));
  if (!includeTrashed) query = query.or('in_trash.eq.false,in_trash.is.null');
  const { data, error } = await query.order('updated_at', { ascending: false }).order('id').range(from, to);
  if (error) throw error;
  return includeContent ? (data ?? []) : (data ?? []).map(withoutContent);
}

const readLimit = (limit?: number) => Math.max(1, Number(limit) || DEFAULT_ROW_LIMIT);

/** The rows that were changed last, straight from the table. */
export async function loadRows(databaseId: string, options: RowWindow = {}): Promise<DatabaseRow[]> {
  const rows = await readWindow(databaseId, options, 0, readLimit(options.limit) - 1);
  return rows.sort(byPosition);
}

export async function loadRowsPage(databaseId: string, options: RowWindow = {}): Promise<RowPage> {
  const limit = readLimit(options.limit);
  const offset = Math.max(0, Number(options.offset) || 0);
  // Fetch one extra row to learn whether there are more.
  const read = await readWindow(databaseId, options, offset, offset + limit);
  const hasMore = read.length > limit;
  const rows = read.slice(0, limit).sort(byPosition);
  return {
    rows,
    hasMore,
    limit,
    offset,
    nextOffset: hasMore ? offset + rows.length : null,
    totalLoaded: rows.length,
  };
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
  }: NewRowOptions,
) {
  const properties = assignUniqueIds(stripUiState(initialProps), schema, rows);
  return {
    ...newRowRecord({ databaseId, rowId, userId, now }),
    properties: { ...properties, [titlePropertyId]: properties[titlePropertyId] || toRichText('') },
  };
}

export function createBlock(record: object): Promise<BlockRecord> {
  return post('/v1/blocks', 'Failed to create block', { body: record, noSessionMessage: 'Not authenticated' });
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
  if (numberedProperties(schema).length === 0) return createBlock(build(known));
  return runSerially(`numbers ${databaseId}`, async () => {
    const row = build([...known, ...(await findHighestNumbers(databaseId, schema))]);
    const created = await createBlock(row);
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
  ...copy
}: DuplicateRowOptions): Promise<BlockRecord> {
  const source = { ...sourceRow, content: await copyContent(sourceRow) };
  return createNumbered(copy.databaseId, schema, rows, (taken) =>
    buildDuplicateRow({ ...copy, sourceRow: source, schema, rows: taken }),
  );
}
