/*
 * Shapes databases through their menus and dialogs and compares the screen with what the server
 * has stored. createTable lays down rows whose amounts count up from 1, define and setValues add
 * properties and values through the API, and the rest is done by hand on the page. Where a change
 * has to reach another window or account, a second page is opened. The shared database needs a
 * server of its own: its rows are written into a copied data folder before the start, and that
 * folder is removed after the stop.
 */
import { cp, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page, Route } from '@playwright/test';
import type { ViewRecord } from '../src/data/databases/DatabaseViewService';
import { changeDataFolder, expect, type Person, preparedData, signIn, signUp, startServer, test } from './fixtures';
import { addInDialog, cellOf, createTable, runs, storedRows, waitUntilSaved } from './testData';

/* Shaping a database on screen: properties, filters, relations, templates, files, access and automations. */

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * Options are chosen by the label that is shown, not by their value, which may be an id.
 */
const choose = (page: Page, field: string, label: string) =>
  page.getByLabel(field, { exact: true }).selectOption({ label });
/**
 * Finds rows of a table alone; the cards of a board need another locator.
 */
const shownRows = (page: Page) => page.locator('tr[data-row-id]');
const openMenu = (page: Page) => page.locator('.notion-db-ellipsis-btn').click();

/**
 * The id doubles as the name, so a property defined as "Status" is found under that word on screen
 * and in cellOf alike.
 */
const define = (
  person: Person,
  database_id: string,
  property_id: string,
  property_type: string,
  property_config = {},
) =>
  person.api('/database-schema/', {
    database_id,
    property_id,
    property_name: property_id,
    property_type,
    property_config,
  });

const setValues = (person: Person, rowId: string | undefined, properties: object) =>
  person.api(`/v1/pages/${rowId}`, { properties }, 'PUT');

test('two views keep their own filter and order', async ({ page, person }) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 3);
  // A status is stored as the id of its option, so "Done" is written as "oDone". Rows 1 and 3 are
  // done, row 2 is open.
  await define(person, id, 'Status', 'status', { options: ['Open', 'Done'].map((name) => ({ id: `o${name}`, name })) });
  for (const [index, rowId] of rowIds.entries())
    await setValues(person, rowId, { Status: index === 1 ? 'oOpen' : 'oDone' });
  await page.goto(`/files/editor/${id}`);
  await button(page, 'Add a view').click();
  await page.getByRole('radio', { name: 'Board view', exact: true }).check();
  await button(page, 'Create view').click();
  // The new view has to be the current one before the filter is set, or the filter could land in
  // the table view.
  await expect(page.getByRole('tab', { name: 'Board view' })).toHaveAttribute('aria-selected', 'true');

  await page.keyboard.press('Shift+F');
  await button(page, 'Add filter').click();
  await choose(page, 'Filter property', 'Status');
  await choose(page, 'Filter value', 'Done');
  await expect(page.getByText('1 filter rule applied')).toBeVisible();
  await page.keyboard.press('Escape');
  await button(page, 'Sort').click();
  // A new sort begins with Name, so just its direction is changed.
  await button(page, 'Add sort').click();
  await page.getByLabel('Sort direction for Name').selectOption('desc');
  await page.keyboard.press('Escape');
  const cards = page.getByRole('region', { name: 'Database', exact: true }).getByText(/^Row \d$/);
  // The filter leaves rows 1 and 3, and the descending order turns them round.
  await expect(cards).toHaveText(['Row 3', 'Row 1']);

  await page.getByRole('tab').first().click();
  await expect(shownRows(page)).toHaveText([/Row 1/, /Row 2/, /Row 3/]);
  await page.getByRole('tab', { name: 'Board view' }).click();
  // The address carries the id of the view, so the reload comes back to the board and not to the
  // first tab.
  await page.reload();
  await expect(cards).toHaveText(['Row 3', 'Row 1']);
  const { views } = await person.api<{ views: ViewRecord[] }>(`/database-views/${id}`);
  const board = views.find(({ view_type }) => view_type === 'board');
  expect(page.url()).toContain(`view=${board?.id}`);
  expect(board?.query).toMatchObject({ filter: { filters: [{ value: 'Done' }] }, sorts: [{ direction: 'desc' }] });
  expect(views.find((view) => view !== board)?.query.sorts).toEqual([]);
});

