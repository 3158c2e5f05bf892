import type { Locator, Page } from '@playwright/test';
import { getPropertyOptions } from '../src/database/engine/values/values';
import type { SchemaProperty } from '../src/shared/databaseTypes';
import type { PageRecord } from '../src/shared/records';
import { expect, type Person, test } from './fixtures';

/* Database rows as pages: beside their table, over it, and on their own. */

const PROPERTIES = [
  ['title', 'Name', 'title', {}],
  ['priority', 'Priority', 'select', { options: [{ id: 'high', name: 'High', color: 'red' }] }],
  ['hours', 'Hours', 'number', {}],
  ['due', 'Due', 'date', {}],
  ['call', 'Call', 'formula', { expression: 'concat(prop("Name"), "!")' }],
] as const;

async function newDatabase(person: Person, rows: string[]): Promise<{ id: string; rowIds: string[] }> {
  const properties = { _needsSetup: true };
  const { id } = await person.api<PageRecord>('/v1/pages', { title: 'Tasks', type: 'database', properties });
  for (const [place, [property_id, property_name, property_type, property_config]] of PROPERTIES.entries()) {
    const definition = { property_id, property_name, property_type, property_config, property_position: place };
    await person.api('/database-schema/', { database_id: id, ...definition });
  }
  const rowIds: string[] = [];
  for (const title of rows) {
    const fields = { title, type: 'database_row', database_id: id, parent_id: id };
    rowIds.push((await person.api<PageRecord>('/v1/pages', fields)).id);
  }
  return { id, rowIds };
}

async function openRow(page: Page, title: string): Promise<void> {
  await page.getByRole('cell', { name: title, exact: true }).hover();
  await page.getByRole('button', { name: `Open ${title} as page` }).click();
  await expect(page.getByLabel('Page title').last()).toHaveValue(title);
  const toggle = page
    .getByRole('region', { name: 'Database row properties' })
    .getByRole('button', { name: /^Properties/ });
  if ((await toggle.getAttribute('aria-expanded')) === 'false') await toggle.click();
}

test('a row whose properties cannot be loaded shows what it holds, readably', async ({ page, person }) => {
  const { id } = await newDatabase(person, []);
  const properties = { Stage: { id: 'o1', name: 'Open' }, Tags: ['Home', 'Work'], Paid: { checkbox: false } };
  const fields = { title: 'Order beans', type: 'database_row', database_id: id, parent_id: id, properties };
  const row = await person.api<PageRecord>('/v1/pages', fields);
  await page.route(/database[-_]schema/, (route) => route.fulfill({ json: [] }));
  await page.goto(`/files/editor/${row.id}`);
  const panel = page.getByRole('region', { name: 'Database row properties' });
  const toggle = panel.getByRole('button', { name: /^Properties/ });
  if ((await toggle.getAttribute('aria-expanded')) === 'false') await toggle.click();
  await expect(panel.getByText('Open', { exact: true })).toBeVisible();
  await expect(panel.getByText('Home, Work')).toBeVisible();
  await expect(panel.getByRole('checkbox', { name: 'Paid property' })).not.toBeChecked();
  await panel.getByText('Unchecked').click();
  await expect(panel.getByRole('checkbox')).toBeChecked();
});

test('a row beside its table: every change shows in both, and is stored', async ({ page, person }) => {
  const { id, rowIds } = await newDatabase(person, ['Order beans', 'Mend the fence']);
  await page.goto(`/files/editor/${id}`);
  await openRow(page, 'Order beans');
  const peek = page.getByRole('dialog', { name: 'Database row side peek' });
  const line = page.getByRole('row').filter({ hasText: 'beans' });
  await expect(peek.getByText('Order beans!')).toBeVisible();

  await peek.getByRole('button', { name: 'Priority property', exact: true }).click();
  await page.getByRole('option', { name: 'High' }).click();
  await expect(line).toContainText('High');
  await peek.getByRole('button', { name: 'Edit Hours property' }).click();
  await page.keyboard.type('3e');
  await peek.getByLabel('Page title').click();
  await expect(peek.getByRole('alert')).toHaveText('Enter a valid number, or clear the field.');
  await peek.getByRole('spinbutton', { name: 'Hours property' }).fill('3');
  await page.keyboard.press('Enter');
  await expect(line).toContainText('3');
  await peek.getByRole('button', { name: 'Delete Hours property' }).click();
  await expect(page.getByRole('alertdialog', { name: 'Delete property' })).toBeVisible();
  await page.keyboard.press('Escape');
  await expect(peek.getByRole('button', { name: 'Delete Hours property' })).toBeFocused();
  const naming = page.waitForRequest((request) => request.postData()?.includes('Order more beans') ?? false);
  await peek.getByLabel('Page title').fill('Order more beans');
  await page.keyboard.press('Enter');
  await page.keyboard.type('At the market');
  await expect(line).toContainText('Order more beans');
  expect((await naming).postData(), 'a name does not wait for the text').not.toContain('market');

  const stored = () => person.api<PageRecord>(`/v1/pages/${rowIds[0]}`);
  await expect.poll(async () => (await stored()).properties).toMatchObject({ hours: 3, priority: 'high' });
  await expect.poll(async () => (await stored()).title).toBe('Order more beans');

  // The table stays usable, and another row takes the place of the first.
  await openRow(page, 'Mend the fence');
  await peek.getByRole('button', { name: 'Open as full page', description: 'Open row as full page' }).click();
  await expect(page).toHaveURL(new RegExp(`/files/editor/${rowIds[1]}$`));
  await expect(page.getByRole('button', { name: 'Properties' })).toBeVisible();
  await page.goBack();
  await expect(peek.getByLabel('Page title')).toHaveValue('Mend the fence');
  await page.goBack();
  await expect(peek).toBeHidden();
  await expect(line).toContainText('High');

  await openRow(page, 'Mend the fence');
  await peek.getByLabel('Page title').press('Escape');
  await expect(peek).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(peek).toBeHidden();
});

