import { isDeepStrictEqual } from 'node:util';
import { compileFilter } from '../../../src/database/engine/query/filter';
import { groupRows } from '../../../src/database/engine/query/group';
import { sortRows } from '../../../src/database/engine/query/sort';
import { isRowVisibleToUser, normalizeDatabaseAccessConfig } from '../../../src/database/engine/rows/access';
import type { DatabaseRow, GroupEntry, SchemaProperty, TimeContext } from '../../../src/shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import type { JsonRecord } from '../../../src/shared/records';
import { compileRowSearch } from './rowSearch';

type RowTest = (row: DatabaseRow) => boolean;

/** What a client asks of a database, apart from which part of the answer it wants now. */
export interface RowQuestion {
  search: string;
  filters: unknown;
  sorts: unknown;
  groups: GroupEntry[];
  time: TimeContext;
}

export interface AskedDatabase {
  schema: SchemaProperty[];
  /** The database's own settings of who may see which row. */
  access: unknown;
  userId: string;
}

export function readQuestion(body: JsonRecord, now: Date): RowQuestion {
  const offset = Number(body.timezoneOffsetMinutes);
  return {
    search: nonEmptyText(body.search) ?? '',
    filters: body.filters,
    sorts: body.sorts,
    groups: (Array.isArray(body.groups) ? body.groups : [])
      .map(asRecord)
      .filter((group): group is JsonRecord & GroupEntry => typeof group.property_id === 'string'),
    time: { now, zone: Number.isFinite(offset) ? offset : 'UTC' },
  };
}

/** The test that a row must pass to be part of the answer. */
export function compileQuestion(
  { search, filters, time }: RowQuestion,
  { schema, access, userId }: AskedDatabase,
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

/** Rows in the order in which a view shows them. */
export function orderRows(rows: DatabaseRow[], { sorts, groups, time }: RowQuestion, schema: SchemaProperty[]) {
  const sorted = sortRows(rows, sorts, schema, time);
  if (groups.length === 0) return sorted;
  return groupRows(sorted, groups, schema, time).filter((entry) => !entry.isGroupHeader);
}

/** A place in an answer that was begun: which answer, how far it was read, and the last row that was given. */
export interface Cursor {
  answer: string;
  read: number;
  last: string;
}

export const writeCursor = (cursor: Cursor) => Buffer.from(JSON.stringify(cursor)).toString('base64url');

export function readCursor(text: unknown): Cursor | null {
  if (typeof text !== 'string' || text === '') return null;
  try {
    const { answer, read, last } = asRecord(JSON.parse(Buffer.from(text, 'base64url').toString()));
    return typeof answer === 'string' && typeof last === 'string' && Number.isInteger(read)
      ? { answer, read: Number(read), last }
      : null;
  } catch {
    return null;
  }
}

interface BegunAnswer {
  /** Who asked what. */
  question: unknown;
  rowIds: string[];
}

const ANSWERS_KEPT = 50;
const ROWS_KEPT = 1_000_000;

/**
 * Remembers the order of the answers that clients are reading page by page, so that rows which are added, changed or
 * deleted meanwhile make no other row appear twice or never.
 */
export class BegunAnswers {
  readonly #answers = new Map<string, BegunAnswer>();
  #next = 0;

  keep(answer: BegunAnswer): string {
    const id = `${Date.now().toString(36)}-${(this.#next++).toString(36)}`;
    this.#answers.set(id, answer);
    let rows = [...this.#answers.values()].reduce((sum, { rowIds }) => sum + rowIds.length, 0);
    for (const [oldest, { rowIds }] of this.#answers) {
      if (oldest === id || (this.#answers.size <= ANSWERS_KEPT && rows <= ROWS_KEPT)) break;
      this.#answers.delete(oldest);
      rows -= rowIds.length;
    }
    return id;
  }

  find(id: string, question: unknown): string[] | null {
    const answer = this.#answers.get(id);
    return answer && isDeepStrictEqual(answer.question, question) ? answer.rowIds : null;
  }
}
