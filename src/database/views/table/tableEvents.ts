import type { KeyboardEvent, SyntheticEvent } from 'react';
import { beginsEntry, tabStopsOf } from '../../../kit';
import { leadsOnByTab } from '../../cells/restingFocus';
import { getPropertyValue } from '../../engine/values/values';
import { readCollapsedKeys, withoutCollapsed } from '../../session/rows/collapsedGroups';
import type { DatabaseSession } from '../../session/session';
import { type CellId, isSameCell } from '../../session/stores/editStore';
import { currentViewOf } from '../../session/stores/viewStore';
import { viewTitleProperty } from '../cards/rowText';
import { type NextCell, nextCell } from './cellNavigation';

export const rowIdOf = (target: EventTarget): string | null =>
  target instanceof Element ? (target.closest<HTMLElement>('tr[data-row-id]')?.dataset.rowId ?? null) : null;

export function cellOf(target: EventTarget): CellId | null {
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
  const isVertical = key === 'ArrowUp' || key === 'ArrowDown';
  if (isVertical && target instanceof HTMLInputElement) return true;
  const { selectionStart: start, selectionEnd: end, value } = target;
  // Email inputs do not expose their caret position.
  if (start === null || end === null || (start === 0 && end === value.length)) return isUntouched || value === '';
  const isBackwards = key === 'ArrowLeft' || key === 'ArrowUp';
  const rest = isBackwards ? value.slice(0, end) : value.slice(start);
  return isVertical ? !rest.includes('\n') : rest === '';
}

/** The rows that keys lead through: those of all pages, or of the groups that are open. */
function reachableRowIds({ display, views }: DatabaseSession): readonly string[] {
  const { entries, accessibleIds, paging } = display.getState();
  if (paging.enabled) return accessibleIds;
  const collapsed = readCollapsedKeys(currentViewOf(views.getState())?.format?.collapsed_group_keys);
  return withoutCollapsed(entries, collapsed).flatMap((entry) => (entry.kind === 'row' ? [entry.id] : []));
}

/** Whether a row has no name, and nobody has written in it since it was added. */
function isUntouchedRow({ rows, schema, edit }: DatabaseSession, rowId: string): boolean {
  const row = rows.getRow(rowId);
  const title = getPropertyValue(row, viewTitleProperty(schema.getState().properties));
  // A row that is still on its way to the server has neither time.
  const isAsAdded = row?.created_at === row?.updated_at;
  return isAsAdded && !edit.getState().draft && title === '';
}

/** Past the last loaded row come the rows that are still on the server; only after the very last one a new row. */
async function movePastLastRow(
  session: DatabaseSession,
  from: CellId,
  findNext: () => NextCell,
  isKeyHeld: boolean,
): Promise<void> {
  const { actions, paging, edit } = session;
  if (!paging.getState().hasMore) {
    if (isKeyHeld) return;
    actions.moveTo(null);
    await actions.addDatabaseRow();
    return;
  }
  await actions.loadMoreRows();
  const next = findNext();
  const { cell } = edit.getState();
  if (typeof next === 'object' && next && (!cell || isSameCell(cell, from))) actions.moveTo(next);
}

/** Tab leads into a row by its handle and checkbox, as Shift+Tab leads out: they must be drawn before the focus moves. */
function drawNextHandle(target: Element, { selection }: DatabaseSession): void {
  const line = target.closest('tr');
  if (!line || tabStopsOf(line).at(-1) !== target) return;
  const next = line.nextElementSibling ?? line.parentElement?.nextElementSibling?.firstElementChild;
  const rowId = next && rowIdOf(next);
  if (rowId) selection.setState({ hoveredRowId: rowId });
}

