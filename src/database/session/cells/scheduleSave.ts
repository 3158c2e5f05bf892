import type { Notifications } from '../../../core/notices/NotificationProvider';
import { saveWhenReachable } from '../../../data/autosave/reconnect';
import type { RowUpdate } from '../../../data/databases/DatabaseService';
import type { RowProperties } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { compileStoredAccessor, propertyStub } from '../../engine/values/values';
import type { ScheduleActions } from '../actions';
import type { NewRows } from '../rows/newRows';
import type { CellEdit, RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';
import { findUnsavedCell, setUnsavedCell } from './unsavedCells';

const pick = (values: RowProperties, ids: readonly string[]): RowProperties =>
  Object.fromEntries(ids.map((id) => [id, values[id]]));

/** Changes of several dates at once, as dragging a bar makes them. */
export function createScheduleActions({
  rows,
  newRows,
  schema,
  updateRowProperties,
  refreshRows,
  notify,
}: {
  rows: RowStore;
  newRows: NewRows;
  schema: SchemaStore;
  updateRowProperties: (rowId: string, update: RowUpdate) => Promise<RowProperties>;
  refreshRows: () => Promise<void>;
  notify: Notifications['showNotification'];
}): ScheduleActions {
  /**
   * Shows the values at once, over whatever the server answers meanwhile, and stores them when it can be reached. When it
   * refuses them, they go again. Returns the properties that were stored: not those that were changed again meanwhile.
   */
  async function save(rowId: string, values: RowProperties, onWait?: () => void): Promise<string[]> {
    const edits = Object.entries(values).map(([propertyId, value]) => {
      const edit: CellEdit = { state: 'pending', value };
      setUnsavedCell(rows, { rowId, propertyId }, edit);
      return { propertyId, edit };
    });
    const ownIds = () =>
      edits.flatMap(({ propertyId, edit }) =>
        findUnsavedCell({ rowId, propertyId }, rows) === edit ? propertyId : [],
      );
    const store = async () => {
      await newRows.stored(rowId);
      const sentIds = ownIds();
      if (sentIds.length === 0) return [];
      const revision = rows.getState().rows.get(rowId)?.updated_at;
      const stored = await updateRowProperties(rowId, { properties: pick(values, sentIds), revision });
      rows.confirmCellUpdate(rowId, ownIds(), stored);
      return sentIds;
    };
    try {
      return await saveWhenReachable(store, onWait);
    } finally {
      for (const propertyId of ownIds()) setUnsavedCell(rows, { rowId, propertyId }, null);
    }
  }
  const reportDelay = (message: string) =>
    notify({ message: `${message}. Keep this window open, and your change is saved later.`, type: 'error' });
  const withoutEmptyKey = ({ '': _nothing, ...values }: RowProperties) => values;
  /** What a row holds now where it is about to change. */
  function heldValues(rowId: string, values: RowProperties): RowProperties {
    const [row, { byId }] = [rows.getState().rows.get(rowId), schema.getState()];
    const read = (id: string) => row && compileStoredAccessor(byId.get(id) ?? propertyStub(id))(row);
    return Object.fromEntries(Object.keys(values).map((id) => [id, read(id)]));
  }

  return {
    async updateScheduledRowDates(rowId, updates) {
      const values = withoutEmptyKey(updates);
      if (Object.keys(values).length === 0 || !rows.getRow(rowId)) return;
      try {
        await save(rowId, values, () => reportDelay('Failed to update scheduled dates'));
      } catch (error) {
        logger.error('Failed to update scheduled row dates:', error);
        notify({ message: 'Failed to update scheduled dates', type: 'error' });
        throw error;
      }
    },

    async shiftDependentRows(shifts) {
      const wanted = shifts
        .map(({ rowId, propertyUpdates }) => ({ rowId, values: withoutEmptyKey(propertyUpdates) }))
        .filter(({ rowId, values }) => rowId && Object.keys(values).length > 0)
        .map((shift) => ({ ...shift, before: heldValues(shift.rowId, shift.values) }));
      if (wanted.length === 0) return;
      let isReported = false;
      const onWait = () => {
        if (!isReported) reportDelay('Failed to shift dependent tasks');
        isReported = true;
      };
      const results = await Promise.allSettled(wanted.map(({ rowId, values }) => save(rowId, values, onWait)));
      const failed = results.find((result) => result.status === 'rejected');
      if (!failed) return;

      logger.error('Failed to update dependent scheduled rows:', failed.reason);
      // Roll back the rows that were stored too, so that the schedule stays consistent.
      const undone = wanted.map(({ rowId, before }, index) => {
        const result = results[index];
        return result?.status === 'fulfilled' && save(rowId, pick(before, result.value));
      });
      await Promise.allSettled(undone);
      notify({ message: 'Failed to shift dependent tasks', type: 'error' });
      await refreshRows().catch(() => {});
      throw failed.reason;
    },
  };
}
