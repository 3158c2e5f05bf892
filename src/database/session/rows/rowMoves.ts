import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { RowPosition } from '../../../data/databases/rowPositions';
import { logger } from '../../../shared/logger';
import type { RowActions } from '../actions';
import { findUnsavedCell, setUnsavedCell } from '../cells/unsavedCells';
import type { SessionStores } from '../session';
import { computeRowReorder, mergeRowPositions, planRowMove, type RowPositionUpdate } from './rowOrder';

interface RowMoveContext extends Pick<SessionStores, 'rows' | 'display'>, Pick<RowActions, 'saveCell'> {
  service: { updateRowPositions(positions: readonly RowPosition[], author: { userId: string | null }): Promise<void> };
  userId: () => string | null;
  notify: Notifications['showNotification'];
}

/** What dropping a row stores. */
export function createRowMoves({
  rows,
  display,
  service,
  saveCell,
  userId,
  notify,
}: RowMoveContext): Pick<RowActions, 'reorderRows' | 'moveRow'> {
  const storedRows = (ids: readonly string[]) => ids.flatMap((id) => rows.getState().rows.get(id) ?? []);

  /** Shows the rows at their new positions; the returned function puts them back. */
  function showPositions(updates: readonly RowPositionUpdate[]): () => void {
    if (updates.length === 0) return () => {};
    const { order, rows: held } = rows.getState();
    const positions = new Map(updates.map(({ id, position }) => [id, position]));
    rows.reorder(mergeRowPositions(storedRows(order), updates).map((row) => row.id));
    rows.change(positions.keys(), (row) => ({ ...row, position: positions.get(row.id) }));
    return () => {
      rows.change(positions.keys(), (row) => ({ ...row, position: held.get(row.id)?.position }));
      rows.reorder([...new Set([...order, ...rows.getState().order])].filter((id) => rows.getRow(id)));
    };
  }

  async function savePositions(updates: readonly RowPositionUpdate[], restore: () => void): Promise<void> {
    if (updates.length === 0) return;
    try {
      await service.updateRowPositions(updates, { userId: userId() });
    } catch (error) {
      logger.error('Failed to reorder database rows:', error);
      restore();
      notify({ message: 'Failed to reorder rows', type: 'error' });
    }
  }

  return {
    async reorderRows(draggedId, targetId) {
      const held = rows.getState().rows;
      const renumbered = computeRowReorder(storedRows(display.getState().accessibleIds), draggedId, targetId);
      const updates = renumbered.filter(({ id, position }) => held.get(id)?.position !== position);
      await savePositions(updates, showPositions(updates));
    },

    async moveRow(rowId, { cell, between }) {
      const updates = between ? planRowMove(storedRows(rows.getState().order), rowId, between) : [];
      const restore = showPositions(updates);
      // The value goes first: when it is refused, nothing has been stored.
      if (cell && !(await saveCell(rowId, cell.propertyId, cell.value, { isQuiet: true }))) {
        // A failed cell would keep its value and be sent again; a refused drop must leave no trace.
        const cellId = { rowId, propertyId: cell.propertyId };
        if (findUnsavedCell(cellId)?.state === 'failed') setUnsavedCell(rows, cellId, null);
        restore();
        if (between) logger.error('Failed to move row between columns:', rowId);
        notify({ message: between ? 'Failed to reorder rows' : 'Failed to move the page', type: 'error' });
        return;
      }
      await savePositions(updates, restore);
    },
  };
}
