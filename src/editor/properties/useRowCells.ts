import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useDatabaseOperations } from '../../data/databases/useDatabaseOperations';
import { createCellSaves } from '../../database/session/cells/cellSave';
import { createEditActions } from '../../database/session/cells/editActions';
import { showUnsavedCells } from '../../database/session/cells/unsavedCells';
import { createNewRows } from '../../database/session/rows/newRows';
import { createEditStore } from '../../database/session/stores/editStore';
import { createRowStore } from '../../database/session/stores/rowStore';
import { createSchemaStore } from '../../database/session/stores/schemaStore';
import type { DatabaseRow, SchemaProperty } from '../../shared/databaseTypes';
import type { PageChrome } from '../page/notionPageProps';

/** A row's page as its cells read it. */
const toRow = ({ page, rowDatabaseId }: PageChrome): DatabaseRow => ({ ...page, database_id: rowDatabaseId });

/** The values of a row whose page is open, edited and saved like the cells of its table. */
export function useRowCells(chrome: PageChrome, properties: readonly SchemaProperty[] | null) {
  const operations = useRef(useDatabaseOperations(chrome.userId, useNotification().showNotification));
  const [{ rows, schema, edit, actions }] = useState(() => {
    const stores = { rows: createRowStore([toRow(chrome)]), schema: createSchemaStore(), edit: createEditStore() };
    const saves = createCellSaves({
      ...stores,
      newRows: createNewRows(stores.rows),
      operations: () => operations.current,
    });
    return { ...stores, actions: { ...saves, ...createEditActions({ ...stores, ...saves }) } };
  });
  const rowId = chrome.page.id;

  useEffect(() => showUnsavedCells(rows), [rows]);
  useLayoutEffect(() => schema.setProperties(properties ?? []), [schema, properties]);
  useLayoutEffect(() => {
    const next = toRow(chrome);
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
