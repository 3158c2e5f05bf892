import { getDefaultViewFormat } from '../src/database/engine/layouts/layouts';
import { viewTypeIcon } from '../src/database/session/views/viewRules';
import type { SchemaProperty } from '../src/shared/databaseTypes';
import type { PageRecord } from '../src/shared/records';
import { expect, type Person, test } from './fixtures';
import { createPage, runs } from './testData';

const options = (...named: [name: string, color: string][]) => ({
  options: named.map(([name, color]) => ({ id: name, name, color })),
});
const COLUMNS = [
  ['title', 'Name', 'title', {}],
  ['stage', 'Stage', 'select', options(['Planned', 'gray'], ['Under way', 'blue'], ['Done', 'green'])],
  ['area', 'Area', 'multi_select', options(['Beds', 'brown'], ['Trees', 'green'], ['Shed', 'orange'])],
  ['start', 'Start', 'date', {}],
  ['cost', 'Cost', 'number', { format: 'euro', precision: 0 }],
] as const;
const TASKS = [
  ['Measure the plot', 'Done', 'Beds', 2, 0],
  ['Order seeds', 'Done', 'Beds', 5, 46],
  ['Build two raised beds', 'Under way', 'Beds', 9, 180],
  ['Prune the apple tree', 'Under way', 'Trees', 12, 0],
  ['Mend the shed roof', 'Planned', 'Shed', 17, 240],
  ['Set up a rain barrel', 'Planned', 'Shed', 20, 65],
  ['Plant a quince', 'Planned', 'Trees', 24, 38],
] as const;

/** A database of tasks, with a table, a board and a calendar. */
async function createTasks(person: Person): Promise<string> {
  const fields = { title: 'Garden tasks', type: 'database', icon: '🧺', properties: { _needsSetup: false } };
  const { id } = await person.api<PageRecord>('/v1/pages', fields);
  const properties = COLUMNS.map(
    ([property_id, property_name, property_type, property_config], property_position): SchemaProperty => ({
      property_id,
      property_name,
      property_type,
      property_config,
      property_position,
    }),
  );
  await person.api(`/database-schema/${id}/reorder`, { properties }, 'PUT');
  for (const [position, [title, stage, area, day, cost]] of TASKS.entries()) {
    const start = { start: `2027-03-${String(day).padStart(2, '0')}` };
    const values = { title: runs(title), stage, area: [area], start, cost };
    await person.api('/v1/blocks', { type: 'database_row', database_id: id, position, properties: values });
  }
  for (const [view_order, name] of ['Table', 'Board', 'Calendar'].entries()) {
    const view_type = name.toLowerCase();
    const format = { ...getDefaultViewFormat(view_type, properties), preview_properties: ['area', 'start'] };
    const body = {
      name,
      view_type,
      format,
      visible_properties: COLUMNS.map(([column]) => column),
      is_default: name === 'Table',
      config: { view_order, icon: viewTypeIcon(view_type) },
    };
    await person.api(`/database-views/${id}`, body);
  }
  return id;
}

const block = (type: string, text: string, more = {}) => ({
  id: crypto.randomUUID(),
  type,
  children: [{ text }],
  ...more,
});

test.use({ viewport: { width: 1280, height: 760 } });

test('the pictures of the README', async ({ page, person }) => {
  for (const [icon, title] of [
    ['📚', 'Reading notes'],
    ['🍲', 'Recipes'],
    ['🧭', 'Summer trip'],
  ] as const) {
    await createPage(person, title, [], { icon });
  }
  const tasks = await createTasks(person);
  const content = [
    block('paragraph', 'Less lawn, more to eat. The south side gets six hours of sun from April on.'),
    block('callout', 'The last frost came on May 9 last year. Nothing tender goes out before then.'),
    block('heading_2', 'This weekend'),
    block('to_do', 'Test the soil behind the shed', { properties: { checked: true } }),
    block('to_do', 'Ask next door about the compost'),
    block('to_do', 'Draw the beds to scale'),
    block('heading_2', 'What grew well'),
    block('bulleted_list_item', 'Runner beans along the fence'),
    block('bulleted_list_item', 'Chard, from May until the first snow'),
  ];
  const plan = await createPage(person, 'Garden plan', [], { icon: '🌱', content });

  const capture = async (name: string, shown: string) => {
    await expect(page.getByText(shown)).toBeVisible();
    await page.mouse.move(1270, 750);
    await page.evaluate(() => document.fonts.ready);
    await page.screenshot({ path: `docs/${name}.png`, animations: 'disabled' });
  };
  await page.goto(`/files/editor/${plan}`);
  await capture('page', 'Runner beans along the fence');
  await page.goto(`/files/editor/${tasks}`);
  await capture('table', 'Plant a quince');
  await page.getByRole('tab', { name: 'Board' }).click();
  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: /Appearance/ }).click();
  await page.getByRole('menuitemradio', { name: 'Dark' }).click();
  await expect(page.locator('html')).toHaveClass('dark');
  await page.mouse.click(1000, 700);
  await capture('board', 'Plant a quince');
});
