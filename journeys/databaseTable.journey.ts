/*
 * Browser tests that work a table by mouse, keyboard and touch, then compare what the page shows
 * with what the server hands back. The helpers build on one another: a column's shown name leads
 * to its header, the header to a property id, and the id to the cell that gets typed into. Most
 * databases are seeded over the API, so that titles, amounts and order are known before the page
 * opens. Stored state arrives later than the screen changes, so many checks poll the server, and a
 * reload waits for such a poll where it depends on one. The last two tests use a fixture of their
 * own that adds a second account and takes the database away again afterwards.
 */
import type { Locator, Page } from '@playwright/test';
import type { ViewRecord } from '../src/data/databases/DatabaseViewService';
import { extractTextFromRichText } from '../src/database/engine/values/text';
import { findOption, getPropertyOptions } from '../src/database/engine/values/values';
import type { DatabaseRow, SchemaProperty } from '../src/shared/databaseTypes';
import type { JsonRecord, PageRecord } from '../src/shared/records';
import { changeDataFolder, expect, type Person, signIn, test } from './fixtures';
import { waitUntilSaved } from './testData';

/* What people do in a database's table, and what is stored of it. */

const header = (page: Page, name: string) =>
  page.getByRole('columnheader').filter({ has: page.getByText(name, { exact: true }) });
/**
 * The title is matched as part of the row's text, in any letter case. A title that also turns up
 * in another row would match both, and an action on the locator would then fail, so test data
 * needs titles that are not contained in other rows.
 */
const line = (page: Page, title: string) => page.getByRole('row').filter({ hasText: title });

/**
 * The id is read from the header at the moment of the call and built into the locator, so the
 * column has to be on the page by then. The cell itself is looked up anew at each use, which lets
 * a test hold on to it through edits and redraws.
 */
async function cell(page: Page, title: string, column: string) {
  const id = await header(page, column).getAttribute('data-property-id');
  return line(page, title).locator(`td[data-property-id="${id}"]`);
}

/**
 * The name does double duty: it is the kind of property chosen in the dialog and the header
 * expected afterwards. This works as long as a new column is called after its kind, as with
 * Number, Select, Date and Checkbox here.
 */
async function addProperty(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Add a property' }).click();
  await page.getByRole('dialog', { name: 'Add database property' }).getByText(name, { exact: true }).first().click();
  await expect(header(page, name)).toBeVisible();
  // Its name could be written now.
  await page.getByRole('textbox', { name: 'Property name' }).press('Enter');
}

/**
 * Enter ends the name, and the wait for the row lets the caller address its cells by title right
 * away. What the server has stored by then is not checked here.
 */
async function addRow(page: Page, title: string): Promise<void> {
  await page.getByRole('button', { name: 'New page', exact: true }).last().click();
  await page.getByRole('textbox', { name: 'Name' }).fill(title);
  await page.keyboard.press('Enter');
  await expect(line(page, title)).toBeVisible();
}

/**
 * Selecting the old content first makes the text replace it: Food starts with the amount 1, and
 * typing 250 behind it would leave 1250. Enter ends the edit. The function returns without waiting
 * for the save, which the offline and slow connection tests need.
 */
