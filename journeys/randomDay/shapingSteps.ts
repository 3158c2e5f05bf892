/*
 * Changes a database table through its web interface, one named step at a time, and keeps a text
 * model of its cells in step with the screen. A step picks a column or row from the `ShapedTable`,
 * works the page with Playwright, then either writes the expected text into the rows' values or
 * lets `learnNewRows` or `learnColumn` take up what is shown. The model is keyed by row id and
 * column id, so renaming or moving a column leaves it as it is. A step that finds nothing to work
 * on returns before it touches the page.
 */
import { readFile } from 'node:fs/promises';
import type { Locator, Page } from '@playwright/test';
import Papa from 'papaparse';
import type { SchemaProperty, SelectOption } from '../../src/shared/databaseTypes';
import { asRecord } from '../../src/shared/json';
import { expect } from '../fixtures';
import { addInDialog, waitUntilSaved } from '../testData';
import { LAYOUTS, SHOPS, type ShapedTable } from './shapedTable';

/**
 * Types whose cells show option names. Only `multi_select` holds several, joined in the model by a
 * comma and a space.
 */
const CHOICES = ['select', 'status', 'multi_select'];
/**
 * Types a step may retype, delete or group by. Title and relation are left out, and steps that can
 * handle those ask for them by name.
 */
const SHAPED = ['text', 'number', 'date', 'checkbox', ...CHOICES];
/** What a text fits in, and reads as it is shown. */
const TEXTS = ['text', ...CHOICES];
/**
 * Ceiling for steps that add rows, each counting what it would add: one new row needs fewer than
 * 12 present, the two-row CSV at most 10, and reading back an export, which doubles the rows, at
 * most 6.
 */
const MOST_ROWS = 12;

/**
 * Without `exact`, Playwright matches part of a name and ignores case, so "Group" would also find
 * "Group actions for …".
 */
const button = (place: Page | Locator, name: string) => place.getByRole('button', { name, exact: true });

/**
 * A column whose config holds no list of options counts as having none, so callers can search or
 * destructure the result without a check.
 */
const optionsOf = ({ property_config }: SchemaProperty): SelectOption[] =>
  Array.isArray(property_config?.options) ? property_config.options : [];

/**
 * Splitting an empty text gives one empty string, which the filter drops: "" becomes [], and "A,
 * B" becomes ["A", "B"]. An option name must not contain a comma followed by a space, or it would
 * count as two.
 */
const splitList = (text = '') => text.split(', ').filter(Boolean);

/**
 * The model may hold '' for a cell that was emptied. Dropping those entries makes an emptied cell
 * and one never filled compare as equal.
 */
const filledOnly = (values: Record<string, string>) =>
  Object.fromEntries(Object.entries(values).filter(([, text]) => text !== ''));

/** "May 31, 2026" as "June 1, 2026" */
const daysLater = (day: string, days: number): string =>
  new Date(Date.parse(`${day} UTC`) + days * 86_400_000).toLocaleDateString('en-US', {
    ...{ timeZone: 'UTC', year: 'numeric', month: 'long', day: 'numeric' },
  });

/** What the cells of a column show once its options have other names; those without one are gone. */
function renameInCells(table: ShapedTable, columnId: string, names: ReadonlyMap<string, string>): void {
  // Every name is looked up once, against the names from before the change. With A→X and B→A, the
  // cell "A, B" becomes "X, A"; replacing one pair after the other could turn both into X.
  for (const values of Object.values(table.cells)) {
    // An empty new name stands for a removed option. `??` lets it through, where `||` would bring
    // the old name back.
    const renamed = splitList(values[columnId]).map((name) => names.get(name) ?? name);
    values[columnId] = renamed.filter(Boolean).join(', ');
  }
}

/** The button that takes an option away can lie in the middle of a cell. */
const openOptions = (table: ShapedTable, rowId: string, columnId: string, window: Page) =>
  table
    .cell(rowId, columnId, window)
    .getByRole('button')
    .first()
    .click({ position: { x: 3, y: 3 } });

