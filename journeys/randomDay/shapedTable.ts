/*
 * Creates a table with columns of many types, shows it in two windows, and keeps beside it a
 * record of what the cells must show. Callers act in the current window through the menu and
 * column methods and write the expected effect into `cells`; where that has to be read from the
 * screen, learnNewRows and learnColumn take it over. check then compares both windows with
 * `cells`. The columns in READERS are not part of that record, and keepResults compares the
 * formulas among them before and after a change instead.
 */
import type { Page } from '@playwright/test';
import type { Random } from '../../src/data/testing/random';
import { getDefaultViewFormat } from '../../src/database/engine/layouts/layouts';
import type { DatabaseRow, SchemaProperty } from '../../src/shared/databaseTypes';
import type { PageRecord } from '../../src/shared/records';
import { extractTitle } from '../../src/shared/titles';
import { expect, type Person } from '../fixtures';
import { cellOf, runs, storedRows, waitUntilSaved } from '../testData';

/**
 * Ids come from the names: "Not started" gets the id "not-started". Rows store the id, while the
 * table shows the name.
 */
const options = (...names: string[]) => ({
  options: names.map((name) => ({ id: name.toLowerCase().replaceAll(' ', '-'), name, color: 'blue' })),
});

const COLUMNS: [id: string, name: string, type: string, config?: object][] = [
  ['title', 'Name', 'title'],
  ['note', 'Note', 'text'],
  ['amount', 'Amount', 'number'],
  ['status', 'Status', 'status', options('Not started', 'Doing', 'Done')],
  ['size', 'Size', 'select', options('High', 'Medium', 'Low')],
  ['tags', 'Tags', 'multi_select', options('Red', 'Green', 'Blue')],
  ['due', 'Due', 'date'],
  ['checked', 'Checked', 'checkbox'],
];

/**
 * Milk's note has the same text as the id of an option. It is plain text and must stay
 * "not-started" on screen, while the status in the same row reads "Not started".
 */
const ROWS: object[] = [
  { title: runs('Bread'), note: 'rye', amount: 1.5, status: 'doing', size: 'high', tags: ['red', 'blue'] },
  { title: runs('Milk'), note: 'not-started', status: 'not-started', size: 'medium', due: { start: '2026-05-09' } },
  {
    title: runs('Soap'),
    amount: 1200,
    status: 'done',
    size: 'low',
    tags: ['green'],
    checked: true,
    due: { start: '2026-05-30', end: '2026-06-02' },
  },
  { title: runs('Tea'), note: 'black', amount: 0.3, status: 'not-started', size: 'high' },
];

/**
 * Stands in the order of ROWS, as create pairs the two by index. Empty cells are left out, and so
 * are boxes that are not checked.
 */
const SHOWN: Cells[string][] = [
  { title: 'Bread', note: 'rye', amount: '1.5', status: 'Doing', size: 'High', tags: 'Red, Blue' },
  { title: 'Milk', note: 'not-started', status: 'Not started', size: 'Medium', due: 'May 9, 2026' },
  {
    title: 'Soap',
    amount: '1200',
    status: 'Done',
    size: 'Low',
    tags: 'Green',
    checked: 'yes',
    due: 'May 30, 2026 → June 2, 2026',
  },
  { title: 'Tea', note: 'black', amount: '0.3', status: 'Not started', size: 'High' },
];

/** The rows of another database, which those of the table are linked to, and the option that each has there. */
const SHOP_KINDS = { Corner: 'near', Market: 'near', Online: 'far' };
export const SHOPS = Object.keys(SHOP_KINDS);

const sets = (target_property_id: string, value: string) => ({
  label: 'Set',
  action: { type: 'set_property', target_property_id, value },
});

/** They call options and other columns by their names. The results are compared by the steps that must not change them. */
const READERS: typeof COLUMNS = [
  ['kinds', 'Kinds', 'rollup', { relation_property_id: 'shops', rollup_property_id: 'kind', function: 'show_unique' }],
  ['reach', 'Reach', 'formula', { expression: 'if(contains(Kinds, "Far"), "order", "walk")' }],
  ['pack', 'Pack', 'formula', { expression: 'if(Size = "High", "crate", if(contains(Tags, "Red"), "box", "bag"))' }],
  ['enlarge', 'Enlarge', 'button', sets('size', 'High')],
  ['copy', 'Copy', 'button', sets('note', '{{property.Size}}')],
];
/**
 * The order must be that of the columns, as results compares the keys as a list. By the formula of
 * Pack, Bread with the size High gives "crate", and Milk with Medium and no tags gives "bag".
 */
