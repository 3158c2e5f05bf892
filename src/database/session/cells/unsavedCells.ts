import { signedInUser, writerHere } from '../../../core/accountCaches';
import { registerUnsaved } from '../../../core/accountSaves';
import { endFailure, noteFailure } from '../../../core/notices/savedAgain';
import { onLeave, setLeaveGuard } from '../../../data/autosave/leaveGuard';
import { RECONNECT_INTERVAL_MS } from '../../../data/autosave/reconnect';
import { sendBeforeClosing } from '../../../data/databases/rowWrites';
import type { RowProperties } from '../../../shared/databaseTypes';
import type { EditOrigin } from '../../../shared/records';
import type { CellId } from '../stores/editStore';
import type { CellEdit, RowStore } from '../stores/rowStore';

/*
 * The cells of this window that the server does not have yet. They outlive the screen they were typed in, show on every
 * screen of their account that holds their row, and keep the leave guard armed.
 */

interface UnsavedCell extends CellId {
  writer: string | undefined;
  edit: CellEdit;
  /** Set when the server could not be reached; called until it can. */
  resend?: () => Promise<boolean>;
}

/** The results of the saves in flight, so that the same value reported twice is sent once. */
export const savesInFlight = new WeakMap<CellEdit, Promise<boolean>>();

const unsaved = new Map<string, UnsavedCell>();
const screens = new Set<RowStore>();
let timer: ReturnType<typeof setTimeout> | undefined;

/** Who was signed in when a screen was opened. It may close only after somebody else has come. */
const writers = new WeakMap<RowStore, string | undefined>();

function writerOf(rows: RowStore): string | undefined {
  if (!writers.has(rows)) writers.set(rows, writerHere());
  return writers.get(rows);
}

const keyOf = (writer: string | undefined, { rowId, propertyId }: CellId) => `${writer} ${rowId} ${propertyId}`;
const isOwn = ({ writer }: UnsavedCell) => writer === signedInUser();

registerUnsaved({
  flush: () =>
    Promise.all([...unsaved.values()].filter(isOwn).map(({ edit, resend }) => resend?.() ?? savesInFlight.get(edit))),
  list: () => {
    const { length } = [...unsaved.values()].filter(isOwn);
    return length === 0 ? [] : [length === 1 ? 'a value in a database' : `${length} values in databases`];
  },
});

function resendAll(): void {
  clearTimeout(timer);
  timer = undefined;
  for (const { resend } of [...unsaved.values()]) void resend?.();
}

/** A window that closes sees no save end, and no row stored. */
function sendAll(): void {
  const changes = new Map<
    string,
    { values: RowProperties; typedOver: Record<string, EditOrigin>; edits: Record<string, string> }
  >();
  for (const { rowId, propertyId, edit } of [...unsaved.values()].filter(isOwn)) {
    const change = changes.get(rowId) ?? { values: {}, typedOver: {}, edits: {} };
    change.values[propertyId] = edit.value;
    change.edits[propertyId] = edit.id;
    if (edit.origin) change.typedOver[propertyId] = edit.origin;
    changes.set(rowId, change);
  }
  for (const [rowId, change] of changes) sendBeforeClosing(rowId, change);
}

// The drafts of open cells are among them in a moment.
onLeave(() => queueMicrotask(sendAll));

const find = (cell: CellId, rows?: RowStore) => unsaved.get(keyOf(rows ? writerOf(rows) : signedInUser(), cell));

/** An unsaved value of the signed-in user, or of whoever opened a screen. */
export const findUnsavedCell = (cell: CellId, rows?: RowStore): CellEdit | undefined => find(cell, rows)?.edit;

/** Whether a value that could not be saved is sent again by itself. */
export const isSentLater = (cell: CellId): boolean => find(cell)?.resend !== undefined;

/** Records a pending or failed value, or with null that the cell is saved. `origin` may belong to a closed screen. */
export function setUnsavedCell(
  origin: RowStore,
  cell: CellId,
  edit: CellEdit | null,
  resend?: UnsavedCell['resend'],
): void {
  const writer = writerOf(origin);
  const key = keyOf(writer, cell);
  if (edit) unsaved.set(key, { ...cell, writer, edit, resend });
  else unsaved.delete(key);
  if (edit?.state === 'failed') noteFailure(key);
  else if (!edit) endFailure(key, false);
  setLeaveGuard(unsaved, unsaved.size > 0);
  for (const rows of new Set([origin, ...screens])) {
    if (writerOf(rows) === writer) rows.setEdit(cell.rowId, cell.propertyId, edit);
  }
  if (!resend) return;
  timer ??= setTimeout(resendAll, RECONNECT_INTERVAL_MS);
  window.addEventListener('online', resendAll);
}

export function confirmCell(origin: RowStore, cell: CellId): void {
  endFailure(keyOf(writerOf(origin), cell), true);
  setUnsavedCell(origin, cell, null);
}

/** Shows the unsaved cells in a screen's rows until the returned function is called. */
export function showUnsavedCells(rows: RowStore): () => void {
  for (const [rowId, edits] of rows.getState().edits) {
    for (const propertyId of Object.keys(edits)) {
      if (!findUnsavedCell({ rowId, propertyId }, rows)) rows.setEdit(rowId, propertyId, null);
    }
  }
  for (const { writer, rowId, propertyId, edit } of unsaved.values()) {
    if (writer === writerOf(rows)) rows.setEdit(rowId, propertyId, edit);
  }
  screens.add(rows);
  return () => screens.delete(rows);
}

/** Forgets the unsaved cells of rows that were deleted. */
export function discardUnsavedCells(origin: RowStore, rowIds: readonly string[]): void {
  for (const cell of [...unsaved.values()]) if (rowIds.includes(cell.rowId)) setUnsavedCell(origin, cell, null);
}
