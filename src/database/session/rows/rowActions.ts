import type { Notifications } from '../../../core/notices/NotificationProvider';
import { isUnreachable, saveWhenReachable } from '../../../data/autosave/reconnect';
import type { DatabaseOperations } from '../../../data/databases/databaseOperations';
import type { DuplicateRowOptions } from '../../../data/databases/databaseRows';
import { copyTextToClipboard } from '../../../platform/clipboard';
import type { DatabaseRow, RowProperties, SchemaProperty } from '../../../shared/databaseTypes';
import { generateUuid } from '../../../shared/ids';
import { logger } from '../../../shared/logger';
import { buildAbsolutePageUrl } from '../../engine/layouts/links';
import { getRowRangeIds, getRowSelectionState } from '../../engine/layouts/selection';
import { extractTextFromRichText } from '../../engine/values/text';
import type { RowActions, SelectionActions } from '../actions';
import { discardUnsavedCells } from '../cells/unsavedCells';
import type { DisplayStore } from '../stores/displayStore';
import type { EditStore } from '../stores/editStore';
import type { PanelStore } from '../stores/panelStore';
import type { RowStore } from '../stores/rowStore';
import { type SchemaStore, titlePropertyOf } from '../stores/schemaStore';
import type { SelectionStore } from '../stores/selectionStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';
import { copyLinks } from './copyLinks';
import type { NewRows } from './newRows';
import { newRowDay, newRowValues } from './newRowValues';

interface RowService {
  duplicateRow(options: DuplicateRowOptions): Promise<DatabaseRow>;
  trashRows(rowIds: readonly string[], author: { userId?: string | null }): Promise<void>;
}

interface RowActionContext {
  databaseId: string;
  rows: RowStore;
  newRows: NewRows;
  schema: SchemaStore;
  /** The properties once they have been loaded. */
  loadedSchema: () => Promise<readonly SchemaProperty[]>;
  views: ViewStore;
  edit: EditStore;
  selection: SelectionStore;
  panels: PanelStore;
  display: DisplayStore;
  userId: () => string | null;
  operations: () => DatabaseOperations;
  service: RowService;
  notify: Notifications['showNotification'];
  /** Shows a new row and puts the cursor into its name. */
  focusRow: (rowId: string) => void;
  keepNewRow: (rowId: string) => void;
}

/** The title as links to a row name it. */
function linkTitle({ properties, title }: DatabaseRow): string {
  const stored = properties.title;
  return extractTextFromRichText(Array.isArray(stored) ? stored.slice(0, 1) : stored) || title || 'Untitled';
}

/** Stores the row that is already shown under `rowId`; null leaves it to be stored blank. */
export type RowCreator = (rowId: string, starting: ReturnType<typeof newRowValues>) => Promise<DatabaseRow | null>;

/** Shows a new row with the cursor in its name, then stores it. Gives nothing when that fails. */
export type AddRow = (
  given?: RowProperties,
  options?: { isQuiet?: boolean; create?: RowCreator; failureMessage?: string },
) => Promise<DatabaseRow | undefined>;

type Actions = Pick<RowActions, 'duplicateRow' | 'deleteRow'> & SelectionActions & { addRow: AddRow };

