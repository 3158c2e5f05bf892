/*
 * Measures how fast a database answers a filtered and sorted query for its first 100 rows, at
 * 1,000, 10,000 and 100,000 rows. The rows are written in one server process and queried in a
 * fresh one, where the order of the steps matters: the first query on a database can be timed only
 * once. Most figures are taken while another user saves, to show how much a heavy query holds up
 * others.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { TestUser } from '../server/testing';
import { makeRows, schema } from './engineRows';
import { type Figure, measure } from './measure';
import { measureBesideSaves, openWindow } from './otherSaves';
import { type Write, withRestartedServer } from './restartedServer';

const FILTER = {
  operator: 'and',
  filters: [
    { property: 'status', condition: 'not_equals', value: 'Done' },
    { property: 'due', condition: 'after', value: '2023-06-01' },
  ],
};
/**
 * The title decides between rows that are due on the same day.
 */
const SORTS = [
  { property_id: 'due', direction: 'desc' },
  { property_id: 'title', direction: 'asc' },
];

/**
 * Checks the answer as well as fetching it, so a wrong or short result ends the run and is not
 * counted as a fast one. Gives back the id of the top row.
 */
async function queryRows(user: TestUser, databaseId: string): Promise<string> {
  const query = { scope: 'database', databaseId, search: '', filters: FILTER, sorts: SORTS, groups: [], limit: 100 };
  const reply = await user.api('/v1/database-query', {
    method: 'POST',
    body: { ...query, timezoneOffsetMinutes: -60, timeZone: 'Europe/Berlin' },
  });
  const { rows } = await reply.json();
  if (rows.length !== 100) throw new Error(`The row query gave ${rows.length} rows.`);
  return rows[0].id;
}

async function createDatabase(user: TestUser, write: Write, count: number): Promise<string> {
  const { id } = await user.send<{ id: string }>('POST', '/v1/pages', { title: 'Tasks', type: 'database' });
  // The schema has to be in place first, because the rows below carry values for its properties.
  await user.send('PUT', `/database-schema/${id}/reorder`, { properties: schema });
  const rows = makeRows(count).map(({ properties, created_at }) => ({ properties, created_at }));
  // Rows go in 2,000 at a time, which keeps each JSON parameter at a moderate size: 100,000 rows
  // take 50 statements, and 1,000 rows take one short slice.
  for (let start = 0; start < count; start += 2000) {
    await write((sql) =>
      sql.query(
        `insert into talvo_mindra.blocks (type, database_id, parent_id, properties, created_at)
         select 'database_row', $1, $1, properties, created_at
         from jsonb_to_recordset($2::jsonb) as row (properties jsonb, created_at timestamptz)`,
        [id, JSON.stringify(rows.slice(start, start + 2000))],
      ),
    );
  }
  return id;
}

/**
 * Keep the order: first query, pause, repeated query, query after a change. An earlier query of
 * the same database would spoil the first figure.
 */
async function measureFirstPage(user: TestUser, other: TestUser, id: string, count: string, budget: number) {
  const name = `first page of ${count} rows`;
  const first = await measureBesideSaves(`${name}, the first time`, budget, other, () => queryRows(user, id));
  // Meanwhile the server reads the values that the first query had no need of.
  const loading = await measureBesideSaves('  pause', undefined, other, () => sleep(1000 + 4 * budget));
  // This query is not timed. It finds a row that is on the first page, so that the change below
  // touches something the query returns.
  const rowId = await queryRows(user, id);
  // The amount is neither filtered nor sorted by, so the row keeps its place while the server
  // still has to take in a new value. The time covers both the save and the query.
  const changeAndQuery = async () => {
    await user.send('PUT', `/v1/pages/${rowId}`, { properties: { amount: Math.random() } });
    await queryRows(user, id);
  };
  // The pause's own figure is dropped, since it would only tell how long the sleep was. The
  // figures after it are kept under another name.
  return [
    ...first,
    ...loading.slice(1).map((figure) => ({ ...figure, name: '  the same while the other values are cached' })),
    await measure(name, budget, () => queryRows(user, id)),
    await measure(`${name}, after a change`, budget, changeAndQuery),
  ];
}

/** The first page of a filtered and sorted database over HTTP: after a start, again, and after a change; then its deletion. */
export const benchRowQuery = (): Promise<Figure[]> =>
  withRestartedServer(
    async (user, write) => ({
      opener: await createDatabase(user, write, 1000),
      small: await createDatabase(user, write, 10_000),
      large: await createDatabase(user, write, 100_000),
    }),
    async ({ opener, small, large }, user, other) => {
      // The first query of a process also compiles the code, whichever database it is about.
      const opening = () => queryRows(user, opener);
      // Each entry waits for the one before, so the measurements do not overlap. The 1,000 rows
      // come first to take the cost of a cold process off the 10,000.
      const figures = [
        ...(await measureBesideSaves('first query after a start, 1,000 rows', undefined, other, opening)),
        ...(await measureFirstPage(user, other, small, '10,000', 150)),
        ...(await measureFirstPage(user, other, large, '100,000', 1000)),
      ];
      // The window belongs to the user whose rows are deleted, and is closed before the server
      // stops.
      const closeWindow = await openWindow(user);
      const remove = () => user.send('DELETE', `/v1/pages/${large}?permanent=true`);
      figures.push(...(await measureBesideSaves('deleting 100,000 rows, a window open', undefined, other, remove)));
      await closeWindow();
      return figures;
    },
  );