const RESULTS = ['reach', 'pack'];

/** Where rows are added. Some of these layouts show none. */
export const LAYOUTS = [
  'table',
  'board',
  'gallery',
  'list',
  'feed',
  'calendar',
  'timeline',
  'chart',
  'dashboard',
  'map',
  'form',
];

/** What the filled cells of each row show, by the id of their column. */
export type Cells = Record<string, Record<string, string>>;

/**
 * Reads all rows in one call to the browser and filters them afterwards, since `isWanted` lives
 * outside the browser. By default the READERS columns are left out, because `cells` does not
 * follow them.
 */
async function readCells(window: Page, isWanted = (id: string) => !READERS.some(([reader]) => reader === id)) {
  const rows = await window.locator('tr[data-row-id]').evaluateAll((rows) => {
    const read = (cell: Element): string => {
      const box = cell.querySelector('[role="checkbox"]');
      if (box) return box.getAttribute('aria-checked') === 'true' ? 'yes' : '';
      const field = cell.querySelector<HTMLTextAreaElement>('textarea, input:not([type="checkbox"])');
      // While a cell has a field, its text is the field's value and not part of the text content.
      if (field) return field.value;
      // Hints and buttons are taken out of a copy, so the table on screen stays as it is.
      const copy = cell.cloneNode(true);
      if (!(copy instanceof Element)) return '';
      for (const hint of copy.querySelectorAll('[data-quiet], button')) hint.remove();
      // Options and links have their names as titles. What stands beside them counts those that are cut off.
      const names = [...copy.querySelectorAll('span[title]')].map((tag) => tag.textContent);
      return names.join(', ') || (copy.textContent ?? '').trim().replace('No relations', '');
    };
    return rows.map((row) => {
      const cells = [...row.querySelectorAll('td[data-property-id]')];
      const values = cells.map((cell) => [cell.getAttribute('data-property-id') ?? '', read(cell)] as const);
      return [row.getAttribute('data-row-id') ?? '', values] as const;
    });
  });
  // Empty cells get no entry, and neither do the columns about creation and last edit, so whatever
  // is compared with the outcome must leave them out too.
  const isTyped = ([id, text]: readonly [string, string]) => text !== '' && !/^(created|last_edited)_/.test(id);
  const filled = rows.map(([rowId, values]) => [
    rowId,
    Object.fromEntries(values.filter((value) => isTyped(value) && isWanted(value[0]))),
  ]);
  const cells: Cells = Object.fromEntries(filled);
  return cells;
}

const readHeaders = (window: Page): Promise<string[]> =>
  window.locator('th[data-property-id] [data-name]').allTextContents();

/** A table on screen in two windows, and what it must show after all that was done to it. */
export class ShapedTable {
  #words = 0;

  /**
   * Private because a table is of use only once its rows are stored and both windows show them,
   * which create sees to.
   */
  private constructor(
    /** The window in which the next step is done. */
    public page: Page,
    public other: Page,
    readonly person: Person,
    readonly random: Random,
    readonly id: string,
    readonly shopsId: string,
    readonly cells: Cells,
  ) {}