async function write(page: Page, title: string, column: string, text: string): Promise<void> {
  await (await cell(page, title, column)).click();
  await page.keyboard.press('Control+a');
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

/**
 * The query carries no sort or filter, so a view's settings are not part of the request. Tests
 * compare the result by position and by length, and the limit of 50 is far above the handful of
 * rows they make.
 */
const storedRows = async (person: Person, databaseId: string): Promise<DatabaseRow[]> => {
  const query = { scope: 'database', databaseId, limit: 50 };
  return (await person.api<{ rows: DatabaseRow[] }>('/v1/database-query', query)).rows;
};
/**
 * The first view stands for the database, as these tests work with a single one. While no view is
 * stored yet there is no first entry, which is why callers reach into it with a question mark and
 * poll.
 */
const storedView = async (person: Person, databaseId: string) =>
  (await person.api<{ views: ViewRecord[] }>(`/database-views/${databaseId}`)).views[0];

/**
 * The keys become property ids, the values the names in the headers, and the order of the entries
 * the order of the columns. Tests use the ids literally, as in properties.amount, so renaming a
 * key here means changing them too.
 */
const SCHEMA = { title: 'Name', amount: 'Amount', note: 'Note' };
/**
 * Keyed by the same ids as the names above. An id added there needs its type here, or the schema
 * request goes out without one.
 */
const TYPES: JsonRecord = { title: 'title', amount: 'number', note: 'text' };

/** A finished database with one row for each title. */
async function makeDatabase(person: Person, titles: readonly string[]): Promise<string> {
  const { id } = await person.api<PageRecord>('/v1/pages', {
    title: 'Budget',
    type: 'database',
    properties: { _needsSetup: false },
  });
  // The outer entries call adds a running number to each id and name pair: title gets position 0,
  // amount 1 and note 2. The requests are awaited one by one, so the properties are also created
  // in that order.
  for (const [index, [property_id, property_name]] of Object.entries(SCHEMA).entries()) {
    const property = { property_id, property_name, property_type: TYPES[property_id], property_position: index };
    await person.api('/database-schema/', { database_id: id, property_config: {}, ...property });
  }
  // The index shapes the data the tests count on: for Rent, Food and Books the positions are 10,
  // 20 and 30 and the amounts 0, 1 and 2. The note is the same everywhere, so grouping by it gives
  // one group. The property called kept has no column in the schema, which shows later whether an
  // edit leaves unknown values alone.
  for (const [index, title] of titles.entries()) {
    const run = { type: 'text', text: { content: title }, plain_text: title };
    await person.api('/v1/blocks', {
      id: crypto.randomUUID(),
      type: 'database_row',
      database_id: id,
      parent_id: id,
      position: (index + 1) * 10,
      content: [{ id: 'a', type: 'paragraph', children: [{ text: `About ${title}` }] }],
      properties: { title: [run], amount: index, note: 'first', kept: 'by nobody here' },
    });
  }
  return id;
}

test('a table is built in a page, filled, summed up and found again', async ({ page, person }) => {
  const { id: pageId } = await person.api<PageRecord>('/v1/pages', { title: 'Spring', type: 'page' });
  await page.goto(`/files/editor/${pageId}`);
  await page.locator('[data-rich-text-display]').first().click();
  await page.keyboard.type('/database');
  await expect(page.getByRole('option', { name: /Database - Inline/ })).toBeVisible();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('tab', { name: 'Table' })).toBeVisible();
  await expect(page.getByRole('columnheader').locator('[data-name]')).toHaveText(['Name', 'Status']);

  // The row is made step by step instead of with addRow, because Tab has to be pressed where
  // addRow presses Enter: it should lead on to the row's next cell.
  await page.getByRole('button', { name: 'New page', exact: true }).last().click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Seeds');
  await page.keyboard.press('Tab');
  await expect((await cell(page, 'Seeds', 'Status')).getByRole('button').first()).toBeFocused();
  await page.keyboard.press('Escape');
  // Two more Tabs pass from the Status cell to the button for a new row. The list of names checked
  // after that must hold exactly one entry, so walking through the row has not begun another.
  for (let step = 0; step < 2; step += 1) await page.keyboard.press('Tab');
  await expect(page.getByRole('button', { name: 'New page', exact: true }).last()).toBeFocused();
  await expect(page.locator('.title-cell-name')).toHaveText(['Seeds']);
  await addProperty(page, 'Number');
  await addProperty(page, 'Select');
  await addRow(page, 'Soil');
  await write(page, 'Seeds', 'Number', '12');
  await write(page, 'Soil', 'Number', '30');

  await (await cell(page, 'Seeds', 'Select')).getByRole('button').first().click();
  await page.getByRole('button', { name: 'Create option' }).click();
  await page.keyboard.type('Urgent');
  await page.keyboard.press('Enter');
  await expect(await cell(page, 'Seeds', 'Select')).toContainText('Urgent');
  await page.keyboard.press('Escape');
  // The second row picks the option that the first one created. Both values must therefore lead to
  // the same option when they are looked up in the stored schema further down.
  await (await cell(page, 'Soil', 'Select')).getByRole('button').first().click();
  await page.getByRole('option', { name: 'Urgent' }).click();
  await expect(await cell(page, 'Soil', 'Select')).toContainText('Urgent');
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'Add calculation for Number' }).click();
  await page.getByRole('menuitemradio', { name: 'Sum Number' }).click();
  const edge = await page.getByRole('separator', { name: 'Resize Status column' }).boundingBox();
  if (!edge) throw new Error('The column has no edge.');
  // The pointer takes hold 4 pixels into the separator and goes from there to 54, a drag of 50.
  // The expected width of 210 thus fits a column that was 160 wide. The move is split into steps
  // so that the page sees the pointer travelling.
  await page.mouse.move(edge.x + 4, edge.y + 8);
  await page.mouse.down();
  await page.mouse.move(edge.x + 54, edge.y + 8, { steps: 4 });
  await page.mouse.up();
  const widened = await header(page, 'Status').evaluate((element) => element.getBoundingClientRect().width);
  // With 0 digits the comparison allows less than half a pixel of difference, enough for a
  // fractional layout width.
  expect(widened).toBeCloseTo(210, 0);

  // The database was made through the editor, so its id is not known to the test and is looked up.
  // Taking the first entry relies on the account having just this one database.
  const databaseId = (await person.api<PageRecord[]>('/v1/pages?types=database'))[0]?.id ?? '';
  // The width has to be stored before the reload, or the reload could overtake the save and the
  // check after it would say nothing about what is kept.
  await expect.poll(async () => (await storedView(person, databaseId))?.format.column_widths).toEqual({ status: 210 });
  await page.reload();
  // The sum is 12 for Seeds plus 30 for Soil. That it is there after the reload shows that the
  // choice of calculation was stored with the table.
  await expect(page.getByRole('button', { name: 'Change calculation for Number' })).toHaveText(/Sum\s*42/);
  await expect(await cell(page, 'Soil', 'Select')).toContainText('Urgent');
  await expect(header(page, 'Status')).toHaveCSS('width', '210px');

  const rows = await storedRows(person, databaseId);
  // Columns added on the page get ids the test cannot know beforehand, unlike those of
  // makeDatabase, so they are read back from the headers.
  const numberId = (await header(page, 'Number').getAttribute('data-property-id')) ?? '';
  const selectId = (await header(page, 'Select').getAttribute('data-property-id')) ?? '';
  expect(rows.map(({ properties }) => properties[numberId])).toEqual([12, 30]);
  // The value names the option: by its id, or by its name when it was made with the value.
  const { schemas } = await person.api<{ schemas: SchemaProperty[] }>(`/database-schema/${databaseId}`);
  const select = schemas.find(({ property_id }) => property_id === selectId);
  const chosen = rows.map(
    ({ properties }) => findOption(select ? getPropertyOptions(select) : [], properties[selectId])?.name,
  );
  expect(chosen).toEqual(['Urgent', 'Urgent']);
  // The inline database must hang below the page in which the command was typed, not stand on its
  // own.
  const { parent_id } = await person.api<PageRecord>(`/v1/pages/${databaseId}`);
  expect(parent_id).toBe(pageId);
});

