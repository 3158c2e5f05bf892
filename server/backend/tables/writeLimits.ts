import type { Sql } from '../../database/database';
import { MEGABYTE } from '../../http/body';
import { type Catalog, nameOf, quote, type Table } from './catalog';
import { TableFailure } from './failure';
import { isLong, StatementWriter } from './statements';
import { allTests, type Request } from './syntax';

/**
 * A request is one statement, which the embedded database cannot interrupt for somebody else's save. The client sends
 * larger changes in several requests.
 */
const MAX_WRITTEN_ROWS = 500;

/** What all rows together may get. Each is written with the whole of a long value. */
const MAX_WRITTEN_SIZE = 48 * MEGABYTE;

/** How many rows one statement may change when each gets what is in its parameters. */
function maxRowsWith(params: unknown[]): number {
  const size = params.reduce<number>((sum, value) => sum + (typeof value === 'string' ? value.length : 0), 1);
  return Math.min(MAX_WRITTEN_ROWS, Math.max(1, Math.floor(MAX_WRITTEN_SIZE / size)));
}

export const tooManyRows = (limit: number) =>
  new TableFailure(413, 'too_many_rows', `One request can change at most ${limit} rows.`);

export function checkRowCount(count: number): void {
  if (count > MAX_WRITTEN_ROWS) throw tooManyRows(MAX_WRITTEN_ROWS);
}

async function checkSelection(sql: Sql, selection: string, params: unknown[], maxRows: number): Promise<void> {
  const [found] = await sql.query<{ count: number }>(
    `select count(*) from (${selection} limit ${maxRows + 1}) written`,
    params,
  );
  if (found && found.count > maxRows) throw tooManyRows(maxRows);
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
const readsLongValues = (table: Table, { conditions }: Request) =>
  allTests(conditions).some(({ path }) => {
    const column = table.columns.get(path.column);
    return column && isLong(table, column);
  });

/** Pages and rows are saved whole. Any other change gives way when it takes long, as its sender decides what it costs. */
export const givesWay = (table: Table, request: Request) => table.name !== 'blocks' || readsLongValues(table, request);

/** Refuses a filter that finds too many rows. For a deletion, the rows of other tables that refer to them count too. */
export async function checkFilter(
  sql: Sql,
  catalog: Catalog,
  table: Table,
  request: Request,
  { withDependents = false, written = [] as unknown[] } = {},
): Promise<void> {
  const maxRows = maxRowsWith(written);
  const dependents = [...catalog.tables()]
    .filter((other) => withDependents && other !== table)
    .flatMap((other) => other.links.filter((link) => link.table === table).map((link) => ({ other, link })));
  const isSmall = namesFewKeys(table, request) && maxRows === MAX_WRITTEN_ROWS;
  if (dependents.length === 0 && isSmall && !readsLongValues(table, request)) return;
  const writer = new StatementWriter(catalog);
  const source = { table, alias: writer.alias() };
  const found = `from ${nameOf(table)} ${source.alias} where ${writer.where(source, request)}`;
  const referring = dependents.map(
    ({ other, link }) =>
      `select from ${nameOf(other)} where ${quote(link.column)} in (select ${quote(link.target)} ${found})`,
  );
  await checkSelection(sql, [`select ${found}`, ...referring].join(' union all '), writer.params, maxRows);
}

/** The only procedure that writes. */
export const SAVING_PROCEDURE = 'sync_block_content';

/** Refuses a call that would write too many rows. */
export async function checkCall(
  sql: Sql,
  name: string,
  values: Record<string, unknown>,
  params: unknown[],
): Promise<void> {
  if (name !== SAVING_PROCEDURE) return;
  const copies = 'select from talvo_mindra.get_synced_instances($1)';
  await checkSelection(sql, copies, [values.p_source_block_id], maxRowsWith(params));
}