/** Tab and the arrow keys lead from cell to cell, through the rows and columns that are shown. */
export function moveByKey(event: KeyboardEvent<HTMLElement>, session: DatabaseSession, columnIds: readonly string[]) {
  const { target, currentTarget, key, shiftKey } = event;
  if (event.defaultPrevented) return;
  // Editors that a cell opens beside the table report their keys here as well.
  if (!(target instanceof Element) || !currentTarget.contains(target)) return;
  const { actions, edit, selection } = session;
  const from = cellOf(target);
  if (from && target.matches('td') && (key === 'Enter' || beginsEntry(event))) {
    // What is typed or pasted goes into the field that takes the focus here.
    if (key === 'Enter') event.preventDefault();
    actions.moveTo(from);
    return;
  }
  if (event.ctrlKey || event.metaKey || event.altKey) return;
  const { cell, draft } = edit.getState();
  const isEdited = from !== null && isSameCell(cell, from);
  if (key === 'Escape' && (isEdited || selection.getState().selectedIds.size > 0)) {
    event.preventDefault();
    event.stopPropagation();
    // After an edit Tab moves the focus, and so leads out of the table.
    if (isEdited) actions.endEdit(from.rowId, from.propertyId);
    else actions.clearSelection();
    return;
  }
  if (key === 'Tab' && !shiftKey && !isEdited) drawNextHandle(target, session);
  if (!from) return;
  const isArrow = key.startsWith('Arrow') && !shiftKey;
  if (isArrow ? !leavesField(target, key, !isSameCell(draft, from)) : key !== 'Tab') return;
  // A name that is not edited is a button: there the keys move the page, and Tab the focus. From a value at rest the
  // arrow keys lead on, and Tab goes through what its cell offers, unless a value was just entered.
  const leadsOn = isEdited || isArrow || leadsOnByTab(target);
  if (!leadsOn || (!isEdited && target.closest('.notion-db-title-cell'))) return;
  const findNext = () => nextCell(reachableRowIds(session), columnIds, from, { key, shiftKey });
  const next = findNext();
  if (next === 'new-row' && key === 'Tab' && isUntouchedRow(session, from.rowId)) {
    // Tab leaves the table here, instead of adding one empty row after another.
    actions.endEdit(from.rowId, from.propertyId);
    currentTarget.querySelector<HTMLElement>('tfoot button')?.focus();
    event.preventDefault();
    return;
  }
  if (next) event.preventDefault();
  if (next === 'new-row') void movePastLastRow(session, from, findNext, event.repeat);
  else if (next && next !== 'stay') actions.moveTo(next);
}

/** A quick drag is over another row before it starts, and its handle must stay until then. */
const isMouseHeld = ({ nativeEvent }: SyntheticEvent): boolean =>
  nativeEvent instanceof PointerEvent && nativeEvent.pointerType === 'mouse' && nativeEvent.buttons !== 0;

/** Notes which row and cell the pointer, or the focus, is in. */
export function hoverRow(event: SyntheticEvent, { selection }: DatabaseSession): void {
  const { hoveredRowId, hoveredCell, isHeadHovered, draggedRowId } = selection.getState();
  if (draggedRowId !== null || isMouseHeld(event)) return;
  const { target, type } = event;
  if (type !== 'focus' && target instanceof Element && target.closest('thead')) {
    if (!isHeadHovered) selection.setState({ isHeadHovered: true });
    return;
  }
  const cell = cellOf(target);
  // During keyboard navigation the row's handle shows only while the focus is in its title.
  const isMoving = type === 'focus' && target instanceof Element && !target.closest('.notion-db-title-cell');
  const rowId = isMoving ? hoveredRowId : rowIdOf(target);
  if (rowId === hoveredRowId && isSameCell(cell, hoveredCell)) return;
  selection.setState({ hoveredRowId: rowId, hoveredCell: cell });
}

export function leaveRows(event: SyntheticEvent, { selection }: DatabaseSession): void {
  // A finger leaves as it lifts: the row that it touched last keeps its checkbox.
  const isFinger = event.nativeEvent instanceof PointerEvent && event.nativeEvent.pointerType === 'touch';
  if (selection.getState().draggedRowId !== null || isFinger || isMouseHeld(event)) return;
  selection.setState({ hoveredRowId: null, hoveredCell: null, isHeadHovered: false });
}
