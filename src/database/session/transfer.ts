import type { Notifications } from '../../core/notices/NotificationProvider';
import type { ExportSaveResult } from '../../core/saveExportFile';
import { logger } from '../../shared/logger';
import { getVisiblePropertyIds } from '../engine/layouts/visibility';
import { applyGrouping } from '../engine/query/group';
import { buildCsvImportMapping, mapCsvRecords } from '../engine/transfer/csvImport';
import { buildDatabaseExport } from '../engine/transfer/exportTable';
import type { RowActions, TransferActions } from './actions';
import type { DisplayStore } from './stores/displayStore';
import type { RowStore } from './stores/rowStore';
import type { SchemaStore } from './stores/schemaStore';
import { currentViewOf, type ViewStore } from './stores/viewStore';

/** Rows on their way out of a database and into it. */
export function createTransferActions({
  rows,
  schema,
  views,
  display,
  loadAllRows,
  addRow,
  saveFile,
  notify,
}: {
  rows: RowStore;
  schema: SchemaStore;
  views: ViewStore;
  display: DisplayStore;
  loadAllRows: () => Promise<void>;
  addRow: RowActions['addDatabaseRow'];
  saveFile: (file: Blob, fileName: string) => Promise<ExportSaveResult>;
  notify: Notifications['showNotification'];
}): TransferActions {
  return {
    async exportDatabaseView(format) {
      if (!display.getState().access.can_export) {
        notify({ message: 'Export is disabled for this database.', type: 'error' });
        return;
      }
      try {
        // A file that holds only what happened to be loaded would pass for the whole.
        await loadAllRows();
        const { properties, byId } = schema.getState();
        const view = currentViewOf(views.getState());
        const accessible = display.getState().accessibleIds.flatMap((id) => rows.getRow(id) ?? []);
        const entries = applyGrouping(accessible, properties, view?.query.groups);
        const file = buildDatabaseExport({
          rows: entries.flatMap((entry) => (entry.isGroupHeader ? [] : [entry])),
          properties: getVisiblePropertyIds(properties, view).flatMap((id) => byId.get(id) ?? []),
          format,
          databaseName: view?.name || 'database-export',
        });
        const { status } = await saveFile(new Blob([file.content], { type: file.mimeType }), file.filename);
        if (status !== 'cancelled') notify({ message: `Exported ${file.filename}`, type: 'success' });
      } catch (error) {
        logger.error('Failed to export database view:', error);
        notify({ message: 'Failed to export database view', type: 'error' });
      }
    },

    async mergeCsvIntoDatabase(file) {
      if (!file) return;
      try {
        const properties = [...schema.getState().properties];
        const { parseCsvText } = await import('../engine/transfer/csvText');
        const { headers, records } = parseCsvText(await file.text());
        const mapped = mapCsvRecords(records, buildCsvImportMapping(headers, properties), properties).filter(
          (values) => Object.keys(values).length > 0,
        );
        if (mapped.length === 0) {
          notify({ message: 'No mapped rows found in CSV', type: 'info' });
          return;
        }
        let count = 0;
        for (const values of mapped) if (await addRow(values, { isQuiet: true })) count += 1;
        if (count > 0) notify({ message: `Merged ${count} ${count === 1 ? 'row' : 'rows'} from CSV`, type: 'success' });
      } catch (error) {
        logger.error('Failed to import CSV into database:', error);
        notify({ message: 'Failed to merge CSV', type: 'error' });
      }
    },
  };
}
