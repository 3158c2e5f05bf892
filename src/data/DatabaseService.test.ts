/*
 * Tests saving single cells through the database operations, against a test server that one
 * sign-in opens for the whole run. The services are loaded once after that sign-in, and before
 * each test a new database page is made and the collected notices are emptied. The tests add a
 * row, change it through the operations and also behind their back through PageService, and then
 * compare what the server holds.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { DatabaseRow, SchemaProperty } from '../database/engine/types';
import type { DatabaseOperations } from './databaseOperations';
import { type SignedIn, signInToTestServer } from './testing/signedIn';

let signedIn: SignedIn;
let services: Awaited<ReturnType<typeof loadServices>>;
let operations: DatabaseOperations;
let databaseId: string;
const notices: string[] = [];

async function loadServices() {
  // Imported here and not at the top, since static imports would run before beforeAll has signed
  // in.
  const { logger } = await import('../core/logger');
  const { DatabaseService } = await import('./DatabaseService');
  const { createDatabaseOperations } = await import('./databaseOperations');
  const { PageService } = await import('./PageService');
  const { TaskReminderService } = await import('./TaskReminderService');
  return { logger, DatabaseService, createDatabaseOperations, PageService, TaskReminderService };
}

beforeAll(async () => {
  signedIn = await signInToTestServer();
  services = await loadServices();
  operations = services.createDatabaseOperations(signedIn.user.id, (notice) => {
    if (notice.component === undefined) notices.push(notice.message);
  });
}, 60_000);
// When the sign-in itself fails, signedIn is still undefined; without the question mark a second
// error would join the first.
afterAll(() => signedIn?.server.close());

beforeEach(async () => {
  databaseId = (await services.PageService.createPage({ title: 'Tasks', type: 'database' })).id;
  // Emptied in place: the callback given to the operations keeps pushing into this same array.
  notices.length = 0;
});

const addRow = (properties = {}, schema: SchemaProperty[] = [], rows: DatabaseRow[] = []) =>
  operations.addNewRow(databaseId, 'title', properties, { schema, rows });
const storedRow = async (id: string) => (await services.PageService.getPageViaApi(id)).properties;

describe('saving a cell', () => {
  it('leaves the row page, and what other windows saved, as they are', async () => {
    const row = await addRow({ status: 'open', owner: 'Ann' });
    await services.PageService.updatePage(row.id, {
      content: '[{"id":"a","type":"paragraph","children":[{"text":"Notes"}]}]',
      properties: { owner: 'Ben' },
    });
    // The row handed in still says that the owner is Ann. Writing it back whole would undo Ben.
    const saved = await operations.updateCell(row.id, 'status', 'done', [row]);
    expect(saved).toMatchObject({ status: 'done', owner: 'Ben' });
    expect(saved).not.toHaveProperty('_uiState');
    const page = await services.PageService.getPageViaApi(row.id);
    expect(page.content).toContain('Notes');
    expect(page.properties).toMatchObject({ status: 'done', owner: 'Ben' });
  });

  it('keeps each of many quick changes, from two windows at once', async () => {
    const row = await addRow();
    const other = signedIn.server.clientWith(signedIn.user.accessToken);
    const cells = Array.from({ length: 30 }, (_, index) => `cell${index}`);
    // The saves start 3 ms apart, the last at about 87 ms. Ten of them (0, 3, … 27) go through
    // updatePage and twenty through updateCell, which is given the same early row each time.
    const saves = cells.map(async (id, index) => {
      await new Promise((resolve) => setTimeout(resolve, index * 3));
      // The other window writes as any program would: through the server's own merging.
      if (index % 3 === 0) return services.PageService.updatePage(row.id, { properties: { [id]: index } });
      return operations.updateCell(row.id, id, index, [row]);
    });
    await Promise.all(saves);
    const { data } = await other.from('blocks').select('properties').eq('id', row.id).single();
    expect(data?.properties).toMatchObject(Object.fromEntries(cells.map((id, index) => [id, index])));
  });

  it('fails for a row that is gone', async () => {
    vi.spyOn(services.logger, 'error').mockImplementation(() => {});
    const row = await addRow();
    await services.PageService.deletePermanently(row.id);
    // The rows passed in still contain the deleted one, so it is the save that fails, with a
    // notice. An id that is missing from them gives undefined instead.
    await expect(operations.updateCell(row.id, 'status', 'done', [row])).rejects.toThrow('not found');
    expect(notices).toEqual(['Failed to update cell: This row was not found. Reload and try again.']);
    expect(await operations.updateCell('unknown', 'status', 'done', [row])).toBeUndefined();
  });
});