/** Creates an option in a cell, which takes it. */
async function createOption(table: ShapedTable, rowId: string, column: SchemaProperty, window: Page): Promise<void> {
  // The option is created from within the cell, so it joins the column's list and the cell's value
  // in one go. `window` may be either of the two windows, while the model is shared by both.
  const name = table.nextWord();
  const { property_id: id, property_type: type } = column;
  await openOptions(table, rowId, id, window);
  await button(window, 'Create option').click();
  await window.getByLabel('Option name').fill(name);
  await window.keyboard.press('Enter');
  // Waiting for the name in the cell makes sure the option was taken before Escape closes the
  // list.
  await expect(table.cell(rowId, id, window)).toContainText(name);
  await window.keyboard.press('Escape');
  const values = table.valuesOf(rowId);
  // A multi-select gains the name at its end, "A" becoming "A, B"; the other choice types hold one
  // name, so the new one replaces the old.
  values[id] = type === 'multi_select' ? [...splitList(values[id]), name].join(', ') : name;
}

async function typeInCell(table: ShapedTable, rowId: string, column: SchemaProperty, window: Page): Promise<void> {
  const { property_id: id, property_type: type } = column;
  // Numbers carry a fraction, so a draw of 0 gives 1.25 and a draw of 89 gives 90.25.
  const text = type === 'number' ? `${table.random.below(90) + 1}.25` : table.nextWord();
  const cell = table.cell(rowId, id, window);
  await cell.hover();
  if (type === 'title') await cell.getByRole('button', { name: /^Rename / }).click();
  else await cell.locator('textarea, [role="button"]').first().click();
  // Selecting everything first makes the typed text replace the old content instead of adding to
  // it. The newline is sent as Enter and ends the edit.
  await window.keyboard.press('ControlOrMeta+a');
  await window.keyboard.type(`${text}\n`);
  table.valuesOf(rowId)[id] = text;
}

async function deleteColumn(table: ShapedTable, column: SchemaProperty): Promise<void> {
  await table.columnMenu(column, 'Delete property');
  await table.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  // The model drops the column once its header has gone. Its key is deleted from every row, not
  // set to '', because the id no longer belongs to a column.
  await expect(table.header(column.property_id)).toHaveCount(0);
  for (const values of Object.values(table.cells)) delete values[column.property_id];
  // A caller may add a column of the same name right away, so the deletion has to be stored first.
  await waitUntilSaved(table.page);
}

/**
 * Takes an id and reads the column afresh, because a step may change the type several times and an
 * object read earlier would still carry the old type. The cells of the model are left to the
 * caller.
 */
async function changeType(table: ShapedTable, columnId: string, type: string): Promise<void> {
  const column = (await table.columns()).find(({ property_id }) => property_id === columnId);
  if (column) await table.editColumn(column, (window) => window.getByLabel('Property Type').selectOption(type));
}

async function moveColumn({ property_name }: SchemaProperty, window: Page): Promise<void> {
  await button(window, 'Show or hide database properties').click();
  await button(window, `Property actions for ${property_name}`).click();
  // The first column cannot go up, so "Move down" is the fallback. The model knows no column order
  // and needs no update.
  const [up, down] = ['Move up', 'Move down'].map((name) => window.getByRole('menuitem', { name, exact: true }));
  await ((await up?.isEnabled()) ? up : down)?.click();
  await window.keyboard.press('Escape');
  await button(window, 'Close properties menu').click();
}

async function openMenu(window: Page, item: string): Promise<void> {
  await window.locator('.notion-db-ellipsis-btn').click();
  await button(window, item).click();
}

async function mergeCsv({ page }: ShapedTable, text: string): Promise<void> {
  // The wait for the file chooser must start before the click that opens it, or the event could
  // pass unheard. It is awaited only after the click, since it cannot resolve earlier.
  const chooser = page.waitForEvent('filechooser');
  await openMenu(page, 'Merge with CSV');
  await (await chooser).setFiles({ name: 'rows.csv', mimeType: 'text/csv', buffer: Buffer.from(text) });
  // The message marks the end of the merge. The new rows are not in the model yet; callers pick
  // them up with `learnNewRows`.
  await expect(page.getByText(/^Merged \d+ rows/)).toBeVisible();
  await page.keyboard.press('Escape');
}