test('rows are related, rolled up and calculated with, and looking at them writes nothing', async ({
  page,
  person,
}) => {
  const { id: partsId, rowIds: partIds } = await createTable(person, 'Parts', 4);
  const { id, rowIds } = await createTable(person, 'Orders', 2);
  // The second row gets one part that is trashed later; the first keeps its links and carries the
  // sums.
  const [order, emptied] = rowIds;
  await page.goto(`/files/editor/${id}`);
  // The dialog's request for databases fails at first, so it has to offer another try. Once the
  // route is lifted, Create is pressed with nothing chosen to bring up the message, which goes
  // away with the choice.
  await page.route('**/rest/v1/live_pages*', (route) => route.fulfill({ status: 500 }));
  const parts = await addInDialog(page, 'relation', 'Parts', async () => {
    await expect(button(page, 'Try again')).toBeVisible();
    await page.unroute('**/rest/v1/live_pages*');
    await button(page, 'Create').click();
    const problem = page.getByText('Select a related database before saving this relation.');
    await expect(problem).toBeVisible();
    await choose(page, 'Related Database', 'Parts');
    await expect(problem).toHaveCount(0);
  });
  // The rollup counts the linked rows and does not add up their amounts: with Row 4 alone, whose
  // amount is 4, the cell shows 1.
  const count = await addInDialog(page, 'rollup', 'Count', async () => {
    await choose(page, 'Relation Property', 'Parts');
    await choose(page, 'Property to Rollup', 'Amount (number)');
  });
  const total = await addInDialog(page, 'formula', 'Total', async () => {
    // A formula takes a decimal point, unlike a number cell. In "0,5" the reading stops at the
    // comma, and the message names what was left over, ",5".
    await page.getByLabel('Formula Expression').fill('Amount * Count + 0,5');
    await button(page, 'Create').click();
    await expect(page.getByRole('alert')).toHaveText(/^",5" was not understood/);
    await page.getByLabel('Formula Expression').fill('Amount * Count + 0.5');
  });
  // Taken before the first link is made. The times and editors compared further down must be the
  // same after linking, sorting and unlinking, so none of this counts as an edit of the row.
  const before = await storedRows(person, id);

  for (const [row, name] of [
    [emptied, 'Row 4'],
    [order, 'Row 1'],
    [order, 'Row 3'],
  ] as const) {
    await cellOf(page, row, parts).hover();
    await cellOf(page, row, parts).getByTitle('Add relation').click();
    await page.getByLabel('Search pages').fill(name);
    // Waits until the search has narrowed the list to one, since an earlier click could link
    // another row.
    await expect(page.getByRole('dialog').getByRole('button', { name: /^Row/ })).toHaveCount(1);
    await page.getByRole('dialog').getByRole('button', { name: /^Row/ }).click();
    await expect(page.getByRole('dialog')).toHaveCount(0);
  }
  await expect(cellOf(page, emptied, count)).toHaveText('1');
  // The link to Row 4 is not removed by hand; trashing the page is enough to empty the cell and
  // bring the count to 0.
  await person.api(`/v1/pages/${partIds[3]}`, undefined, 'DELETE');
  await expect(cellOf(page, emptied, parts)).toContainText('No relations');
  await expect(cellOf(page, emptied, count)).toHaveText('0');
  // The latest link comes first. The names follow each other without a space because the text of
  // neighbouring elements is joined.
  await expect(cellOf(page, order, parts)).toHaveText(/^Row 3Row 1(\+1 more)?$/);
  await cellOf(page, order, parts).hover();
  await cellOf(page, order, parts).getByTitle('Add relation').click();
  await choose(page, 'Sort pages', 'Title A-Z');
  await expect(cellOf(page, order, parts)).toContainText('Row 1Row 3');
  const unlinked = page.getByRole('dialog').getByRole('button', { name: /^Row 2/ });
  await expect(unlinked).toBeVisible();
  // Without a connection the link to Row 2 fails with a message in the dialog. It must leave no
  // trace: after the reload the count is still 2.
  await page.context().setOffline(true);
  await unlinked.click();
  await expect(page.getByRole('dialog').getByRole('alert')).toContainText(/connection/);
  await page.context().setOffline(false);
  await page.reload();
  await expect(cellOf(page, order, count)).toHaveText('2');
  // Amount 1 times 2 linked parts plus 0.5 is 2.5. With one part removed it is 1.5, and with the
  // amount set to 7 it is 7.5.
  await expect(cellOf(page, order, total)).toHaveText('2.5');
  await button(page, 'Remove relation to Row 3').click();
  await expect(cellOf(page, order, parts)).toHaveText('Row 1');
  await expect(cellOf(page, order, total)).toHaveText('1.5');
  const times = (rows: typeof before) => rows.map(({ updated_at, last_edited_by }) => [updated_at, last_edited_by]);
  expect(times(await storedRows(person, id))).toEqual(times(before));

  await cellOf(page, order, 'amount').click();
  await page.getByRole('spinbutton').fill('7');
  await page.keyboard.press('Tab');
  // Tab ends the entry of the amount and goes on to the relation cell, where its button takes the
  // focus.
  await expect(cellOf(page, order, parts).getByTitle('Add relation')).toBeFocused();
  await expect(cellOf(page, order, total)).toHaveText('7.5');
  await waitUntilSaved(page);
  await cellOf(page, order, parts).getByRole('link', { name: 'Row 1' }).click();
  await expect(page).toHaveURL(`/files/editor/${partIds[0]}`);
  await page.goto(`/files/editor/${order}`);
  const panel = page.getByRole('region', { name: 'Database row properties' });
  await panel.getByRole('button', { name: /^Properties/ }).click();
  await expect(panel).toContainText(/Parts\s*Row 1\s*Count\s*1\s*Total\s*7\.5/);

  await page.getByRole('button', { name: 'Add property', description: 'Add database row property' }).click();
  await page.getByLabel('Property name', { exact: true }).fill('Large');
  await page.getByLabel('Property type', { exact: true }).click();
  await page.getByRole('option', { name: 'Formula' }).click();
  await button(page, 'Create property').click();
  // A formula may use another one: Total is 7.5 and Amount is 7, so the comparison is true.
  await page.getByLabel('Formula Expression').fill('"Total" > "Amount"');
  await button(page, 'Create').click();
  await expect(panel).toContainText(/Large\s*true/);

  // The property keeps its id "amount" under the new name, and the formula written with "Amount"
  // goes on working. The copied row shows it: 7 times 1 plus 0.5 is 7.5, so the copy has taken its
  // relation along too.
  await person.api(`/database-schema/${id}/amount`, { property_name: 'Unit count' }, 'PUT');
  await page.goto(`/files/editor/${id}`);
  await cellOf(page, order, 'title').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Duplicate Row 1 page' }).click();
  await expect(shownRows(page).nth(2).locator(`[data-property-id="${total}"]`)).toHaveText('7.5');

  await page.getByRole('columnheader', { name: 'Unit count', exact: true }).hover();
  await button(page, 'Open column actions for Unit count').click();
  await page.getByRole('menuitem', { name: 'Delete property' }).click();
  // Both formulas use the amount, so both are named. The question is left unanswered, and the
  // column stays.
  await expect(page.getByRole('alertdialog')).toContainText(
    'will be missing in the formula "Total" and the formula "Large".',
  );

  await page.goto(`/files/editor/${partsId}`);
  await page.locator('.page-menu-bar').getByRole('button', { name: 'More options' }).click();
  await page.getByRole('menuitem', { name: 'Move to Trash' }).click();
  // The warning follows the chain: the relation points to Parts, the rollup counts over the
  // relation, and the formula uses the rollup.
  await expect(page.getByRole('alertdialog')).toContainText(
    'the relation "Parts" of "Orders", the rollup "Count" of "Orders", the formula "Total" of "Orders"',
  );
  await page.getByRole('alertdialog').getByRole('button', { name: 'Move to Trash' }).click();
  await expect(page.getByText('Moved "Parts" to trash.')).toBeVisible();
  await page.goto(`/files/editor/${id}`);
  for (const column of [parts, count, total])
    await expect(cellOf(page, order, column)).toContainText('Database deleted');
});