test('a change made offline is marked with its reason and kept, and the next one is stored', async ({
  page,
  person,
  context,
}) => {
  const databaseId = await makeDatabase(person, ['Rent', 'Food']);
  await page.goto(`/files/editor/${databaseId}`);
  await expect(line(page, 'Rent')).toBeVisible();
  const amount = await cell(page, 'Food', 'Amount');
  // The connection is cut after the table has loaded, so that the edit fails and not the opening
  // of the page.
  await context.setOffline(true);
  await write(page, 'Food', 'Amount', '250');
  await expect(amount).toHaveClass(/is-save-failed/);
  await expect(amount).toHaveAttribute('title', 'Offline');
  await expect(amount).toContainText('250');
  await expect(amount.getByRole('button', { name: 'Not saved: Offline. Save "250" again' })).toBeVisible();

  await context.setOffline(false);
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  // The second value differs from the first, 260 after 250, so the stored number tells which of
  // the two edits arrived.
  await write(page, 'Food', 'Amount', '260');
  await expect(amount).not.toHaveClass(/is-save-failed|is-pending-save/);
  await expect(amount).toContainText('260');
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  // The cell already shows 260, so the next check would pass at once. The pause gives a reload of
  // the data set off by the focus event time to put an older value back, if it did.
  await page.waitForTimeout(500);
  await expect(amount).toContainText('260');
  const [rent, food] = await storedRows(person, databaseId);
  // Food keeps its note and the property without a column, so saving the amount has not replaced
  // the row's other values. Rent keeps 0, the amount it was made with.
  expect(food?.properties).toMatchObject({ amount: 260, note: 'first', kept: 'by nobody here' });
  expect(rent?.properties).toMatchObject({ amount: 0, note: 'first' });
});

test.describe('in German', () => {
  test.use({ locale: 'de-DE' });

  test('a point in a typed number parts thousands, and a number that is gone on with or copied stays what it was', async ({
    page,
    person,
    context,
  }) => {
    await context.grantPermissions(['clipboard-read', 'clipboard-write']);
    const id = await makeDatabase(person, ['Rent', 'Tea']);
    await page.goto(`/files/editor/${id}`);
    // In German the point parts thousands and the comma begins the decimals: 1.250 is stored as
    // 1250, and 12,3456 has four decimals.
    await write(page, 'Rent', 'Amount', '1.250');
    await write(page, 'Tea', 'Amount', '12,3456');
    await (await cell(page, 'Tea', 'Amount')).click();
    // The editor must open with the number in full. Had it been shortened for display, the
    // Backspace that follows would cut a different digit; as it is, taking away the 6 leaves
    // 12,345, stored as 12.345.
    await expect(page.getByRole('spinbutton')).toHaveValue('12,3456');
    await page.keyboard.press('End');
    await page.keyboard.press('Backspace');
    await page.keyboard.press('Enter');
    const amounts = async () => (await storedRows(person, id)).map(({ properties }) => properties.amount);
    await expect.poll(amounts).toEqual([1250, 12.345]);
    // Finds the button that a cell shows while nobody edits it. It is focused and not clicked, so
    // that copy and paste act on the cell as a whole and not on text inside an open editor.
    const resting = async (name: string) => (await cell(page, name, 'Amount')).getByRole('button').first();
    await (await resting('Tea')).focus();
    await page.keyboard.press('Control+c');
    await (await resting('Rent')).focus();
    await page.keyboard.press('Control+v');
    await page.keyboard.press('Enter');
    // The copied number has to come through as 12.345. Pasted as text with a point and read the
    // German way, it would become 12345.
    await expect.poll(amounts).toEqual([12.345, 12.345]);
  });
});

test.describe('in Tokyo', () => {
  test.use({ timezoneId: 'Asia/Tokyo' });

  // Midnight of May 9 in Tokyo is still May 8 in New York, so a day stored as a moment in time
  // would slip by one. The test sets the day in Tokyo and reads it again from New York.
  test('a day that is set by hand is that day in every time zone', async ({ page, person, browser, baseURL }) => {
    const databaseId = await makeDatabase(person, ['Rent', 'Food']);
    await page.goto(`/files/editor/${databaseId}`);
    await addProperty(page, 'Date');
    await (await cell(page, 'Rent', 'Date')).click();
    await page.keyboard.type('2026-05-09');
    await page.keyboard.press('Enter');
    await expect(await cell(page, 'Rent', 'Date')).toContainText('May 9, 2026');
    // The window is made low so that the date editor of the second row has little room. Its
    // focused field must nevertheless lie in view completely, which is what the ratio of 1 asks
    // for.
    await page.setViewportSize({ width: 1280, height: 400 });
    await (await cell(page, 'Food', 'Date')).click();
    const editor = page.getByRole('dialog', { name: 'Date editor' });
    await expect(editor.locator('input:focus')).toBeInViewport({ ratio: 1 });
    await editor.getByRole('button', { name: 'Today' }).click();
    await page.keyboard.press('Enter');
    // What Today means depends on the clock, so the shown text is remembered and compared in the
    // other time zone instead of a fixed date.
    const today = (await (await cell(page, 'Food', 'Date')).textContent()) ?? '';
    const dateId = (await header(page, 'Date').getAttribute('data-property-id')) ?? '';
    const stored = async () => (await storedRows(person, databaseId)).map(({ properties }) => properties[dateId]);
    // The pattern is anchored at both ends: a day and nothing after it, neither a time nor an
    // offset.
    const day = expect.stringMatching(/^\d{4}-\d{2}-\d{2}$/);
    await expect.poll(stored).toMatchObject([{ start: '2026-05-09' }, { start: day }]);

    // The time zone belongs to a browser context, so the second place needs a context of its own.
    // That one shares no session with the first, hence the separate sign-in.
    const elsewhere = await (await browser.newContext({ baseURL, timezoneId: 'America/New_York' })).newPage();
    await signIn(elsewhere, person);
    await elsewhere.goto(`/files/editor/${databaseId}`);
    await expect(await cell(elsewhere, 'Rent', 'Date')).toContainText('May 9, 2026');
    await expect(await cell(elsewhere, 'Food', 'Date')).toContainText(today);
  });
});

