import { isDeepStrictEqual } from 'node:util';
import { zoneNamed } from '../../../src/database/engine/dates/calendar';
import { compileFilter } from '../../../src/database/engine/query/filter';
import { groupRows } from '../../../src/database/engine/query/group';
import { sortRows } from '../../../src/database/engine/query/sort';
import { isRowVisibleToUser, normalizeDatabaseAccessConfig } from '../../../src/database/engine/rows/access';
import { isComputedProperty } from '../../../src/database/engine/values/values';
import type { DatabaseRow, GroupEntry, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { compileRowSearch } from './rowSearch';

type RowTest = (row: DatabaseRow) => boolean;

/** A parsed row query, without its paging. */
export interface RowQuery {
  search: string;
  filters: unknown;
  sorts: unknown;
  groups: GroupEntry[];
  time: TimeContext;
}

export interface QueriedDatabase {
  schema: SchemaProperty[];
  /** The database's own settings of who may see which row. */
  access: unknown;
  userId: string;
}

export function parseRowQuery(body: JsonRecord, now: Date): RowQuery {
  const offset = Number(body.timezoneOffsetMinutes);
  // Today's offset is wrong for dates on the other side of a clock change, so the zone's name comes first.
  const named = zoneNamed(nonEmptyText(body.timeZone) ?? 'UTC');
  const zone = typeof named === 'object' ? named : Number.isFinite(offset) ? offset : 'UTC';
  return {
    search: nonEmptyText(body.search) ?? '',
    filters: body.filters,
    sorts: body.sorts,
    groups: (Array.isArray(body.groups) ? body.groups : [])
      .map(asRecord)
      .filter((group): group is JsonRecord & GroupEntry => typeof group.property_id === 'string'),
    time: { now, zone },
  };
}

/** The test that a row must pass to be part of the result. */
export function compileRowFilter(
  { search, filters, time }: RowQuery,
  { schema, access, userId }: QueriedDatabase,
): RowTest {
  const tests = [
    compileAccess(access, schema, userId),
    compileFilter(filters, schema, time),
    compileRowSearch(search, schema, time),
  ].filter((test) => test !== null);
  return (row) => tests.every((test) => test(row));
}

function compileAccess(access: unknown, schema: SchemaProperty[], userId: string): RowTest | null {
  const config = normalizeDatabaseAccessConfig(access, schema);
  if (config.access_level === 'public') return null;
  if (config.access_level === 'workspace' && !config.person_property_access_enabled) return null;
  return (row) => isRowVisibleToUser({ row, userId, config });
}

/** The keys of stored properties that cannot change the result of a query, so that they need not be loaded for it. */
export function unneededKeys(query: RowQuery, { schema, access }: Omit<QueriedDatabase, 'userId'>): string[] {
  // Filters have several stored forms, but each names its property by the id.
  const mentions = JSON.stringify([query.filters, query.sorts, query.groups, access]);
  const needed = schema.filter(({ property_id }) => mentions.includes(JSON.stringify(property_id)));
  if (query.search !== '' || needed.some(isComputedProperty)) return [];
  // Older rows store a value under its property's name, in any letter case.
  const names = needed.flatMap(({ property_id, property_name, name = '' }) => [property_id, property_name, name]);
  const kept = new Set(names.map((name) => name.toLowerCase()));
  return schema.map(({ property_id }) => property_id).filter((key) => !kept.has(key.toLowerCase()));
}

/** Rows in the order in which a view shows them. */
export function orderRows(rows: DatabaseRow[], { sorts, groups, time }: RowQuery, schema: SchemaProperty[]) {
  const sorted = sortRows(rows, sorts, schema, time);
  if (groups.length === 0) return sorted;
  return groupRows(sorted, groups, schema, time).filter((entry) => !entry.isGroupHeader);
}

/** A position in a cached result: which result, how far it was read, and the last row that was sent. */
export interface Cursor {
  result: string;
  read: number;
  last: string;
}

export const writeCursor = (cursor: Cursor) => Buffer.from(JSON.stringify(cursor)).toString('base64url');

export function readCursor(text: unknown): Cursor | null {
  if (typeof text !== 'string' || text === '') return null;
  try {
    const { result, read, last } = asRecord(JSON.parse(Buffer.from(text, 'base64url').toString()));
    return typeof result === 'string' && typeof last === 'string' && Number.isInteger(read)
      ? { result, read: Number(read), last }
      : null;
  } catch {
    return null;
  }
}

interface CachedResult {
  /** The user, database and query that the result belongs to. */
  query: unknown;
  rowIds: string[];
}

const MAX_RESULTS = 50;
const MAX_ROW_IDS = 1_000_000;

/**
 * Remembers the order of the results that clients are reading page by page, so that rows which are added, changed or
 * deleted meanwhile make no other row appear twice or never.
 */
export class ResultCache {
  readonly #results = new Map<string, CachedResult>();
  #next = 0;

  keep(result: CachedResult): string {
    const id = `${Date.now().toString(36)}-${(this.#next++).toString(36)}`;
    this.#results.set(id, result);
    let rows = [...this.#results.values()].reduce((sum, { rowIds }) => sum + rowIds.length, 0);
    for (const [oldest, { rowIds }] of this.#results) {
      if (oldest === id || (this.#results.size <= MAX_RESULTS && rows <= MAX_ROW_IDS)) break;
      this.#results.delete(oldest);
      rows -= rowIds.length;
    }
    return id;
  }

  find(id: string, query: unknown): string[] | null {
    const result = this.#results.get(id);
    return result && isDeepStrictEqual(result.query, query) ? result.rowIds : null;
  }
}