test('a row becomes the default template, and a color rule marks its copies', async ({ page, person }) => {
  const { id, rowIds } = await createTable(person, 'Bills', 2);
  await page.goto(`/files/editor/${id}`);
  await cellOf(page, rowIds[1], 'title').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Save as template', description: 'Save Row 2 as template' }).click();
  await expect(page.getByText('Template created successfully')).toBeVisible();
  // The entry for "Row 2" is awaited first, so the gallery is opened when the page already knows
  // the template.
  const openGallery = async () => {
    await button(page, 'Open new page menu').first().click();
    await expect(page.getByRole('menuitem', { name: 'Row 2', description: 'Use Row 2 template' })).toBeVisible();
    await page.getByRole('menuitem', { name: 'Manage templates', description: 'Manage database templates' }).click();
  };
  await openGallery();
  await page
    .getByRole('article')
    .getByRole('button', { name: /default/i })
    .click();
  await expect(page.getByText('Default template updated')).toBeVisible();
  await page.keyboard.press('Escape');
  await openGallery();
  await expect(page.getByRole('dialog').locator(':focus')).toHaveCount(1);
  await page.keyboard.press('Escape');

  // The name is typed before the server has answered.
  const request = new Promise<Route>((resolve) => void page.route('**/v1/blocks', resolve, { times: 1 }));
  // Only the first request for a new block is held back. It goes on after the name has been typed,
  // and the name still has to reach the stored row.
  await button(page, 'New page').last().click();
  await page.keyboard.type('Rent');
  await page.keyboard.press('Enter');
  await (await request).continue();
  // The new row is the third, at index 2, so the template is not counted among the rows. Its
  // amount 2 comes from the template, its title from the keyboard.
  await expect
    .poll(async () => (await storedRows(person, id))[2]?.properties)
    .toMatchObject({ title: runs('Rent'), amount: 2 });

  await openMenu(page);
  await button(page, 'Add color rule').click();
  await choose(page, 'Color rule property 1', 'Amount');
  await choose(page, 'Color rule condition 1', 'Greater than');
  // The amounts are 1, 2 and 2, so a limit of 1.5 parts Row 1 from Row 2 and its copy.
  await page.getByLabel('Color rule value 1').pressSequentially('1.5');
  await expect(page.locator('tr.notion-db-color-rule-row-blue')).toHaveText([/Row 2/, /Rent/]);
  await page.keyboard.press('Escape');

  await button(page, 'Open new page menu').first().click();
  await page.getByRole('menuitem', { name: 'Create empty page' }).click();
  await page.keyboard.type('Water');
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await storedRows(person, id))[3]?.properties.title).toEqual(runs('Water'));
  // Missing and null are taken alike here; what matters is that the empty page does not have the
  // template's 2.
  expect((await storedRows(person, id))[3]?.properties.amount ?? null).toBeNull();

  // A chart shows no rows, so the new one opens beside it, by then with the name of its template.
  await page.getByRole('button', { name: 'Add a view' }).click();
  await page.getByRole('radio', { name: 'Chart view', exact: true }).check();
  await page.getByRole('button', { name: 'Create view' }).click();
  await expect(page.getByRole('tab', { name: /Chart/, selected: true })).toBeVisible();
  await button(page, 'New page').first().click();
  // Seven letters at 150 ms each draw the typing out to about a second, so that saving can fall in
  // between. The title must become "Heating" alone, with nothing left of the template's "Row 2".
  await page.keyboard.type('Heating', { delay: 150 });
  await expect
    .poll(async () => (await storedRows(person, id))[4]?.properties)
    .toMatchObject({ title: runs('Heating'), amount: 2 });
});