test('a sort made in a column is seen, changed and taken away; groups stay after a reload', async ({
  page,
  person,
}) => {
  const databaseId = await makeDatabase(person, ['Rent', 'Food', 'Books']);
  await page.goto(`/files/editor/${databaseId}`);
  const names = page.locator('.title-cell-name');
  await expect(names).toHaveText(['Rent', 'Food', 'Books']);
  await header(page, 'Amount').hover();
  await page.getByRole('button', { name: 'Open column actions for Amount' }).click();
  await page.getByRole('menuitem', { name: 'Sort descending', description: 'Sort Amount descending' }).click();
  // Amounts follow the order of creation, Rent 0, Food 1 and Books 2, so descending turns the list
  // around.
  await expect(names).toHaveText(['Books', 'Food', 'Rent']);

  await page.getByTitle('1 sort applied').click();
  await page.getByRole('combobox', { name: 'Sort property for Amount' }).selectOption('Name');
  await page.getByRole('combobox', { name: 'Sort direction for Name' }).selectOption('Ascending');
  // Sorting by name from A to Z gives the same order as the amounts did. The change of property
  // shows in the direction control, which is found under Name by now.
  await expect(names).toHaveText(['Books', 'Food', 'Rent']);
  await page.getByRole('button', { name: 'Remove sort for Name' }).click();
  // Without a sort the rows fall back to their stored positions 10, 20 and 30.
  await expect(names).toHaveText(['Rent', 'Food', 'Books']);

  await page.getByTitle('Add group').click();
  await page.getByRole('button', { name: 'Add a group' }).click();
  await page.getByRole('button', { name: 'Change group property for Name' }).click();
  await page.getByRole('menuitemradio', { name: 'Group by Note' }).click();
  const group = page.getByRole('button', { name: 'first', description: 'Collapse Note: first group' });
  await expect(group).toBeVisible();
  const stored = async () => (await storedView(person, databaseId))?.query;
  // Polled before the reload, so that the group seen afterwards comes from the stored view. The
  // empty list of sorts shows that the removal was stored as well.
  await expect.poll(stored).toMatchObject({ sorts: [], groups: [{ property_id: 'note', direction: 'asc' }] });
  await page.reload();
  await expect(page.getByTitle('1 group applied')).toBeVisible();
  await expect(group).toBeVisible();
});

test('rows are added one after the other by keys alone, without waiting for the server', async ({ page, person }) => {
  const databaseId = await makeDatabase(person, ['Rent']);
  // Creating a row now takes at least 400 milliseconds, while the keys below come without a pause.
  // Several rows are thus begun before the first is confirmed. The seeding is done before this
  // delay is set up.
  await page.route('**/api/v1/blocks', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 400));
    await route.continue();
  });
  await page.goto(`/files/editor/${databaseId}`);
  await expect(line(page, 'Rent')).toBeVisible();
  await page.getByRole('button', { name: 'New page', exact: true }).last().focus();
  // Enter on the button begins a row, and Enter after the name must bring the focus back to the
  // button, because the next round starts with the same key and no click.
  for (const name of ['Food', 'Books', 'Trips']) {
    await page.keyboard.press('Enter');
    await page.keyboard.type(name);
    await page.keyboard.press('Enter');
  }
  // The first letter alone begins a row as well; with Shift, this one is a shortcut elsewhere.
  await page.keyboard.type('Fuel');
  await page.keyboard.press('Enter');
  const names = ['Rent', 'Food', 'Books', 'Trips', 'Fuel'];
  await expect(page.locator('.title-cell-name')).toHaveText(names);
  const stored = async () =>
    (await storedRows(person, databaseId)).map(({ properties }) => extractTextFromRichText(properties.title));
  // The stored order must match the typed order although the creations overlapped, with no name
  // missing, cut short or doubled.
  await expect.poll(stored).toEqual(names);
});

