import { writerHere } from '../../../core/accountCaches';
import { saveAs } from '../../../core/accountSaves';
import { isTemporary } from '../../../data/autosave/reconnect';
import type { DatabaseRow } from '../../../shared/databaseTypes';
import type { RowStore } from '../stores/rowStore';

/** New rows can be written in at once, while the server still stores them. */
export interface NewRows {
  /** Shows a row, at the end or after another one; `stored` sends it. */
  add(row: DatabaseRow, store: () => Promise<DatabaseRow>, afterId?: string): void;
  /** Resolves once the row is stored (at once for a row that is not new); retries an insert that failed. */
  stored(rowId: string): Promise<void>;
  isWaiting(rowId: string): boolean;
  /** Those for which no answer has told yet where the view shows them, also when it was left and opened again meanwhile. */
  unplaced: Set<string>;
  /** Gives up a row that is not stored. Resolves when none of its requests is on its way any more. */
  discard(rowId: string): Promise<void>;
}

interface WaitingRow {
  store: () => Promise<DatabaseRow>;
  running: Promise<void> | null;
  /** Whether it could not be stored yet, and is sent again. */
  isDelayed: boolean;
  release: () => void;
}

export function createNewRows(rows: RowStore): NewRows {
  const waiting = new Map<string, WaitingRow>();

  const discard = async (rowId: string) => {
    const row = waiting.get(rowId);
    row?.release();
    waiting.delete(rowId);
    await row?.running?.catch(() => {});
  };

  async function send(rowId: string, row: WaitingRow): Promise<void> {
    try {
      // Rows are listed and numbered in the order in which they are stored, so delayed ones that were added before go first.
      for (const [earlierId, { isDelayed }] of waiting) {
        if (earlierId === rowId) break;
        if (isDelayed) await stored(earlierId).catch(() => {});
      }
      if (!waiting.has(rowId)) throw new Error('This row was deleted.');
      const answer = await row.store();
      // `_uiState` exists only on the client, so the response lacks it.
      rows.change([rowId], ({ properties: { _uiState } }) => ({
        ...answer,
        properties: { ...answer.properties, _uiState },
      }));
      void discard(rowId);
    } catch (error) {
      row.isDelayed = isTemporary(error);
      throw error;
    } finally {
      row.running = null;
    }
  }

  function stored(rowId: string): Promise<void> {
    const row = waiting.get(rowId);
    if (!row) return Promise.resolve();
    row.running ??= send(rowId, row);
    return row.running;
  }

  return {
    add(row, store, afterId) {
      const writer = writerHere();
      const storeAsWriter = () => saveAs(writer, store);
      waiting.set(row.id, { store: storeAsWriter, running: null, isDelayed: false, release: rows.hold(row.id) });
      rows.add([row], afterId);
    },
    stored,
    isWaiting: (rowId) => waiting.has(rowId),
    unplaced: new Set(),
    discard,
  };
}