test('rows that the access hid come back when it is relaxed, also in another window', async ({ page, person }) => {
  const { id } = await createTable(person, 'Plans', 2);
  // The restriction hides both rows, even from the person who made the table.
  const metadata = { database_access: { access_level: 'restricted' } };
  await person.api(`/v1/pages/${id}`, { properties: { metadata } }, 'PUT');
  const other = await page.context().newPage();
  for (const view of [page, other]) {
    await view.goto(`/files/editor/${id}`);
    await expect(view.getByText('No accessible pages')).toBeVisible();
  }
  await openMenu(page);
  // Changed in one window; the other is not reloaded and has to show the rows by itself.
  await choose(page, 'Database access', 'Workspace');
  for (const view of [page, other]) await expect(shownRows(view)).toHaveCount(2);
});

test('a CSV file is merged with fresh unique ids and exported whole; a broken one names its line', async ({
  page,
  person,
}) => {
  const { id } = await createTable(person, 'Stock', 0);
  await define(person, id, 'Key', 'unique_id', { prefix: 'S-' });
  await define(person, id, 'Owner', 'people');
  await page.goto(`/files/editor/${id}`);
  await openMenu(page);
  const merge = async (lines: string[]) => {
    // Listening starts before the click, or the chooser could open unnoticed.
    const chooser = page.waitForEvent('filechooser');
    await button(page, 'Merge with CSV').click();
    const buffer = Buffer.from(['Name;Amount;Owner', ...lines].join('\n'));
    await (await chooser).setFiles({ name: 'stock.csv', mimeType: 'text/csv', buffer });
  };
  await merge(['Nail;1;', 'Screw;2;3;4']);
  await expect(page.getByText('Failed to merge CSV: Too many fields in line 3')).toBeVisible();
  // The email in the Owner column is resolved to the account, so the stored value holds the
  // person's id.
  await merge(Array.from({ length: 150 }, (_, index) => `Item ${index + 1};${index};${person.email}`));
  await expect(page.getByText('Merged 150 rows from CSV')).toBeVisible();
  await expect(shownRows(page).first()).toContainText('S-1');
  expect((await storedRows(person, id))[0]?.properties?.Owner).toMatchObject([{ id: person.id }]);
  await page.keyboard.press('Escape');
  await expect(button(page, 'Merge with CSV')).toBeHidden();

  await openMenu(page);
  const download = page.waitForEvent('download');
  await button(page, 'Export CSV').click();
  // The first line is the header. A line without a name or a key would come out as "null", and a
  // surplus empty line would add an entry, so the comparison also proves that there are exactly
  // 150 rows in their order.
  const lines = (await readFile(await (await download).path(), 'utf8')).split('\r\n').slice(1);
  const exported = lines.map((line) => `${/^Item \d+/.exec(line)} ${/S-\d+/.exec(line)}`);
  expect(exported).toEqual(Array.from({ length: 150 }, (_, index) => `Item ${index + 1} S-${index + 1}`));
});

