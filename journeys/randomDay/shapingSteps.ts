import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import Papa from 'papaparse';
import type { SchemaProperty, SelectOption } from '../../src/shared/databaseTypes';
import { expect } from '../fixtures';
import { addInDialog, cellOf, waitUntilSaved } from '../testData';
import { LAYOUTS, type ShapedTable } from './shapedTable';

const CHOICES = ['select', 'status', 'multi_select'];
const SHAPED = ['text', 'number', 'date', 'checkbox', ...CHOICES];
const MOST_ROWS = 12;

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

const optionsOf = ({ property_config }: SchemaProperty): SelectOption[] =>
  Array.isArray(property_config?.options) ? property_config.options : [];

let count = 0;
const nextWord = () => {
  count += 1;
  return `Word${count}`;
};

/** What the cells of a column show once its options have other names. */
function renameInCells({ cells }: ShapedTable, columnId: string, names: ReadonlyMap<string, string>): void {
  const found = new RegExp([...names.keys()].sort((a, b) => b.length - a.length).join('|'), 'g');
  for (const values of Object.values(cells)) {
    values[columnId] = (values[columnId] ?? '').replace(found, (name) => names.get(name) ?? '');
  }
}

async function createOption(page: Page, rowId: string, columnId: string, name: string): Promise<void> {
  await cellOf(page, rowId, columnId).getByRole('button').first().click();
  await button(page, 'Create option').click();
  await page.getByLabel('Option name').fill(name);
  await page.keyboard.press('Enter');
  await expect(cellOf(page, rowId, columnId)).toContainText(name);
}

/** The chosen options of a list stand in its cell one after the other. */
const withOption = (column: SchemaProperty, before: string | undefined, name: string) =>
  column.property_type === 'multi_select' ? `${before ?? ''}${name}` : name;

async function openMenu(page: Page, item: string): Promise<void> {
  await page.locator('.notion-db-ellipsis-btn').click();
  await button(page, item).click();
}

