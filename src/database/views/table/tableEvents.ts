import type { KeyboardEvent, SyntheticEvent } from 'react';
import { isTypedKey } from '../../../kit';
import type { DatabaseSession } from '../../session/session';
import { type CellId, isSameCell } from '../../session/stores/editStore';
import { nextCell } from './cellNavigation';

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

/**
 * Whether an arrow key has no more to do in a field: its caret stands at that end of the text. A text that was reached by
 * keys is selected as a whole; as long as nothing is typed, the keys lead on from there.
 */
function leavesField(target: EventTarget, key: string, isUntouched: boolean): boolean {
  if (!isField(target)) return true;
  const { selectionStart: start, selectionEnd: end, value } = target;
  // Number and email inputs do not expose their caret position.
  if (start === null || end === null || (start === 0 && end === value.length)) return isUntouched || value === '';
  const isBackwards = key === 'ArrowLeft' || key === 'ArrowUp';
  const rest = isBackwards ? value.slice(0, end) : value.slice(start);
  return key === 'ArrowUp' || key === 'ArrowDown' ? !rest.includes('\n') : rest === '';
}

/** Tab and the arrow keys lead from cell to cell, through the rows and columns that are shown. */
export function moveByKey(event: KeyboardEvent<HTMLElement>, session: DatabaseSession, columnIds: readonly string[]) {
  const { target, currentTarget, key, shiftKey } = event;
  if (event.defaultPrevented || event.ctrlKey || event.metaKey || event.altKey || event.nativeEvent.isComposing) return;
  // Editors that a cell opens beside the table report their keys here as well.
  if (!(target instanceof Element) || !currentTarget.contains(target)) return;
  const from = cellOf(target);
  if (!from) return;
  const { display, actions, edit } = session;
  if (target.matches('td') && (key === 'Enter' || isTypedKey(event))) {
    // A character is written into the field that takes the focus here.
    if (key === 'Enter') event.preventDefault();
    actions.moveTo(from);
    return;
  }

  const { cell, draft } = edit.getState();
  const isArrow = key.startsWith('Arrow') && !shiftKey;
  if (isArrow ? !leavesField(target, key, !isSameCell(draft, from)) : key !== 'Tab') return;
  // A name that is not edited is a button: there the keys move the page, and Tab the focus. From a value at rest the
  // arrow keys lead on, and Tab goes through what its cell offers.
  const isEditing = cell !== null || isField(target);
  if (!isEditing && (!isArrow || target.closest('.notion-db-title-cell'))) return;
  const rowIds = display.getState().entries.flatMap((entry) => (entry.kind === 'row' ? [entry.id] : []));
  const next = nextCell(rowIds, columnIds, from, { key, shiftKey });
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
  // During keyboard navigation the row's handle shows only while the focus is in its title.
  const isMoving = type === 'focus' && target instanceof Element && !target.closest('.notion-db-title-cell');
  const rowId = isMoving ? hoveredRowId : rowIdOf(target);
  if (rowId === hoveredRowId && isSameCell(cell, hoveredCell)) return;
  selection.setState({ hoveredRowId: rowId, hoveredCell: cell });
}

export function leaveRows({ selection }: DatabaseSession): void {
  if (selection.getState().draggedRowId === null) selection.setState({ hoveredRowId: null, hoveredCell: null });
}