test('a name typed right after "New" arrives whole on a slow connection', async ({ page, person }) => {
  const databaseId = await makeDatabase(person, ['Rent']);
  const view = { database_id: databaseId, name: 'Table', view_type: 'table', config: {}, is_default: true };
  await person.api(`/database-views/${databaseId}`, view);
  await page.route('**/api/**', async (route) => {
    // The properties come last: until then, the name would have no place.
    await new Promise((resolve) => setTimeout(resolve, route.request().url().includes('schema') ? 1600 : 800));
    await route.continue();
  });
  // Reads the titles as plain text. The loop polls for the whole name, so one that lost its first
  // letters would not count.
  const stored = async () =>
    (await storedRows(person, databaseId)).map(({ properties }) => extractTextFromRichText(properties.title));
  const newPage = page.getByRole('button', { name: 'New page', exact: true }).first();
  // The actions are functions because they may run only after the page has been opened in each
  // round. At 100 milliseconds a key, the 16 characters of the first name take about 1.6 seconds,
  // long enough for delayed answers to arrive while it is being typed.
  for (const [name, add] of [
    ['Summer in Norway', () => newPage.click()],
    // The key does not wait for the button.
    ['Winter in Rome', () => newPage.waitFor().then(() => page.keyboard.press('Control+n'))],
  ] as const) {
    await page.goto(`/files/editor/${databaseId}`);
    await add();
    // The server answers in the middle of the name.
    await page.keyboard.type(name, { delay: 100 });
    await page.keyboard.press('Enter');
    await expect.poll(stored).toContain(name);
    // The next round opens the page anew, which could cut off requests that are still under way.
    await waitUntilSaved(page);
  }
  expect(await stored()).toEqual(['Rent', 'Summer in Norway', 'Winter in Rome']);
});

test('a range of rows is selected with the shift key and moved to the trash', async ({ page, person }) => {
  const databaseId = await makeDatabase(person, ['Rent', 'Food', 'Books', 'Trips', 'Gifts']);
  await page.goto(`/files/editor/${databaseId}`);
  await line(page, 'Trips').hover();
  await page.getByRole('checkbox', { name: 'Select Trips' }).press('Space');
  await expect(page.getByRole('status').filter({ hasText: '1 selected' })).toBeAttached();
  await page.keyboard.press('Escape');
  await expect(page.getByRole('checkbox', { name: 'Select Trips' })).not.toBeChecked();
  // Escape cleared the selection but left the focus on the checkbox, so Space ticks Trips again
  // and makes it the start of the range.
  await page.keyboard.press('Space');
  await page.getByRole('checkbox', { name: 'Select Food' }).click({ modifiers: ['Shift'] });
  await expect(page.getByRole('checkbox', { name: 'Select Books' })).toBeChecked();
  // A click with Shift normally stretches the browser's text selection as well. It must be empty
  // here, or the names in the range would be highlighted as text.
  expect(await page.evaluate(() => String(getSelection()))).toBe('');

  await page.getByRole('button', { name: 'Delete 3 selected pages' }).press('Enter');
  await expect(page.locator('.title-cell-name')).toHaveText(['Rent', 'Gifts']);
  // The focus moves to the row that follows the deleted ones, so somebody working by keys does not
  // lose their place.
  await expect(line(page, 'Gifts').getByRole('button', { name: 'Gifts', exact: true })).toBeFocused();
  // Five rows less Food, Books and Trips leaves two: rows in the trash are no longer part of the
  // query's answer.
  await expect.poll(async () => (await storedRows(person, databaseId)).length).toBe(2);
});

test('names stay in sight beside other columns, and rows are selected by finger after a tap in one of them', async ({
  browser,
  baseURL,
  person,
}) => {
  const databaseId = await makeDatabase(person, ['Rent', 'Food', 'Books']);
  const page = await browser.newPage({ baseURL, hasTouch: true, viewport: { width: 380, height: 740 } });
  await signIn(page, person);
  await page.goto(`/files/editor/${databaseId}`);
  await expect(line(page, 'Food')).toBeVisible();
  // There are no checkboxes until a cell has been tapped, so the count of 0 has to be checked
  // before the tap.
  await expect(page.getByRole('checkbox', { name: 'Select Food' })).toHaveCount(0);
  await line(page, 'Food').getByRole('cell').nth(1).tap();
  // The full scroll width is more than the frame can scroll, and the browser stops at the end.
  // That puts the last column in view, and the checkboxes must still be within reach of a finger.
  await page.locator('[data-table-frame]').evaluate((frame) => frame.scrollTo({ left: frame.scrollWidth }));
  await expect(header(page, 'Note')).toBeInViewport();
  await page.getByRole('checkbox', { name: 'Select Food' }).tap();
  await page.getByRole('checkbox', { name: 'Select Books' }).tap();
  await page.getByRole('button', { name: 'Delete 2 selected pages' }).tap();
  await expect(page.locator('.title-cell-name')).toHaveText(['Rent']);

  await page.getByRole('button', { name: 'Add a property' }).tap();
  await page.getByRole('dialog', { name: 'Add database property' }).getByText('Text', { exact: true }).tap();
  const name = await page.getByRole('textbox', { name: 'Property name' }).boundingBox();
  expect(name?.width, 'the room to name a column').toBeGreaterThan(100);
  // The page was opened by the test and not by a fixture, so the test closes it, and its context
  // goes with it.
  await page.close();
});

