import { watchWaiting } from '../../../core/app/historyNavigation';
import type { Notifications } from '../../../core/notices/NotificationProvider';
import { isTemporary, makeOnce, saveWhenReachable } from '../../../data/autosave/reconnect';
import type { DatabaseOperations } from '../../../data/databases/databaseOperations';
import type { DuplicateRowOptions } from '../../../data/databases/databaseRows';
import { getPage } from '../../../data/pages/pageApi';
import { catchTyping } from '../../../kit/hand/typedAhead';
import { copyTextToClipboard } from '../../../platform/clipboard';
import type { DatabaseRow, RowProperties, SchemaProperty } from '../../../shared/databaseTypes';
import { generateUuid } from '../../../shared/ids';
import { asRecord } from '../../../shared/json';
import { logger } from '../../../shared/logger';
import { buildAbsolutePageUrl } from '../../../shared/pagePaths';
import { moveDatesTo } from '../../engine/layouts/days';
import { getRowRangeIds, getRowSelectionState } from '../../engine/layouts/selection';
import { buildDuplicateRow } from '../../engine/rows/rows';
import { extractTextFromRichText } from '../../engine/values/text';
import type { NewRowOptions, RowActions, SelectionActions } from '../actions';
import type { CellSaves } from '../cells/cellSave';
import { discardUnsavedCells } from '../cells/unsavedCells';
import type { DisplayStore } from '../stores/displayStore';
import type { EditStore } from '../stores/editStore';
import type { PanelStore } from '../stores/panelStore';
import type { RowStore } from '../stores/rowStore';
import { type SchemaStore, titlePropertyOf } from '../stores/schemaStore';
import type { SelectionStore } from '../stores/selectionStore';
import { currentViewOf, isAwaitingView, loadedView, type ViewStore } from '../stores/viewStore';
import { entriesInSight } from './collapsedGroups';
import { copyLinks, findNamedLinks } from './copyLinks';
import type { HiddenRows } from './hiddenRows';
import type { NewRows } from './newRows';
import { buildNewRowDefaults, getLinkedNames, nameMaker, newRowDay } from './newRowValues';
import type { RowsInUse } from './rowsInUse';

interface RowService {
  duplicateRow(options: DuplicateRowOptions): Promise<DatabaseRow>;
  trashRows(rowIds: readonly string[], author: { userId?: string | null }): Promise<void>;
}

interface RowActionContext extends Pick<CellSaves, 'saveCell'> {
  databaseId: string;
  rows: RowStore;
  newRows: NewRows;
  hiddenRows: HiddenRows;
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
  /** Puts the cursor into the name of a row. */
  focusRow: (rowId: string) => void;
  inUse: RowsInUse;
  refreshRows: () => Promise<void>;
}

/** The title as links to a row name it. */
function linkTitle({ properties, title }: DatabaseRow): string {
  const stored = properties.title;
  return extractTextFromRichText(Array.isArray(stored) ? stored.slice(0, 1) : stored) || title || 'Untitled';
}

/** Shows a new row with the cursor in its name, then stores it. Gives nothing when that fails. */
export type AddRow = (
  given?: RowProperties,
  options?: NewRowOptions & {
    templateId?: string | null;
    /** The template is the database's default, without which rows begin blank when it was deleted. */
    isDefault?: boolean;
    failureMessage?: string;
  },
) => Promise<DatabaseRow | undefined>;

/** "kept" until the server can store it. */
type Outcome = 'stored' | 'kept' | 'refused';

type Actions = Pick<RowActions, 'getFirstValues' | 'duplicateRow' | 'deleteRow'> &
  SelectionActions & { addRow: AddRow };

