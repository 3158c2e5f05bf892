import { isDeepStrictEqual } from 'node:util';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { ServerContext } from '../../context';
import type { Caller, RowChange } from '../../database/database';
import { accountMemory, type Held, memoryOf } from '../../shares/held';
import { MemoryLimitError } from '../../workers/turns';
import { mergeSorted, type RowSource, readAllRows, readRows } from './rowSlices';

/** So many changes are read again one by one. After more, all rows are. */
const MAX_CHANGED = 20_000;
/** How long rows that had no room in memory are read from the database, before it is tried again. */
const NO_ROOM_MS = 60_000;

export interface StoredRows {
  /** In the order that they have without a sort. */
  inOrder: DatabaseRow[];
  find(id: string): DatabaseRow | undefined;
}

export interface RowStore {
  /**
   * Works with the current rows of a database that the caller may read. When there is no room in memory for them, or beside
   * them for the work, it begins anew with null. Not inside a transaction: it runs several.
   */
  withRows<Result>(
    caller: Caller,
    databaseId: string,
    work: (rows: StoredRows | null) => Promise<Result>,
  ): Promise<Result>;
  /** Whether the rows are in memory. */
  has(caller: Caller, databaseId: string): boolean;
}

/** One user's rows of one database. */
class CachedRows {
  readonly byId = new Map<string, DatabaseRow>();
  /** Rows that were written since they were read. */
  readonly changed = new Set<string>();
  /** How many queries work with the rows now. */
  readers = 0;
  isLoaded = false;
  #inOrder: DatabaseRow[] = [];
  #updating: Promise<void> | undefined;

  constructor(
    readonly source: RowSource,
    readonly memory: Held,
  ) {}

  /** Loads the rows, or those that have changed. Once it has failed, it fails for good. */
  async update(): Promise<StoredRows> {
    this.#updating = (this.#updating ?? this.#load()).then(() => this.#refresh());
    await this.#updating;
    return { inOrder: this.#inOrder, find: (id) => this.byId.get(id) };
  }

  async #load(): Promise<void> {
    const slices: DatabaseRow[][] = [];
    await readAllRows(this.source, (rows) => {
      this.#store(rows);
      slices.push(rows.sort(compareUnsorted));
    });
    const all = await mergeSorted(slices, compareUnsorted);
    // A row that was saved meanwhile came twice.
    this.#inOrder = all.length === this.byId.size ? all : all.filter((row) => this.byId.get(row.id) === row);
    this.isLoaded = true;
  }

  async #refresh(): Promise<void> {
    const ids = new Set(this.changed);
    if (ids.size === 0) return;
    this.changed.clear();
    const current = await readRows(this.source, [...ids]);
    const before = [...ids].flatMap((id) => this.byId.get(id) ?? []);
    this.memory.grow(-memoryOf(before));
    for (const id of ids) this.byId.delete(id);
    const now = [...current.values()];
    this.#store(now);
    this.#inOrder = replaceRows(this.#inOrder, before, now);
  }

  #store(rows: DatabaseRow[]): void {
    if (!this.memory.grow(memoryOf(rows))) throw new MemoryLimitError();
    for (const row of rows) this.byId.set(row.id, row);
  }
}

const accessSettings = (block: RowChange['record']) => {
  const { metadata, database_access } = asRecord(block?.properties);
  return [asRecord(metadata).database_access, database_access, block?.created_by];
};

/**
 * Caches the rows of recently queried databases, for each user what the database itself let that user read. Every
 * committed change marks its row, whichever process made it; marked rows are read again before the next answer.
 */
