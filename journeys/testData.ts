/*
 * Prepares pages and databases through the API, reads rows back, and offers steps in the window
 * that several journeys need. The API helpers return ids, with which a caller opens a page or
 * finds a cell. Waiting for a save relies on the app's own question before closing: as long as it
 * would ask, something is unsaved.
 */
import type { Page } from '@playwright/test';
import type { DatabaseRow } from '../src/shared/databaseTypes';
import type { JsonRecord, PageRecord } from '../src/shared/records';
import { expect, type Person } from './fixtures';

export const runs = (text: string) => [{ type: 'text', text: { content: text }, plain_text: text }];

export async function createPage(person: Person, title: string, lines: readonly string[], more: JsonRecord = {}) {
  // One paragraph for each line, so `['']` gives a page with one empty paragraph. The content is
  // sent as a JSON string, and `more` comes last and can replace any of these fields.
  const blocks = lines.map((text) => ({ id: crypto.randomUUID(), type: 'paragraph', children: [{ text }] }));
  const fields = { title, type: 'page', content: JSON.stringify(blocks), ...more };
  return (await person.api<PageRecord>('/v1/pages', fields)).id;
}

const COLUMNS = [
  ['title', 'Name', 'title'],
  ['note', 'Note', 'text'],
  ['due', 'Date', 'date'],
  ['amount', 'Amount', 'number'],
] as const;

/** A database with the columns above, and rows named "Row 1", "Row 2" and so on. */
export async function createTable(person: Person, title: string, rowCount: number, more: JsonRecord = {}) {
  // A `properties` in `more` replaces the whole object here, including `_needsSetup`.
  const fields = { title, type: 'database', properties: { _needsSetup: false }, ...more };
  const { id } = await person.api<PageRecord>('/v1/pages', fields);
  // The columns are added one after the other, with positions from 0: "Name" gets 0 and "Amount"
  // 3.
  for (const [property_position, [property_id, property_name, property_type]] of COLUMNS.entries()) {
    const property = { property_id, property_name, property_type, property_position, property_config: {} };
    await person.api('/database-schema/', { database_id: id, ...property });
  }
  // The ids are made here, so `rowIds` keeps its order whichever request finishes first. With
  // three rows, `rowIds[0]` is "Row 1" with position and amount 1, and `rowIds[2]` is "Row 3" with
  // 3. Note and date stay unset.
  const rowIds = Array.from({ length: rowCount }, () => crypto.randomUUID());
  await Promise.all(
    rowIds.map((rowId, index) =>
      person.api('/v1/blocks', {
        id: rowId,
        type: 'database_row',
        database_id: id,
        position: index + 1,
        properties: { title: runs(`Row ${index + 1}`), amount: index + 1 },
      }),
    ),
  );
  return { id, rowIds };
}

export async function storedRows(person: Person, databaseId: string): Promise<DatabaseRow[]> {
  // Asks for at most 500 rows, so a larger table would not come back whole.
  const query = { scope: 'database', databaseId, limit: 500 };
  return (await person.api<{ rows: DatabaseRow[] }>('/v1/database-query', query)).rows;
}

/**
 * Takes undefined so that `rowIds[0]` can be passed as it is. No cell is found then.
 */
export const cellOf = (page: Page, rowId: string | undefined, propertyId: string) =>
  page.locator(`tr[data-row-id="${rowId}"] td[data-property-id="${propertyId}"]`);

/** Adds a property through the dialog and returns its id. */
export async function addInDialog(page: Page, type: string, name: string, configure = async () => {}): Promise<string> {
  const button = (text: string) => page.getByRole('button', { name: text, exact: true });
  await button('Show or hide database properties').click();
  await button('New property').click();
  await page.getByLabel('Property Name').fill(name);
  await page.getByLabel('Property Type').selectOption(type);
  // Runs once the type is chosen and before the property is created, so that a caller can fill in
  // what this type needs.
  await configure();
  await button('Create').click();
  const header = page.getByRole('columnheader').filter({ has: page.getByText(name, { exact: true }) });
  // Waits until the new column is in the table, so the property is there when the id is returned.
  return (await header.getAttribute('data-property-id')) ?? '';
}

/** A page of any browser's driver. */
interface Evaluating {
  evaluate(ask: () => boolean): Promise<boolean>;
}

/** Whether the browser would ask before closing the window. */
export const asksBeforeLeaving = (page: Evaluating): Promise<boolean> =>
  page.evaluate(() => !window.dispatchEvent(new Event('beforeunload', { cancelable: true })));

export async function waitUntilSaved(page: Evaluating): Promise<void> {
  // `dispatchEvent` gives false when a listener prevents the event, so `asksBeforeLeaving` is true
  // while something is unsaved. This polls until it turns false, and fails after 30 seconds.
  await expect.poll(() => asksBeforeLeaving(page), { message: 'everything is saved', timeout: 30_000 }).toBe(false);
}