test('rows and columns are dragged, and rows are copied, commented on, searched and folded away', async ({
  page,
  person,
  context,
}) => {
  const databaseId = await makeDatabase(person, ['Rent', 'Food', 'Books']);
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.goto(`/files/editor/${databaseId}`);
  const names = page.locator('.title-cell-name');
  const storedNames = async () =>
    (await storedRows(person, databaseId)).map(({ properties }) => extractTextFromRichText(properties.title));
  // No drag starts while the handle of the last one is still gliding back.
  const hasEnded = () => expect(page.locator('[data-dnd-dragging]')).toHaveCount(0);
  // The target is hovered twice at different spots, because the first move starts the drag and a
  // further one is needed over the target. Force skips the check for something lying on top, as
  // the dragged element may. The button is released only once the target is marked for the drop,
  // and the helper returns when no drag is left.
  const drag = async (handle: Locator, target: Locator) => {
    await handle.hover();
    await page.mouse.down();
    // The first move is a leap, as a quick hand makes it.
    await target.hover({ force: true, position: { x: 20, y: 12 } });
    await expect(page.locator('.dragging')).toBeAttached();
    await target.hover({ force: true, position: { x: 40, y: 12 } });
    await expect(target).toHaveAttribute('data-drop');
    await page.mouse.up();
    await hasEnded();
  };

  await line(page, 'Rent').hover();
  await drag(page.getByRole('button', { name: 'Reorder row' }), line(page, 'Books'));
  await expect.poll(storedNames).toEqual(['Food', 'Books', 'Rent']);
  await page.getByRole('button', { name: 'Reorder row' }).focus();
  // Space picks the row up, the arrow moves it one place and Space drops it. Rent goes from below
  // Books to above it.
  for (const key of ['Space', 'ArrowUp', 'Space']) await page.keyboard.press(key);
  await expect(page.getByRole('status').filter({ hasText: 'Dropped at the place of Books' })).toBeAttached();
  await hasEnded();
  await expect.poll(storedNames).toEqual(['Food', 'Rent', 'Books']);
  await drag(header(page, 'Note').getByText('Note'), header(page, 'Amount'));
  await expect(page.locator('th [data-name]')).toHaveText(['Name', 'Note', 'Amount']);
  // Held beyond the edge of a table that is wider than the window, a column goes to its end.
  await page.setViewportSize({ width: 700, height: 720 });
  const frame = page.locator('[data-table-frame]');
  // Gives the current scroll position and the furthest one possible, so a test can tell when the
  // frame has reached its end.
  const scrolled = () =>
    frame.evaluate(({ scrollLeft, scrollWidth, clientWidth }) => [scrollLeft, scrollWidth - clientWidth]);
  // The window is 700 pixels wide, so 699 is its right edge and 1 its left. Note is first carried
  // to the end of the table and then back to the left, where it lands behind Name.
  for (const [name, x, order] of [
    ['Note', 699, ['Name', 'Amount', 'Note']],
    ['Note', 1, ['Name', 'Note', 'Amount']],
  ] as const) {
    await header(page, name).getByText(name).hover();
    const y = (await header(page, name).boundingBox())?.y ?? 0;
    await page.mouse.down();
    await page.mouse.move(350, y + 12);
    await page.mouse.move(x, y + 12, { steps: 5 });
    // The pointer rests at the edge while the frame scrolls by itself. Letting go before it has
    // reached the end, or 0 on the way back, would drop the column somewhere in between.
    await expect.poll(async () => (await scrolled()).at(0)).toBe(x > 1 ? (await scrolled()).at(1) : 0);
    await page.mouse.up();
    await hasEnded();
    await expect(page.locator('th [data-name]')).toHaveText([...order]);
  }
  await page.setViewportSize({ width: 1280, height: 720 });

  // A copied cell of a spreadsheet ends with a line break.
  await page.evaluate(() => navigator.clipboard.writeText('Weekly\r\n'));
  const note = (await cell(page, 'Food', 'Note')).getByRole('textbox');
  await note.click();
  await page.keyboard.press('ControlOrMeta+v');
  // Without the multiline flag the dollar sign matches just the very end of the value, so a line
  // break left over from the clipboard would fail here. Text in front of the pasted word is
  // allowed.
  await expect(note).toHaveValue(/Weekly$/);
  await page.keyboard.press('Enter');

  await (await cell(page, 'Food', 'Amount')).hover();
  await page.getByRole('button', { name: 'Open comments for Amount on Food, 0 active comments' }).click();
  const thread = page.getByRole('complementary', { name: 'Amount on Food comments' });
  await thread.getByRole('textbox').or(thread.getByRole('combobox')).fill('Too low');
  await thread.getByRole('button', { name: 'Comment', exact: true }).click();
  const commented = page.getByRole('button', { name: 'Open comments for Amount on Food, 1 active comment' });
  await expect(commented).toBeVisible();
  await page.reload();
  await expect(commented).toBeVisible();
  await expect(page.locator('th [data-name]')).toHaveText(['Name', 'Note', 'Amount']);

  await page.keyboard.press('Control+f');
  await page.getByRole('textbox', { name: 'Search database rows' }).fill('Books');
  await expect(page.getByText('1 result', { exact: true })).toBeVisible();
  await expect(names).toHaveText(['Books']);
  // The letters are added to the search text, which becomes Bookshelf, a word that no row
  // contains.
  await page.keyboard.type('helf');
  await expect(page.getByRole('heading', { name: 'No results' })).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(names).toHaveCount(3);
  await page.keyboard.press('Shift+F');
  await expect(page.getByTitle('Add filter').first()).toHaveAttribute('aria-expanded', 'true');
  await page.keyboard.press('Escape');

  await line(page, 'Food').hover();
  await page.getByRole('checkbox', { name: 'Select Food' }).check();
  await page.getByRole('checkbox', { name: 'Select all rows' }).check();
  const more = page.getByRole('button', { name: 'More actions for 3 selected pages' });
  await more.click();
  await page.getByRole('menuitem', { name: 'Copy links for 3 selected pages' }).click();
  await expect(page.getByText('3 links copied to clipboard')).toBeVisible();
  // The list starts with Food, the first row after the earlier moves, although the selection was
  // completed with the box for all rows.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toMatch(/^http\S+\/files\/editor\/\S+ - Food\n/);
  await more.click();
  await page.getByRole('menuitem', { name: 'Duplicate 3 selected pages' }).click();
  // Copying the links has kept the selection, so the same menu now doubles the three rows to six.
  await expect.poll(storedNames).toHaveLength(6);

  await page.getByTitle('Add group').click();
  await page.getByRole('button', { name: 'Add a group' }).click();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Group actions for Name: Food', exact: true }).click();
  await page.getByRole('menuitem', { name: 'Collapse all groups' }).click();
  await expect(names).toHaveCount(0);
  await page.getByRole('button', { name: 'Rent', description: 'Expand Name: Rent group' }).click();
  await expect(names.first()).toHaveText('Rent');
  // Rent was opened again and Food was not, so Food's key must be among the stored collapsed
  // groups.
  await expect.poll(async () => (await storedView(person, databaseId))?.format.collapsed_group_keys).toContain('Food');
});

