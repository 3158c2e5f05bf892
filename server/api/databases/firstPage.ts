import { compileFirstSort, type SortKey } from '../../../src/database/engine/query/sort';
import type { MatchingRows, RowMatcher } from './matchingRows';
import { orderedRowIds } from './rowOrder';
import { compileRowFilter } from './rowQuery';
import { compareUnsorted, type PlacedRow } from './rowStore';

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
  ids: string[];
  /** The rest of the result, in no order. */
  otherIds: string[];
}

/** What the order of a row follows from, until only a few are left. */
interface Placed extends PlacedRow {
  key: SortKey;
}

/** What the id of a matching row takes in memory. */
const ID_BYTES = 100;

/** Finds the first page of an ungrouped result without sorting the rest: only the first sort looks at every row. */
export async function findFirstPage(
  rows: MatchingRows,
  limit: number,
  { query, queried, turns }: Pick<RowMatcher, 'query' | 'queried' | 'turns'>,
): Promise<FirstPage> {
  const { schema } = queried;
  const matched = new Set<string>();
  const sort = compileFirstSort(query.sorts, schema, query.time);
  const leaders = new Leaders<Placed>(limit, (one, other) =>
    sort ? sort.compare(one.key, other.key) : compareUnsorted(one, other),
  );
  await rows.scan(async (slice) => {
    const placed = await turns.map(slice, () => {
      const passes = compileRowFilter(query, queried);
      const sort = compileFirstSort(query.sorts, schema, query.time);
      return (row): Placed | null => {
        // A row that is saved while the rows are read comes twice.
        if (!passes(row) || matched.has(row.id)) return null;
        return { id: row.id, position: row.position, created_at: row.created_at, key: sort?.keyOf(row) ?? null };
      };
    });
    const found = placed.filter((entry) => entry !== null);
    turns.hold(found, ID_BYTES * found.length);
    for (const { id } of found) matched.add(id);
    leaders.add(found);
  });
  const candidates = await rows.find(new Set(leaders.items.map(({ id }) => id)), true);
  const ids = (await orderedRowIds(candidates, query, schema, turns)).slice(0, limit);
  for (const id of ids) matched.delete(id);
  return { ids, otherIds: [...matched] };
}
