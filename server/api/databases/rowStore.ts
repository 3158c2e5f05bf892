import { isDeepStrictEqual } from 'node:util';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { ServerContext } from '../../context';
import type { Caller, RowChange } from '../../database/database';
import { mergeInSlices, type RowSource, readAllRows, readRows } from './rowSlices';

/** Rows of all cached databases together; those that were queried longest ago are evicted first. */
const MAX_ROWS = 150_000;
const MAX_DATABASES = 2000;

export interface StoredRows {
  /** In the order that they have without a sort. */
  inOrder: DatabaseRow[];
  find(id: string): DatabaseRow | undefined;
}

export interface RowStore {
  /** The current rows of a database that the caller may read. Not inside a transaction: it runs several. */
  rowsOf(caller: Caller, databaseId: string): Promise<StoredRows>;
  /** Whether `rowsOf` would answer from memory. */
  has(caller: Caller, databaseId: string): boolean;
}

/** One user's rows of one database. */
class CachedRows {
  readonly byId = new Map<string, DatabaseRow>();
  /** Rows that were written since they were read. */
  readonly changed = new Set<string>();
  isLoaded = false;
  #inOrder: DatabaseRow[] = [];
  #updating: Promise<void> | undefined;

  constructor(readonly source: RowSource) {}

  /** Loads the rows, or those that have changed. Once it has failed, it fails for good. */
  async update(): Promise<StoredRows> {
    this.#updating = (this.#updating ?? this.#load()).then(() => this.#refresh());
    await this.#updating;
    return { inOrder: this.#inOrder, find: (id) => this.byId.get(id) };
  }

  async #load(): Promise<void> {
    const slices: DatabaseRow[][] = [];
    await readAllRows(this.source, (rows) => {
      for (const row of rows) this.byId.set(row.id, row);
      slices.push(rows.sort(compareUnsorted));
    });
    const all = await mergeInSlices(slices, compareUnsorted);
    // A row that was saved meanwhile came twice.
    this.#inOrder = all.length === this.byId.size ? all : all.filter((row) => this.byId.get(row.id) === row);
    this.isLoaded = true;
  }

  async #refresh(): Promise<void> {
    const ids = new Set(this.changed);
    if (ids.size === 0) return;
    this.changed.clear();
    const current = await readRows(this.source, [...ids]);
    for (const id of ids) this.byId.delete(id);
    for (const [id, row] of current) this.byId.set(id, row);
    this.#inOrder = [...this.#inOrder.filter(({ id }) => !ids.has(id)), ...current.values()].sort(compareUnsorted);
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
  /** By database; the ones queried last stand at the end. */
  const cache = new Map<string, Set<CachedRows>>();

  database.onGap(() => cache.clear());
  database.onChange(({ schema, table, record, old }) => {
    if (table !== 'blocks' || schema !== 'talvo_mindra') return;
    if (old?.type === 'database' && !isDeepStrictEqual(accessSettings(old), accessSettings(record))) {
      cache.delete(String(old.id));
    }
    for (const row of [old, record]) {
      for (const entry of cache.get(String(row?.database_id)) ?? []) {
        entry.changed.add(String(row?.id));
        if (entry.changed.size > MAX_ROWS) evict(entry);
      }
    }
  });

  const evict = (entry: CachedRows) => cache.get(entry.source.databaseId)?.delete(entry);

  const findEntry = ({ userId }: Caller, databaseId: string) =>
    [...(cache.get(databaseId) ?? [])].find(({ source }) => source.caller.userId === userId);

  return {
    has: (caller, databaseId) => findEntry(caller, databaseId)?.isLoaded ?? false,

    async rowsOf(caller, databaseId) {
      await database.catchUp();
      const entry = findEntry(caller, databaseId) ?? new CachedRows({ database, caller, databaseId });
      const entries = cache.get(databaseId) ?? new Set();
      cache.delete(databaseId);
      cache.set(databaseId, entries.add(entry));
      const rows = await entry.update().catch((error) => {
        evict(entry);
        throw error;
      });
      evictOldest(cache);
      return rows;
    },
  };
}

/** Placed rows first, in their places; then the others in the order in which they were made. */
export function compareUnsorted(one: DatabaseRow, other: DatabaseRow): number {
  const place = one.position ?? Number.MAX_VALUE;
  const otherPlace = other.position ?? Number.MAX_VALUE;
  if (place !== otherPlace) return place - otherPlace;
  return compareText(one.created_at ?? '', other.created_at ?? '') || compareText(one.id, other.id);
}

const compareText = (one: string, other: string) => (one < other ? -1 : Number(one > other));

function evictOldest(cache: Map<string, Set<CachedRows>>): void {
  const count = (entries: Set<CachedRows>) => [...entries].reduce((total, { byId }) => total + byId.size, 0);
  let total = [...cache.values()].reduce((sum, entries) => sum + count(entries), 0);
  for (const [databaseId, entries] of cache) {
    if ((total <= MAX_ROWS && cache.size <= MAX_DATABASES) || cache.size === 1) return;
    total -= count(entries);
    cache.delete(databaseId);
  }
}
