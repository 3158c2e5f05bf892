import type { Page } from '@playwright/test';
import type { Random } from '../../src/data/testing/random';
import { getDefaultViewFormat } from '../../src/database/engine/layouts/layouts';
import type { DatabaseRow, SchemaProperty } from '../../src/shared/databaseTypes';
import type { PageRecord } from '../../src/shared/records';
import { extractTitle } from '../../src/shared/titles';
import { expect, type Person } from '../fixtures';
import { cellOf, runs, storedRows, waitUntilSaved } from '../testData';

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

const ROWS: object[] = [
  { title: runs('Bread'), note: 'rye', amount: 1.5, status: 'doing', size: 'high', tags: ['red', 'blue'] },
  { title: runs('Milk'), note: 'not-started', status: 'not-started', size: 'medium', due: { start: '2026-05-09' } },
  { title: runs('Soap'), amount: 1200, status: 'done', size: 'low', tags: ['green'], checked: true },
  { title: runs('Tea'), note: 'black', amount: 0.3, status: 'not-started', size: 'high' },
];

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
];

/** What the filled cells of each row show, by the id of their column. */
export type Cells = Record<string, Record<string, string>>;

const readCells = (page: Page): Promise<Cells> =>
  page.locator('tr[data-row-id]').evaluateAll((rows) => {
    const read = (cell: Element): string => {
      const box = cell.querySelector('[role="checkbox"]');
      if (box) return box.getAttribute('aria-checked') === 'true' ? 'yes' : '';
      const field = cell.querySelector<HTMLTextAreaElement>('textarea, input[type="text"]');
      if (field) return field.value;
      const copy = cell.cloneNode(true);
      if (!(copy instanceof Element)) return '';
      for (const hint of copy.querySelectorAll('[data-quiet], button')) hint.remove();
      return (copy.textContent ?? '').trim();
    };
    return Object.fromEntries(
      rows.map((row) => {
        const cells = [...row.querySelectorAll('td[data-property-id]')];
        const values = cells.map((cell) => [cell.getAttribute('data-property-id') ?? '', read(cell)] as const);
        const typed = values.filter(([id, text]) => text !== '' && !/^(created|last_edited)_/.test(id));
        return [row.getAttribute('data-row-id') ?? '', Object.fromEntries(typed)];
      }),
    );
  });

/** A table on screen in two windows, and what it must show after all that was done to it. */
export class ShapedTable {
  private constructor(
    readonly page: Page,
    readonly other: Page,
    readonly person: Person,
    readonly random: Random,
    readonly id: string,
    readonly cells: Cells,
  ) {}

  static async create(page: Page, other: Page, person: Person, random: Random): Promise<ShapedTable> {
    const fields = { title: 'Shopping', type: 'database', properties: { _needsSetup: false } };
    const { id } = await person.api<PageRecord>('/v1/pages', fields);
    for (const [position, [property_id, property_name, property_type, property_config = {}]] of COLUMNS.entries()) {
      const property = { property_id, property_name, property_type, property_config, property_position: position };
      await person.api('/database-schema/', { database_id: id, ...property });
    }
    const { schemas } = await person.api<{ schemas: SchemaProperty[] }>(`/database-schema/${id}`);
    for (const layout of LAYOUTS) {
      const format = getDefaultViewFormat(layout, schemas);
      const view = { database_id: id, name: layout, view_type: layout, format, is_default: layout === 'table' };
      await person.api(`/database-views/${id}`, view);
    }
    const cells: Cells = {};
    for (const [index, properties] of ROWS.entries()) {
      const row = { type: 'database_row', database_id: id, position: index + 1, properties };
      const { id: rowId } = await person.api<{ id: string }>('/v1/blocks', { id: crypto.randomUUID(), ...row });
      cells[rowId] = {};
    }
    const table = new ShapedTable(page, other, person, random, id, cells);
    for (const window of [page, other]) {
      await window.setViewportSize({ width: 2600, height: 1000 });
      await window.goto(`/files/editor/${id}`);
      await expect(window.locator('tr[data-row-id]')).toHaveCount(ROWS.length);
    }
    const [bread, milk, soap, tea] = Object.keys(cells);
    Object.assign(cells, {
      [bread ?? '']: { title: 'Bread', note: 'rye', amount: '1.5', status: 'Doing', size: 'High', tags: 'RedBlue' },
      [milk ?? '']: { title: 'Milk', note: 'not-started', status: 'Not started', size: 'Medium', due: 'May 9, 2026' },
      [soap ?? '']: { title: 'Soap', amount: '1200', status: 'Done', size: 'Low', tags: 'Green', checked: 'yes' },
      [tea ?? '']: { title: 'Tea', note: 'black', amount: '0.3', status: 'Not started', size: 'High' },
    });
    return table;
  }