/**
 * Reads the value in a button column's action as text. An action without a value gives the word
 * "undefined", which then simply matches no option or column.
 */
const settingOf = (columns: readonly SchemaProperty[], buttonId: string): string => {
  const found = columns.find(({ property_id }) => property_id === buttonId);
  return String(asRecord(found?.property_config.action).value);
};

/** Presses the button of a row. It sets a column, or says why it sets none. */
async function pressButton(
  table: ShapedTable,
  buttonId: string,
  target: string | null,
  read: (values: Record<string, string>) => string,
): Promise<void> {
  // A null `target` says that the button has nothing valid to set, and then the notice must
  // appear. Otherwise `read` works out the new text from the values of the pressed row itself,
  // which is how one column can be copied into another.
  const rowId = table.choose(table.rowIds);
  await table.cell(rowId, buttonId).getByRole('button').click();
  const values = table.valuesOf(rowId);
  if (target) values[target] = read(values);
  else await expect(table.page.getByText(/Change the settings of this button\.$/).first()).toBeVisible();
}

/** Presses one of the buttons that add a row, and types a name: it must stand in one row, which is in sight. */
async function addRow(table: ShapedTable, place: string): Promise<void> {
  // Leaves the model alone: the caller must run `learnNewRows` afterwards, at a moment when the
  // rows can be read.
  const { page } = table;
  const name = table.nextWord();
  // Taken before the click, as the measure for the comparison of stored names further down.
  const before = await table.storedNames();
  const buttons = page.getByRole('main').locator('[data-adds-row]:visible');
  await buttons.nth(table.random.below(await buttons.count())).click();
  // Keys go to whichever element has focus, so typing before the field is ready would lose the
  // first letters or send them elsewhere.
  const isFieldReady = () =>
    page.evaluate(() => document.activeElement?.matches('input, textarea, [contenteditable="true"]') ?? false);
  await expect.poll(isFieldReady, { message: `the name of a new row in ${place} is ready` }).toBe(true);
  await page.keyboard.type(name);
  // Text inside an input is not found by `getByText`, so the focused element counts as well.
  await expect(page.getByText(name).or(page.locator(':focus')).first()).toBeInViewport();
  await page.keyboard.press('Enter');
  await waitUntilSaved(page);
  // Both lists are sorted because the order of storage does not matter. Equality then demands
  // exactly one more name: a row added twice, one without its name or a lost older row would all
  // fail.
  expect((await table.storedNames()).sort(), `the new row in ${place}`).toEqual([...before, name].sort());
  // Where the view shows no rows, the new one has opened beside it.
  const closeRow = button(page, 'Close row peek');
  if (await closeRow.isVisible()) await closeRow.click();
  else await page.keyboard.press('Escape');
}

/**
 * Steps by the name that describes them. They can run in varying order, so each reads the columns
 * as they are now, and one that needs a certain type or number of rows returns early when it is
 * lacking.
 */
