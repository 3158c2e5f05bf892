import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { RowUpdate } from '../../../data/databases/DatabaseService';
import type { RowProperties } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import type { ScheduleActions } from '../actions';
import type { RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';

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
  const put = (rowId: string, values: RowProperties) =>
    rows.change([rowId], (row) => ({ ...row, properties: { ...row.properties, ...values } }));
  const store = (rowId: string, values: RowProperties) =>
    updateRowProperties(rowId, {
      properties: values,
      userId: userId(),
      schema: schema.getState().properties,
      updatedPropertyIds: Object.keys(values),
    });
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
      const before = heldValues(rowId, values);
      put(rowId, values);
      try {
        await store(rowId, values);
      } catch (error) {
        logger.error('Failed to update scheduled row dates:', error);
        put(rowId, before);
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
      for (const { rowId, values } of wanted) put(rowId, values);
      const results = await Promise.allSettled(wanted.map(({ rowId, values }) => store(rowId, values)));
      const failed = results.find((result) => result.status === 'rejected');
      if (!failed) return;

      logger.error('Failed to update dependent scheduled rows:', failed.reason);
      for (const { rowId, before } of wanted) put(rowId, before);
      // Roll back the rows that were stored too, so that the schedule stays consistent.
      const stored = wanted.filter((_, index) => results[index]?.status === 'fulfilled');
      await Promise.allSettled(stored.map(({ rowId, before }) => store(rowId, before)));
      notify({ message: 'Failed to shift dependent tasks', type: 'error' });
      await refreshRows().catch(() => {});
      throw failed.reason;
    },
  };
}
