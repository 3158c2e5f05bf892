import { isDeepStrictEqual } from 'node:util';
import { zoneNamed } from '../../../src/database/engine/dates/calendar';
import { compileFilter } from '../../../src/database/engine/query/filter';
import { groupRows } from '../../../src/database/engine/query/group';
import { compileFirstSort, sortRows } from '../../../src/database/engine/query/sort';
import { isRowVisibleToUser, normalizeDatabaseAccessConfig } from '../../../src/database/engine/rows/access';
import { SYSTEM_PROPERTY_TYPES } from '../../../src/database/engine/rows/rows';
import { isComputedProperty } from '../../../src/database/engine/values/values';
import type { DatabaseRow, GroupEntry, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { accountMemory, type Held, memoryOf } from '../../shares/held';
import { compileRowSearch } from './rowSearch';
import type { QueriedFields } from './rowSlices';

/** Picking more values than this out of a row is no faster than reading all of it. */
const MAX_QUERIED_FIELDS = 12;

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

/** Filters and sorts have several stored forms, but each names its property by the id. */
function namedIn(stored: unknown, schema: SchemaProperty[]): SchemaProperty[] {
  const text = JSON.stringify(stored ?? null);
  return schema.filter(({ property_id }) => text.includes(JSON.stringify(property_id)));
}

/** The keys of stored properties that cannot change the order of rows, whose computed values are known. */
export const unneededKeys = ({ sorts, groups }: RowQuery, schema: SchemaProperty[]): string[] =>
  keysOfOthers(namedIn([sorts, groups], schema), schema);

/** The keys under which none of these properties can be stored. */
function keysOfOthers(needed: SchemaProperty[], schema: SchemaProperty[]): string[] {
  // Older rows store a value under its property's name, in any letter case.
  const names = needed.flatMap(({ property_id, property_name, name = '' }) => [property_id, property_name, name]);
  const kept = new Set(names.map((name) => name.toLowerCase()));
  return schema.map(({ property_id }) => property_id).filter((key) => !kept.has(key.toLowerCase()));
}

/** The stored fields that the filter and the first sort read; null when a query needs whole rows. */
export function queriedFields(query: RowQuery, { schema, access }: QueriedDatabase): QueriedFields | null {
  if (query.search !== '' || namedIn([query.filters, query.sorts], schema).some(isComputedProperty)) return null;
  const sort = compileFirstSort(query.sorts, schema, query.time);
  const read = namedIn([query.filters, sort?.property.property_id], schema);
  if (read.length > MAX_QUERIED_FIELDS) return null;
  const config = normalizeDatabaseAccessConfig(access, schema);
  const stored = read.filter(({ property_type }) => !SYSTEM_PROPERTY_TYPES.has(property_type));
  const person = config.person_property_access_enabled ? config.person_property_id : null;
  const needsHistory = stored.length < read.length || config.access_level === 'private' || person !== null;
  return {
    propertyIds: [...stored.map(({ property_id }) => property_id), ...(person ? [person] : [])],
    otherKeys: keysOfOthers(stored, schema).filter((key) => key.toLowerCase() !== person?.toLowerCase()),
    columns: [
      ...(sort ? [] : (['position', 'created_at'] as const)),
      ...(needsHistory ? (['created_at', 'updated_at', 'created_by', 'last_edited_by'] as const) : []),
    ],
  };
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
  /** From here on the ids are in no order yet: that waits until somebody asks for a second page. */
  unorderedFrom?: number;
}

/** What each account may be reading at the same time. */
const MAX_RESULTS = 50;
/** What the id of a row takes in memory. */
const ID_BYTES = 64;

/**
 * Remembers the order of the results that clients are reading page by page, so that rows which are added, changed or
 * deleted meanwhile make no other row appear twice or never.
 */
export class ResultCache {
  /** The oldest first. */
  readonly #results = new Map<string, CachedResult & { userId: string; memory: Held }>();
  #next = 0;

  /** Returns the result's id. Where there is no room for it, it will be found anew. */
  keep(userId: string, result: CachedResult): string {
    const id = `${Date.now().toString(36)}-${(this.#next++).toString(36)}`;
    const own = [...this.#results].filter(([, other]) => other.userId === userId);
    for (const [oldest] of own.slice(0, Math.max(0, own.length + 1 - MAX_RESULTS))) this.#forget(oldest);
    const bytes = memoryOf(result.query) + ID_BYTES * result.rowIds.length;
    const memory = accountMemory.hold(userId, bytes, () => this.#forget(id));
    if (memory) this.#results.set(id, { ...result, userId, memory });
    return id;
  }

  find(id: string, query: unknown): CachedResult | null {
    const result = this.#results.get(id);
    return result && isDeepStrictEqual(result.query, query) ? result : null;
  }

  #forget(id: string): boolean {
    this.#results.get(id)?.memory.release();
    return this.#results.delete(id);
  }
}
