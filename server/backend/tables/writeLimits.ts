import type { Sql } from '../../database/database';
import { type Catalog, nameOf, quote, type Table } from './catalog';
import { TableFailure } from './failure';
import { isLong, StatementWriter } from './statements';
import { allTests, type Request } from './syntax';

/**
 * A request is one statement, which the embedded database cannot interrupt for somebody else's save. The client sends
 * larger changes in several requests.
 */
const MAX_WRITTEN_ROWS = 500;

export const tooManyRows = (limit: number) =>
  new TableFailure(413, 'too_many_rows', `One request can change at most ${limit} rows.`);

export function checkRowCount(count: number): void {
  if (count > MAX_WRITTEN_ROWS) throw tooManyRows(MAX_WRITTEN_ROWS);
}

async function checkSelection(sql: Sql, selection: string, params: unknown[]): Promise<void> {
  const [found] = await sql.query<{ count: number }>(
    `select count(*) from (${selection} limit ${MAX_WRITTEN_ROWS + 1}) written`,
    params,
  );
  checkRowCount(found?.count ?? 0);
}

const namesFewKeys = ({ primaryKey }: Table, { conditions }: Request) =>
  primaryKey.length === 1 &&
  conditions.some(
    (condition) =>
      condition.kind !== 'group' &&
      !condition.negated &&
      condition.path.column === primaryKey[0] &&
      (condition.operator === 'eq' || (condition.operator === 'in' && condition.list.length <= MAX_WRITTEN_ROWS)),
  );

/** Whether the filter looks into values that may hold megabytes, in rows of which there may be any number. */
export const readsLongValues = (table: Table, { conditions }: Request) =>
  allTests(conditions).some(({ path }) => {
    const column = table.columns.get(path.column);
    return column && isLong(table, column);
  });

/** Refuses a filter that finds too many rows. For a deletion, the rows of other tables that refer to them count too. */
export async function checkFilter(
  sql: Sql,
  catalog: Catalog,
  table: Table,
  request: Request,
  { withDependents = false } = {},
): Promise<void> {
  const dependents = [...catalog.tables()]
    .filter((other) => withDependents && other !== table)
    .flatMap((other) => other.links.filter((link) => link.table === table).map((link) => ({ other, link })));
  if (dependents.length === 0 && namesFewKeys(table, request) && !readsLongValues(table, request)) return;
  const writer = new StatementWriter(catalog);
  const source = { table, alias: writer.alias() };
  const found = `from ${nameOf(table)} ${source.alias} where ${writer.where(source, request)}`;
  const referring = dependents.map(
    ({ other, link }) =>
      `select from ${nameOf(other)} where ${quote(link.column)} in (select ${quote(link.target)} ${found})`,
  );
  await checkSelection(sql, [`select ${found}`, ...referring].join(' union all '), writer.params);
}

/** Refuses a call that would write too many rows. Only one procedure writes. */
export async function checkCall(sql: Sql, name: string, values: Record<string, unknown>): Promise<void> {
  if (name !== 'sync_block_content') return;
  await checkSelection(sql, 'select from talvo_mindra.get_synced_instances($1)', [values.p_source_block_id]);
}