  static async create(page: Page, other: Page, person: Person, random: Random): Promise<ShapedTable> {
    // Rows are posted one at a time, so `rowIds` has the order of `rows`, and the positions count
    // from 1.
    const createDatabase = async (title: string, rows: readonly object[]) => {
      const fields = { title, type: 'database', properties: { _needsSetup: false } };
      const { id } = await person.api<PageRecord>('/v1/pages', fields);
      const rowIds: string[] = [];
      for (const [index, properties] of rows.entries()) {
        const row = { id: crypto.randomUUID(), type: 'database_row', database_id: id, position: index + 1, properties };
        rowIds.push((await person.api<{ id: string }>('/v1/blocks', row)).id);
      }
      return { id, rowIds };
    };
    // Shops comes first, as the relation column of the other table needs its id.
    const shops = await createDatabase(
      'Shops',
      Object.entries(SHOP_KINDS).map(([name, kind]) => ({ title: runs(name), kind })),
    );
    const { id, rowIds } = await createDatabase('Shopping', ROWS);
    // Sends one request after the other, with the index as position. READERS are passed last
    // because they refer to columns before them.
    const addColumns = async (database_id: string, columns: typeof COLUMNS) => {
      for (const [position, [property_id, property_name, property_type, property_config = {}]] of columns.entries()) {
        const property = { property_id, property_name, property_type, property_config, property_position: position };
        await person.api('/database-schema/', { database_id, ...property });
      }
    };
    await addColumns(shops.id, [
      ['title', 'Name', 'title'],
      ['kind', 'Kind', 'select', options('Near', 'Far')],
    ]);
    await addColumns(id, [...COLUMNS, ['shops', 'Shops', 'relation', { database_id: shops.id }], ...READERS]);
    // The format of a view is made from the stored columns, so these are read back after the last
    // one was added.
    const { schemas } = await person.api<{ schemas: SchemaProperty[] }>(`/database-schema/${id}`);
    for (const layout of LAYOUTS) {
      const format = getDefaultViewFormat(layout, schemas);
      const view = { database_id: id, name: layout, view_type: layout, format, is_default: layout === 'table' };
      await person.api(`/database-views/${id}`, view);
    }
    for (const window of [page, other]) {
      await window.setViewportSize({ width: 2600, height: 1000 });
      await window.goto(`/files/editor/${id}`);
      await expect(window.locator('tr[data-row-id]')).toHaveCount(ROWS.length);
    }
    // Each row gets a copy, as later writes to these objects must not change SHOWN for the next
    // table.
    const cells = Object.fromEntries(rowIds.map((rowId, index) => [rowId, { ...SHOWN[index] }]));
    return new ShapedTable(page, other, person, random, id, shops.id, cells);
  }

  choose<Item>(items: readonly Item[]): Item {
    const item = this.random.pick(items);
    if (item === undefined) throw new Error('There is nothing to choose from.');
    return item;
  }

  /** A name that nothing has yet. */
  nextWord(): string {
    this.#words += 1;
    return `Word${this.#words}`;
  }

  get rowIds(): string[] {
    return Object.keys(this.cells);
  }

  /** What the cells of a row must show. */
  valuesOf(rowId: string): Record<string, string> {
    // Adds an empty entry for an unknown row, and hands out the kept object itself, so writing to
    // it changes what check expects. Asking for a deleted row would make that row expected again.
    this.cells[rowId] ??= {};
    return this.cells[rowId];
  }

  /**
   * The default window is looked up at each call, so it follows when `page` is changed.
   */
  cell = (rowId: string, columnId: string, window = this.page) => cellOf(window, rowId, columnId);

  header = (columnId: string, window = this.page) => window.locator(`th[data-property-id="${columnId}"]`);

  async columns(): Promise<SchemaProperty[]> {
    // The columns come from storage, so a change that is still being saved would be missing from
    // them.
    await waitUntilSaved(this.page);
    const { schemas } = await this.person.api<{ schemas: SchemaProperty[] }>(`/database-schema/${this.id}`);
    return schemas.filter(({ property_type }) => !/^(created|last_edited)_/.test(property_type));
  }

  /** A column of one of these types; null when all were deleted or retyped. */
  async pickColumn(...types: string[]): Promise<SchemaProperty | null> {
    const found = (await this.columns()).filter(({ property_type }) => types.includes(property_type));
    return this.random.pick(found) ?? null;
  }

  /**
   * A view has either a visible tab or a place under More, whose button bears the name of the view
   * chosen there. Both ways return early if the view is open already.
   */
  async showLayout(name: string): Promise<void> {
    const { page } = this;
    const tab = page.getByRole('tab', { name: `${name} view`, exact: true });
    const more = page.getByRole('button', { name: /^More(:|$)/ });
    // isVisible does not wait, so the views have to be on screen before it is asked.
    await expect(more).toBeVisible();
    if (await tab.isVisible()) {
      if ((await tab.getAttribute('aria-selected')) === 'true') return;
      await tab.click();
    } else {
      if ((await more.textContent())?.includes(name)) return;
      await more.click();
      await page.getByRole('dialog', { name: 'More database views' }).getByText(name, { exact: true }).click();
    }
    await expect(tab.and(page.locator('[aria-selected="true"]')).or(more.getByText(name))).toBeVisible();
  }

  /**
   * The button is found by the column's name, so the property passed in must carry its present
   * name. After a renaming it has to be loaded again.
   */
  async columnMenu({ property_id, property_name }: SchemaProperty, item: string, window = this.page): Promise<void> {
    const header = this.header(property_id, window);
    await header.hover();
    await header.getByRole('button', { name: `Open column actions for ${property_name}` }).click();
    await window.getByRole('menuitem', { name: item, exact: true }).click();
  }