export const SHAPING_STEPS: Record<string, (table: ShapedTable) => Promise<void>> = {
  'typing in a cell': async (table) => {
    const { page, cells } = table;
    const column = await table.pickColumn('text', 'number');
    if (!column) return;
    const rowId = table.choose(table.rowIds);
    const text = column.property_type === 'number' ? `${table.random.below(90) + 1}.25` : nextWord();
    await table.cell(rowId, column.property_id).locator('textarea, [role="button"]').first().click();
    await page.keyboard.press('ControlOrMeta+a');
    await page.keyboard.type(`${text}\n`);
    Object.assign(cells[rowId] ?? {}, { [column.property_id]: text });
  },

  'a new option': async (table) => {
    const column = await table.pickColumn(...CHOICES);
    if (!column) return;
    const [rowId, name] = [table.choose(table.rowIds), nextWord()];
    const values = table.cells[rowId] ?? {};
    await createOption(table.page, rowId, column.property_id, name);
    values[column.property_id] = withOption(column, values[column.property_id], name);
    await table.page.keyboard.press('Escape');
  },

  'options renamed, one to the earlier name of another': async (table) => {
    const column = await table.pickColumn(...CHOICES);
    const [first, second] = column ? optionsOf(column) : [];
    if (!column || !first || !second) return;
    const name = nextWord();
    await table.editColumn(column, async () => {
      const fields = table.page.getByLabel(/^(Option|Status) \d+ name$/);
      await fields.nth(0).fill(name);
      await fields.nth(1).fill(first.name);
    });
    renameInCells(
      table,
      column.property_id,
      new Map([
        [first.name, name],
        [second.name, first.name],
      ]),
    );
  },

  'an option removed': async (table) => {
    const { page } = table;
    const column = await table.pickColumn(...CHOICES);
    const option = column && table.random.pick(optionsOf(column));
    if (!column || !option) return;
    await table.cell(table.choose(table.rowIds), column.property_id).getByRole('button').first().click();
    await page.locator('[role="option"]').getByText(option.name, { exact: true }).hover();
    await button(page, `Delete ${option.name} option`).click();
    await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
    renameInCells(table, column.property_id, new Map([[option.name, '']]));
  },

  'a new column named like another one': async (table) => {
    const names = (await table.columns()).flatMap(({ property_id, property_name }) => [
      property_id,
      property_name.toUpperCase(),
    ]);
    const type = table.choose(['text', 'number', 'checkbox', 'select']);
    await addInDialog(table.page, type, table.choose([...names, 'Title', 'Status', 'Note', 'Description']));
  },

  'a column deleted, and a new one of its name': async (table) => {
    const { page, cells } = table;
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    await table.columnMenu(column, 'Delete property');
    await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
    await expect(table.header(column.property_id)).toHaveCount(0);
    for (const values of Object.values(cells)) delete values[column.property_id];
    await waitUntilSaved(page);
    await addInDialog(page, table.choose(['text', column.property_type]), column.property_name);
  },

  'a column renamed': async (table) => {
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    const other = table.choose(await table.columns());
    const name = table.choose([nextWord(), other.property_id, `${other.property_name} 2`]);
    await table.editColumn(column, () => table.page.getByLabel('Property Name').fill(name));
  },

  'a column of another type and back, with an edit in between': async (table) => {
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    const { property_id: id, property_type: type } = column;
    const changeTo = async (next: string) => {
      const found = (await table.columns()).find(({ property_id }) => property_id === id);
      if (found) await table.editColumn(found, () => table.page.getByLabel('Property Type').selectOption(next));
    };
    const between = table.choose(SHAPED.filter((other) => other !== type));
    await changeTo(between);
    if (between === 'text' && (type === 'number' || CHOICES.includes(type))) {
      const rowId = table.choose(table.rowIds);
      const text = type === 'number' ? '77' : nextWord();
      await table.cell(rowId, id).locator('textarea').fill(text);
      await table.page.keyboard.press('Enter');
      Object.assign(table.cells[rowId] ?? {}, { [id]: text });
      await waitUntilSaved(table.page);
    }
    await changeTo(type);
  },

  'a column copied': async (table) => {
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    const known = new Set((await table.columns()).map(({ property_id }) => property_id));
    await table.columnMenu(column, 'Duplicate property');
    const findCopy = async () => (await table.columns()).find(({ property_id }) => !known.has(property_id));
    await expect.poll(findCopy).toBeDefined();
    const copy = await findCopy();
    if (!copy) return;
    for (const values of Object.values(table.cells)) values[copy.property_id] = values[column.property_id] ?? '';
  },

  'a column moved': async (table) => {
    const { page } = table;
    const column = await table.pickColumn(...SHAPED);
    if (!column) return;
    await button(page, 'Show or hide database properties').click();
    await button(page, `Property actions for ${column.property_name}`).click();
    const [up, down] = ['Move up', 'Move down'].map((name) => page.getByRole('menuitem', { name, exact: true }));
    await ((await up?.isEnabled()) ? up : down)?.click();
    await page.keyboard.press('Escape');
    await button(page, 'Close properties menu').click();
  },

  'a new row in any layout': async (table) => {
    const { page } = table;
    if (table.rowIds.length >= MOST_ROWS) return;
    const [layout, name] = [table.choose(LAYOUTS), nextWord()];
    await table.showLayout(layout);
    await page.getByRole('main').getByRole('button', { name: 'New page', exact: true }).first().click();
    const field = () =>
      page.evaluate(() => document.activeElement?.matches('input, textarea, [contenteditable="true"]') ?? false);
    await expect.poll(field, { message: `the name of a new row in "${layout}" is ready` }).toBe(true);
    await page.keyboard.type(name);
    await expect(page.getByText(name).or(page.locator(':focus')).first()).toBeVisible();
    await page.keyboard.press('Enter');
    await waitUntilSaved(page);
    const names = await table.storedNames();
    expect(
      names.filter((stored) => stored === name || stored === ''),
      `the new row of "${layout}"`,
    ).toEqual([name]);
    await page.keyboard.press('Escape');
    await table.learnNewRows((shown) => expect(shown.title).toBe(name));
  },

  'rows in groups': async (table) => {
    const { page } = table;
    const column = await table.pickColumn('select', 'status', 'checkbox', 'text');
    if (!column) return;
    await button(page, 'Group').click();
    await button(page, 'Add a group').click();
    await page.keyboard.press('Escape');
    await table.check('rows in groups');
    await page.getByRole('button', { name: /^Group 1/ }).click();
    await button(page, 'Clear all groups').click();
    await page.keyboard.press('Escape');
  },

  'a CSV file written and read again': async (table) => {
    const { page, cells } = table;
    const columns = await table.columns();
    const download = page.waitForEvent('download');
    await openMenu(page, 'Export CSV');
    const text = await readFile(await (await download).path(), 'utf8');
    const { data } = Papa.parse<string[]>(text.replace(/^\uFEFF/, ''), { skipEmptyLines: true });
    const [heads = [], ...lines] = data;
    expect(lines.length).toBe(table.rowIds.length);
    const at = heads.indexOf(columns.find(({ property_type }) => property_type === 'title')?.property_name ?? '');
    expect(lines.map((line) => line[at])).toEqual(Object.values(cells).map(({ title }) => title));
    if (table.rowIds.length * 2 > MOST_ROWS) return page.keyboard.press('Escape');
    const chooser = page.waitForEvent('filechooser');
    await button(page, 'Merge with CSV').click();
    await (await chooser).setFiles({ name: 'again.csv', mimeType: 'text/csv', buffer: Buffer.from(text) });
    await expect(page.getByText(/^Merged \d+ rows/)).toBeVisible();
    await page.keyboard.press('Escape');
    const known = Object.values(cells).map((values) =>
      Object.fromEntries(Object.entries(values).filter(([, one]) => one)),
    );
    await table.learnNewRows((shown) => expect(known).toContainEqual(shown));
  },

  'two options made at once in two windows': async (table) => {
    const { page, other, cells } = table;
    const column = await table.pickColumn(...CHOICES);
    if (!column) return;
    const [mine = '', theirs = ''] = table.rowIds;
    const names = [nextWord(), nextWord()] as const;
    await Promise.all([
      createOption(page, mine, column.property_id, names[0]),
      createOption(other, theirs, column.property_id, names[1]),
    ]);
    for (const window of [page, other]) await window.keyboard.press('Escape');
    for (const [index, rowId] of [mine, theirs].entries()) {
      const values = cells[rowId] ?? {};
      values[column.property_id] = withOption(column, values[column.property_id], names[index] ?? '');
    }
    await Promise.all([page, other].map(waitUntilSaved));
  },

  'a reload of both windows': async ({ page, other }) => {
    await waitUntilSaved(page);
    await Promise.all([page.reload(), other.reload()]);
  },
};