test('two windows on one database follow each other', async ({ page, person, context }) => {
  const databaseId = await makeDatabase(person, ['Rent', 'Food']);
  const other = await context.newPage();
  for (const one of [page, other]) {
    await one.goto(`/files/editor/${databaseId}`);
    await expect(line(one, 'Rent')).toBeVisible();
  }
  await addProperty(page, 'Checkbox');
  await expect(header(other, 'Checkbox')).toBeVisible({ timeout: 5000 });
  await addRow(other, 'Travel');
  await expect(line(page, 'Travel')).toBeVisible({ timeout: 5000 });
  await write(page, 'Rent', 'Note', 'paid');
  // The browser would undo in the field that was just left.
  await page.keyboard.press('Control+z');
  await write(page, 'Food', 'Note', 'open');
  await expect(await cell(other, 'Food', 'Note')).toContainText('open', { timeout: 5000 });
  // Rent is checked after Food, the later of the two writes. If the undo key had taken the note
  // back, the other window would have had time to show it.
  await expect(await cell(other, 'Rent', 'Note')).toContainText('paid', { timeout: 5000 });
});

test('rows of a sorted and filtered table stay where they are until the hand has left them', async ({
  page,
  person,
  context,
}) => {
  const databaseId = await makeDatabase(person, ['Rent', 'Food', 'Books', 'Trips', 'Gifts']);
  // The view is stored before either window opens. With amounts from 0 to 4 and the same note
  // everywhere, the filter lets all five rows through and the sort leaves them in the order they
  // were made.
  const query = {
    filter: [{ id: 'f', property: 'note', condition: 'contains', value: 'first' }],
    sorts: [{ id: 's', property_id: 'amount', direction: 'asc' }],
    groups: [],
  };
  const view = { database_id: databaseId, name: 'Table', view_type: 'table', query, is_default: true };
  await person.api(`/database-views/${databaseId}`, view);
  const other = await context.newPage();
  const names = (window: Page) => window.locator('.title-cell-name');
  for (const one of [page, other]) {
    await one.goto(`/files/editor/${databaseId}`);
    await expect(names(one)).toHaveText(['Rent', 'Food', 'Books', 'Trips', 'Gifts']);
  }
  const note = async (title: string) => (await cell(page, title, 'Note')).getByRole('textbox');
  await (await note('Food')).fill('paid');
  // Going to the next row ends the edit in Food. Its note no longer contains the word of the
  // filter, so the other window, where nobody is editing, drops the row.
  await (await note('Books')).click();
  await expect(names(other)).toHaveText(['Rent', 'Books', 'Trips', 'Gifts']);
  await write(other, 'Rent', 'Amount', '9');
  await other.keyboard.press('Escape');
  // Rent now has 9, more than the 2, 3 and 4 of the rows still shown, and moves to the end as soon
  // as Escape has left the cell.
  await expect(names(other)).toHaveText(['Books', 'Trips', 'Gifts', 'Rent']);
  // The value is here at once, and the order waits for the hand that goes from row to row.
  await expect(await cell(page, 'Rent', 'Amount')).toContainText('9');
  await (await note('Trips')).click();
  await expect(names(page)).toHaveText(['Rent', 'Food', 'Books', 'Trips', 'Gifts']);
  // Enter goes on to the cell below, from Trips to Gifts. If the rows had already been put in
  // their new order, Rent would be the one below Gifts and the hand would have lost its way.
  await page.keyboard.press('Enter');
  await expect(await note('Gifts')).toBeFocused();
  await expect(names(page)).toHaveText(['Rent', 'Food', 'Books', 'Trips', 'Gifts']);
  await page.keyboard.press('Escape');
  // With the cell left, both held back changes take effect together: Food is filtered out and Rent
  // goes to the end.
  await expect(names(page)).toHaveText(['Books', 'Trips', 'Gifts', 'Rent']);
});

interface SharedDatabase {
  databaseId: string;
  colleague: { person: Person; page: Page };
}

/** Two accounts with a database that belongs to nobody, which is how they both see and change it. */
const testShared = test.extend<{ shared: SharedDatabase }>({
  shared: async ({ person: owner, browser, baseURL, server }, use) => {
    const databaseId = await makeDatabase(owner, ['Rent', 'Food']);
    // The condition matches the database's own record by id and its rows by database_id, so one
    // statement clears the creator of both.
    const disown = 'update talvo_mindra.blocks set created_by = null where $1 in (id, database_id)';
    await server.restart(() => changeDataFolder(server.dataDir, disown, [databaseId]));
    const person = await server.signUp('colleague');
    // The colleague gets a separate context, because two accounts cannot be signed in side by side
    // in one session.
    const context = await browser.newContext({ baseURL });
    const page = await context.newPage();
    await signIn(page, person);
    // The test runs during this call. What follows is the tidying up, which the runner also
    // carries out after a failed test.
    await use({ databaseId, colleague: { person, page } });
    await context.close();
    // Everybody on this server would go on seeing it.
    await owner.api(`/v1/pages/${databaseId}?permanent=true`, undefined, 'DELETE');
  },
});

