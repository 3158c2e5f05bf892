import { registerAccountCache, watchAccount } from '../../../core/accountCaches';
import { databaseSnapshotCache } from '../../engine/rows/rowSync';
import { stripUiState } from '../../engine/rows/rows';
import { createRowStore, type RowStore } from '../stores/rowStore';
import { createNewRows, type NewRows } from './newRows';

interface RetainedRows {
  rows: RowStore;
  newRows: NewRows;
}

/** The rows of closed databases, with their pending and failed cells, so that reopening one shows them as they were. */
const retained = new Map<string, RetainedRows>();
registerAccountCache(() => retained.clear());

/** The rows that a database had when it was closed, or else its cached snapshot. */
export function restoreRows(databaseId: string): RetainedRows {
  const found = retained.get(databaseId);
  if (!found) {
    const rows = createRowStore(databaseSnapshotCache.get(databaseId)?.rows);
    return { rows, newRows: createNewRows(rows) };
  }
  retained.delete(databaseId);
  // A row that was new back then must not open its title for editing again.
  const marked = [...found.rows.getState().rows.values()].filter(({ properties }) => properties._uiState);
  found.rows.change(
    marked.map(({ id }) => id),
    (row) => ({ ...row, properties: stripUiState(row.properties) }),
  );
  return found;
}

/** Call when a database opens. The returned function retains its rows, unless another user has signed in since. */
export function retainRowsOnClose(databaseId: string, current: RetainedRows): () => void {
  if (retained.get(databaseId)?.rows === current.rows) retained.delete(databaseId);
  const hasLeftAccount = watchAccount();
  return () => {
    if (!hasLeftAccount()) retained.set(databaseId, current);
  };
}
