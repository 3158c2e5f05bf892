/*
 * Saves a batch of cell changes and takes the batch back when one of them is refused. Both actions
 * run through `saveAll`, which notes each earlier value, sends the changes in parallel and then
 * sorts the results into stored, delayed and refused. A refusal drops the refused edits, writes
 * earlier values back and ends in a thrown error.
 */
import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { RowProperties } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { compileStoredAccessor, propertyStub } from '../../engine/values/values';
import type { ScheduleActions } from '../actions';
import type { RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';
import type { CellSaves } from './cellSave';
import { findUnsavedCell, isSentLater, setUnsavedCell } from './unsavedCells';

/** Changes of several dates at once, as dragging a bar makes them. They are saved like any value, but all or none. */
export function createScheduleActions({
  rows,
  schema,
  saveCell,
  refreshRows,
  notify,
}: {
  rows: RowStore;
  schema: SchemaStore;
  saveCell: CellSaves['saveCell'];
  refreshRows: () => Promise<void>;
  notify: Notifications['showNotification'];
}): ScheduleActions {
  async function saveAll(shifts: Parameters<ScheduleActions['shiftDependentRows']>[0], failure: string) {
    const changes = shifts.flatMap(({ rowId, propertyUpdates }) => {
      const row = rows.getState().rows.get(rowId);
      return Object.entries(row ? propertyUpdates : {}).flatMap(([propertyId, value]) => {
        const property = schema.getState().byId.get(propertyId) ?? propertyStub(propertyId);
        // The earlier value has to be read before saving starts, because the undo below writes it
        // back. A row that is not loaded gives no change.
        return propertyId && row ? { rowId, propertyId, value, before: compileStoredAccessor(property)(row) } : [];
      });
    });
    const save = ({ rowId, propertyId }: (typeof changes)[number], value: RowProperties[string]) =>
      saveCell(rowId, propertyId, value, { isQuiet: true });
    const isStored = await Promise.all(changes.map((change) => save(change, change.value)));
    const refused = changes.flatMap((cell, index) => {
      // A false result alone is no refusal: the edit must have failed and have no resend waiting.
      // Results keep the order of `changes`, so the index matches.
      const edit = isStored[index] ? undefined : findUnsavedCell(cell, rows);
      return edit?.state === 'failed' && !isSentLater(cell) ? { cell, message: edit.message } : [];
    });
    if (refused.length === 0) {
      const isDelayed = isStored.includes(false);
      if (isDelayed) notify({ message: `${failure}. Keep this window open, and your change is saved later.` });
      return;
    }
    logger.error(`${failure}:`, refused);
    for (const { cell } of refused) setUnsavedCell(rows, cell, null);
    // A stored cell that has an unsaved edit again was changed since, and writing the earlier
    // value would overwrite that.
    const undone = changes.filter((change, index) => isStored[index] && !findUnsavedCell(change, rows));
    await Promise.all(undone.map((change) => save(change, change.before)));
    notify({ message: failure });
    // A failed refresh is swallowed so that the caller gets the refusal's message.
    if (shifts.length > 1) await refreshRows().catch(() => {});
    throw new Error(refused[0]?.message);
  }

  return {
    updateScheduledRowDates: (rowId, propertyUpdates) =>
      saveAll([{ rowId, propertyUpdates }], 'Failed to update scheduled dates'),
    shiftDependentRows: (shifts) => saveAll(shifts, 'Failed to shift dependent tasks'),
  };
}
