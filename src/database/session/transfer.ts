/*
 * Moves rows out of the database as a file and into it from a CSV file, working on the session's
 * stores. An export loads every row, arranges the rows by the current view's groups, replaces user
 * ids with names, and hands the finished text to `saveFile`. A merge parses the file, maps its
 * columns to properties, makes missing options, links people, and then creates rows batch by
 * batch. Its progress lives in `csvMerge` of the panel store, which is also what turns away a
 * further merge while it is set. Both actions report failures as notices instead of rejecting.
 */
import { toDownloadName } from '../../core/fileNames';
import type { Notifications } from '../../core/notices/NotificationProvider';
import type { ExportSaveResult } from '../../core/saveExportFile';
import { isUnreachable } from '../../data/autosave/reconnect';
import { UserInfoService } from '../../data/users/UserInfoService';
import { chunksOf } from '../../shared/chunks';
import type { ComputedValue, DatabaseRow, RowProperties } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import { asRecord, nonEmptyText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { ON_DEVICE } from '../engine/dates/calendar';
import { layoutOf, shownGroups } from '../engine/layouts/layouts';
import { getVisiblePropertyIds } from '../engine/layouts/visibility';
import { applyGrouping } from '../engine/query/group';
import { linkImportedOptions, takesImportedOptions, withImportedOptions } from '../engine/transfer/importedOptions';
import type { PropertyActions, TransferActions } from './actions';
import { defaultTemplateIdOf } from './databaseBlock';
import { buildNewRowDefaults } from './rows/newRowValues';
import type { DatabaseServices } from './services';
import type { SessionStores } from './session';
import { currentViewOf } from './stores/viewStore';

/** Small enough for a steady progress bar, and for other saves to get through in between. */
const MERGE_BATCH_SIZE = 250;
const EXPORT_FAILED = 'Failed to export database view';

const countRows = (count: number) => `${count} ${count === 1 ? 'row' : 'rows'}`;

interface TransferContext extends SessionStores {
  databaseId: string;
  loadAllRows: () => Promise<void>;
  refreshRows: () => Promise<void>;
  createRowBatch: DatabaseServices['createRowBatch'];
  updatePropertyConfig: PropertyActions['updatePropertyConfig'];
  saveFile: (file: Blob, fileName: string) => Promise<ExportSaveResult>;
  notify: Notifications['showNotification'];
}

/**
 * Computed values count only when flagged with `hasUserIds`; `flatMap` then spreads a list of ids
 * into the result. The result can hold empty or non-text entries, which the caller filters out.
 */
const authorIdsOf = ({ created_by, last_edited_by, computed = {} }: DatabaseRow): unknown[] => [
  created_by,
  last_edited_by,
  ...Object.values(computed).flatMap(({ value, hasUserIds }) => (hasUserIds ? value : [])),
];

/** Rows name their authors by id. An id without a name stays whole: shortened it would no longer tell two people apart. */
async function withAuthorNames(rows: readonly DatabaseRow[]): Promise<DatabaseRow[]> {
  // Anything that is not a filled text drops out here, and the set asks for each person once
  // however many rows name them.
  const ids = new Set(rows.flatMap(authorIdsOf).flatMap((id) => nonEmptyText(id) ?? []));
  const users = await UserInfoService.getBatchUserInfo([...ids]);
  // A user counts as known only with an email; otherwise the id comes back unchanged and in its
  // own type, since `String` is applied for the lookup alone.
  const nameOf = <Id>(id: Id) => {
    const user = users.get(String(id));
    return user?.email ? user.displayName : id;
  };
  const withNames = (entry: ComputedValue): ComputedValue =>
    entry.hasUserIds && Array.isArray(entry.value) ? { ...entry, value: entry.value.map(nameOf) } : entry;
  return rows.map((row) => ({
    ...row,
    created_by: nameOf(row.created_by),
    last_edited_by: nameOf(row.last_edited_by),
    computed: Object.fromEntries(Object.entries(row.computed ?? {}).map(([id, entry]) => [id, withNames(entry)])),
  }));
}

/** Exports a view, and merges a CSV file into the database. */
export function createTransferActions(context: TransferContext): TransferActions {
  const { databaseId, host, rows, schema, views, display, panels } = context;
  const { loadAllRows, refreshRows, createRowBatch, saveFile, notify } = context;

  // The `null` it returns becomes the value of `saved` when saving fails, so the success notice is
  // skipped.
  function failExport(error: unknown, message: string): null {
    logger.error('Failed to export database view:', error);
    notify({ message, type: 'error' });
    return null;
  }

  /** Filters and boards offer only a property's options, so the names in a file have to become options. */
  async function adoptOptions(imported: RowProperties[]): Promise<RowProperties[]> {
    // Each property's pass works on the rows as the pass before left them, so the links add up
    // over all properties.
    let linked = imported;
    for (const property of schema.getState().properties.filter(takesImportedOptions)) {
      const id = property.property_id;
      // The options are gathered from the untouched `imported`, not from `linked`, whose values
      // earlier passes may have replaced.
      const options = withImportedOptions(property, imported);
      if (options) await context.updatePropertyConfig(id, { ...property.property_config, options });
      // The property is read from the store again because `property` was taken before the update
      // and lacks the options just added.
      linked = linkImportedOptions(schema.getState().byId.get(id) ?? property, linked);
    }
    return linked;
  }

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
        // Ids whose row the store does not hold are left out. This must come after `loadAllRows`,
        // or the list would cover less than the view.
        const accessible = display.getState().accessibleIds.flatMap((id) => rows.getRow(id) ?? []);
        // The result mixes group headers with rows. The headers are dropped further down, so
        // grouping affects the file only through its rows.
        const entries = applyGrouping(accessible, properties, shownGroups(view), ON_DEVICE);
        // A file of cards has all columns, as nobody chose any.
        const columnIds = getVisiblePropertyIds(properties, layoutOf(view)?.shows === 'columns' ? view : null);
        const { buildDatabaseExport } = await import('../engine/transfer/exportTable');
        const file = buildDatabaseExport({
          rows: await withAuthorNames(entries.flatMap((entry) => (entry.isGroupHeader ? [] : [entry]))),
          properties: columnIds.flatMap((id) => byId.get(id) ?? []),
          format,
          databaseName: view?.name || 'database-export',
          time: ON_DEVICE,
        });
        // The byte order mark tells spreadsheets that the text is UTF-8.
        const parts = format === 'csv' ? ['\ufeff', file.content] : [file.content];
        const fileName = toDownloadName(file.filename, 'database-export');
        // Saving has its own catch so that its notice can carry the error's own text. Failures
        // elsewhere reach the outer catch, which shows the fixed message.
        const saved = await saveFile(new Blob(parts, { type: file.mimeType }), fileName).catch((error: unknown) =>
          failExport(error, errorText(error, EXPORT_FAILED)),
        );
        // A cancelled save ends without a notice, as neither a success nor a failure.
        if (saved && saved.status !== 'cancelled') notify({ message: `Exported ${fileName}`, type: 'success' });
      } catch (error) {
        failExport(error, EXPORT_FAILED);
      }
    },

    async mergeCsvIntoDatabase(file) {
      if (!file || panels.getState().csvMerge) return;
      // `done` counts rows whose batch was answered, `sent` also the batch under way. Both stand
      // outside the `try` because the failure message and the final refresh need them.
      let done = 0;
      let sent = 0;
      try {
        const { properties } = schema.getState();
        const { parseCsvFile } = await import('../engine/transfer/csvText');
        const { headers, records, decimalSign } = parseCsvFile(await file.arrayBuffer());
        const { buildCsvImportMapping, describeMerge, explainNoRows, mapCsvRecords, withNameColumn } = await import(
          '../engine/transfer/csvImport'
        );
        const mapping = withNameColumn(buildCsvImportMapping(headers, properties), properties);
        const read = mapCsvRecords(records, mapping, properties, { ...ON_DEVICE, decimalSign });
        // Records that gave no value at all are not stored. `read` is kept whole because
        // `describeMerge` needs it next to `records` at the end.
        const mapped = read.filter((values) => Object.keys(values).length > 0);
        if (mapped.length === 0) {
          const message = explainNoRows(records, mapping, properties);
          notify({ title: 'Nothing was merged', message, type: 'warning', until: new Promise(() => {}) });
          return;
        }
        const askedIds = mapping.flatMap(({ target_property_id }) => target_property_id ?? []);
        const { defaults, values } = buildNewRowDefaults(properties, currentViewOf(views.getState()), { askedIds });
        // This can become `null` during the loop, so it has to be shared by all batches.
        let templateId = defaultTemplateIdOf(host.getState());
        panels.setState({ csvMerge: { done, total: mapped.length } });
        const { linkImportedPeople } = await import('./importedPeople');
        // The argument is evaluated first, so the options exist before people are linked and
        // before a row is sent.
        const linked = await linkImportedPeople(properties, await adoptOptions(mapped));
        for (const batch of chunksOf(linked, MERGE_BATCH_SIZE)) {
          panels.setState({ csvMerge: { done, total: mapped.length } });
          // Raised before the request, so a batch that fails on the way is counted in `sent` but
          // not in `done`.
          sent += batch.length;
          // The file wins over the view: if `values` and a record both fill the same property, the
          // later spread keeps the record's value.
          const added = { rows: batch.map((row) => ({ ...values, ...row })), defaults };
          await createRowBatch(databaseId, { ...added, templateId }).catch((error: unknown) => {
            // The template has been deleted since it was made the default.
            if (!templateId || asRecord(error).status !== 404) throw error;
            // Later batches go without the template too. If the repeated request fails as well,
            // its error leaves the loop, as this catch does not cover it.
            templateId = null;
            return createRowBatch(databaseId, { ...added, templateId });
          });
          done = sent;
        }
        notify({ message: `Merged ${countRows(done)} from CSV`, type: 'success' });
        for (const message of describeMerge(records, mapping, read, properties, { decimalSign }))
          notify({ message, type: 'warning', until: new Promise(() => {}) });
      } catch (error) {
        logger.error('Failed to import CSV into database:', error);
        // Rows that were sent without a reply may be stored.
        const isUnsure = sent > done && isUnreachable(error);
        // With 600 rows the batches are 250, 250 and 100. If the second one fails, `done` is 250
        // and `sent` is 500: an unreachable server gives "after up to 500 rows", any other error
        // "after 250 rows".
        const stored = isUnsure ? ` after up to ${countRows(sent)}` : done > 0 ? ` after ${countRows(done)}` : '';
        notify({ message: `Failed to merge CSV${stored}: ${errorText(error, 'Unknown error')}`, type: 'error' });
      } finally {
        // Runs after the early return for an empty merge too, so a new merge can start after every
        // outcome.
        panels.setState({ csvMerge: null });
      }
      // Also needed after a failure, since earlier batches are stored by then. A refresh that
      // fails is only logged and leaves the merge's own notice standing.
      if (sent > 0)
        await refreshRows().catch((error: unknown) => logger.error('Error refreshing database rows:', error));
    },
  };
}
