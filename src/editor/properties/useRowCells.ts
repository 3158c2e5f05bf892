/*
 * Lets the values of an open page be read and edited through the same stores and edit actions as
 * table cells. The stores and actions are built once on mount, starting from the page as a single
 * row. Layout effects then pass on later versions of the page and its properties. Edits run
 * through the actions, and the returned row, marks and edited cell are store subscriptions, so a
 * change in a store renders the caller again.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useDatabaseOperations } from '../../data/databases/useDatabaseOperations';
import { getRawPropertyValue } from '../../database/engine/values/values';
import { type CellSaves, createCellSaves } from '../../database/session/cells/cellSave';
import { createEditActions } from '../../database/session/cells/editActions';
import { coerceRowPropertyValue, isSameCellValue } from '../../database/session/cells/storedValues';
import { showUnsavedCells } from '../../database/session/cells/unsavedCells';
import { createNewRows } from '../../database/session/rows/newRows';
import { createEditStore } from '../../database/session/stores/editStore';
import { createRowStore, type RowStore } from '../../database/session/stores/rowStore';
import { createSchemaStore, type SchemaStore } from '../../database/session/stores/schemaStore';
import type { DatabaseRow, PropertyValue, SchemaProperty } from '../../shared/databaseTypes';
import type { PageChrome } from '../page/notionPageProps';

/** A row's page as its cells read it. */
const toRow = ({ page, rowDatabaseId }: PageChrome): DatabaseRow => ({ ...page, database_id: rowDatabaseId });

type SaveValue = (property: SchemaProperty, value: PropertyValue) => Promise<boolean>;

/** What a page keeps by itself is stored with the page. */
function createPageSaves({ rows, schema }: { rows: RowStore; schema: SchemaStore }, save: SaveValue): CellSaves {
  return {
    async saveCell(rowId, propertyId, value) {
      // Looked up at save time, because the properties can arrive after the stores were built. An
      // unknown id resolves to false and saves nothing.
      const property = schema.getState().byId.get(propertyId);
      if (!property) return false;
      const stored = getRawPropertyValue(rows.getRow(rowId), property);
      // An unchanged value counts as success without a call to save. Only a differing one is
      // coerced and handed on.
      return isSameCellValue(stored, value) || save(property, coerceRowPropertyValue(property, stored, value));
    },
    retryCell: async () => false,
  };
}

/**
 * The values of an open page, edited like the cells of a table, and saved like them, unless the page keeps them by itself
 * and `savePageValue` does.
 */
export function useRowCells(
  chrome: PageChrome,
  properties: readonly SchemaProperty[] | null,
  savePageValue?: SaveValue,
) {
  const operations = useRef(useDatabaseOperations(chrome.userId, useNotification().showNotification));
  // The initializer belongs to the mount, so the choice between the two ways of saving is made
  // there and holds for later renders.
  const [{ rows, schema, edit, actions }] = useState(() => {
    const stores = { rows: createRowStore([toRow(chrome)]), schema: createSchemaStore(), edit: createEditStore() };
    const saves = savePageValue
      ? createPageSaves(stores, savePageValue)
      : createCellSaves({ ...stores, newRows: createNewRows(stores.rows), operations: () => operations.current });
    return { ...stores, actions: { ...saves, ...createEditActions({ ...stores, ...saves }) } };
  });
  const rowId = chrome.page.id;

  useEffect(() => showUnsavedCells(rows), [rows]);
  useLayoutEffect(() => schema.setProperties(properties ?? []), [schema, properties]);
  useLayoutEffect(() => {
    const next = toRow(chrome);
    // With 10:05 held, a page from 10:04 is dropped. Equal dates let the incoming page win, and so
    // does a date that does not parse, since comparing with NaN gives false.
    const isStale = (held: DatabaseRow) => Date.parse(next.updated_at ?? '') < Date.parse(held.updated_at ?? '');
    rows.change([next.id], (held) => (isStale(held) ? held : next));
  }, [rows, chrome]);

  return {
    actions,
    row: useStore(rows, () => rows.getRow(rowId)) ?? toRow(chrome),
    marks: useStore(rows, ({ edits }) => edits.get(rowId)),
    editedId: useStore(edit, ({ cell }) => cell?.propertyId),
  };
}
