/*
 * Takes databases through the life of their properties: added from the dialog, filled in from the
 * keyboard, retyped, moved, hidden and deleted. openNewDatabase gives a table with one row,
 * addProperty adds a column, and cell finds the value below a header, so that a test can type
 * without knowing property ids. Results are read on screen and as stored rows from the API, where
 * saving takes its own time and is polled or awaited. A reload then shows that a value came from
 * storage and not from the page's memory.
 */
import type { Page } from '@playwright/test';
import type { DatabaseRow } from '../src/shared/databaseTypes';
import { menuViolations } from './accessibility';
import { expect, type Person, test } from './fixtures';
import { asksBeforeLeaving, cellOf, createTable, runs, storedRows, waitUntilSaved } from './testData';

/* A database with a property of every type, added and filled in by hand. */

// Far from the server's own time zone, where a day that is read as one of UTC is the day before.
test.use({ timezoneId: 'America/Los_Angeles' });

/**
 * Ends when the row "Lisbon" is shown, since cell() takes the first row and needs one to be there.
 * The id returned is what storedRow asks the API with.
 */
async function openNewDatabase(page: Page, person: Person): Promise<string> {
  const { id } = await person.api<{ id: string }>('/v1/pages', {
    title: 'Trips',
    type: 'database',
    properties: { _needsSetup: true },
  });
  await page.goto(`/files/editor/${id}`);
  await page.getByRole('button', { name: 'New page', exact: true }).first().click();
  await page.getByRole('textbox', { name: 'Name' }).fill('Lisbon');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('row').filter({ hasText: 'Lisbon' })).toBeVisible();
  return id;
}

/**
 * The label of the type is also the name that the new property gets, so the same word finds the
 * dialog entry and afterwards the header. Exact matching matters in the dialog: "Select" is also
 * part of "Multi-select".
 */
async function addProperty(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Add a property' }).click();
  await page.getByRole('dialog', { name: 'Add database property' }).getByText(name, { exact: true }).first().click();
  await expect(header(page, name)).toBeVisible();
  // Its name could be written now; every database has these two from the start.
  if (!name.startsWith('Created')) await page.getByRole('textbox', { name: 'Property name' }).press('Enter');
}

/**
 * Exact text keeps "Price" from matching the header "Price copy". The locator is looked up anew at
 * each use, so it follows a column that moves.
 */
const header = (page: Page, name: string) =>
  page.getByRole('columnheader').filter({ has: page.getByText(name, { exact: true }) });

/** The first row's cell below a header. */
async function cell(page: Page, name: string) {
  // The column is found by its property id, not by its position, so moved and hidden columns do
  // not disturb it. The id is read now: the returned locator goes on pointing to the same property
  // after a renaming, whereas a later call needs the new name.
  const id = await header(page, name).getAttribute('data-property-id');
  return page.locator(`td[data-property-id="${id}"]`).first();
}

async function storedRow(person: Person, databaseId: string): Promise<DatabaseRow | undefined> {
  // Empty filters, sorts and groups ask for the rows as they are. The caller gets the first one,
  // or undefined while the database has none.
  const query = { scope: 'database', databaseId, search: '', filters: { operator: 'and', filters: [] } };
  const { rows } = await person.api<{ rows: DatabaseRow[] }>('/v1/database-query', {
    ...query,
    sorts: [],
    groups: [],
    limit: 10,
    cursor: null,
    timezoneOffsetMinutes: 0,
  });
  return rows[0];
}

