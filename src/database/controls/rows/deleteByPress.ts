import type { MouseEvent } from 'react';
import { leaveFocusTo } from '../../../kit/hand/focusHandover';
import { holdEntry } from '../../../kit/hand/keyOwner';
import { getRowSelector } from '../../engine/layouts/selection';

/** Deletes rows. After a key press, the focus goes on to the row behind them, or else to the one before. */
export function deleteByPress(
  { detail }: MouseEvent,
  rowIds: readonly string[],
  remove: () => Promise<void>,
): Promise<void> {
  if (detail > 0) return remove();
  const deleted = new Set<string | undefined>(rowIds);
  const database = document.querySelector(getRowSelector(rowIds[0] ?? ''))?.closest('section');
  const shown = [...(database?.querySelectorAll<HTMLElement>('[data-row-id]') ?? [])];
  const isDeleted = (row: HTMLElement) => deleted.has(row.dataset.rowId);
  const neighbor = shown[shown.findLastIndex(isDeleted) + 1] ?? shown.findLast((row) => !isDeleted(row));
  leaveFocusTo(() => neighbor && holdEntry(neighbor.querySelector('.title-cell-name') ?? neighbor));
  return remove();
}
