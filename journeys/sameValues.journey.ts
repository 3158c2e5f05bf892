import { readFile } from 'node:fs/promises';
import type { PageRecord } from '../src/shared/records';
import { expect, test } from './fixtures';
import { cellOf, runs, storedRows, waitUntilSaved } from './testData';

/* A person plans and bills a project west of the server: every view, sum and export says the same. */

test.use({ timezoneId: 'America/Los_Angeles', serverSettings: { TZ: 'Pacific/Auckland' } });

const date = { property_type: 'date' };
const formula = (expression: string) => ({ property_type: 'formula', property_config: { expression } });
const options = ['Open', 'Done'].map((name) => ({ id: `stage-${name}`, name, color: 'blue' }));
const COLUMNS: [id: string, name: string, definition: object][] = [
  ['title', 'Name', { property_type: 'title' }],
  ['prop_1', 'Begin', date],
  ['visit', 'Visit', { property_type: 'date', property_config: { timezone: 'UTC', include_time: true } }],
  ['stage', 'Stage', { property_type: 'status', property_config: { options } }],
  ['price', 'Price', { property_type: 'number', property_config: { format: 'dollar' } }],
  ['gross', 'Gross', formula('Price * 1.19')],
  ['days', 'Days', formula('Visit - Begin')],
  ['ready', 'Ready', formula('if(Stage = "Done", 1, 0)')],
  ['today', 'Now', formula('today()')],
];

test('a project is planned and billed', async ({ page, person }) => {
  const create = async (title: string) =>
    (await person.api<PageRecord>('/v1/pages', { title, type: 'database', properties: { _needsSetup: false } })).id;
  const id = await create('Jobs');
  const properties = COLUMNS.map(([property_id, property_name, definition], property_position) => ({
    ...{ property_id, property_name, property_position },
    ...definition,
  }));
  await person.api(`/database-schema/${id}/reorder`, { properties }, 'PUT');
  const add = async (position: number, values: object) =>
    (
      await person.api<PageRecord>('/v1/blocks', {
        type: 'database_row',
        database_id: id,
        position,
        properties: values,
      })
    ).id;
  const visit = { start: '2027-01-08T17:30:00.000Z', reminder: 'none' };
  const roof = await add(1, { title: runs('Roof'), prop_1: '2027-01-11', visit, stage: 'stage-Done', price: 10.5 });
  const wall = await add(2, { title: runs('Wall'), visit, stage: 'stage-Open', price: 2000 });
  const valuesOf = async (rowId: string) => (await storedRows(person, id)).find((row) => row.id === rowId)?.properties;
  await page.goto(`/files/editor/${id}`);

  // Figures are rounded, and what lacks a date has no days.
  await expect(cellOf(page, roof, 'gross')).toContainText('12.5');
  await expect(cellOf(page, roof, 'days')).toContainText('-2');
  await expect(cellOf(page, wall, 'days')).toContainText('Empty');

  // The formula counts on when its option is called otherwise.
  await expect(cellOf(page, roof, 'ready')).toContainText('1');
  const header = page.locator('th[data-property-id="stage"]');
  await header.hover();
  await header.getByRole('button', { name: 'Open column actions for Stage' }).click();
  await page.getByRole('menuitem', { name: 'Edit property', exact: true }).click();
  await page.getByLabel('Status 2 name').fill('Finished');
  await page.getByRole('button', { name: 'Update', exact: true }).click();
  await expect(cellOf(page, roof, 'stage')).toContainText('Finished');
  await expect(cellOf(page, roof, 'ready')).toContainText('1');

  // What a script stores by name stays when the column is renamed.
  await person.api('/v1/database-rows', { changes: { [wall]: { Begin: '2027-01-04' } } }, 'PATCH');
  await expect(cellOf(page, wall, 'prop_1')).toContainText('January 4, 2027');
  await person.api(`/database-schema/${id}/prop_1`, { property_name: 'First day' }, 'PUT');
  await page.reload();
  await expect(cellOf(page, wall, 'prop_1')).toContainText('January 4, 2027');
  await expect(cellOf(page, wall, 'days')).toContainText('4');
  await expect(cellOf(page, roof, 'ready')).toContainText('1');

  // A new timeline takes the second date for the end, though this one lies before the start.
  await page.getByRole('button', { name: 'Add a view' }).click();
  await page.getByRole('radio', { name: 'Gantt / Timeline view', exact: true }).check();
  await page.getByRole('button', { name: 'Create view' }).click();
  const bar = page.getByRole('article', { name: 'Open timeline bar for Roof' });
  await bar.press('Shift+ArrowRight');
  await waitUntilSaved(page);
  const moved = { ...visit, start: '2027-01-09T17:30:00.000Z' };
  await expect.poll(() => valuesOf(roof)).toMatchObject({ prop_1: '2027-01-12', visit: moved });
  await bar.press('Alt+Shift+ArrowRight');
  const pulled = { ...visit, start: '2027-01-13T17:30:00.000Z' };
  await expect.poll(() => valuesOf(roof)).toMatchObject({ prop_1: '2027-01-12', visit: pulled });
  await bar.hover();
  const box = (await bar.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
  await page.mouse.down();
  await page.mouse.move(box.x + box.width / 2 - 60, box.y + box.height / 2, { steps: 8 });
  await page.mouse.up();
  await expect.poll(async () => (await valuesOf(roof))?.prop_1).not.toBe('2027-01-12');
  const { prop_1: begin, visit: carried } = (await valuesOf(roof)) ?? {};
  const days = (Date.parse(String(begin)) - Date.parse('2027-01-12')) / 86_400_000;
  expect(carried).toEqual({ ...visit, start: new Date(Date.parse(pulled.start) + days * 86_400_000).toISOString() });

  // The exported page counts its days as the person does.
  const today = await page.evaluate(() =>
    new Date().toLocaleDateString('en-US', { year: 'numeric', month: 'long', day: 'numeric' }),
  );
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'More options' }).first().click();
  await page.getByRole('menuitem', { name: 'Export' }).click();
  await page.getByRole('menuitem', { name: 'Markdown' }).click();
  expect(await readFile(await (await download).path(), 'utf8')).toContain(`| ${today} |`);
});