test('keys that are pressed while the dialog of a property still loads act in it', async ({ page, person }) => {
  await openNewDatabase(page, person);
  await addProperty(page, 'Select');
  // A settled promise lets requests through at once. rename() swaps in a pending one, and the
  // route waits for whichever is current when the request comes.
  let arrival = Promise.resolve();
  let release = () => {};
  // It is fetched before it is imported, so there are two requests.
  await page.route('**/assets/PropertyEditor-*.js', async (route) => {
    await arrival;
    await route.continue();
  });
  const rename = async (name: string, keys: string[], isLoading: boolean) => {
    // The function given to a promise runs at once, so release belongs to this arrival before the
    // dialog is opened. Were arrival replaced after the menu item was pressed, the request could
    // slip past it.
    arrival = new Promise((resolve) => {
      release = resolve;
    });
    await header(page, name).hover();
    await page.getByRole('button', { name: `Open column actions for ${name}`, exact: true }).click();
    await page.getByRole('menuitem', { name: 'Edit property' }).press('Enter');
    // Which field has the focus tells the two states apart: one that takes the keys while the
    // dialog loads, or the real name field. Keys pressed before either has the focus could be
    // lost.
    await expect(page.getByLabel(isLoading ? 'Text for what is loading' : 'Property Name')).toBeFocused();
    for (const key of keys) await page.keyboard.press(key);
    // Let go after the last key, so that during loading even Enter comes before the dialog has its
    // code. When no request is waiting, this changes nothing.
    release();
  };
  // The keys must take effect in their order: "G", then select all, then the five letters. If
  // select all were dropped, the first "G" would stay in the name.
  await rename('Select', ['G', 'Control+a', ...'Genre', 'Enter'], true);
  await expect(header(page, 'Genre')).toBeVisible();
  // Once it is loaded, the same hands do the same.
  await rename('Genre', [...'Kind', 'Enter'], false);
  await expect(header(page, 'Kind')).toBeVisible();
  await page.reload();
  // After the reload the dialog's code is fetched again. "End" puts the caret behind "Kind", so
  // that "s" makes "Kinds" instead of replacing the selected name.
  await rename('Kind', ['End', 's', 'Enter'], true);
  await expect(header(page, 'Kinds')).toBeVisible();
});

