import type { KeyboardEvent, SyntheticEvent } from 'react';
import { nextCell } from '../../views/table/cellNavigation';
import { type CellId, isSameCell } from '../session/editStore';
import type { DatabaseSession } from '../session/session';

export const rowIdOf = (target: EventTarget): string | null =>
  target instanceof Element ? (target.closest<HTMLElement>('tr[data-row-id]')?.dataset.rowId ?? null) : null;

function cellOf(target: EventTarget): CellId | null {
  const cell = target instanceof Element ? target.closest<HTMLElement>('td[data-property-id]') : null;
  const rowId = cell && rowIdOf(cell);
  const propertyId = cell?.dataset.propertyId;
  return rowId && propertyId ? { rowId, propertyId } : null;
}

const isField = (target: EventTarget): target is HTMLInputElement | HTMLTextAreaElement =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && target.type !== 'checkbox');

/** Where the caret stands; things without a text let every arrow key pass. */
function caretOf(target: EventTarget): { isAtStart: boolean; isAtEnd: boolean } {
  if (!isField(target)) return { isAtStart: true, isAtEnd: true };
  const { selectionStart, selectionEnd, value } = target;
  // Number and address fields keep their caret to themselves.
  if (selectionStart === null) return { isAtStart: value === '', isAtEnd: value === '' };
  return { isAtStart: selectionStart === 0 && selectionEnd === 0, isAtEnd: selectionStart === value.length };
}

/** Tab and the arrow keys lead from cell to cell, through the rows and columns that are shown. */
export function moveByKey(event: KeyboardEvent<HTMLElement>, session: DatabaseSession, columnIds: readonly string[]) {
  const { target, currentTarget, key, shiftKey } = event;
  if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey || event.nativeEvent.isComposing) return;
  // Editors that a cell opens beside the table report their keys here as well.
  if (!(target instanceof Element) || !currentTarget.contains(target)) return;
  if (!(key === 'Tab' || (key.startsWith('Arrow') && !shiftKey))) return;
  const from = cellOf(target);
  if (!from) return;
  const { display, actions, edit } = session;
  // A name that is not edited is a button: there the keys move the page, and Tab the focus. From a value at rest the
  // arrow keys lead on, and Tab goes through what its cell offers.
  const isEditing = edit.getState().cell !== null || isField(target);
  if (!isEditing && (!key.startsWith('Arrow') || target.closest('.notion-db-title-cell'))) return;
  const rowIds = display.getState().entries.flatMap((entry) => (entry.kind === 'row' ? [entry.id] : []));
  const next = nextCell(rowIds, columnIds, from, { key, shiftKey, ...caretOf(target) });
  if (!next) return;
  event.preventDefault();
  if (next === 'new-row') {
    actions.moveTo(null);
    void actions.addDatabaseRow();
  } else if (next !== 'stay') {
    actions.moveTo(next);
  }
}

/** Notes which row and cell the pointer, or the focus, is in. */
export function hoverRow(event: SyntheticEvent, { selection }: DatabaseSession): void {
  const { hoveredRowId, hoveredCell, draggedRowId } = selection.getState();
  if (draggedRowId !== null) return;
  const { target, type } = event;
  const cell = cellOf(target);
  // Who moves through the cells by keys has no use for a row's handle until the focus is in its name.
  const isMoving = type === 'focus' && target instanceof Element && !target.closest('.notion-db-title-cell');
  const rowId = isMoving ? hoveredRowId : rowIdOf(target);
  if (rowId === hoveredRowId && isSameCell(cell, hoveredCell)) return;
  selection.setState({ hoveredRowId: rowId, hoveredCell: cell });
}

export function leaveRows({ selection }: DatabaseSession): void {
  if (selection.getState().draggedRowId === null) selection.setState({ hoveredRowId: null, hoveredCell: null });
}
