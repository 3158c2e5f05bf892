import type { ComputeContext } from '../../../src/database/engine/computed/computeValues';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { memoryOf } from '../../shares/held';
import type { Turns } from '../../workers/turns';
import { withQueriedValues } from './computedRows';
import { compileRowFilter, type QueriedDatabase, queriedFields, type RowQuery, unneededKeys } from './rowQuery';
import { ROW_SLICE, type RowSource, readAllRows, readRowsInSlices, scanRows } from './rowSlices';
import { compareUnsorted, type StoredRows } from './rowStore';

/** A query, and the means to work on it. */
export interface RowMatcher {
  query: RowQuery;
  queried: QueriedDatabase;
  computing: ComputeContext;
  turns: Turns;
}

/** The rows of a queried database, with the computed columns that the query names. */
export interface MatchingRows {
  /** All rows, a slice at a time, with at least the values that the filter and the first sort read. */
  scan(onSlice: (rows: readonly DatabaseRow[]) => Promise<void>): Promise<void>;
  /**
   * Those that match, or those among these ids, with at least the values that their order follows from. What has just been
   * found to match is tested again only if it is read again.
   */
  find(among?: ReadonlySet<string>, isJustFound?: boolean): Promise<DatabaseRow[]>;
  /** Those of these rows that are still there, whole. They may match no longer. */
  read(ids: readonly string[]): Promise<readonly DatabaseRow[]>;
}

const withValues = (rows: readonly DatabaseRow[], { query, queried, computing }: RowMatcher) =>
  withQueriedValues(rows, query, queried.schema, computing);

export const onlyMatching = (rows: readonly DatabaseRow[], { query, queried, turns }: RowMatcher) =>
  turns.filter(rows, () => compileRowFilter(query, queried));

/** So many rows are found by their ids. To find more, all are read. */
const MAX_BY_ID = 2 * ROW_SLICE;

export async function matchInMemory(stored: StoredRows, matcher: RowMatcher): Promise<MatchingRows> {
  const inOrder = await withValues(stored.inOrder, matcher);
  // A row that was looked up stays as it was, whatever is written before it is read again.
  const known = new Map((inOrder === stored.inOrder ? [] : inOrder).map((row) => [row.id, row]));
  const findRows = (ids: Iterable<string>) =>
    Array.from(ids).flatMap((id) => {
      const row = known.get(id) ?? stored.find(id);
      if (row) known.set(id, row);
      return row ?? [];
    });
  return {
    async scan(onSlice) {
      for (const rows of chunksOf(inOrder, ROW_SLICE)) await onSlice(rows);
    },
    async find(among, isJustFound) {
      if (among && among.size <= MAX_BY_ID) {
        return (await onlyMatching(findRows(among), matcher)).sort(compareUnsorted);
      }
      const rows = among ? inOrder.filter(({ id }) => among.has(id)) : inOrder;
      return isJustFound ? [...rows] : onlyMatching(rows, matcher);
    },
    read: async (ids) => findRows(ids),
  };
}

/** The first ones are kept whole, because a first page wants some right after they were put in order. */
const MAX_WHOLE_BYTES = 4 * 2 ** 20;

/** For rows that are not in memory, or have no room there: of most, no more is kept than their order needs. */
export function matchOnDisk(source: RowSource, matcher: RowMatcher): MatchingRows {
  const { query, queried, turns } = matcher;
  const omitted = new Set(unneededKeys(query, queried.schema));
  const shorten = (row: DatabaseRow): DatabaseRow => ({
    ...row,
    excerpt: undefined,
    properties: Object.fromEntries(Object.entries(row.properties ?? {}).filter(([key]) => !omitted.has(key))),
  });
  const known = new Map<string, DatabaseRow>();

  async function read(ids: readonly string[]): Promise<readonly DatabaseRow[]> {
    await readRowsInSlices(
      source,
      ids.filter((id) => !known.has(id)),
      (rows) => {
        for (const row of turns.hold(rows)) known.set(row.id, row);
      },
    );
    return withValues(
      ids.flatMap((id) => known.get(id) ?? []),
      matcher,
    );
  }

  return {
    read,
    scan(onSlice) {
      const fields = queriedFields(query, queried);
      if (fields) return scanRows(source, fields, onSlice);
      return readAllRows(source, async (rows) => onSlice(await withValues(rows, matcher)));
    },
    async find(among) {
      const found = new Map<string, DatabaseRow>();
      let wholeBytes = 0;
      const addMatching = async (rows: DatabaseRow[]) => {
        const wanted = among ? rows.filter(({ id }) => among.has(id)) : rows;
        const matching = await onlyMatching(await withValues(wanted, matcher), matcher);
        const bytes = memoryOf(matching);
        const areWhole = wholeBytes + bytes <= MAX_WHOLE_BYTES;
        if (areWhole) wholeBytes += bytes;
        for (const row of turns.hold(areWhole ? matching : matching.map(shorten))) {
          found.set(row.id, row);
          if (areWhole) known.set(row.id, row);
        }
      };
      if (among && among.size <= MAX_BY_ID) await readRowsInSlices(source, [...among], addMatching);
      else await readAllRows(source, addMatching);
      return [...found.values()].sort(compareUnsorted);
    },
  };
}
