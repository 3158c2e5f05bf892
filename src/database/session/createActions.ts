/*
 * Builds the one object through which a database screen changes anything, by calling a factory for
 * each subject and spreading the results together. The factories share a context made of the
 * session's parts plus a few shortcuts to services and queries. Cell saving is created first
 * because editing, rows, moves, schedules and the row opener build on it.
 */
import type { Notifications } from '../../core/notices/NotificationProvider';
import { saveExport } from '../../core/saveExportFile';
import { getNewRowFocus } from '../engine/layouts/selection';
import type { DatabaseActions } from './actions';
import { createCellSaves } from './cells/cellSave';
import { createEditActions } from './cells/editActions';
import { createScheduleActions } from './cells/scheduleSave';
import { createDatabaseActions } from './databaseActions';
import { createPropertyActions } from './propertyActions';
import type { HiddenRows } from './rows/hiddenRows';
import type { NewRows } from './rows/newRows';
import { createRowActions } from './rows/rowActions';
import { createRowMoves } from './rows/rowMoves';
import { createRowOpener } from './rows/rowOpener';
import type { RowQueries } from './rows/rowQuery';
import type { RowsInUse } from './rows/rowsInUse';
import { createTemplateActions } from './rows/templateActions';
import type { SchemaLoader } from './schemaLoader';
import { createScreenActions } from './screenActions';
import type { DatabaseServices } from './services';
import type { SessionStores } from './session';
import { titlePropertyOf } from './stores/schemaStore';
import { createTransferActions } from './transfer';
import { createViewActions } from './views/viewActions';
import { createLinkActions } from './views/viewLinks';
import type { ViewList } from './views/viewList';
import type { ViewPatches } from './views/viewPatches';

interface ActionParts extends SessionStores, SchemaLoader {
  databaseId: string;
  newRows: NewRows;
  hiddenRows: HiddenRows;
  inUse: RowsInUse;
  queries: RowQueries;
  patches: ViewPatches;
  viewList: ViewList;
  services: DatabaseServices;
  notify: Notifications['showNotification'];
}

/** Joins the actions of all subjects. Each subject takes the parts that it needs. */
export function createActions(parts: ActionParts): DatabaseActions {
  const { host, comments, queries, services } = parts;
  const context = {
    ...parts,
    service: services.rows,
    // Both are functions so that the host's state is read at each call; a value copied here would
    // go stale when the host changes.
    userId: () => host.getState().userId ?? null,
    operations: () => host.getState().operations,
    loadAllRows: queries.loadAllRows,
    refreshRows: queries.refreshLoadedRows,
  };
  const cellSaves = createCellSaves(context);
  // This must exist before `focusRow` is called, which moves the focus through it, and the row
  // actions receive `focusRow` in turn.
  const editActions = createEditActions({ ...context, ...cellSaves });
  const focusRow = (rowId: string) => {
    parts.inUse.begin(rowId);
    editActions.moveTo(getNewRowFocus(rowId, context.schema.getState().properties));
  };
  // `addRow` is kept out of the row actions spread below and handed to the template actions
  // instead.
  const { addRow, ...rowActions } = createRowActions({ ...context, ...cellSaves, focusRow });
  const propertyActions = createPropertyActions(context);
  // Where two subjects return the same name, the later spread wins, so the order matters when an
  // action is added.
  return {
    ...cellSaves,
    ...editActions,
    ...rowActions,
    ...createRowMoves({ ...context, ...cellSaves }),
    ...createTemplateActions({ ...context, addRow }),
    ...createScheduleActions({ ...context, ...cellSaves }),
    ...createTransferActions({
      ...context,
      createRowBatch: services.createRowBatch,
      saveFile: saveExport,
      updatePropertyConfig: propertyActions.updatePropertyConfig,
    }),
    ...createLinkActions(context),
    ...propertyActions,
    ...createViewActions({ ...context, list: parts.viewList }),
    ...createDatabaseActions({ ...context, updateDatabaseBlock: services.rows.updateDatabaseBlock }),
    ...createScreenActions(context),
    openRow: createRowOpener({
      ...context,
      saveName: (rowId, name) => {
        // The title property is looked up at the time of saving, since the schema may load or
        // change after the actions are made. Without one, the id 'title' is used.
        const title = titlePropertyOf(context.schema.getState().properties);
        void cellSaves.saveCell(rowId, title?.property_id ?? 'title', name);
      },
      editName: (rowId) => editActions.editCell(rowId, 'title'),
    }),
    openCellComments: (open) => comments.setState({ open }),
    // The counts are copied, not changed in place: { a: 2 } with a count of 1 for b becomes { a:
    // 2, b: 1 }. A block that is already there gets the new number.
    setCellCommentCount: (blockId, count) =>
      comments.setState(({ counts }) => ({ counts: { ...counts, [blockId]: count } })),
  };
}
