import type { DatabaseRow, SchemaProperty } from '../../../src/shared/databaseTypes';
import { runSerially } from '../../../src/shared/runSerially';
import { runInWorker, WorkerLimitError } from '../../workers/runInWorker';
import { MAX_WORK_MS, type Turns, WorkLimitError } from '../../workers/turns';
import type orderRowIds from './orderRows.worker';
import { orderRows, type RowQuery, unneededKeys } from './rowQuery';

/** The ids of rows in a query's order. A sort cannot pause, so one that would hold others up goes to a thread. */
export async function orderedRowIds(
  rows: DatabaseRow[],
  query: RowQuery,
  schema: SchemaProperty[],
  turns: Turns,
): Promise<string[]> {
  const ids = await turns.attempt(() => orderRows(rows, query, schema).map(({ id }) => id));
  if (ids) return ids;

  const order = { ...query, search: '', filters: null };
  // One at a time for each account, as each holds a copy of the rows.
  return runSerially(`row order of ${turns.userId}`, async () => {
    const lines = await turns.map(rows, () => {
      const omitted = new Set(unneededKeys(order, schema));
      return (row) => {
        const needed = Object.entries(row.properties ?? {}).filter(([key]) => !omitted.has(key));
        return JSON.stringify({ ...row, properties: Object.fromEntries(needed) });
      };
    });
    const options = { userId: turns.userId, timeoutMs: MAX_WORK_MS };
    return runInWorker<typeof orderRowIds>('orderRows', [lines, order, schema], options).catch((error) => {
      throw error instanceof WorkerLimitError ? new WorkLimitError() : error;
    });
  });
}
