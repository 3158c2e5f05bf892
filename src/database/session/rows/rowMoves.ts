/*
 * Turns the drop of a row into new positions and, where the drop also changes a value, a cell
 * save. Both kinds of drop first place the rows in the store, then send the positions through one
 * queue per database and user. Moves that wait in that queue share a batch and its promise, so a
 * failed batch fails for each of them. A refused cell undoes the placement before any position is
 * sent.
 */
import type { Notifications } from '../../../core/notices/NotificationProvider';
import { saveWhenReachable } from '../../../data/autosave/reconnect';
import type { RowPosition } from '../../../data/databases/rowPositions';
import { logger } from '../../../shared/logger';
import { runSerially } from '../../../shared/runSerially';
import type { RowActions } from '../actions';
import { findUnsavedCell, isSentLater, setUnsavedCell } from '../cells/unsavedCells';
import type { SessionStores } from '../session';
import type { PlacedRows } from '../stores/rowStore';
import { computeRowReorder, planRowMove, type RowPositionUpdate } from './rowOrder';

interface RowMoveContext extends Pick<SessionStores, 'rows' | 'display' | 'paging'>, Pick<RowActions, 'saveCell'> {
  databaseId: string;
  service: { updateRowPositions(positions: readonly RowPosition[], author: { userId: string | null }): Promise<void> };
  userId: () => string | null;
  notify: Notifications['showNotification'];
}

/** What dropping a row stores. */
export function createRowMoves({
  databaseId,
  rows,
  display,
  paging,
  service,
  saveCell,
  userId,
  notify,
}: RowMoveContext): Pick<RowActions, 'reorderRows' | 'moveRow'> {
  // Keeps the order of the ids and leaves out those for which no row is held.
  const storedRows = (ids: readonly string[]) => ids.flatMap((id) => rows.getState().rows.get(id) ?? []);

  // The batch that is queued but has not begun, or null.
  let waiting: { positions: Map<string, number>; result: Promise<void> } | null = null;

  const reportDelay = (message = 'Failed to reorder rows') =>
    notify({ message: `${message}. Keep this window open, and your change is saved later.`, type: 'error' });

  /** One save after the other, or an earlier one could arrive last. Moves made during one go out together. */
  function storePositions(updates: readonly RowPositionUpdate[]): Promise<void> {
    const positions = waiting?.positions ?? new Map<string, number>();
    // A later move of the same row replaces its position: 10, then 15 while the batch waits, sends
    // only 15.
    for (const { id, position } of updates) positions.set(id, position);
    waiting ??= {
      positions,
      result: runSerially(`row positions ${databaseId} ${userId()}`, () => {
        // Must come before the positions are read: a move made from here on needs a new batch, as
        // this one no longer picks up additions.
        waiting = null;
        const wanted = [...positions].map(([id, position]) => ({ id, position }));
        return saveWhenReachable(
          () => service.updateRowPositions(wanted, { userId: userId() }),
          () => reportDelay(),
        );
      }),
    };
    return waiting.result;
  }

  // Failures end here with a notice, so callers can await this without catching.
  async function savePositions(placed: PlacedRows): Promise<void> {
    try {
      await placed.save(storePositions);
    } catch (error) {
      logger.error('Failed to reorder database rows:', error);
      notify({ message: 'Failed to reorder rows', type: 'error' });
    }
  }

  return {
    async reorderRows(draggedId, targetId) {
      const held = rows.getState().rows;
      const shown = storedRows(display.getState().accessibleIds);
      const renumbered = computeRowReorder(shown, draggedId, targetId, paging.getState().hasMore);
      // Rows whose number stays the same are not written: one at 20 that is given 20 again drops
      // out.
      const updates = renumbered.filter(({ id, position }) => held.get(id)?.position !== position);
      await savePositions(rows.place(updates));
    },

    async moveRow(rowId, { cell, between }) {
      // Without `between` only the value changes, and the empty list places nothing.
      const updates = between ? planRowMove(storedRows(rows.getState().order), rowId, between) : [];
      const placed = rows.place(updates);
      const cellId = { rowId, propertyId: cell?.propertyId ?? '' };
      // The value goes first: when it is refused, nothing has been stored.
      const isSaved = !cell || (await saveCell(rowId, cell.propertyId, cell.value, { isQuiet: true }));
      if (!isSaved && isSentLater(cellId)) {
        // With positions to store, their own save reports a delay, so this covers only a drop
        // without any.
        if (updates.length === 0) reportDelay(between ? undefined : 'Failed to move the page');
      } else if (!isSaved) {
        // A failed cell would keep its value and be sent again; a refused drop must leave no trace.
        if (findUnsavedCell(cellId)?.state === 'failed') setUnsavedCell(rows, cellId, null);
        placed.undo();
        if (between) logger.error('Failed to move row between columns:', rowId);
        notify({ message: between ? 'Failed to reorder rows' : 'Failed to move the page', type: 'error' });
        return;
      }
      await savePositions(placed);
    },
  };
}
