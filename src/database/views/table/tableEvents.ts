import type { KeyboardEvent, RefObject, SyntheticEvent } from 'react';
import { tabStopsOf } from '../../../kit';
import { effectOn, pastOf, pressAtRest, restAfterNewRow, restHere } from '../../cells/restingFocus';
import { isTextField } from '../../cells/valueField';
import { getPropertyValue } from '../../engine/values/values';
import { readCollapsedKeys, withoutCollapsed } from '../../session/rows/collapsedGroups';
import type { DatabaseSession } from '../../session/session';
import { type CellId, isSameCell } from '../../session/stores/editStore';
import { currentViewOf } from '../../session/stores/viewStore';
import { viewTitleProperty } from '../cards/rowText';
import { type NextCell, nextCell } from './cellNavigation';

const NAME = '.title-cell-name, .title-cell-input';
const NEW_ROW = '.notion-db-new-row';

export const rowIdOf = (target: EventTarget): string | null =>
  target instanceof Element ? (target.closest<HTMLElement>('tr[data-row-id]')?.dataset.rowId ?? null) : null;

export function cellOf(target: EventTarget): CellId | null {
  const cell = target instanceof Element ? target.closest<HTMLElement>('td[data-property-id]') : null;
  const rowId = cell && rowIdOf(cell);
  const propertyId = cell?.dataset.propertyId;
  return rowId && propertyId ? { rowId, propertyId } : null;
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

/** Past the last loaded row come the rows that are still on the server. */
async function moveToLaterRow({ actions, edit }: DatabaseSession, from: CellId, findNext: () => NextCell) {
  await actions.loadMoreRows();
  const next = findNext();
  const { cell } = edit.getState();
  if (typeof next === 'object' && next && (!cell || isSameCell(cell, from))) actions.moveTo(next);
}

/** After the very last row, Tab adds another one, but none after a row that is still empty: there it leaves the table. */
function leaveLastCell(event: KeyboardEvent<HTMLElement>, { actions, ...session }: DatabaseSession, from: CellId) {
  if (isUntouchedRow({ actions, ...session }, from.rowId)) {
    actions.endEdit(from.rowId, from.propertyId);
    event.currentTarget.querySelector<HTMLElement>('tfoot button')?.focus();
  } else if (!event.repeat) {
    actions.moveTo(null);
    void actions.addDatabaseRow();
  }
}

/** Tab leads into a row by its handle and checkbox, as Shift+Tab leads out: they must be drawn before the focus moves. */
function drawNextHandle(target: Element, { selection }: DatabaseSession): void {
  const line = target.closest('tr');
  if (!line || tabStopsOf(line).at(-1) !== target) return;
  const next = line.nextElementSibling ?? line.parentElement?.nextElementSibling?.firstElementChild;
  const rowId = next && rowIdOf(next);
  if (rowId) selection.setState({ hoveredRowId: rowId });
}

/** The column in which a run of Tabs began, to which Enter leads back. Shift+Tab begins another one, and a press ends it. */
export type TabRun = RefObject<string | null>;

/**
 * Whoever has filled a new row, or the last one, from its name on goes on with another new row. The row below a new one can
 * be an older one, whose values the next words would replace.
 */
function endsNewRow({ schema, edit }: DatabaseSession, rowId: string, began: string | null, isLast: boolean): boolean {
  const isFromName = began === viewTitleProperty(schema.getState().properties).property_id;
  return isFromName && (isLast || edit.getState().addedId === rowId);
}

/** Tab, Enter and the arrow keys lead from value to value, through the rows and columns that are shown. */
export function leadByKey(
  event: KeyboardEvent<HTMLElement>,
  session: DatabaseSession,
  columnIds: readonly string[],
  run: TabRun,
): void {
  const { target, currentTarget, key } = event;
  // Editors that a cell opens beside the table report their keys here as well.
  if (!(target instanceof HTMLElement) || !currentTarget.contains(target)) return;
  const from = cellOf(target);
  const past = pastOf(target);
  const isTab = key === 'Tab';
  if (effectOn(event) !== 'lead') return;
  const { actions, edit, paging } = session;
  if (isTab && !(from && isSameCell(edit.getState().cell, from)) && (!past || past === 'none')) {
    if (!event.shiftKey) drawNextHandle(target, session);
    return;
  }
  // The handle and the checkbox of a row have keys of their own.
  if (!from || (target.closest('.notion-db-title-cell') && !target.matches(NAME))) return;
  const [began, isEnter] = [run.current, key === 'Enter'];
  const start = isEnter && began ? { ...from, propertyId: began } : from;
  const findNext = () => nextCell(reachableRowIds(session), columnIds, start, event);
  const next = findNext();
  const isLast = next === null || (next === 'later' && !isTab && !paging.getState().hasMore);
  // Where a key leads nowhere, it is for the letters of an open field, and after Tab also for those of one at rest.
  const isForLetters = !past || (began && (key === 'ArrowLeft' || key === 'ArrowRight'));
  if (isLast && isTextField(target) && isForLetters) return;
  event.preventDefault();
  event.stopPropagation();
  if (isEnter && endsNewRow(session, from.rowId, began, isLast)) {
    run.current = null;
    actions.endEdit(from.rowId, from.propertyId);
    restAfterNewRow(target)();
    return;
  }
  const isNext = typeof next === 'object' && next !== null;
  run.current = isTab ? ((event.shiftKey && isNext ? next.propertyId : began) ?? from.propertyId) : null;
  if (isNext) actions.moveTo(next);
  else if (next === 'later' && paging.getState().hasMore) void moveToLaterRow(session, start, findNext);
  else if (next === 'later' && isTab) leaveLastCell(event, session, from);
  // Below the last name, the next row is added.
  else if (isEnter && target.matches(NAME)) currentTarget.querySelector<HTMLElement>(`${NEW_ROW} button`)?.focus();
  if (isEnter) queueMicrotask(() => restHere(isLast ? 'closed' : 'entered'));
}

/** What the keys do in a table beside that: a cell hands the focus to its value, and Escape ends an edit or a selection. */
export function pressInTable(event: KeyboardEvent<HTMLElement>, { actions, edit, selection }: DatabaseSession): void {
  const { target, currentTarget, key } = event;
  if (event.defaultPrevented || !(target instanceof Element) || !currentTarget.contains(target)) return;
  const from = cellOf(target);
  if (from && target.matches('td')) return void pressAtRest(event, () => actions.moveTo(from));
  const isEdited = from !== null && isSameCell(edit.getState().cell, from);
  if (key !== 'Escape' || !(isEdited || selection.getState().selectedIds.size > 0)) return;
  event.preventDefault();
  event.stopPropagation();
  // After an edit Tab moves the focus, and so leads out of the table.
  if (isEdited) actions.endEdit(from.rowId, from.propertyId);
  else actions.clearSelection();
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