test('every kind of value is filled in and still there after a reload', async ({ page, person }) => {
  const databaseId = await openNewDatabase(page, person);
  // The order counts, because Tab goes through the columns in the order in which they were added,
  // and the row is filled in that way below.
  const types = ['Text', 'Number', 'Checkbox', 'Date', 'URL', 'Email', 'Phone', 'Select', 'Multi-select'];
  const more = ['Person', 'Files & media', 'Place', 'Button', 'Unique ID', 'Created time', 'Created by'];
  for (const name of [...types, ...more]) {
    await addProperty(page, name);
    // Each new column lies further to the right, so the table has to scroll until the whole header
    // is seen. The focus then goes back to the button, ready for the next property.
    await expect(header(page, name)).toBeInViewport({ ratio: 1 });
    await expect(page.getByRole('button', { name: 'Add a property' })).toBeFocused();
  }

  // One after another by the keyboard, as in a spreadsheet.
  await (await cell(page, 'Text')).click();
  // Tab ends an entry and goes one column on, so the values below follow the names in types: text,
  // number, checkbox, date and so on. One Tab too many or too few would put the later values into
  // the wrong columns.
  await page.keyboard.type('By train');
  await page.keyboard.press('Tab');
  await page.keyboard.type('42');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Space');
  await page.keyboard.press('Tab');
  await page.keyboard.type('2026-05-09');
  await page.keyboard.press('Tab');
  await page.keyboard.type('trips.example/lisbon');
  await page.keyboard.press('Tab');
  await page.keyboard.type('hotel@trips.example');
  await page.keyboard.press('Tab');
  await page.keyboard.type('555 123 4567');
  await page.keyboard.press('Tab');
  // "Urgent" goes to the Select column and "Sea" to Multi-select, each created as a new option.
  // The Tab at the end of a round leads to the next column, after the second one to Person.
  for (const option of ['Urgent', 'Sea']) {
    await page.keyboard.press('Enter');
    await page.getByRole('button', { name: 'Create option' }).click();
    await page.keyboard.type(option);
    await page.keyboard.press('Enter');
    await page.keyboard.press('Tab');
  }
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: person.email }).click();
  await page.keyboard.press('Escape');

  const files = await cell(page, 'Files & media');
  // The files are given to the input itself, so no file chooser of the system has to be handled.
  await files.locator('input[type=file]').setInputFiles([
    { name: 'ticket.txt', mimeType: 'text/plain', buffer: Buffer.from('Seat 12') },
    { name: 'old town.txt', mimeType: 'text/plain', buffer: Buffer.from('Uphill') },
  ]);
  await expect(files).toContainText('ticket.txt');
  await (await cell(page, 'Place')).getByRole('button', { name: 'Edit Place' }).click();
  await page.getByLabel('Place name').fill('Alfama');
  await page.getByRole('button', { name: 'Save place' }).click();
  await (await cell(page, 'Button')).getByRole('button', { name: 'Button', exact: true }).click();

  // Property ids are not known here, so just the values are compared, in any order and with others
  // allowed beside them. Email, phone, options and files are not in this list; they are looked for
  // on screen after the reload.
  await expect
    .poll(async () => Object.values((await storedRow(person, databaseId))?.properties ?? {}))
    .toEqual(
      expect.arrayContaining([
        'By train',
        42,
        true,
        expect.objectContaining({ start: '2026-05-09' }),
        'trips.example/lisbon',
        [expect.objectContaining({ id: person.id })],
        expect.objectContaining({ type: 'place', name: 'Alfama' }),
        expect.objectContaining({ type: 'button', click_count: 1 }),
      ]),
    );

  await page.reload();
  await expect((await cell(page, 'Text')).getByRole('textbox')).toHaveValue('By train');
  await expect((await cell(page, 'Checkbox')).getByRole('checkbox')).toBeChecked();
  await expect((await cell(page, 'URL')).getByRole('link')).toHaveAttribute('href', 'https://trips.example/lisbon');
  // Midnight UTC on May 9 is 5 pm on May 8 in Los Angeles, so "May 9, 2026" appears if the day is
  // not converted. "Created by" shows the part of the email before the "@".
  const texts = {
    Number: '42',
    Date: 'May 9, 2026',
    Email: 'hotel@trips.example',
    Phone: '555 123 4567',
    Select: 'Urgent',
    'Multi-select': 'Sea',
    Person: person.email,
    'Files & media': 'ticket.txt',
    Place: 'Alfama',
    'Created by': person.email.split('@')[0] ?? '',
  };
  for (const [name, text] of Object.entries(texts)) await expect(await cell(page, name)).toContainText(text);

  // The stored file opens for its owner.
  const download = page.waitForEvent('download');
  // The wait for the download was started before these clicks, or the event could pass unnoticed.
  await page.getByRole('button', { name: 'Open ticket.txt full screen' }).click();
  await page.getByRole('link', { name: 'Download ticket.txt' }).click();
  expect((await download).suggestedFilename()).toBe('ticket.txt');
  await page.keyboard.press('Escape');

  // Some browsers take any words for the name of a host.
  const address = await cell(page, 'URL');
  // The click goes near the corner of the cell, as one in the middle could hit the link and follow
  // it.
  await address.click({ position: { x: 4, y: 4 } });
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.type('ask Anna');
  await page.keyboard.press('Enter');
  await expect(address).toContainText('ask Anna');
  await expect(address.getByRole('link')).toHaveCount(0);

  // The names of several files do not fit into a cell together.
  await page.getByRole('button', { name: 'Show more files of Files & media' }).click();
  await expect(page.getByTitle('old town.txt', { exact: true })).toBeInViewport({ ratio: 1 });
});

