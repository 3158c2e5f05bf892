import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { RowUpdate } from '../../../data/databases/DatabaseService';
import type { RowProperties } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import type { ScheduleActions } from '../actions';
import type { CellEdit, RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';
import { findUnsavedCell, setUnsavedCell } from './unsavedCells';

/** Changes of several dates at once, as dragging a bar makes them. */
export function createScheduleActions({
  rows,
  schema,
  userId,
  updateRowProperties,
  refreshRows,
  notify,
}: {
  rows: RowStore;
  schema: SchemaStore;
  userId: () => string | null;
  updateRowProperties: (rowId: string, update: RowUpdate) => Promise<RowProperties>;
  refreshRows: () => Promise<void>;
  notify: Notifications['showNotification'];
}): ScheduleActions {
  const store = (rowId: string, values: RowProperties) =>
    updateRowProperties(rowId, {
      properties: values,
      userId: userId(),
      schema: schema.getState().properties,
      updatedPropertyIds: Object.keys(values),
    });
  /** Shows the values at once, over whatever the server answers meanwhile. When they cannot be stored, they go again. */
  async function save(rowId: string, values: RowProperties): Promise<void> {
    const edits = Object.entries(values).map(([propertyId, value]) => {
      const edit: CellEdit = { state: 'pending', value };
      setUnsavedCell(rows, { rowId, propertyId }, edit);
      return { propertyId, edit };
    });
    const ownIds = () =>
      edits.flatMap(({ propertyId, edit }) => (findUnsavedCell({ rowId, propertyId }) === edit ? propertyId : []));
    try {
      const stored = await store(rowId, values);
      rows.confirmCellUpdate(rowId, ownIds(), stored);
    } finally {
      for (const propertyId of ownIds()) setUnsavedCell(rows, { rowId, propertyId }, null);
    }
  }
  const withoutEmptyKey = ({ '': _nothing, ...values }: RowProperties) => values;
  /** What a row holds now where it is about to change. */
  const heldValues = (rowId: string, values: RowProperties): RowProperties => {
    const held = rows.getState().rows.get(rowId)?.properties ?? {};
    return Object.fromEntries(Object.keys(values).map((id) => [id, held[id]]));
  };

  return {
    async updateScheduledRowDates(rowId, updates) {
      const values = withoutEmptyKey(updates);
      if (Object.keys(values).length === 0 || !rows.getRow(rowId)) return;
      try {
        await save(rowId, values);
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
      const results = await Promise.allSettled(wanted.map(({ rowId, values }) => save(rowId, values)));
      const failed = results.find((result) => result.status === 'rejected');
      if (!failed) return;

      logger.error('Failed to update dependent scheduled rows:', failed.reason);
      // Roll back the rows that were stored too, so that the schedule stays consistent.
      const stored = wanted.filter((_, index) => results[index]?.status === 'fulfilled');
      await Promise.allSettled(stored.map(({ rowId, before }) => save(rowId, before)));
      notify({ message: 'Failed to shift dependent tasks', type: 'error' });
      await refreshRows().catch(() => {});
      throw failed.reason;
    },
  };
}