test('options created offline, in a table and on a row page, join those that others have added by then', async ({
  page,
  person,
  context,
}) => {
  const { id, rowIds } = await newDatabase(person, ['Order beans', 'Mend the fence']);
  const tags = { property_id: 'tags', property_name: 'Tags', property_type: 'multi_select', property_config: {} };
  await person.api('/database-schema/', { database_id: id, ...tags, property_position: 9 });
  await page.goto(`/files/editor/${id}`);
  await openRow(page, 'Order beans');
  const panel = page.getByRole('region', { name: 'Database row properties' });
  const table = page.getByRole('row', { name: /Mend the fence/ });
  const create = async (place: Locator, property: string, name: string) => {
    await place.getByRole('button', { name: new RegExp(`^${property} property`) }).click();
    await page.getByPlaceholder('Search options...').fill(name);
    await page.getByRole('button', { name: 'Create option' }).click();
    await page.getByRole('button', { name: 'Create option' }).click();
  };

  await context.setOffline(true);
  await create(table, 'Priority', 'Low');
  await expect(page.getByText(/your change is saved later/)).toHaveCount(1);
  await expect(page.getByText('Failed to update property options')).toHaveCount(0);
  await create(panel, 'Tags', 'Garden');
  await create(panel, 'Tags', 'Home');
  const theirs = [
    { id: 'high', name: 'High', color: 'red' },
    { id: 'theirs', name: 'Urgent', color: 'pink' },
  ];
  const config = { property_config: { options: theirs } };
  await person.api(`/database-schema/${id}/priority`, config, 'PUT');
  await person.api(`/database-schema/${id}/tags`, { property_config: { options: [theirs[1]] } }, 'PUT');
  await context.setOffline(false);

  const optionsOf = async (property: string) => {
    const { schemas } = await person.api<{ schemas: SchemaProperty[] }>(`/database-schema/${id}`);
    const stored = schemas.find(({ property_id }) => property_id === property);
    return stored ? getPropertyOptions(stored) : [];
  };
  const namesOf = async (property: string) => (await optionsOf(property)).map(({ name }) => name).sort();
  await expect.poll(() => namesOf('priority')).toEqual(['High', 'Low', 'Urgent']);
  await expect.poll(() => namesOf('tags')).toEqual(['Garden', 'Home', 'Urgent']);
  const stored = async (rowId?: string) => (await person.api<PageRecord>(`/v1/pages/${rowId}`)).properties;
  const low = (await optionsOf('priority')).find(({ name }) => name === 'Low');
  await expect.poll(() => stored(rowIds[1])).toMatchObject({ priority: low?.id });
  await expect.poll(() => stored(rowIds[0])).toMatchObject({ tags: [{ name: 'Garden' }, { name: 'Home' }] });
  await page.reload();
  await expect(table).toContainText('Low');
});

test.describe('on a phone', () => {
  test.use({ viewport: { width: 380, height: 760 }, hasTouch: true, isMobile: true });

  test('expanded properties are so on the next row, too, and open no panel over the database', async ({
    page,
    person,
  }) => {
    const { rowIds } = await newDatabase(person, ['Order beans', 'Mend the fence']);
    await page.goto(`/files/editor/${rowIds[0]}`);
    const toggle = page.getByRole('button', { name: /^Properties/ });
    await toggle.tap();
    await expect(toggle).toHaveAttribute('aria-expanded', 'true');
    await page.locator('.page-menu-bar').getByText('Tasks').tap();
    await expect(page.getByRole('columnheader', { name: 'Hours' })).toBeAttached();
    await expect(page.getByRole('complementary', { name: 'Page properties' })).toHaveCount(0);

    const description = await page.getByRole('button', { name: 'Add description' }).boundingBox();
    await page.touchscreen.tap(250, (description?.y ?? 0) + 10);
    await expect(page.getByLabel('Database name', { exact: true })).toHaveCount(0);

    await page.getByRole('button', { name: 'Mend the fence', exact: true }).tap();
    await expect(page.getByLabel('Page title')).toHaveValue('Mend the fence');
    await expect(toggle).toHaveAttribute('aria-expanded', 'true');
  });
});

