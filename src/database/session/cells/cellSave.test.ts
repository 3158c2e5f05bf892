/*
 * Saves cells against a test server and reads the row back from there, to check what text ends up
 * stored. `beforeAll` signs in and then loads the services that `createRow` and `openTable` use.
 * `createRow` makes a row in a database of its own, and two calls of `openTable` with it act as
 * two windows that both hold the row as it was at first.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type SignedIn, signInToTestServer } from '../../../data/testing/signedIn';
import type { DatabaseRow, RowProperties, SchemaProperty } from '../../../shared/databaseTypes';
import { getPropertyValue } from '../../engine/values/values';

let signedIn: SignedIn;
let services: Awaited<ReturnType<typeof loadServices>>;

/**
 * Imported in here rather than at the top, so that this file asks for these modules only after the
 * sign-in.
 */
async function loadServices() {
  const { createDatabaseOperations } = await import('../../../data/databases/databaseOperations');
  const { PageService } = await import('../../../data/pages/PageService');
  const { createCellSaves } = await import('./cellSave');
  const { createNewRows } = await import('../rows/newRows');
  const { createRowStore } = await import('../stores/rowStore');
  const { createSchemaStore } = await import('../stores/schemaStore');
  const { finishAccountSaves } = await import('../../../core/accountSaves');
  return {
    finishAccountSaves,
    createDatabaseOperations,
    PageService,
    createCellSaves,
    createNewRows,
    createRowStore,
    createSchemaStore,
  };
}

beforeAll(async () => {
  signedIn = await signInToTestServer();
  services = await loadServices();
}, 60_000);
// When the sign-in itself failed there is no server to close, and its own error should be the one
// reported.
afterAll(() => signedIn?.server.close());

/**
 * A text column that still knows its former options. A row that holds the id "not-started"
 * therefore reads as "Not started", and that name is the text which edits start from.
 */
const status: SchemaProperty = {
  property_id: 'status',
  property_name: 'Status',
  property_type: 'text',
  property_config: { had_other_type: true, kept_options: [{ id: 'not-started', name: 'Not started', color: 'gray' }] },
  property_position: 1,
};

/** A table on screen, with one row. */
function openTable(row: DatabaseRow) {
  const rows = services.createRowStore([row]);
  const operations = services.createDatabaseOperations(signedIn.user.id, () => {});
  const saves = services.createCellSaves({
    rows,
    newRows: services.createNewRows(rows),
    schema: services.createSchemaStore([status]),
    operations: () => operations,
  });
  return { save: (text: string) => saves.saveCell(row.id, 'status', text) };
}

async function createRow(values: RowProperties = { status: 'not-started' }): Promise<DatabaseRow> {
  const { id: databaseId } = await services.PageService.createPage({ title: 'Tasks', type: 'database' });
  const operations = services.createDatabaseOperations(signedIn.user.id, () => {});
  const row = await operations.addNewRow(databaseId, 'title', values);
  // The row should look as if it had been loaded, without the marks of the window that added it.
  const { _uiState, ...properties } = row.properties;
  return { ...row, properties };
}

it.each<[string, typed: string, theirs: string | null, shown: string]>([
  ['keeps just what is typed over a status', 'waiting for Ben', null, 'waiting for Ben'],
  ['stays empty once a status is taken out', '', null, ''],
  [
    'keeps the words of two windows that type over a status',
    'Not started yet',
    'Still Not started',
    'Still Not started yet',
  ],
])('a column that became a text %s', async (_what, typed, theirs, shown) => {
  const row = await createRow();
  const [here, there] = [openTable(row), openTable(row)];
  // Saved first, while the other window goes on holding the old row. From "Not started", one side
  // put "Still" in front and the other adds "yet" at the end, so the stored text has to be "Still
  // Not started yet".
  if (theirs !== null) await there.save(theirs);
  expect(await here.save(typed)).toBe(true);
  expect(getPropertyValue(await services.PageService.getPageViaApi(row.id), status)).toBe(shown);
});

it('keeps the words of two windows in a row that one of them has added before', async () => {
  const row = await createRow({});
  const added = { ...row, properties: { ...row.properties, _uiState: { isNew: true } } };
  await openTable(row).save('Ask Ben');
  // Both windows start from an empty cell, so there is no common text to place the words around.
  // The checks below ask only that both are there, in whatever order.
  await openTable(added).save('On Monday');
  const text = getPropertyValue(await services.PageService.getPageViaApi(row.id), status);
  expect(text).toContain('Ask Ben');
  expect(text).toContain('On Monday');
});

it('whoever logs out right after a value was typed is not told that it is unsaved', async () => {
  const { save } = openTable(await createRow());
  const saving = save('Ready');
  // Called before `saving` is awaited: once the save had ended, there would be nothing left for
  // the logout to wait for.
  expect(await services.finishAccountSaves()).toEqual([]);
  expect(await saving).toBe(true);
});