test('columns are renamed, retyped, moved, copied, hidden and deleted', async ({ page, person }) => {
  await openNewDatabase(page, person);
  await addProperty(page, 'Number');
  await (await cell(page, 'Number')).click();
  await page.keyboard.type('12');
  await page.keyboard.press('Enter');

  // The description carries the name of the property, so the item found belongs to the menu of
  // this very column. Each menu opened this way is checked for accessibility as well.
  const choose = async (column: string, name: string, description: string) => {
    await header(page, column).hover();
    await page.getByRole('button', { name: `Open column actions for ${column}`, exact: true }).click();
    expect(await menuViolations(page)).toEqual([]);
    await page.getByRole('menuitem', { name, description, exact: true }).click();
  };
  await choose('Number', 'Edit property', 'Edit Number property');
  await page.getByLabel('Property Name').fill('Price');
  await page.keyboard.press('Enter');
  await choose('Price', 'Duplicate property', 'Duplicate Price property');
  await expect(await cell(page, 'Price copy')).toContainText('12');
  await choose('Price copy', 'Edit property', 'Edit Price copy property');
  await page.getByLabel('Property Type').selectOption('text');
  await page.getByRole('button', { name: 'Update' }).click();
  await expect((await cell(page, 'Price copy')).getByRole('textbox')).toHaveValue('12');
  await page.getByRole('button', { name: 'Show or hide database properties' }).click();
  await page.getByRole('button', { name: 'Property actions for Price copy' }).click();
  expect(await menuViolations(page)).toEqual([]);
  await page.getByRole('menuitem', { name: 'Move up', description: 'Move Price copy property up' }).click();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Close properties menu' }).click();
  const names = () => page.getByRole('columnheader').filter({ hasText: /\w/ }).allInnerTexts();
  // Before the move the headers end in "Price copy" and the pattern fails, since a plain "Price"
  // has to come last, after the copy. The s flag lets the dot cross line breaks within the joined
  // texts.
  await expect.poll(async () => (await names()).join(' ')).toMatch(/Price copy.*Price$/s);
  await choose('Price', 'Hide in view', 'Hide Price property in this view');
  await expect(header(page, 'Price')).toHaveCount(0);

  await waitUntilSaved(page);
  await page.reload();
  await expect((await cell(page, 'Price copy')).getByRole('textbox')).toHaveValue('12');
  await expect(header(page, 'Price')).toHaveCount(0);
  // A name belongs to the property that had it first.
  await choose('Price copy', 'Edit property', 'Edit Price copy property');
  // "Name" is taken by the first column, so the renamed one becomes "Name 2", and deleting that
  // must leave "Name" standing.
  await page.getByLabel('Property Name').fill('Name');
  await page.keyboard.press('Enter');
  await choose('Name 2', 'Delete property', 'Delete Name 2 property');
  await page.getByRole('alertdialog', { name: 'Delete property' }).getByRole('button', { name: 'Delete' }).click();
  await expect(header(page, 'Name 2')).toHaveCount(0);
  await expect(header(page, 'Name')).toBeVisible();
});

test('a value outlives text typed over its number, and a change of its type and back', async ({ page, person }) => {
  await openNewDatabase(page, person);
  await addProperty(page, 'Number');
  await (await cell(page, 'Number')).click();
  await page.keyboard.type('16,9');
  await page.keyboard.press('Enter');
  await expect(await cell(page, 'Number')).toContainText('16.9');
  // Typing on a chosen cell replaces its number with "abc", which Enter then refuses: the field
  // stays open, and Escape brings 16.9 back.
  await page.keyboard.type('abc');
  await page.keyboard.press('Enter');
  const field = page.getByRole('spinbutton');
  await expect(field).toBeFocused();
  // The message belongs to the browser's form validation, so it is read from the input element
  // itself.
  expect(await field.evaluate((input: HTMLInputElement) => input.validationMessage)).toMatch(/valid number/);
  await page.keyboard.press('Escape');
  await expect(await cell(page, 'Number')).toContainText('16.9');

  await addProperty(page, 'Select');
  await (await cell(page, 'Select')).click();
  await page.getByRole('button', { name: 'Create option' }).click();
  await page.keyboard.type('Urgent');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  // With a question, the change must be asked about in those words and is then confirmed; without
  // one, it goes through on Update. Waiting until the dialog is gone keeps the next step from
  // acting too early.
  const changeType = async (type: string, question?: string) => {
    await header(page, 'Select').hover();
    await page.getByRole('button', { name: 'Open column actions for Select', exact: true }).click();
    await page.getByRole('menuitem', { name: 'Edit property' }).click();
    await page.getByLabel('Property Type').selectOption(type);
    await page.getByRole('button', { name: 'Update' }).click();
    if (question) {
      const dialog = page.getByRole('alertdialog', { name: 'Change type' });
      await expect(dialog).toContainText(question);
      await dialog.getByRole('button', { name: 'Change type' }).click();
    }
    await expect(page.getByRole('dialog')).toHaveCount(0);
  };
  await changeType('text');
  await expect((await cell(page, 'Select')).getByRole('textbox')).toHaveValue('Urgent');
  // "Urgent" is no number, so one value will be blank. Blank means not shown, not lost: the change
  // to status right after brings "Urgent" back.
  await changeType('number', '1 value of "Select" cannot be shown as "Number" and will be blank.');
  await changeType('status');
  await expect(await cell(page, 'Select')).toContainText('Urgent');

  // What is typed over it replaces it, also when nothing is left.
  await changeType('text');
  // The reload shows what was stored. This matters most for the empty string: if the value kept
  // through the changes of type were still there, "Urgent" could come back.
  for (const text of ['waiting for Ben', '']) {
    await (await cell(page, 'Select')).getByRole('textbox').fill(text);
    await page.keyboard.press('Enter');
    await waitUntilSaved(page);
    await page.reload();
    await expect((await cell(page, 'Select')).getByRole('textbox')).toHaveValue(text);
  }
});

