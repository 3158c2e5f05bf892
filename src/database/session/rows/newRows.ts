import type { DatabaseRow } from '../../../shared/databaseTypes';
import type { RowStore } from '../stores/rowStore';

/** New rows can be written in at once, while the server still stores them. */
export interface NewRows {
  /** Shows a row, at the end or after another one; `stored` sends it. */
  add(row: DatabaseRow, store: () => Promise<DatabaseRow>, afterId?: string): void;
  /** Resolves once the row is stored (at once for a row that is not new); retries an insert that failed. */
  stored(rowId: string): Promise<void>;
  isWaiting(rowId: string): boolean;
  /** Gives up a row that could not be stored. */
  discard(rowId: string): void;
}

interface WaitingRow {
  store: () => Promise<DatabaseRow>;
  running: Promise<void> | null;
  release: () => void;
}

export function createNewRows(rows: RowStore): NewRows {
  const waiting = new Map<string, WaitingRow>();

  const discard = (rowId: string) => {
    waiting.get(rowId)?.release();
    waiting.delete(rowId);
  };

  async function send(rowId: string, row: WaitingRow): Promise<void> {
    try {
      const stored = await row.store();
      // `_uiState` exists only on the client, so the response lacks it.
      rows.change([rowId], ({ properties: { _uiState } }) => ({
        ...stored,
        properties: { ...stored.properties, _uiState },
      }));
      discard(rowId);
    } finally {
      row.running = null;
    }
  }

  return {
    add(row, store, afterId) {
      waiting.set(row.id, { store, running: null, release: rows.hold(row.id) });
      rows.add([row], afterId);
    },
    stored(rowId) {
      const row = waiting.get(rowId);
      if (!row) return Promise.resolve();
      row.running ??= send(rowId, row);
      return row.running;
    },
    isWaiting: (rowId) => waiting.has(rowId),
    discard,
  };
}