export function createRowActions(context: RowActionContext): Actions {
  const { databaseId, rows, newRows, schema, views, selection, panels, display, operations, service, notify } = context;
  const properties = () => schema.getState().properties;
  const titleId = () => titlePropertyOf(properties())?.property_id ?? 'title';
  /** The schema and the loaded rows, from which a new row gets its position and unique id. */
  const known = () => ({ schema: [...properties()], rows: rows.getRows() });

  /** A new row joins the page that is shown, though it is full. Gives the row after which it is added. */
  function makeRoomOnPage(rowId: string): string | undefined {
    const { paging, entries } = display.getState();
    if (paging.end - paging.start < paging.pageSize) return undefined;
    views.setState(({ addedIds }) => ({ addedIds: [...addedIds, rowId] }));
    return entries.at(-1)?.id;
  }

  function showNewRow(row: DatabaseRow): void {
    rows.add([row], makeRoomOnPage(row.id));
    context.focusRow(row.id);
  }

  const linkCopy = (source: DatabaseRow, copy: DatabaseRow): Promise<void> =>
    copyLinks(source, copy.id, properties()).catch((error: unknown) => {
      logger.error('Failed to copy the relations of a row:', error);
      notify({ message: 'Row duplicated, but its relations could not be copied', type: 'warning' });
    });

  function removeRows(rowIds: readonly string[]): void {
    rows.remove(rowIds);
    discardUnsavedCells(rows, rowIds);
    const { selectedIds } = selection.getState();
    if (rowIds.some((id) => selectedIds.has(id))) {
      selection.setState({ selectedIds: new Set([...selectedIds].filter((id) => !rowIds.includes(id))) });
    }
    const { cell } = context.edit.getState();
    if (cell && rowIds.includes(cell.rowId)) context.edit.setState({ cell: null, draft: null });
  }

  /** Removes a new row that could not be stored, unless the user has typed in it: then it stays, to be retried. */
  function discardUnwrittenRow(rowId: string): void {
    if (!newRows.isWaiting(rowId)) return;
    if (rows.getState().edits.has(rowId) || context.edit.getState().draft?.rowId === rowId) return;
    newRows.discard(rowId);
    removeRows([rowId]);
  }

  /** Waits for a new row; one that the server refuses is given up. Fails while the server is away: the row is sent later. */
  const isStored = (rowId: string): Promise<boolean> =>
    newRows.stored(rowId).then(
      () => true,
      (error: unknown) => {
        if (isUnreachable(error)) throw error;
        newRows.discard(rowId);
        return false;
      },
    );

  const selectedRows = (): DatabaseRow[] =>
    [...selection.getState().selectedIds].flatMap((id) => rows.getRow(id) ?? []);

  const shownRows = (): DatabaseRow[] =>
    display.getState().entries.flatMap((entry) => (entry.kind === 'row' && rows.getRow(entry.id)) || []);

  const clearSelection = () => {
    if (selection.getState().selectedIds.size > 0) selection.setState({ selectedIds: new Set() });
  };

  /** On a slow network a button is easily pressed again before its first press has had an effect. */
  const onceAtATime = (work: () => Promise<void>) => async (): Promise<void> => {
    if (selection.getState().isBusy) return;
    selection.setState({ isBusy: true });
    await work().finally(() => selection.setState({ isBusy: false }));
  };

  const addRow: AddRow = async (given, { isQuiet = false, create, failureMessage = 'Failed to add new row' } = {}) => {
    // A database that was just opened may not know yet which values a new row starts with.
    if (properties().length === 0) await context.loadedSchema();
    const id = generateUuid();
    const [view, day] = [currentViewOf(views.getState()), newRowDay(views.getState())];
    const starting = newRowValues(properties(), view, given, day, rows.getRows());
    const values = { ...starting.defaults, ...starting.values };
    const facts = { ...known(), rowId: id };
    const storeBlank = () => operations().addNewRow(databaseId, titleId(), values, facts);
    const store = create ? async () => (await create(id, starting)) ?? storeBlank() : storeBlank;
    try {
      if (isQuiet) {
        const row = await store();
        rows.add([row]);
        context.keepNewRow(id);
        // The change feed may have added the row already, as it was before its values were written.
        if (create) rows.change([id], (held) => ({ ...held, properties: row.properties }));
        return row;
      }
      const row = { id, type: 'database_row', database_id: databaseId };
      newRows.add({ ...row, properties: { ...values, _uiState: { isNew: true } } }, store, makeRoomOnPage(id));
      context.focusRow(id);
      await newRows.stored(id);
      return rows.getRow(id);
    } catch (error) {
      logger.error('Failed to add a row:', error);
      const isKept = !isQuiet && isUnreachable(error);
      const message = isKept ? `${failureMessage}. Keep this window open, and the row is saved later.` : failureMessage;
      notify({ message, type: 'error' });
      const discard = () => discardUnwrittenRow(id);
      if (isKept) saveWhenReachable(() => newRows.stored(id)).catch(discard);
      else if (!isQuiet) discard();
      return undefined;
    }
  };

  return {
    addRow,

    async duplicateRow(row) {
      try {
        await newRows.stored(row.id);
        const copy = await operations().duplicateRow(row, databaseId, known());
        showNewRow(copy);
        panels.setState({ rowMenu: null });
        await linkCopy(row, copy);
      } catch (error) {
        // The operation, or the row that could not be stored, has shown the error.
        logger.warn('[NotionDatabase] No row was duplicated:', error);
      }
    },

    async deleteRow(rowId) {
      try {
        const isKnown = await isStored(rowId).catch((error: unknown) => {
          notify({ message: 'Failed to move row to trash', type: 'error' });
          throw error;
        });
        if (isKnown) await operations().deleteRow(rowId);
        removeRows([rowId]);
        panels.setState({ rowMenu: null });
      } catch {
        // The error has been shown.
      }
    },

    toggleRow(rowId, isSelected, { isRange = false } = {}) {
      const { anchorRowId, selectedIds: before } = selection.getState();
      const range = isRange && anchorRowId && before.size > 0 ? getRowRangeIds(shownRows(), anchorRowId, rowId) : [];
      const selectedIds = new Set(before);
      for (const id of range.length > 0 ? range : [rowId]) {
        if (isSelected) selectedIds.add(id);
        else selectedIds.delete(id);
      }
      selection.setState({ selectedIds, anchorRowId: rowId });
    },

    selectAllRows() {
      const { checked, selectableRows } = getRowSelectionState(selection.getState().selectedIds, shownRows());
      selection.setState({
        selectedIds: new Set(checked ? [] : selectableRows.map(({ id }) => id)),
        anchorRowId: null,
      });
    },

    clearSelection,

    duplicateSelectedRows: onceAtATime(async () => {
      try {
        const copies: DatabaseRow[] = [];
        for (const sourceRow of selectedRows()) {
          await newRows.stored(sourceRow.id);
          const options = { sourceRow, databaseId, rowId: generateUuid(), userId: context.userId() };
          const facts = { ...known(), rows: [...rows.getRows(), ...copies] };
          const copy = await service.duplicateRow({ ...options, ...facts });
          copies.push(copy);
          await linkCopy(sourceRow, copy);
        }
        rows.add(copies);
        clearSelection();
        notify({ message: `${copies.length} rows duplicated successfully`, type: 'success' });
      } catch (error) {
        logger.error('Error duplicating rows:', error);
        notify({ message: 'Failed to duplicate rows', type: 'error' });
      }
    }),

    deleteSelectedRows: onceAtATime(async () => {
      const ids = [...selection.getState().selectedIds];
      try {
        await Promise.all(ids.map(isStored));
        await service.trashRows(ids, { userId: context.userId() });
        removeRows(ids);
        clearSelection();
        notify({ message: `${ids.length} rows moved to trash successfully`, type: 'success' });
      } catch (error) {
        logger.error('Error moving rows to trash:', error);
        notify({ message: 'Failed to move rows to trash', type: 'error' });
      }
    }),

    async copyLinksToAll() {
      const lines = selectedRows().map((row) => `${buildAbsolutePageUrl('', row.id)} - ${linkTitle(row)}`);
      try {
        await copyTextToClipboard(lines.join('\n'));
        notify({ message: `${lines.length} links copied to clipboard`, type: 'success' });
      } catch (error) {
        logger.error('Error copying links:', error);
        notify({ message: 'Failed to copy links', type: 'error' });
      }
    },
  };
}