test('texts become choices, and one choice a list of one, also in a window that is open already', async ({
  page,
  person,
  context,
}) => {
  const { id, rowIds } = await createTable(person, 'Trips', 2);
  await person.api(`/v1/pages/${rowIds[0]}`, { properties: { title: 'Lisbon', note: 'Sea, sun' } }, 'PUT');
  // A second page of the same context is signed in as the same person. It is not reloaded below,
  // so it has to take up each change of type by itself.
  const rowPage = await context.newPage();
  await rowPage.goto(`/files/editor/${rowIds[0]}`);
  await rowPage.getByRole('button', { name: /^Properties/ }).click();
  await expect(rowPage.getByText('Sea, sun')).toBeVisible();

  await page.goto(`/files/editor/${id}`);
  const changeType = async (type: string) => {
    await header(page, 'Note').hover();
    await page.getByRole('button', { name: 'Open column actions for Note', exact: true }).click();
    await page.getByRole('menuitem', { name: 'Edit property' }).click();
    await page.getByLabel('Property Type').selectOption(type);
    await page.getByRole('button', { name: 'Update' }).click();
    await expect(page.getByRole('dialog')).toHaveCount(0);
  };
  // The comma does not split the text: "Sea, sun" becomes one option, which both rows can then
  // share.
  await changeType('select');
  await expect(rowPage.getByRole('button', { name: 'Note property: Sea, sun' })).toBeVisible();
  // The text is an option for the other rows as well.
  await cellOf(page, rowIds[1], 'note').click();
  await page.getByRole('option', { name: 'Sea, sun' }).click();
  // The single choice turns into a list of one, and the change back to text gives the name of the
  // option again.
  await changeType('multi_select');
  for (const rowId of rowIds) await expect(cellOf(page, rowId, 'note')).toContainText('Sea, sun');
  await expect(rowPage.getByRole('button', { name: 'Remove Sea, sun' })).toBeVisible();
  await changeType('text');
  await expect(cellOf(page, rowIds[1], 'note').getByRole('textbox')).toHaveValue('Sea, sun');
});

