import { type RefObject, useLayoutEffect } from 'react';
import { useStore } from 'zustand';
import { leadTo, valueIn } from '../../cells/restingFocus';
import { getRowSelector } from '../../engine/layouts/selection';
import { useDatabaseSession } from '../../session/session';
import type { CellId } from '../../session/stores/editStore';
import { useEditEnd } from '../shared/useEditEnd';
import { cellOf } from './tableEvents';

function findCell(table: Element | null, { rowId, propertyId }: CellId): HTMLElement | null {
  for (const cell of table?.querySelector(getRowSelector(rowId))?.children ?? []) {
    if (cell instanceof HTMLElement && cell.dataset.propertyId === propertyId) return cell;
  }
  return null;
}

/**
 * Gives the focus to the cell that is to be edited: to its input, else to what can be used in it, else to itself. Stands
 * behind the table, so that the cell is drawn by then and the next key already goes into it.
 */
export function EditFocus({ table }: { table: RefObject<HTMLElement | null> }) {
  const { edit, editInputRef } = useDatabaseSession();
  const edited = useStore(edit, (state) => state.cell);
  useEditEnd(table, cellOf);
  useLayoutEffect(() => {
    const cell = edited && findCell(table.current, edited);
    if (!cell) return;
    cell.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
    const input = editInputRef.current;
    const { activeElement } = document;
    // A cell that has the focus already, or opened its own editor outside the table, keeps it.
    const isTaken = activeElement && activeElement !== document.body && !table.current?.contains(activeElement);
    if (!input && (isTaken || cell.contains(activeElement))) return;
    const target = input ?? valueIn(cell) ?? cell;
    if (edit.getState().isPassing) leadTo(target);
    else if (target !== activeElement) target.focus({ preventScroll: true });
  }, [edit, edited, table, editInputRef]);
  return null;
}