testShared(
  'two people change cells of one row at once, on slow and failing connections',
  async ({ page, person, shared: { databaseId, colleague } }) => {
    for (const one of [page, colleague.page]) {
      await one.goto(`/files/editor/${databaseId}`);
      await expect(line(one, 'Rent')).toBeVisible();
    }
    // One request may be lost. The first save of the colleague uses this up, so pressing the
    // button to save again gets through.
    let failures = 1;
    await page.route('**/api/v1/database-rows', async (route) => {
      await new Promise((resolve) => setTimeout(resolve, 700));
      await route.continue();
    });
    await colleague.page.route('**/api/v1/database-rows', async (route) => {
      await new Promise((resolve) => setTimeout(resolve, 200));
      // Other requests to the same address pass, so that just a change is lost and not a read.
      const isLost = route.request().method() === 'PATCH' && failures > 0;
      if (isLost) failures -= 1;
      await (isLost ? route.abort('connectionreset') : route.continue());
    });

    // Both edits start together on the same row but in different cells, and the delays of 700 and
    // 200 milliseconds make the saves overlap.
    await Promise.all([write(page, 'Rent', 'Amount', '900'), write(colleague.page, 'Rent', 'Note', 'till June')]);
    const note = await cell(colleague.page, 'Rent', 'Note');
    await expect(note).toHaveClass(/is-save-failed/);
    await expect(note).toHaveAttribute('title', 'Unable to save change');
    await note.getByRole('button', { name: /Save "till June" again/ }).click();
    await expect(note).not.toHaveClass(/is-save-failed|is-pending-save/);
    // The slower save has to be finished too before the stored row is read.
    await expect(await cell(page, 'Rent', 'Amount')).not.toHaveClass(/is-pending-save/);

    const rent = (await storedRows(person, databaseId)).find(({ properties }) => properties.note === 'till June');
    // Both edits are there along with a value neither person touched. If a save sent the whole row
    // as its window knew it, one edit would undo the other.
    expect(rent?.properties).toMatchObject({ amount: 900, note: 'till June', kept: 'by nobody here' });
    expect((await person.api<PageRecord>(`/v1/pages/${rent?.id}`)).content).toContain('About Rent');

    // Each sees the other's change without reloading.
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
    await expect(await cell(page, 'Rent', 'Note')).toContainText('till June');
  },
);

testShared(
  'somebody who only looks at a table changes nothing in it',
  async ({ page, person, shared: { databaseId, colleague } }) => {
    // The owner opens the database once before the snapshot, so that whatever a first opening
    // stores is already in it. Leaving for the dashboard keeps the owner's page from working on
    // the table during the comparison.
    await page.goto(`/files/editor/${databaseId}`);
    await expect(line(page, 'Rent')).toBeVisible();
    await page.goto('/dashboard');
    // When it was last opened is remembered, for the list of recent pages.
    const withoutOpening = (value: object) =>
      JSON.parse(JSON.stringify(value, (key, part) => (key === 'last_opened_at' ? undefined : part)));
    // Collects the page, rows, view and schema as plain data. The time of the last opening is cut
    // out at whatever depth it occurs, because opening the table is meant to change it.
    const everything = async () =>
      withoutOpening({
        database: await person.api<PageRecord>(`/v1/pages/${databaseId}`),
        rows: await storedRows(person, databaseId),
        view: await storedView(person, databaseId),
        schema: await person.api(`/database-schema/${databaseId}`),
      });
    const before = await everything();

    const writes: string[] = [];
    colleague.page.on('request', (request) => {
      // These addresses may be called with a method other than GET without counting as a change to
      // the table. The list is matched against the whole address.
      const isQuery = /database-query|get_backlinks|notification-devices|\/auth\/|user_settings|realtime/.test(
        request.url(),
      );
      // The text is compared from its first character, so the request counts as an opening just
      // when that field comes first in its metadata. A request without a body gives undefined and
      // is not excused.
      const isOpening = request.postData()?.startsWith('{"metadata":{"last_opened_at"');
      if (request.method() !== 'GET' && !isQuery && !isOpening) writes.push(`${request.method()} ${request.url()}`);
    });
    await colleague.page.goto(`/files/editor/${databaseId}`);
    await expect(line(colleague.page, 'Rent')).toBeVisible();
    for (const column of ['Note', 'Amount']) {
      // The cell is entered and left without typing. An editor that saved its unchanged content on
      // leaving would show up in the list of writes.
      await (await cell(colleague.page, 'Rent', column)).click();
      await colleague.page.keyboard.press('Tab');
    }
    await colleague.page.keyboard.press('Escape');
    await colleague.page.getByRole('heading').first().click();
    await colleague.page.evaluate(() => window.dispatchEvent(new Event('focus')));
    // That nothing is sent cannot be waited for, so a second is allowed for delayed saves to
    // appear.
    await colleague.page.waitForTimeout(1000);
    expect(writes).toEqual([]);
    // The list of writes covers what the colleague's page sent, and this comparison what is
    // stored, which also catches a change the server makes while answering a query.
    expect(await everything()).toEqual(before);
  },
);