test('a repeating task is planned in a date cell', async ({ page, person }) => {
  const databaseId = await openNewDatabase(page, person);
  await addProperty(page, 'Due Date');
  await (await cell(page, 'Due Date')).click();
  // 5 May 2026 is a Tuesday. The weekday repeat starts out with that day, so choosing "Fri" adds
  // to it, and the stored days are 2 and 5, counted from Sunday as 0.
  await page.keyboard.type('2026-05-05');
  await page.getByRole('button', { name: 'Add reminder' }).click();
  await page.getByRole('combobox', { name: 'Reminder 1' }).selectOption('1 day before');
  await page.getByRole('button', { name: /^Repeat:/ }).click();
  await page.getByRole('option', { name: /On specific weekdays/ }).click();
  await page.getByRole('group', { name: 'Repeat weekdays' }).getByRole('button', { name: 'Fri' }).click();
  await page.getByRole('button', { name: /^Ends:/ }).click();
  await page.getByRole('option', { name: 'On date' }).click();
  await page.getByLabel('End date').fill('2026-07-31');
  // The body contains the heading, so first() yields the body, and a click in its corner leaves
  // the date editor.
  await page
    .getByRole('heading', { name: 'Trips' })
    .or(page.locator('body'))
    .first()
    .click({ position: { x: 5, y: 5 } });

  await expect(await cell(page, 'Due Date')).toContainText('1 day before');
  await expect
    .poll(async () => Object.values((await storedRow(person, databaseId))?.properties ?? {}))
    .toContainEqual(
      expect.objectContaining({
        reminder: '1_day_before',
        recurrence: 'weekly_on_days',
        recurrence_days_of_week: [2, 5],
        recurrence_end_type: 'on_date',
        recurrence_end_date: '2026-07-31T23:59:59.000Z',
      }),
    );
  await page.reload();
  await (await cell(page, 'Due Date')).click();
  await expect(page.getByRole('button', { name: 'Repeat: Weekly on Tue, Fri' })).toBeVisible();
  // The end is stored as the last second of 31 July in UTC, which is still 31 July in Los Angeles,
  // so the day reads as it was entered.
  await expect(page.getByRole('button', { name: 'Ends: Until 2026-07-31' })).toBeVisible();
});

// One comma with three digits after it groups thousands, so "1,234" is 1234. With one or four
// digits it is a decimal comma, so "1,5" is 1.5 and "-48,1371" is -48.1371. Where dot and comma
// both occur, as in "1.234,56 €", the last one is the decimal sign.
test('a number is stored as it was typed, and what is none stays in its field until it is corrected or given up', async ({
  page,
  person,
}) => {
  // "←" moves the caret and "⌫" deletes.
  const cases: [typed: string, stored: number][] = [
    ['1,5', 1.5],
    ['-48,1371', -48.1371],
    ['1,234', 1234],
    ['1.234,56 €', 1234.56],
    ['$40', 40],
    ['1,5←←2', 12.5],
    ['1,2345⌫', 1234],
  ];
  // Texts that are not taken as a number. The last one has twenty digits, more than a JavaScript
  // number can hold exactly.
  const refused = ['-', '1/2', '10:30', '1.234.567', '12345678901234567890'];
  const keys: Record<string, string> = { '←': 'ArrowLeft', '⌫': 'Backspace' };
  const { id, rowIds } = await createTable(person, 'Measures', cases.length + refused.length);
  await page.goto(`/files/editor/${id}`);
  const amount = (index: number) => cellOf(page, rowIds[index], 'amount');
  for (const [index, typed] of [...cases.map(([text]) => text), ...refused].entries()) {
    await amount(index).getByRole('button').first().click();
    await page.keyboard.press('ControlOrMeta+a');
    // Keys go in one by one, since arrows and Backspace act on the text as it stands: after "1,5"
    // two steps left put the 2 behind the 1 and give "12,5", while "1,2345" less its last digit is
    // "1,234" and thus 1234.
    for (const key of typed) await (keys[key] ? page.keyboard.press(keys[key]) : page.keyboard.type(key));
    // Enter ends the entries that hold a number and Tab the refused ones, whose fields stay open
    // although the focus moves on.
    await page.keyboard.press(index < cases.length ? 'Enter' : 'Tab');
  }
  // The refused texts come after the seven cases: "1/2" is at index 7 + 1 = 8, the ninth row.
  const field = (text: string) => amount(cases.length + refused.indexOf(text)).getByRole('spinbutton');
  for (const text of refused) {
    await expect(field(text)).toHaveValue(text);
    await expect(field(text)).toHaveAttribute('title', /valid number/);
  }
  expect(await asksBeforeLeaving(page)).toBe(true);
  // Nothing is pressed after "0,5"; it is stored when the focus moves to the next field.
  await field('1/2').fill('0,5');
  await field('10:30').press('Enter');
  await expect(field('10:30')).toBeFocused();
  for (const text of refused.filter((other) => other !== '1/2')) await field(text).press('Escape');
  await expect(page.getByRole('spinbutton')).toHaveCount(0);

  await waitUntilSaved(page);
  const stored = (await storedRows(person, id)).map(({ properties }) => properties.amount);
  // The rows start with their own number as the amount, so the refused rows 8, 10, 11 and 12 still
  // have it after Escape, while row 9 has been corrected to 0.5.
  expect(stored).toEqual([...cases.map(([, number]) => number), 8, 0.5, 10, 11, 12]);
});