  choose<Item>(items: readonly Item[]): Item {
    const item = this.random.pick(items);
    if (item === undefined) throw new Error('There is nothing to choose from.');
    return item;
  }

  get rowIds(): string[] {
    return Object.keys(this.cells);
  }

  cell = (rowId: string, columnId: string) => cellOf(this.page, rowId, columnId);

  header = (columnId: string) => this.page.locator(`th[data-property-id="${columnId}"]`);

  async columns(): Promise<SchemaProperty[]> {
    await waitUntilSaved(this.page);
    const { schemas } = await this.person.api<{ schemas: SchemaProperty[] }>(`/database-schema/${this.id}`);
    return schemas.filter(({ property_type }) => !/^(created|last_edited)_/.test(property_type));
  }

  /** A column of one of these types; null when all were deleted or retyped. */
  async pickColumn(...types: string[]): Promise<SchemaProperty | null> {
    const found = (await this.columns()).filter(({ property_type }) => types.includes(property_type));
    return this.random.pick(found) ?? null;
  }

  async showLayout(name: string): Promise<void> {
    const { page } = this;
    const tab = page.getByRole('tab', { name: `${name} view`, exact: true });
    const more = page.getByRole('button', { name: /^More(:|$)/ });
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

  async columnMenu({ property_id, property_name }: SchemaProperty, item: string): Promise<void> {
    await this.header(property_id).hover();
    await this.header(property_id)
      .getByRole('button', { name: `Open column actions for ${property_name}` })
      .click();
    await this.page.getByRole('menuitem', { name: item, exact: true }).click();
  }

  /** Changes a column in its dialog. */
  async editColumn(column: SchemaProperty, change: () => Promise<unknown>): Promise<void> {
    await this.columnMenu(column, 'Edit property');
    await change();
    await this.page.getByRole('button', { name: 'Update', exact: true }).click();
    await expect(this.page.getByRole('dialog')).toHaveCount(0);
  }

  /** Both windows show what each cell must hold, and so does one that is opened anew. */
  async check(step: string): Promise<void> {
    await this.showLayout('table');
    const wanted: Cells = {};
    for (const [rowId, values] of Object.entries(this.cells)) {
      wanted[rowId] = Object.fromEntries(Object.entries(values).filter(([, text]) => text !== ''));
    }
    await expect.poll(() => readCells(this.page), { message: `after "${step}", in its window` }).toEqual(wanted);
    await waitUntilSaved(this.page);
    await expect.poll(() => readCells(this.other), { message: `after "${step}", in the other window` }).toEqual(wanted);
  }

  /** Takes over what new rows show, after `judge` has looked at each of them. */
  async learnNewRows(judge: (shown: Record<string, string>) => void): Promise<void> {
    await this.showLayout('table');
    const isShown = async () => (await this.page.locator('tr[data-row-id]').count()) > this.rowIds.length;
    await expect.poll(isShown, { message: 'the new rows are in the table' }).toBe(true);
    for (const [rowId, shown] of Object.entries(await readCells(this.page))) {
      if (this.cells[rowId]) continue;
      judge(shown);
      this.cells[rowId] = shown;
    }
  }

  /** The names of all stored rows. */
  async storedNames(): Promise<string[]> {
    const rows: DatabaseRow[] = await storedRows(this.person, this.id);
    return rows.map(extractTitle);
  }
}