  /** Changes a column in its dialog. */
  async editColumn(column: SchemaProperty, change: (window: Page) => Promise<unknown>, window = this.page) {
    await this.columnMenu(column, 'Edit property', window);
    await change(window);
    await window.getByRole('button', { name: 'Update', exact: true }).click();
    // It asks first where values cannot be read as the new type.
    const agree = window.getByRole('alertdialog').getByRole('button', { name: 'Change type' });
    // The question may come late or not at all, so each try agrees if it is there and then wants
    // all dialogs gone.
    await expect(async () => {
      if (await agree.isVisible()) await agree.click();
      expect(await window.locator('[role="dialog"], [role="alertdialog"]').count()).toBe(0);
    }).toPass();
  }

  async rowMenu(rowId: string, item: 'Duplicate' | 'Delete'): Promise<void> {
    // This does not touch `cells`: the caller has to remove a deleted row from there, and
    // learnNewRows can take over a duplicate.
    await this.cell(rowId, 'title').click({ button: 'right' });
    await this.page.getByRole('menuitem', { name: new RegExp(`^${item} .* page$`) }).click();
  }

  /** Both windows show what each cell must hold, below the same columns. */
  async check(step: string): Promise<void> {
    await this.showLayout('table');
    const wanted: Cells = {};
    for (const [rowId, values] of Object.entries(this.cells)) {
      // readCells gives no entry for an empty cell, so '' is dropped here as well.
      wanted[rowId] = Object.fromEntries(Object.entries(values).filter(([, text]) => text !== ''));
    }
    for (const [place, window] of Object.entries({ 'its window': this.page, 'the other window': this.other })) {
      // Rows neither come nor go while somebody works among them.
      await window.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
      await expect.poll(() => readCells(window), { message: `after "${step}", in ${place}` }).toEqual(wanted);
      await waitUntilSaved(window);
    }
    // The current window is the measure: the other one must show the same names in the same order.
    const headers = await readHeaders(this.page);
    await expect.poll(() => readHeaders(this.other), { message: `the columns after "${step}"` }).toEqual(headers);
  }

  /** What the formulas of each row say in a window. */
  async results(window = this.page): Promise<Cells> {
    let results: Cells = {};
    // A result that is missing, empty or still being computed fails the try, which is repeated for
    // up to 15 seconds.
    await expect(async () => {
      results = await readCells(window, (id) => RESULTS.includes(id));
      for (const rowId of this.rowIds) expect(Object.keys(results[rowId] ?? {})).toEqual(RESULTS);
      expect(JSON.stringify(results)).not.toContain('Computing');
    }).toPass({ timeout: 15_000 });
    return results;
  }

  /** Does what must not change any result. */
  async keepResults(change: () => Promise<unknown>): Promise<void> {
    // Results are kept by row id, so the change must neither add nor delete rows.
    const before = await this.results();
    await change();
    await waitUntilSaved(this.page);
    for (const window of [this.page, this.other]) {
      await expect.poll(() => this.results(window), { message: 'the results of formulas' }).toEqual(before);
    }
  }

  /** Takes over what new rows show, once `judge` accepts each of them. */
  async learnNewRows(judge: (shown: Record<string, string>) => void): Promise<void> {
    await this.showLayout('table');
    await expect(async () => {
      const found = Object.entries(await readCells(this.page)).filter(([rowId]) => !this.cells[rowId]);
      expect(found.length, 'the new rows are in the table').toBeGreaterThan(0);
      for (const [, shown] of found) judge(shown);
      // Comes last, so a try in which `judge` throws leaves `cells` as it was, and the same rows
      // count as new in the next one.
      Object.assign(this.cells, Object.fromEntries(found));
    }).toPass({ timeout: 15_000 });
  }

  /** Takes over what a column shows in a window that is opened anew. */
  async learnColumn(columnId: string): Promise<void> {
    // The reload could lose what is not stored yet.
    await waitUntilSaved(this.page);
    await this.page.reload();
    // `cells` must already have the right rows, as their number is what is waited for.
    await expect(this.page.locator('tr[data-row-id]')).toHaveCount(this.rowIds.length);
    const shown = await readCells(this.page);
    // A cell without an entry is kept as ''. A column of READERS would get '' in each row, since
    // readCells leaves it out here.
    for (const rowId of this.rowIds) this.valuesOf(rowId)[columnId] = shown[rowId]?.[columnId] ?? '';
  }

  /** The names of all stored rows. */
  async storedNames(): Promise<string[]> {
    const rows: DatabaseRow[] = await storedRows(this.person, this.id);
    return rows.map(extractTitle);
  }
}
