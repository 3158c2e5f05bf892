import { type ApiRequestOptions, apiFetch, readApiError } from '../../core/backend/apiRequest';
import { buildDuplicateRow, newRowRecord, stripUiState } from '../../database/engine/rows/rows';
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
  /** Its values come between the two: over `defaults`, under `initialProps`. */
  templateId?: string | null;
  defaults?: RowProperties;
  schema?: readonly SchemaProperty[];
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
  /** As for a new row. */
  createdAt?: string;
}

async function post<Reply>(
  path: string,
  fallbackMessage: string,
  options: Pick<ApiRequestOptions, 'body' | 'cache' | 'isRepeatable'>,
): Promise<Reply> {
  const reply = await apiFetch(path, { method: 'POST', ...options });
  if (!reply.ok) throw await readApiError(reply, reply.statusText || fallbackMessage);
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
    templateId,
    defaults,
    now = new Date().toISOString(),
    createdAt = now,
  }: NewRowOptions,
) {
  const { [titlePropertyId]: title, ...values } = stripUiState(initialProps);
  const given = title ? { ...values, [titlePropertyId]: title } : values;
  const blank = { [titlePropertyId]: toRichText(''), ...defaults };
  return {
    ...newRowRecord({ databaseId, rowId, userId, now }),
    created_at: createdAt,
    ...(templateId
      ? { template_id: templateId, defaults: blank, properties: given }
      : { properties: { ...blank, ...given } }),
  };
}

export function createBlock(record: object): Promise<BlockRecord> {
  return post('/v1/blocks', 'Failed to create block', {
    body: record,
    // One id makes one block.
    isRepeatable: 'id' in record || 'request_id' in record,
  });
}

/** Stores a new row. The server gives it its unique ids, so those that have some are sent in their order. */
async function storeRow(record: DatabaseRow, schema: readonly SchemaProperty[] = []): Promise<BlockRecord> {
  // The server plans the reminders of dates that the row holds already.
  const store = () => createBlock({ ...record, reminder_timezone: deviceTimeZone() });
  const isNumbered = schema.some(({ property_type }) => property_type === 'unique_id');
  return isNumbered ? runSerially(`numbers ${record.database_id}`, store) : store();
}

export const createRow = (databaseId: string, options: NewRowOptions): Promise<BlockRecord> =>
  storeRow(buildNewRowData(databaseId, options), options.schema);

/** Loads a row's page content for duplication; row lists omit it. */
async function copyContent({ id, content }: DatabaseRow): Promise<EditorBlock[]> {
  return copyBlocks(normalizeBlockContent(content ?? (await getPage(id)).content, { recoverImages: false }));
}

export async function duplicateRow({ sourceRow, createdAt, ...copy }: DuplicateRowOptions): Promise<BlockRecord> {
  const source = { ...sourceRow, content: await copyContent(sourceRow) };
  const row = buildDuplicateRow({ ...copy, sourceRow: source });
  return storeRow({ ...row, ...(createdAt && { created_at: createdAt }) }, copy.schema);
}