export function createRowActions(context: RowActionContext): Actions {
  const { databaseId, rows, newRows, schema, views, edit, selection, panels, display } = context;
  const { inUse, operations, service, notify } = context;
  const properties = () => schema.getState().properties;
  const titleId = () => titlePropertyOf(properties())?.property_id ?? 'title';

  /** A new row joins the page that is shown, also a full one. Gives the row after which it is added there. */
  function addToPage(rowId: string): string | undefined {
    const { paging, entries } = display.getState();
    views.setState(({ addedIds }) => ({ addedIds: [...addedIds, rowId] }));
    newRows.unplaced.add(rowId);
    return paging.end - paging.start < paging.pageSize ? undefined : entries.at(-1)?.id;
  }

  /** Does this with a row that is stored already, so that a failure is told and changes nothing else. */
  async function whileLinking<Result>(
    work: () => Promise<Result>,
    failureMessage: string,
  ): Promise<Result | undefined> {
    try {
      return await work();
    } catch (error) {
      logger.error('Failed to link a new row:', error);
      notify({ message: failureMessage, type: 'warning' });
      return undefined;
    }
  }

  function removeRows(rowIds: readonly string[]): void {
    rows.remove(rowIds);
    discardUnsavedCells(rows, rowIds);
    const { cell } = edit.getState();
    if (cell && rowIds.includes(cell.rowId)) edit.setState({ cell: null, draft: null });
  }

  /** Removes a new row that could not be stored, unless the user has typed in it: then it stays, to be retried. */
  function discardUnwrittenRow(rowId: string): void {
    if (!newRows.isWaiting(rowId)) return;
    if (rows.getState().edits.has(rowId) || edit.getState().draft?.rowId === rowId) return;
    newRows.discard(rowId);
    removeRows([rowId]);
  }

  /** The mark on its name tells that a row is not stored, and sends it again when it is pressed. */
  function markUnsaved(rowId: string): void {
    const { rows: held, edits } = rows.getState();
    const propertyId = titleId();
    if (edits.get(rowId)?.[propertyId]) return;
    void context.saveCell(rowId, propertyId, held.get(rowId)?.properties[propertyId] ?? '', { isQuiet: true });
  }

  /**
   * Shows a new row and stores it: later when the server is away or fails. A refused one goes again, unless it
   * `isWritten`.
   */
  async function storeNewRow(
    row: DatabaseRow,
    store: () => Promise<DatabaseRow>,
    { afterId, isWritten, isFromTemplate }: { afterId?: string; isWritten?: boolean; isFromTemplate?: boolean } = {},
  ): Promise<Outcome> {
    newRows.add(row, store, afterId);
    const stored = async () => {
      await newRows.stored(row.id);
      inUse.whenLeft(row.id, () => context.hiddenRows.look());
    };
    try {
      await stored();
      return 'stored';
    } catch (error) {
      if (!newRows.isWaiting(row.id)) return 'stored';
      logger.error('Failed to add a row:', error);
      const isKept = isTemporary(error);
      // A template may still give the row its name, which an empty one must not replace.
      if (isWritten || (isKept && !isFromTemplate)) markUnsaved(row.id);
      const discard = () => discardUnwrittenRow(row.id);
      if (isKept) saveWhenReachable(stored, undefined, isTemporary).catch(discard);
      else discard();
      return isKept ? 'kept' : 'refused';
    }
  }

  function reportUnstored(outcome: Outcome, message: string, what = 'the row is saved'): void {
    if (outcome === 'stored') return;
    const hint = outcome === 'kept' ? `. Keep this window open, and ${what} later.` : '';
    notify({ message: `${message}${hint}`, type: 'error' });
  }

  /** The copy has its id from the start, so that it is stored once, however often it is sent. */
  async function storeCopy(sourceRow: DatabaseRow, rowId: string, afterId?: string): Promise<Outcome> {
    const createdAt = new Date().toISOString();
    const options = { sourceRow, databaseId, rowId, userId: context.userId(), createdAt, schema: properties() };
    const { content: _content, ...copy } = buildDuplicateRow(options);
    const store = async () => {
      await newRows.stored(sourceRow.id);
      const stored = await service.duplicateRow(options);
      // The sub-items stay those of the source.
      const copied = properties().filter(({ property_config }) => property_config.sub_item_role !== 'children');
      const copyAll = () => copyLinks(sourceRow, stored.id, copied);
      await whileLinking(copyAll, 'Row duplicated, but its relations could not be copied');
      return stored;
    };
    return storeNewRow(copy, store, { afterId });
  }

  /** Takes new rows away at once. The server is told as well, as it may have them although its answer got lost. */
  async function discardNewRows(rowIds: readonly string[]): Promise<void> {
    const release = rows.hide(rowIds);
    removeRows(rowIds);
    await Promise.all(rowIds.map(newRows.discard));
    await service.trashRows(rowIds, { userId: context.userId() }).finally(release);
  }

  async function trashRows(rowIds: readonly string[], failureMessage: string): Promise<boolean> {
    const reportFailure = (error: unknown) => {
      logger.error('Error moving rows to trash:', error);
      notify({ message: failureMessage, type: 'error' });
    };
    const unsaved = rowIds.filter(newRows.isWaiting);
    if (unsaved.length > 0) discardNewRows(unsaved).catch(reportFailure);
    const stored = rowIds.filter((id) => !unsaved.includes(id));
    try {
      if (stored.length > 0) await service.trashRows(stored, { userId: context.userId() });
      removeRows(stored);
      return true;
    } catch (error) {
      reportFailure(error);
      return false;
    }
  }

  const selectedRows = (): DatabaseRow[] =>
    [...selection.getState().selectedIds].flatMap((id) => rows.getRow(id) ?? []);

  /** What is selected at once is what somebody sees. */
  const rowsInSight = (): DatabaseRow[] =>
    entriesInSight(display.getState().entries, views.getState()).flatMap(
      (entry) => (entry.kind === 'row' && rows.getRow(entry.id)) || [],
    );

  const clearSelection = () => {
    if (selection.getState().selectedIds.size > 0) selection.setState({ selectedIds: new Set() });
  };

  /** On a slow network a button is easily pressed again before its first press has had an effect. */
  const onceAtATime = (work: () => Promise<void>) => async (): Promise<void> => {
    if (selection.getState().isBusy) return;
    selection.setState({ isBusy: true });
    await work().finally(() => selection.setState({ isBusy: false }));
  };

  /** What a row that is added here starts with. A template's values go between the two. */
  const beginRow = (given?: RowProperties, askedIds?: readonly string[]) => {
    const source = { given, day: newRowDay(views.getState()), rows: rows.getRows(), askedIds };
    const { defaults, values } = buildNewRowDefaults(properties(), currentViewOf(views.getState()), source);
    return { defaults, values: nameMaker(values, display.getState().access, context.userId()) };
  };

  const addRow: AddRow = async (asked, options = {}) => {
    const { isQuiet = false, keepsCursor = false, links, dayOf, templateId, isDefault = false } = options;
    const { failureMessage = 'Failed to add new row' } = options;
    const id = generateUuid();
    let given = asked;
    // A database that was just opened may not know yet which values a new row starts with, nor have a place for its name.
    if (properties().length === 0 || isAwaitingView(views.getState())) {
      const onLeft = (name: string) => {
        if (rows.getRow(id)) void context.saveCell(id, titleId(), name.trim());
        else given = { ...given, [titleId()]: name.trim() };
      };
      if (!isQuiet) catchTyping(id, { isRenaming: true, onLeft });
      await Promise.all([context.loadedSchema(), loadedView(views)]);
    }
    const starting = beginRow(given, options.askedIds);
    const values = { ...starting.defaults, ...starting.values };
    const linkedNames = getLinkedNames(properties(), currentViewOf(views.getState()));
    const facts = { defaults: starting.defaults, schema: properties(), createdAt: new Date().toISOString() };
    /** The dates of a template, on the day that was asked for. */
    const datesFrom = async (template: string, property: NonNullable<typeof dayOf>): Promise<RowProperties> => {
      const { properties: held } = await getPage(template);
      return moveDatesTo(
        { id: template, properties: asRecord(held) },
        { id, properties: values },
        property,
        properties(),
      );
    };
    const store = async (rowId: string, from = templateId): Promise<DatabaseRow> => {
      try {
        // Without dates to look up it is sent at once: a window that closes sends the name right behind it.
        const dates = from && dayOf ? await datesFrom(from, dayOf) : {};
        const sent = { ...starting.values, ...dates };
        return await operations().addNewRow(databaseId, titleId(), sent, { ...facts, rowId, templateId: from });
      } catch (error) {
        if (from && isDefault && asRecord(error).status === 404) return store(rowId, null);
        throw error;
      }
    };

    const storeLinked = async (rowId: string): Promise<DatabaseRow> => {
      const stored = await store(rowId);
      const link = async (): Promise<DatabaseRow> => {
        const computed = { ...(await findNamedLinks(rowId, linkedNames)), ...links };
        const linked = { ...stored, computed };
        await copyLinks(linked, rowId, properties());
        // It stays in its group until the rows are asked for again.
        return Object.keys(computed).length > 0 ? linked : stored;
      };
      return (await whileLinking(link, 'Row added, but it could not be linked')) ?? stored;
    };

    if (isQuiet) {
      try {
        const row = await makeOnce(({ name }) => storeLinked(name));
        rows.add([row]);
        return row;
      } catch (error) {
        logger.error('Failed to add a row:', error);
        notify({ message: failureMessage, type: 'error' });
        return undefined;
      }
    }

    const uiState = keepsCursor ? null : { _uiState: { isNew: true } };
    const row: DatabaseRow = {
      id,
      type: 'database_row',
      database_id: databaseId,
      created_at: facts.createdAt,
      properties: { ...values, ...uiState },
      ...(links && { computed: links }),
    };
    const isWritten = extractTextFromRichText(given?.[titleId()]) !== '';
    const storing = storeNewRow(row, () => storeLinked(id), {
      afterId: addToPage(id),
      isWritten,
      isFromTemplate: Boolean(templateId),
    });
    edit.setState({ addedId: id });
    if (keepsCursor) inUse.begin(id);
    else context.focusRow(id);
    const outcome = await storing;
    reportUnstored(outcome, failureMessage);
    return outcome === 'stored' ? rows.getRow(id) : undefined;
  };

  return {
    addRow,

    getFirstValues(template) {
      const { defaults, values } = beginRow();
      return { ...defaults, ...template, ...values };
    },

    async duplicateRow(row) {
      const id = generateUuid();
      const isWaiting = watchWaiting();
      const outcome = await storeCopy(row, id, addToPage(id));
      reportUnstored(outcome, 'Failed to duplicate row', 'the copy is saved');
      if (outcome === 'refused') return;
      if (outcome === 'stored') notify({ message: 'Row duplicated successfully', type: 'success' });
      if (isWaiting()) context.focusRow(id);
      panels.setState({ rowMenu: null });
    },

    async deleteRow(rowId) {
      const isNew = newRows.isWaiting(rowId);
      if (!(await trashRows([rowId], 'Failed to move row to trash'))) return;
      if (!isNew) notify({ message: 'Row moved to trash successfully', type: 'success' });
      panels.setState({ rowMenu: null });
    },

    toggleRow(rowId, isSelected, { isRange = false } = {}) {
      const { anchorRowId, selectedIds: before } = selection.getState();
      const range = isRange && anchorRowId && before.size > 0 ? getRowRangeIds(rowsInSight(), anchorRowId, rowId) : [];
      const selectedIds = new Set(before);
      for (const id of range.length > 0 ? range : [rowId]) {
        if (isSelected) selectedIds.add(id);
        else selectedIds.delete(id);
      }
      selection.setState({ selectedIds, anchorRowId: rowId });
    },

    selectAllRows() {
      const { checked, selectableRows } = getRowSelectionState(selection.getState().selectedIds, rowsInSight());
      selection.setState({
        selectedIds: new Set(checked ? [] : selectableRows.map(({ id }) => id)),
        anchorRowId: null,
      });
    },

    clearSelection,

    duplicateSelectedRows: onceAtATime(async () => {
      const copies: Promise<Outcome>[] = [];
      let last: Outcome = 'stored';
      for (const row of selectedRows()) {
        if (last === 'refused') break;
        const copy = storeCopy(row, generateUuid());
        copies.push(copy);
        // While the server is away, waiting for each would take long.
        if (last === 'stored') last = await copy;
      }
      if (last === 'stored') notify({ message: `${copies.length} rows duplicated successfully`, type: 'success' });
      else reportUnstored(last, 'Failed to duplicate rows', 'the copies are saved');
      if (last !== 'refused') clearSelection();
    }),

    deleteSelectedRows: onceAtATime(async () => {
      const ids = [...selection.getState().selectedIds];
      if (!(await trashRows(ids, 'Failed to move rows to trash'))) return;
      clearSelection();
      notify({ message: `${ids.length} rows moved to trash successfully`, type: 'success' });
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