test('a decimal comma holds in a form and on a page', async ({ page, person }) => {
  const { id, rowIds } = await createTable(person, 'Measures', 1);
  await page.goto(`/files/editor/${id}`);
  await page.getByRole('button', { name: 'Add a view' }).click();
  await page.getByRole('radio', { name: 'Form view', exact: true }).check();
  await page.getByRole('button', { name: 'Create view' }).click();
  const form = page.getByRole('form', { name: 'New page' });
  await form.getByLabel('Name *').fill('Row 2');
  await form.getByLabel('Amount').click();
  // The slash makes this no number, so Submit is refused and the focus returns behind it.
  // Backspace and "56" then give "1,23456", read as 1.23456 because five digits follow the comma;
  // "1,234" alone would be 1234.
  await page.keyboard.type('1,234/');
  await form.getByRole('button', { name: 'Submit' }).click();
  await expect(form.getByLabel('Amount')).toBeFocused();
  await page.keyboard.press('Backspace');
  await page.keyboard.type('56');
  await form.getByRole('button', { name: 'Submit' }).click();
  await expect(page.getByText('Page saved.')).toBeVisible();

  await page.goto(`/files/editor/${rowIds[0]}`);
  await page.getByRole('button', { name: /^Properties/ }).click();
  await page
    .getByRole('button', { name: /Amount property/ })
    .first()
    .click();
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.type('-48,1371');
  await page.keyboard.press('Enter');
  await expect
    .poll(async () => (await storedRows(person, id)).map(({ properties }) => properties.amount))
    .toEqual([-48.1371, 1.23456]);
});

test('a form keeps the lines of a text that the default template begins with', async ({ page, person }) => {
  // The id is made beforehand, so the database can name its default template before that row
  // exists.
  const template = crypto.randomUUID();
  const properties = { _needsSetup: false, metadata: { default_template_id: template } };
  const { id } = await createTable(person, 'Faults', 0, { properties });
  const values = { note: runs('Done:\nSeen:'), metadata: { is_template: true } };
  await person.api('/v1/blocks', { id: template, type: 'database_row', database_id: id, properties: values });
  const { view } = await person.api<{ view: { id: string } }>(`/database-views/${id}`, {
    name: 'Report',
    view_type: 'form',
  });
  await page.goto(`/files/editor/${id}?view=${view.id}`);
  const form = page.getByRole('form', { name: 'New page' });
  await form.getByLabel('Name *').fill('Crash');
  // Goes to the very end of the text, behind "Seen:" on the second line. Plain End would stop at
  // the end of the line that the caret is in.
  await form.getByLabel('Note').press('ControlOrMeta+End');
  await page.keyboard.type(' smoke');
  await form.getByRole('button', { name: 'Submit' }).click();
  await expect(page.getByText('Page saved.')).toBeVisible();
  // Just one row is expected: the template belongs to the database too, but is not among the rows
  // returned.
  expect((await storedRows(person, id)).map(({ properties }) => properties.note)).toEqual([runs('Done:\nSeen: smoke')]);
});
