import { setTimeout as sleep } from 'node:timers/promises';
import { startTestServer, type TestUser } from '../server/testing';
import { makeRows, schema } from './engineRows';
import { type Figure, measure } from './measure';

const FILTER = {
  operator: 'and',
  filters: [
    { property: 'status', condition: 'not_equals', value: 'Done' },
    { property: 'due', condition: 'after', value: '2023-06-01' },
  ],
};
const SORTS = [
  { property_id: 'due', direction: 'desc' },
  { property_id: 'title', direction: 'asc' },
];

async function queryRows(user: TestUser, databaseId: string): Promise<void> {
  const query = { scope: 'database', databaseId, search: '', filters: FILTER, sorts: SORTS, groups: [], limit: 100 };
  const reply = await user.api('/v1/database-query', {
    method: 'POST',
    body: { ...query, timezoneOffsetMinutes: -60 },
  });
  const { rows } = await reply.json();
  if (rows.length !== 100) throw new Error(`The row query gave ${rows.length} rows.`);
}

/** The first page of a filtered and sorted database over HTTP: asked for the first time, again, and after a change. */
export async function benchRowQuery(): Promise<Figure[]> {
  const server = await startTestServer({ settings: {} });
  try {
    const user = await server.signUp('rows@example.com');
    const figures: Figure[] = [];
    for (const [count, budget, firstBudget] of [
      [10_000, 150, 1000],
      [100_000, 1000, 6000],
    ] as const) {
      const reply = await user.api('/v1/pages', { method: 'POST', body: { title: 'Tasks', type: 'database' } });
      const { id } = await reply.json();
      await user.api(`/database-schema/${id}/reorder`, { method: 'PUT', body: { properties: schema } });
      const rows = makeRows(count).map(({ properties, created_at }) => ({ properties, created_at }));
      for (let start = 0; start < count; start += 5000) {
        await server.context.database.asUser({ userId: user.id, email: null }, (sql) =>
          sql.query(
            `insert into talvo_mindra.blocks (type, database_id, parent_id, properties, created_at)
             select 'database_row', $1, $1, properties, created_at
             from jsonb_to_recordset($2::jsonb) as row (properties jsonb, created_at timestamptz)`,
            [id, JSON.stringify(rows.slice(start, start + 5000))],
          ),
        );
      }
      // Connections that idled away while the rows were stored close now, not under the next request.
      await sleep(100);
      const name = `first page of ${count.toLocaleString('en')} rows`;
      const begun = performance.now();
      await queryRows(user, id);
      figures.push({
        name: `${name}, never asked before`,
        value: performance.now() - begun,
        unit: 'ms',
        budget: firstBudget,
      });
      figures.push(await measure(name, budget, () => queryRows(user, id)));
      const changeAndQuery = async () => {
        await server.context.database.asUser({ userId: user.id, email: null }, (sql) =>
          sql.query(
            `update talvo_mindra.blocks set properties = properties || '{"amount": 1}'
             where id = (select id from talvo_mindra.blocks where database_id = $1 limit 1)`,
            [id],
          ),
        );
        await queryRows(user, id);
      };
      figures.push(await measure(`${name}, after a change`, budget, changeAndQuery));
    }
    return figures;
  } finally {
    await server.close();
  }
}
