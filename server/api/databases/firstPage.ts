import { compileFirstSort, type SortKey } from '../../../src/database/engine/query/sort';
import { chunksOf } from '../../../src/shared/chunks';
import type { DatabaseRow } from '../../../src/shared/databaseTypes';
import type { TimeSlices } from '../../workers/timeSlices';
import { orderedRowIds } from './rowOrder';
import { compileRowFilter, type QueriedDatabase, type RowQuery } from './rowQuery';
import { type QueriedFields, ROW_SLICE, type RowSource, readRows, scanRows } from './rowSlices';
import { compareUnsorted } from './rowStore';

/** Keeps the first few of many items that come in any order, and those that tie with the last of them. */
class Leaders<Item> {
  #best: Item[] = [];
  #tied: Item[] = [];

  constructor(
    private readonly limit: number,
    private readonly compare: (one: Item, other: Item) => number,
  ) {}

  get items(): Item[] {
    return this.#best.concat(this.#tied);
  }

  add(items: Item[]): void {
    const ahead: Item[] = [];
    for (const item of items) {
      const order = this.#compareToLast(item);
      if (order < 0) ahead.push(item);
      else if (order === 0) this.#tied.push(item);
    }
    if (ahead.length === 0) return;
    const sorted = this.#best.concat(ahead).sort(this.compare);
    this.#best = sorted.slice(0, this.limit);
    this.#tied = this.#tied.concat(sorted.slice(this.limit)).filter((item) => this.#compareToLast(item) === 0);
  }

  #compareToLast(item: Item): number {
    const last = this.#best[this.limit - 1];
    return last === undefined ? -1 : this.compare(item, last);
  }
}

export interface FirstPage {
  rows: DatabaseRow[];
  /** The rest of the result, in no order. */
  otherIds: string[];
}

/** Finds the first page of an ungrouped result without sorting the rest: only the first sort looks at every row. */
export class FirstPageFinder {
  readonly #matched = new Set<string>();
  readonly #leaders: Leaders<{ row: DatabaseRow; key: SortKey }>;

  constructor(
    private readonly query: RowQuery,
    private readonly queried: QueriedDatabase,
    private readonly limit: number,
    private readonly slices: TimeSlices,
  ) {
    const sort = compileFirstSort(query.sorts, queried.schema, query.time);
    this.#leaders = new Leaders(limit, (one, other) =>
      sort ? sort.compare(one.key, other.key) : compareUnsorted(one.row, other.row),
    );
  }

  /** Of most rows, no more than these fields is read, and nothing but the id is kept. */
  async onDisk(source: RowSource, fields: QueriedFields): Promise<FirstPage> {
    await scanRows(source, fields, (rows) => this.#add(rows));
    const ids = this.#leaders.items.map(({ row }) => row.id);
    const whole = [...(await readRows(source, ids)).values()];
    const current = await this.slices.filter(whole, () => compileRowFilter(this.query, this.queried));
    return this.#firstOf(current.sort(compareUnsorted));
  }

  async inMemory(inOrder: DatabaseRow[]): Promise<FirstPage> {
    for (const rows of chunksOf(inOrder, ROW_SLICE)) await this.#add(rows);
    const leading = new Set(this.#leaders.items.map(({ row }) => row));
    return this.#firstOf(inOrder.filter((row) => leading.has(row)));
  }

  async #add(rows: DatabaseRow[]): Promise<void> {
    const { query, queried } = this;
    const keyed = await this.slices.map(rows, () => {
      const passes = compileRowFilter(query, queried);
      const sort = compileFirstSort(query.sorts, queried.schema, query.time);
      // A row that is saved while the rows are read comes twice.
      return (row) => (passes(row) && !this.#matched.has(row.id) ? { row, key: sort?.keyOf(row) ?? null } : null);
    });
    const found = keyed.filter((entry) => entry !== null);
    for (const { row } of found) this.#matched.add(row.id);
    this.#leaders.add(found);
  }

  async #firstOf(candidates: DatabaseRow[]): Promise<FirstPage> {
    const order = await orderedRowIds(candidates, this.query, this.queried.schema, this.slices);
    const ids = order.slice(0, this.limit);
    for (const id of ids) this.#matched.delete(id);
    const byId = new Map(candidates.map((row) => [row.id, row]));
    return { rows: ids.flatMap((id) => byId.get(id) ?? []), otherIds: [...this.#matched] };
  }
}