test('a row without a name takes what is typed from the click on, however long its page is on its way', async ({
  page,
  person,
}) => {
  const { id } = await newDatabase(person, []);
  for (const [place, [title, text]] of [
    ['', ''],
    ['', 'By Friday'],
    ['Mend the fence', ''],
  ].entries()) {
    await person.api('/v1/blocks', {
      ...{ id: crypto.randomUUID(), type: 'database_row', database_id: id, parent_id: id, position: place * 10 + 10 },
      content: [{ id: 'a', type: 'paragraph', children: [{ text }] }],
      properties: { title },
    });
  }
  await page.route(/\/v1\/pages\/[^/]+$/, async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 400));
    await route.continue();
  });
  await page.goto(`/files/editor/${id}`);
  const names = page.locator('.title-cell-name');
  const peek = page.getByRole('dialog', { name: 'Database row side peek' });
  for (const [place, name] of ['Seeds', 'Soil'].entries()) {
    await names.nth(place).click();
    await page.keyboard.type(name, { delay: 60 });
    await expect(peek.getByLabel('Page title')).toHaveValue(name);
    await expect(names.nth(place)).toHaveText(name);
  }
  await expect(peek.getByText('By Friday')).toBeVisible();

  // A name that is there already is not written over, and the keys are the panel's.
  await names.nth(2).click();
  await page.keyboard.type('x');
  await expect(peek.getByLabel('Page title')).toHaveValue('Mend the fence');
  await page.keyboard.press('Escape');
  await expect(peek).toBeHidden();
  await expect(names).toHaveText(['Seeds', 'Soil', 'Mend the fence']);
});

test('a date on a row page reminds as long as it says so', async ({ page, person }) => {
  const { rowIds } = await newDatabase(person, ['Call Ben']);
  await page.goto(`/files/editor/${rowIds[0]}`);
  await page.getByRole('button', { name: /^Properties/ }).click();
  const dates = page.getByRole('dialog', { name: 'Date editor' });
  const reminders = async () => {
    const found = await person.api<{ reminders: { status: string }[] }>(`/v1/reminders?target_block_id=${rowIds[0]}`);
    return found.reminders.filter(({ status }) => status === 'scheduled').length;
  };
  const edit = async (change: () => Promise<unknown>) => {
    await page.getByRole('button', { name: /^Edit Due/ }).click();
    await change();
    await page.getByLabel('Page title').click();
    await expect(dates).toBeHidden();
  };

  await edit(async () => {
    // A day to come: a reminder for today may be due, and sent, before it is counted.
    await dates.getByRole('button', { name: 'Next month' }).click();
    await dates.getByRole('cell').getByText('15', { exact: true }).click();
    await dates.getByRole('button', { name: 'Add reminder' }).click();
  });
  await expect.poll(reminders).toBe(1);
  await edit(() => dates.getByRole('combobox', { name: /^Reminder 1/ }).selectOption('none'));
  await expect.poll(reminders).toBe(0);
  await expect.poll(async () => (await person.api<PageRecord>(`/v1/pages/${rowIds[0]}`)).properties.due).toBeTruthy();

  await page.getByRole('button', { name: 'Rename Due property' }).click();
  await page.keyboard.type('Deadline');
  await page.getByRole('button', { name: 'Save property name' }).click();
  // Whoever was in the title goes on there.
  const title = page.getByLabel('Page title');
  await expect(title).toBeFocused();
  const deleteButton = page.getByRole('button', { name: 'Delete Deadline property' });
  const question = page.getByRole('alertdialog', { name: 'Delete property' });
  await deleteButton.click();
  await expect(question).toContainText('will no longer show its values');
  await page.keyboard.press('Escape');
  await expect(title).toBeFocused();
  expect((await person.api<PageRecord>(`/v1/pages/${rowIds[0]}`)).properties.due).toBeTruthy();
  await deleteButton.click();
  await question.getByRole('button', { name: 'Delete' }).click();
  await expect(
    page.getByRole('button', { name: 'Add property', description: 'Add database row property' }),
  ).toBeFocused();
  await expect.poll(async () => (await person.api<PageRecord>(`/v1/pages/${rowIds[0]}`)).properties.due).toBeFalsy();
});