test('undo with the focus on a table leaves the name of its database alone', async ({ page, person }) => {
  const { id } = await createTable(person, 'Stock', 1);
  await page.goto(`/files/editor/${id}`);
  const title = page.getByLabel('Page title');
  await title.press('End');
  await page.keyboard.type(' of nails');
  await page.locator('th').first().hover();
  await page.getByLabel('Select all rows').check();
  await expect(shownRows(page).first().getByRole('checkbox')).toBeChecked();
  // The focus is on the table by now, so the undo must not reach back to the words typed into the
  // title.
  await page.keyboard.press('Control+z');
  await expect(title).toHaveValue('Stock of nails');
});

/** Only a database without an owner shows to two accounts, and no user can create one: it is put into the data folder. */
async function folderWithSharedDatabase(): Promise<string> {
  // A copy of its own, so that the prepared folder stays as it is. The rows go in before a server
  // uses the folder, and the caller has to delete it.
  const dataDir = await mkdtemp(join(tmpdir(), 'journey-shared-'));
  await cp(preparedData(), dataDir, { recursive: true });
  await changeDataFolder(
    dataDir,
    `insert into talvo_mindra.blocks (id, type, database_id, parent_id, properties) values
    ('team', 'database', null, null, '{"title": "Team", "_needsSetup": false}'),
    ('budget', 'database_row', 'team', 'team', '{"title": "Budget"}'),
    ('party', 'database_row', 'team', 'team', '{"title": "Party"}')`,
  );
  return dataDir;
}

