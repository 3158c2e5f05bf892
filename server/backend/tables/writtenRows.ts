import type { Table } from './catalog';
import type { Condition, Request } from './syntax';

/*
 * Whoever sends a write again gets the rows that the first one has written, as they are now.
 */

const isAbout = (condition: Condition, columns: ReadonlySet<string>): boolean =>
  condition.kind === 'group'
    ? condition.conditions.some((part) => isAbout(part, columns))
    : columns.has(condition.path.column);

/** What an update has changed may no longer fit the conditions that chose its rows. */
export function updatedRows(request: Request, values: Record<string, unknown>): Request {
  const changed = new Set(Object.keys(values));
  const conditions = request.conditions.filter((condition) => !isAbout(condition, changed));
  return conditions.length > 0 ? { ...request, conditions } : request;
}

/** Null when the rows came without a key: the database has given them theirs, and nobody knows it any more. */
export function insertedRows(
  request: Request,
  rows: readonly Record<string, unknown>[],
  { primaryKey }: Table,
  conflictColumns: readonly string[] = [],
): Request | null {
  const key = conflictColumns.length > 0 ? conflictColumns : primaryKey;
  if (key.length === 0 || !rows.every((row) => key.every((column) => typeof row[column] === 'string'))) return null;
  const conditions = key.map(
    (column): Condition => ({
      ...{ kind: 'test', path: { column, keys: [] }, operator: 'in', negated: false, value: '' },
      list: rows.map((row) => String(row[column])),
    }),
  );
  return { ...request, conditions };
}
