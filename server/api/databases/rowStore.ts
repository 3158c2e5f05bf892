import { isDeepStrictEqual } from 'node:util';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import { asRecord } from '../../../src/shared/json';
import type { ServerContext } from '../../context';
import type { Caller, RowChange } from '../../database/database';
import { ROW_SLICE, type RowSource, readAllRows, readRows } from './rowSlices';

/** Rows of all cached databases together; those that were queried longest ago are evicted first. */
const MAX_ROWS = 150_000;
const MAX_DATABASES = 2000;
/** How long after a first query the omitted values of a large database are loaded: its first page comes first. */
const COMPLETE_AFTER_MS = 1000;

export interface StoredRows {
  /** In the order that they have without a sort. */
  inOrder: DatabaseRow[];
  find(id: string): DatabaseRow | undefined;
}

export interface RowStore {
  /**
   * The current rows of a database that the caller may read. Not inside a transaction: it runs several. The properties
   * under `unneededKeys` may be missing; `complete` gives some rows with all of theirs.
   */
  rowsOf(
    caller: Caller,
    databaseId: string,
    unneededKeys?: readonly string[],
  ): Promise<StoredRows & { complete(rows: DatabaseRow[]): Promise<DatabaseRow[]> }>;
}

/** One user's rows of one database. */
class CachedRows {
  readonly byId = new Map<string, DatabaseRow>();
  /** Rows that were written since they were read. */
  readonly changed = new Set<string>();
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
    // Sorted slices leave the last sort little more than merging.
    await readAllRows(this.source, (rows) => {
      for (const row of rows.sort(compareUnsorted)) this.byId.set(row.id, row);
    });
    this.#inOrder = [...this.byId.values()].sort(compareUnsorted);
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
export function createRowStore({ database, log }: ServerContext): RowStore {
  /** By database; the ones queried last stand at the end. A user has a second entry while the complete rows load. */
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

  function entryFor(source: RowSource): CachedRows {
    const entries = cache.get(source.databaseId) ?? new Set();
    cache.delete(source.databaseId);
    cache.set(source.databaseId, entries);
    const own = [...entries].filter((entry) => entry.source.caller.userId === source.caller.userId);
    const entry =
      own.find((cached) => cached.source.omittedKeys.every((key) => source.omittedKeys.includes(key))) ??
      new CachedRows(own.length > 0 ? { ...source, omittedKeys: [] } : source);
    entries.add(entry);
    return entry;
  }

  async function update(entry: CachedRows): Promise<StoredRows> {
    const rows = await entry.update().catch((error) => {
      evict(entry);
      throw error;
    });
    evictOldest(cache);
    return rows;
  }

  /** Replaces rows with omitted values by complete ones, which serve any later query. */
  function completeLater(partial: CachedRows): void {
    const complete = () => {
      if (!cache.get(partial.source.databaseId)?.has(partial)) return;
      update(entryFor({ ...partial.source, omittedKeys: [] })).then(
        () => evict(partial),
        (error) => log.warn('The rows of a database were not cached', { reason: String(error) }),
      );
    };
    setTimeout(complete, partial.byId.size > ROW_SLICE ? COMPLETE_AFTER_MS : 0).unref();
  }

  return {
    async rowsOf(caller, databaseId, unneededKeys = []) {
      await database.catchUp();
      const entry = entryFor({ database, caller, databaseId, omittedKeys: unneededKeys });
      const rows = await update(entry);
      if (entry.source.omittedKeys.length === 0) return { ...rows, complete: async (page) => page };
      completeLater(entry);
      return {
        ...rows,
        async complete(page) {
          const whole = await readRows(
            { ...entry.source, omittedKeys: [] },
            page.map(({ id }) => id),
          );
          return page.flatMap(({ id }) => whole.get(id) ?? []);
        },
      };
    },
  };
}

/** Placed rows first, in their places; then the others in the order in which they were made. */
function compareUnsorted(one: DatabaseRow, other: DatabaseRow): number {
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