export function createRowStore({ database }: ServerContext): RowStore {
  const cache = new Map<string, Set<CachedRows>>();
  const withoutRoom = new Set<string>();

  const isCached = (entry: CachedRows) => cache.get(entry.source.databaseId)?.has(entry) === true;
  /** Its memory is free once no query works with the rows any more. */
  function evict(entry: CachedRows): void {
    const { databaseId } = entry.source;
    const entries = cache.get(databaseId);
    entries?.delete(entry);
    if (entries?.size === 0) cache.delete(databaseId);
    if (entry.readers === 0) entry.memory.release();
  }
  const evictAll = (databaseId: string) => [...(cache.get(databaseId) ?? [])].forEach(evict);

  database.onGap(() => [...cache.keys()].forEach(evictAll));
  database.onChange(({ schema, table, record, old }) => {
    if (table !== 'blocks' || schema !== 'talvo_mindra') return;
    if (old?.type === 'database' && !isDeepStrictEqual(accessSettings(old), accessSettings(record))) {
      evictAll(String(old.id));
    }
    for (const row of [old, record]) {
      for (const entry of cache.get(String(row?.database_id)) ?? []) {
        entry.changed.add(String(row?.id));
        if (entry.changed.size > MAX_CHANGED) evict(entry);
      }
    }
  });

  const findEntry = ({ userId }: Caller, databaseId: string) =>
    [...(cache.get(databaseId) ?? [])].find(({ source }) => source.caller.userId === userId);

  function createEntry(caller: Caller, databaseId: string): CachedRows | null {
    const drop = () => {
      if (!entry || entry.readers > 0) return false;
      evict(entry);
      return true;
    };
    const memory = accountMemory.hold(caller.userId, 1000, drop);
    const entry = memory && new CachedRows({ database, caller, databaseId }, memory);
    if (entry) cache.set(databaseId, (cache.get(databaseId) ?? new Set()).add(entry));
    return entry;
  }

  /** Null when the rows and the work turn out to have no room together. */
  async function workWith<Result>(entry: CachedRows, work: (rows: StoredRows) => Promise<Result>) {
    entry.readers += 1;
    try {
      const rows = await entry.update().catch((error) => {
        evict(entry);
        throw error;
      });
      return { result: await work(rows) };
    } catch (error) {
      if (!(error instanceof MemoryLimitError)) throw error;
      evict(entry);
      return null;
    } finally {
      entry.readers -= 1;
      if (entry.readers === 0) {
        if (isCached(entry)) entry.memory.offer();
        else entry.memory.release();
      }
    }
  }

  return {
    has: (caller, databaseId) => findEntry(caller, databaseId)?.isLoaded ?? false,

    async withRows(caller, databaseId, work) {
      await database.catchUp();
      const key = `${caller.userId} ${databaseId}`;
      if (withoutRoom.has(key)) return work(null);
      const entry = findEntry(caller, databaseId) ?? createEntry(caller, databaseId);
      const done = entry && (await workWith(entry, work));
      if (done) return done.result;
      withoutRoom.add(key);
      setTimeout(() => withoutRoom.delete(key), NO_ROOM_MS).unref();
      return work(null);
    },
  };
}

/** What the order without a sort follows from. */
export type PlacedRow = Pick<DatabaseRow, 'id' | 'position' | 'created_at'>;

/** Scripts can store a position that is no number, or infinite. Such a row has no place. */
const placeOf = ({ position }: PlacedRow): number =>
  typeof position === 'number' && Number.isFinite(position) ? position : Number.MAX_VALUE;

/** Placed rows first, in their places; then the others in the order in which they were made. */
export function compareUnsorted(one: PlacedRow, other: PlacedRow): number {
  return (
    placeOf(one) - placeOf(other) ||
    compareText(one.created_at ?? '', other.created_at ?? '') ||
    compareText(one.id, other.id)
  );
}

/** Where a row stands in this order, or would stand. */
function placeIn(inOrder: readonly DatabaseRow[], row: DatabaseRow): number {
  let [start, end] = [0, inOrder.length];
  while (start < end) {
    const middle = (start + end) >> 1;
    const other = inOrder[middle];
    if (other && compareUnsorted(other, row) < 0) start = middle + 1;
    else end = middle;
  }
  return start;
}

/** Sorting a hundred thousand rows anew would take longer than most queries. */
function replaceRows(inOrder: DatabaseRow[], removed: DatabaseRow[], added: DatabaseRow[]): DatabaseRow[] {
  const gone = new Set(removed.map((row) => placeIn(inOrder, row)));
  const others = inOrder.filter((_, place) => !gone.has(place));
  const sorted = added.sort(compareUnsorted);
  const places = sorted.map((row) => placeIn(others, row));
  return sorted
    .flatMap((row, index) => [...others.slice(places[index - 1], places[index]), row])
    .concat(others.slice(places.at(-1)));
}

const compareText = (one: string, other: string) => (one < other ? -1 : Number(one > other));