export const SHAPING_STEPS: Record<string, (table: ShapedTable) => Promise<void>> = {
  'typing in a cell': async (table) => {
    const column = await table.pickColumn('title', 'text', 'number');
    if (column) await typeInCell(table, table.choose(table.rowIds), column, table.page);
  },

  'a new option': async (table) => {
    const column = await table.pickColumn(...CHOICES);
    if (column) await createOption(table, table.choose(table.rowIds), column, table.page);
  },

  'options renamed, one to the earlier name of another': async (table) => {
    const column = await table.pickColumn(...CHOICES);
    const [first, second] = column ? optionsOf(column) : [];
    // The swap needs two options; a column with one or none is passed over.
    if (!column || !first || !second) return;
    const name = table.nextWord();
    await table.keepResults(() =>
      table.editColumn(column, async (window) => {
        // The fields are taken to stand in the order of the column's options, so the first field
        // belongs to `first` and the second to `second`.
        const fields = window.getByLabel(/^(Option|Status) \d+ name$/);
        await fields.nth(0).fill(name);
        await fields.nth(1).fill(first.name);
      }),
    );
    // With options A and B and the new word W, cells showing A now show W, and cells showing B
    // show A. Both pairs go in one map, so that a B turned into A is not renamed again to W.
    const names = [
      [first.name, name],
      [second.name, first.name],
    ] as const;
    renameInCells(table, column.property_id, new Map(names));
  },

  'options of the related database renamed': async (table) => {
    const { schemas } = await table.person.api<{ schemas: SchemaProperty[] }>(`/database-schema/${table.shopsId}`);
    const names = schemas.flatMap(optionsOf).map(({ name }) => name);
    // `near` takes the name that stands second in the list and `far` a fresh word, so a name
    // already in use passes to another option. This goes through the API, not the page, and
    // changes no cell of the model.
    const options = { near: { name: names[1] }, far: { name: table.nextWord() } };
    await table.keepResults(() => table.person.api(`/database-schema/${table.shopsId}/kind`, { options }, 'PATCH'));
  },

  'a button pressed that sets an option': async (table) => {
    const columns = await table.columns();
    const size = columns.find(({ property_id }) => property_id === 'size');
    const option = settingOf(columns, 'enlarge');
    // A size column turned into a number, date or checkbox does not show the option as plain text,
    // so the step is skipped. A deleted one goes on, since the button must then show its notice.
    if (size && !TEXTS.includes(size.property_type)) return;
    // A text column takes any value. A choice column takes only a name it still lists, so after a
    // rename or removal of that option the notice is expected.
    const isKnown = size?.property_type === 'text' || (size && optionsOf(size).some(({ name }) => name === option));
    await pressButton(table, 'enlarge', isKnown ? 'size' : null, () => option);
  },

  'a button pressed that copies a column': async (table) => {
    const columns = await table.columns();
    const note = columns.find(({ property_id }) => property_id === 'note');
    // Takes the column reference out of the setting: "{{property.kind}}" gives "kind". A setting
    // of another form leaves `name` undefined, and no source is found.
    const [, name] = /^\{\{property\.(.+)\}\}$/.exec(settingOf(columns, 'copy')) ?? [];
    // The order of the lookups decides when names clash: an id wins over an exact name, and that
    // over a name differing only in case. Other steps bring such clashes about by naming columns
    // after ids or in capitals.
    const source =
      columns.find(({ property_id }) => property_id === name) ??
      columns.find(({ property_name }) => property_name === name) ??
      columns.find(({ property_name }) => property_name.toLowerCase() === name?.toLowerCase());
    // Only a column that exists with an unsuitable type ends the step. If either is missing
    // altogether, the press goes ahead and must lead to the notice.
    if (note && note.property_type !== 'text') return;
    if (source && !TEXTS.includes(source.property_type)) return;
    await pressButton(
      table,
      'copy',
      note && source ? 'note' : null,
      (values) => values[source?.property_id ?? ''] ?? '',
    );
  },

  'a form submitted': async (table) => {
    if (table.rowIds.length >= MOST_ROWS) return;
    const { page } = table;
    const [title, column] = [await table.pickColumn('title'), await table.pickColumn('select', 'status')];
    const option = column && table.random.pick(optionsOf(column));
    const name = table.nextWord();
    await table.showLayout('form');
    const form = page.getByRole('form', { name: 'New page' });
    await form.getByLabel(`${title?.property_name} *`, { exact: true }).fill(name);
    if (option) {
      await form.getByLabel(column.property_name, { exact: true }).click();
      await page.getByRole('option', { name: option.name, exact: true }).click();
    }
    await button(page, 'Submit').click();
    await expect(page.getByText('Page saved')).toBeVisible();
    // The new row must show these values and no others, so a field filled by itself would be
    // noticed. Without an option only the title is expected.
    const filled = { title: name, ...(option && { [column.property_id]: option.name }) };
    await table.learnNewRows((shown) => expect(shown).toEqual(filled));
  },

  'a CSV file merged, with empty cells': async (table) => {
    if (table.rowIds.length + 2 > MOST_ROWS) return;
    // Where the table has no choice column, only the title is left, and the rows below are cut to
    // that one column.
    const columns = [await table.pickColumn('title'), await table.pickColumn(...CHOICES)].filter((one) => one !== null);
    const firstStatuses = (await table.columns()).flatMap((one) =>
      one.property_type === 'status' ? one.property_id : [],
    );
    const option = table.nextWord();
    const rows = [
      [table.nextWord(), option],
      [table.nextWord(), ''],
    ].map((row) => row.slice(0, columns.length));
    const text = Papa.unparse([columns.map(({ property_name }) => property_name), ...rows]);
    await mergeCsv(table, text);
    // An empty field is expected to leave its cell empty, so it is dropped here: the first row
    // wants a title and an option, the second a title alone.
    const wanted = rows.map((row) =>
      filledOnly(Object.fromEntries(columns.map(({ property_id }, at) => [property_id, row[at] ?? '']))),
    );
    // Of what the file does not tell, a new row has its first status.
    const told = columns.map(({ property_id }) => property_id);
    // A status column named in the file is still compared, even where its field was empty; only
    // status columns the file leaves out are ignored.
    const isTold = ([id]: [string, string]) => told.includes(id) || !firstStatuses.includes(id);
    await table.learnNewRows((shown) =>
      expect(wanted).toContainEqual(Object.fromEntries(Object.entries(shown).filter(isTold))),
    );
  },

  'an option removed': async (table) => {
    const { page } = table;
    const column = await table.pickColumn(...CHOICES);
    const option = column && table.random.pick(optionsOf(column));
    if (!column || !option) return;
    // The row serves just to open the list of options. Deleting one there takes it out of the
    // whole column, so the model is changed in every row.
    await openOptions(table, table.choose(table.rowIds), column.property_id, page);
    await page.locator('[role="option"]').getByText(option.name, { exact: true }).hover();
    await button(page, `Delete ${option.name} option`).click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
    renameInCells(table, column.property_id, new Map([[option.name, '']]));
  },

  'an option removed in the dialog of its column': async (table) => {
    const { page } = table;
    const column = await table.pickColumn(...CHOICES);
    const option = column && table.random.pick(optionsOf(column));
    if (!column || !option) return;
    await table.columnMenu(column, 'Edit property');
    // Each value in the table has such a button, too.
    await button(page.getByRole('dialog'), `Remove ${option.name}`).click();
    await button(page, 'Update').click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
    // The dialog closes after the confirmation, and only then is the option struck from the model.
    await expect(page.getByRole('dialog')).toHaveCount(0);
    renameInCells(table, column.property_id, new Map([[option.name, '']]));
  },

  'a new column named like another one': async (table) => {
    // Offers the ids and the capitalised names of existing columns as names for the new one. The
    // new column starts empty and has its own id, so the model needs no entry.
    const names = (await table.columns()).flatMap(({ property_id, property_name }) => [
      property_id,
      property_name.toUpperCase(),
    ]);
    const type = table.choose(['text', 'number', 'checkbox', 'select']);
    await addInDialog(table.page, type, table.choose([...names, 'Title', 'Status', 'Note', 'Description']));
  },

  "a column added on a row's page, and filled there": async (table) => {
    const { page } = table;
    const rowId = table.choose(table.rowIds);
    const [name, text] = [table.nextWord(), table.nextWord()];
    const title = table.cell(rowId, 'title');
    // A change from the other window may draw the cell anew between the two.
    await expect(async () => {
      await title.hover();
      await title.getByRole('button', { name: /^Open .* as page$/ }).click({ timeout: 2000 });
    }).toPass();
    const values = page.getByRole('region', { name: 'Database row properties' });
    const toggle = values.getByRole('button', { name: /^Properties/ });
    // The toggle is pressed only when closed, since a press on an open section would hide the
    // properties.
    if ((await toggle.getAttribute('aria-expanded')) === 'false') await toggle.click();
    await button(page, 'Add property').click();
    await page.getByLabel('Property name').fill(name);
    await page.keyboard.press('Enter');
    await values.getByRole('textbox', { name: `${name} property` }).click();
    await page.keyboard.type(`${text}\n`);
    await waitUntilSaved(page);
    await button(page, 'Close row peek').click();
    // The id is given when the column is created, so it is looked up by the fresh word used as its
    // name.
    const column = (await table.columns()).find(({ property_name }) => property_name === name);
    table.valuesOf(rowId)[column?.property_id ?? ''] = text;
  },

  'a column deleted, and a new one of its name': async (table) => {
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    await deleteColumn(table, column);
    await addInDialog(table.page, table.choose(['text', column.property_type]), column.property_name);
  },

  'a column renamed': async (table) => {
    const column = await table.pickColumn(...SHAPED, 'relation');
    if (!column) return;
    const other = table.choose(await table.columns());
    // Besides a fresh word, the name may be the id of a column, possibly the same one, or another
    // column's name with " 2" after it.
    const name = table.choose([table.nextWord(), other.property_id, `${other.property_name} 2`]);
    await table.editColumn(column, (window) => window.getByLabel('Property Name').fill(name));
  },

  'a column of another type': async (table) => {
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    const { property_id: id, property_type: type } = column;
    const next = table.choose(SHAPED.filter((other) => other !== type));
    // Both lists follow the order of `rowIds`, so they can be compared cell by cell.
    const before = table.rowIds.map((rowId) => table.valuesOf(rowId)[id] ?? '');
    await changeType(table, id, next);
    await table.learnColumn(id);
    const after = table.rowIds.map((rowId) => table.valuesOf(rowId)[id] ?? '');
    // Numbers and options must read the same once they are text. Other changes of type may lose or
    // reword a value, so for those the model just takes what `learnColumn` finds.
    if (next === 'text' && (type === 'number' || CHOICES.includes(type))) expect(after).toEqual(before);
  },

  'a column of other types and back, with an edit in between': async (table) => {
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    const { property_id: id, property_type: type } = column;
    // The first type may happen to be the column's own, which makes this change an empty one.
    await changeType(table, id, table.choose(SHAPED));
    if (type === 'number' || CHOICES.includes(type)) {
      await changeType(table, id, 'text');
      const rowId = table.choose(table.rowIds);
      // The edit has to survive the way back: "77" reads as a number, and a word can become an
      // option. A column of 12.25 and 30.25 whose second cell is edited is expected to end as
      // 12.25 and 77.
      const text = type === 'number' ? '77' : table.nextWord();
      await table.cell(rowId, id).locator('textarea').fill(text);
      await table.page.keyboard.press('Enter');
      table.valuesOf(rowId)[id] = text;
    }
    // The model is not learned anew here. Cells that were not edited keep their earlier text in
    // it, so the round trip has to bring that text back.
    await changeType(table, id, type);
  },

  'a column copied': async (table) => {
    const column = await table.pickColumn(...SHAPED, 'relation');
    if (!column) return;
    // The ids from before the copy tell the new column apart, whatever name it was given.
    const known = new Set((await table.columns()).map(({ property_id }) => property_id));
    await table.columnMenu(column, 'Duplicate property');
    const findCopy = async () => (await table.columns()).find(({ property_id }) => !known.has(property_id));
    await expect.poll(findCopy).toBeDefined();
    const id = (await findCopy())?.property_id ?? '';
    for (const values of Object.values(table.cells)) values[id] = values[column.property_id] ?? '';
  },

  'a column moved': async (table) => {
    const column = await table.pickColumn(...SHAPED, 'relation');
    if (column) await moveColumn(column, table.page);
  },

  'a new row in any layout': async (table) => {
    if (table.rowIds.length >= MOST_ROWS) return;
    const layout = table.choose(LAYOUTS);
    await table.showLayout(layout);
    await addRow(table, `the layout "${layout}"`);
    await table.learnNewRows(({ title }) => expect(title).toMatch(/^Word/));
  },

  'bars moved on a timeline': async (table) => {
    const { page } = table;
    const column = (await table.columns()).find(({ property_id }) => property_id === 'due');
    // An earlier step may have retyped or deleted the due column or emptied its dates, and then
    // there is no bar to move.
    if (column?.property_type !== 'date' || !table.rowIds.some((rowId) => table.valuesOf(rowId).due)) return;
    await table.showLayout('timeline');
    const bars = page.locator('[data-drag-id^="move:"]');
    await expect(bars.first()).toBeVisible();
    // At most two moves. The bar is drawn anew each time, so the same one can move twice.
    for (let count = Math.min(2, await bars.count()); count > 0; count -= 1) {
      const bar = bars.nth(table.random.below(await bars.count()));
      const rowId = (await bar.getAttribute('data-drag-id'))?.slice('move:'.length) ?? '';
      const days = table.choose([-1, 1]);
      await bar.press(`Shift+Arrow${days < 0 ? 'Left' : 'Right'}`);
      const values = table.valuesOf(rowId);
      // Every date in the text is shifted, so a range moves at both ends and keeps its length.
      // Moved right by one day, "May 31, 2026" becomes "June 1, 2026".
      values.due = (values.due ?? '').replace(/[A-Z]\w+ \d+, \d{4}/g, (day) => daysLater(day, days));
      // The next round may pick the same row, so this move is stored first.
      await waitUntilSaved(page);
    }
  },

  'a row copied': async (table) => {
    if (table.rowIds.length >= MOST_ROWS) return;
    const rowId = table.choose(table.rowIds);
    await table.rowMenu(rowId, 'Duplicate');
    await table.learnNewRows((shown) => expect(shown).toEqual(filledOnly(table.valuesOf(rowId))));
  },

  'a row deleted': async (table) => {
    // At least three rows stay, which leaves enough for the step that works on two rows at once.
    if (table.rowIds.length < 4) return;
    const rowId = table.choose(table.rowIds);
    await table.rowMenu(rowId, 'Delete');
    delete table.cells[rowId];
  },

  'a row linked, or a link removed': async (table) => {
    const { page } = table;
    const column = await table.pickColumn('relation');
    if (!column) return;
    const { property_id: id } = column;
    const [rowId, shop] = [table.choose(table.rowIds), table.choose(SHOPS)];
    const [cell, values] = [table.cell(rowId, id), table.valuesOf(rowId)];
    const linked = splitList(values[id]);
    await cell.hover();
    // One step does both: a shop already linked loses its link, any other gains one.
    if (linked.includes(shop)) {
      await cell.getByRole('button', { name: `Remove relation to ${shop}` }).click();
      values[id] = linked.filter((name) => name !== shop).join(', ');
      return;
    }
    await cell.getByTitle('Add relation').click();
    await page
      .getByRole('dialog')
      .getByRole('button', { name: new RegExp(`^${shop}`) })
      .click();
    await expect(page.getByRole('dialog')).toHaveCount(0);
    // A new link is shown in front, unlike a new multi-select option, which goes to the end: "A"
    // with B added reads "B, A".
    values[id] = [shop, ...linked].join(', ');
  },

  'rows in groups, with a new one while all are closed': async (table) => {
    const { page } = table;
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    await button(page, 'Group').click();
    await button(page, 'Add a group').click();
    await page.getByRole('button', { name: /^Change group property for / }).click();
    await page.getByRole('menuitemradio', { name: `Group by ${column.property_name}`, exact: true }).click();
    await page.keyboard.press('Escape');
    await table.check('rows in groups');
    if (table.rowIds.length < MOST_ROWS) {
      await page
        .getByRole('button', { name: /^Group actions for / })
        .first()
        .click();
      await page.getByRole('menuitem', { name: 'Collapse all groups' }).click();
      // Makes sure that all groups are closed, so a row seen afterwards can only come from a group
      // opened for the new one.
      await expect(page.locator('tr[data-row-id]')).toHaveCount(0);
      await addRow(table, 'a closed group');
      await expect(page.locator('tr[data-row-id] [data-property-id="title"]').getByText(/^Word/).first()).toBeVisible();
    }
    // The grouping is taken off again, so that later steps find the plain table.
    await page.getByRole('button', { name: /^Group 1/ }).click();
    await button(page, 'Clear all groups').click();
    await page.keyboard.press('Escape');
    // `addRow` left the new row out of the model. It is learned only now, when no closed group can
    // hide a row.
    if (table.rowIds.length < MOST_ROWS) await table.learnNewRows(({ title }) => expect(title).toMatch(/^Word/));
  },

  'a CSV file written and read again': async (table) => {
    const { page, cells } = table;
    const columns = await table.columns();
    const download = page.waitForEvent('download');
    await openMenu(page, 'Export CSV');
    const text = await readFile(await (await download).path(), 'utf8');
    // A byte order mark at the start must not count as part of the first heading, or the search
    // for the title column could miss it.
    const { data } = Papa.parse<string[]>(text.replace(/^\uFEFF/, ''), { skipEmptyLines: true });
    const [heads = [], ...lines] = data;
    const at = heads.indexOf(columns.find(({ property_type }) => property_type === 'title')?.property_name ?? '');
    // Titles are compared sorted, so the order of rows in the file does not matter, but a missing
    // or doubled row does.
    expect(lines.map((line) => line[at]).sort()).toEqual(
      Object.values(cells)
        .map(({ title }) => title)
        .sort(),
    );
    await page.keyboard.press('Escape');
    if (table.rowIds.length * 2 > MOST_ROWS) return;
    await mergeCsv(table, text);
    // A file holds the names of linked rows, and makes no links of them.
    const links = new Set(
      columns.flatMap(({ property_id, property_type: type }) => (type === 'relation' ? property_id : [])),
    );
    const isRead = ([id]: [string, string]) => !links.has(id);
    // Built before the new rows are learned, so that they are measured against the originals and
    // not against themselves.
    const known = Object.values(cells).map((values) =>
      filledOnly(Object.fromEntries(Object.entries(values).filter(isRead))),
    );
    await table.learnNewRows((shown) => expect(known).toContainEqual(shown));
  },

  'two options made at once in two windows': async (table) => {
    const column = await table.pickColumn(...CHOICES);
    // Two different rows, so each window fills its own cell while both add to the same list of
    // options. Neither option may push out the other.
    const [mine = '', theirs = ''] = table.rowIds;
    if (!column) return;
    await Promise.all([
      createOption(table, mine, column, table.page),
      createOption(table, theirs, column, table.other),
    ]);
  },

  'two cells of a row typed at once in two windows': async (table) => {
    const rowId = table.choose(table.rowIds);
    // The two picks ask for different types, so they can never be the same cell, and each window
    // writes its own key in the row's values.
    const [mine, theirs] = [await table.pickColumn('title', 'text'), await table.pickColumn('number')];
    if (!mine || !theirs) return;
    await Promise.all([typeInCell(table, rowId, mine, table.page), typeInCell(table, rowId, theirs, table.other)]);
  },

  'a column renamed in one window, and one moved in the other': async (table) => {
    const [renamed, moved] = [await table.pickColumn(...SHAPED), await table.pickColumn(...SHAPED)];
    // Both picks draw from the same types and can hit the same column; the step wants two separate
    // ones.
    if (!renamed || !moved || renamed.property_id === moved.property_id) return;
    const name = table.nextWord();
    await Promise.all([
      table.editColumn(renamed, (window) => window.getByLabel('Property Name').fill(name)),
      moveColumn(moved, table.other),
    ]);
    await waitUntilSaved(table.other);
    // Reads the columns again after both changes: the move in the other window must not have put
    // the old name back.
    const find = async () => (await table.columns()).find(({ property_id }) => property_id === renamed.property_id);
    expect((await find())?.property_name).toBe(name);
  },

  'a reload of both windows': async ({ page, other }) => {
    // A reload could cut off a change still being saved. The model stays as it is, because the
    // same cells must show again afterwards.
    await waitUntilSaved(page);
    await Promise.all([page.reload(), other.reload()]);
  },
};
