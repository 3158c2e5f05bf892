/*
 * Times filtering, sorting and grouping on rows held in memory, without a browser or a server. The
 * rows are generated once, outside the timings, and every operation gets that same array along
 * with the schema and the device's calendar. The measurements are awaited one after the other, so
 * none competes with the next.
 */
import { ON_DEVICE } from '../src/database/engine/dates/calendar';
import { filterRows } from '../src/database/engine/query/filter';
import { groupRows } from '../src/database/engine/query/group';
import { sortRows } from '../src/database/engine/query/sort';
import { makeRows, schema } from './engineRows';
import { type Figure, measure } from './measure';

const BUDGET = 200;

/** Filter, sort and group 100,000 rows of twelve properties. */
export async function benchEngine(): Promise<Figure[]> {
  const rows = makeRows(100_000);
  const filter = (condition: string, property: string, value: unknown) => ({ property, condition, value });
  // Three rules must all hold, together with one of the two in the nested group, which makes five
  // conditions and two levels.
  const everyKind = {
    operator: 'and',
    filters: [
      filter('not_equals', 'status', 'Done'),
      filter('contains_any', 'tags', ['Review', 'Blocked']),
      filter('after', 'due', '2023-06-01'),
      { operator: 'or', filters: [filter('contains', 'title', '7'), filter('greater_than', 'amount', '5000')] },
    ],
  };
  // Builds ascending rules in order of importance: the first id decides and later ones break ties.
  // Grouping takes rules of the same shape, so it is used there too.
  const sort = (...ids: string[]) => ids.map((id) => ({ property_id: id, direction: 'asc' }));

  return [
    await measure('filter by text', BUDGET, () =>
      filterRows(rows, [filter('contains', 'title', '77')], schema, ON_DEVICE),
    ),
    await measure('filter by day', BUDGET, () =>
      filterRows(rows, [filter('equals', 'due', '2024-05-01')], schema, ON_DEVICE),
    ),
    await measure('filter by five rules', BUDGET, () => filterRows(rows, everyKind, schema, ON_DEVICE)),
    await measure('sort by title', BUDGET, () => sortRows(rows, sort('title'), schema, ON_DEVICE)),
    await measure('sort by number', BUDGET, () => sortRows(rows, sort('amount'), schema, ON_DEVICE)),
    await measure('sort by status, day and title', BUDGET, () =>
      sortRows(rows, sort('status', 'due', 'title'), schema, ON_DEVICE),
    ),
    await measure('group by status', BUDGET, () => groupRows(rows, sort('status'), schema, ON_DEVICE)),
    await measure('group by day', BUDGET, () => groupRows(rows, sort('due'), schema, ON_DEVICE)),
    await measure('group by owner and tags', BUDGET, () => groupRows(rows, sort('owner', 'tags'), schema, ON_DEVICE)),
  ];
}