test('a shared database is restricted by people, and an automation edits a row', async ({ browser }) => {
  // Triples the time limit, as a server is started, two accounts are made and an automation has to
  // run.
  test.slow();
  const dataDir = await folderWithSharedDatabase();
  const server = await startServer(dataDir);
  // Pages made by the browser itself have separate contexts, so Anna and Ben can be signed in side
  // by side.
  const [page, bensPage] = [
    await browser.newPage({ baseURL: server.address }),
    await browser.newPage({ baseURL: server.address }),
  ];
  try {
    const [anna, ben] = [await signUp(server.address, 'anna'), await signUp(server.address, 'ben')];
    // The inserted rows bring no property definitions with them, so even the title is defined
    // here.
    for (const [id, type] of Object.entries({ title: 'title', Owner: 'people', Note: 'text', Seen: 'checkbox' })) {
      await define(anna, 'team', id, type);
    }
    await setValues(anna, 'budget', { Owner: [{ id: anna.id, name: 'Anna' }] });
    await setValues(anna, 'party', { Owner: [{ id: ben.id, name: 'Ben' }] });
    await signIn(page, anna);
    await page.goto('/files/editor/team');
    // Going to the dashboard and back leaves an entry ahead in the history, which goForward needs
    // further down.
    await page.getByRole('link', { name: 'Dashboard' }).click();
    await page.goBack();
    await openMenu(page);
    await choose(page, 'Database access', 'Restricted by People property');
    await expect(page.getByRole('checkbox', { name: 'People property access' })).toBeChecked();
    await expect(shownRows(page)).toHaveText([/Budget/]);

    await button(page, 'Automations').click();
    await choose(page, 'Automation status', 'Active');
    await choose(page, 'Action type', 'Edit pages');
    // Anna sees Budget alone, so the count is 1 although the database has two rows.
    await expect(page.getByText('Changes every page of this database: 1 at present.')).toBeVisible();
    await choose(page, 'Action type', 'Edit property');
    await choose(page, 'Trigger type', 'Property edited');
    await choose(page, 'Trigger property', 'Note');
    await choose(page, 'Action property', 'Seen');
    await choose(page, 'Action value', 'Checked');
    // The automation is not saved yet, so Escape and the copying of the view both have to ask
    // first. Going forward to the dashboard and back must not lose the draft either: it is saved
    // right after the menu is opened again.
    await page.keyboard.press('Escape');
    await button(page, 'Keep editing').click();
    await button(page, 'Duplicate view').click();
    await button(page, 'Keep editing').click();
    await page.goForward();
    await expect(page).toHaveURL(/dashboard/);
    await page.goBack();
    await openMenu(page);
    await button(page, 'Save automation').click();
    await expect(page.getByText('No runs yet.')).toBeVisible();
    await page.keyboard.press('Escape');
    await cellOf(page, 'budget', 'Note').getByRole('textbox').fill('Approved');
    await page.keyboard.press('Enter');
    // The box is ticked by the automation after the note was edited, not by hand, so it gets up to
    // 30 seconds.
    await expect(cellOf(page, 'budget', 'Seen').getByRole('checkbox')).toBeChecked({ timeout: 30_000 });
    await openMenu(page);
    await button(page, 'Automations').click();
    await expect(page.getByRole('region', { name: 'Automation run history' })).toContainText(
      /succeeded.*1 actions applied/,
    );

    // Paused elsewhere while it is renamed here.
    const stored = async () =>
      (await anna.api<{ automations: { id: string }[] }>('/database-automations/team')).automations;
    for (const { id } of await stored()) {
      await anna.api(`/database-automations/automation/${id}`, { status: 'paused' }, 'PUT');
    }
    // Just the name is changed here, so saving must not write back the "Active" that this window
    // had before.
    await page.getByLabel('Automation name').fill('Mark as seen');
    await button(page, 'Save automation').click();
    await expect(page.getByRole('combobox', { name: 'Automation status' })).toContainText('Paused');
    await expect.poll(stored).toMatchObject([{ name: 'Mark as seen', status: 'paused', execution_enabled: false }]);

    // Deleted elsewhere while it is changed here.
    await choose(page, 'Trigger match', 'All triggers');
    for (const { id } of await stored()) await anna.api(`/database-automations/automation/${id}`, undefined, 'DELETE');
    // The first save fails because the automation is gone. The draft stays, and the second save
    // makes a new one that has both the name and the changed match.
    await button(page, 'Save automation').click();
    await expect(page.getByText(/Could not save automation/)).toBeVisible();
    await button(page, 'Save automation').click();
    await expect.poll(stored).toMatchObject([{ name: 'Mark as seen', trigger_match: 'all' }]);

    await signIn(bensPage, ben);
    await bensPage.goto('/files/editor/team');
    await expect(shownRows(bensPage)).toHaveText([/Party/]);
    // Anna's row is not merely left out of Ben's table: asking for it by its id gives 404, as if
    // it did not exist.
    await expect(ben.api('/v1/pages/budget')).rejects.toThrow('404');
  } finally {
    // The order matters: the pages are closed before their server stops, and the folder is deleted
    // once the server no longer uses it. This also happens when a check above fails.
    await Promise.all([page.close(), bensPage.close()]);
    await server.stop();
    await rm(dataDir, { recursive: true, force: true });
  }
});
