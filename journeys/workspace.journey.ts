import type { PageRecord } from '../src/shared/records';
import { expect, signIn, test } from './fixtures';

test('delete and recover: pages leave the workspace, come back from the trash, or go for good', async ({
  page,
  person,
}) => {
  const [plans, notes] = await Promise.all(
    ['Spring plans', 'Old notes'].map((title) => person.api<PageRecord>('/v1/pages', { title, type: 'page' })),
  );
  if (!plans || !notes) throw new Error('The pages were not created.');
  const stored = (id: string) => person.api<PageRecord>(`/v1/pages/${id}`);

  for (const { id, title } of [plans, notes]) {
    await page.goto(`/files/editor/${id}`);
    await expect(page.getByLabel('Page title')).toHaveValue(title);
  }
  await page.goto('/dashboard');
  for (const { title } of [plans, notes]) {
    await page.getByRole('button', { name: `More actions for ${title}` }).click();
    await page.getByRole('menuitem', { name: 'Move to trash' }).click();
    await expect(page.getByText(`Moved "${title}" to trash.`)).toBeVisible();
  }
  await expect(page.getByText('Your next idea starts here')).toBeVisible();
  expect((await stored(plans.id)).in_trash).toBe(true);

  await page.getByRole('link', { name: 'Trash' }).click();
  await expect(page.getByText('2 items in trash')).toBeVisible();
  const rowOf = (title: string) => page.getByRole('main').getByRole('listitem').filter({ hasText: title });
  await page.getByRole('button', { name: `Restore ${plans.title}` }).click();
  await expect(page.getByText(`"${plans.title}" restored from trash`)).toBeVisible();
  await expect(page.getByRole('link', { name: plans.title }).first()).toBeVisible();
  expect((await stored(plans.id)).in_trash).toBe(false);

  await rowOf(notes.title)
    .getByRole('button', { name: /permanently/ })
    .click();
  await page.getByRole('button', { name: 'Delete Permanently' }).click();
  await expect(page.getByText('Trash is empty')).toBeVisible();
  await expect(stored(notes.id)).rejects.toThrow('404');
});

test('a second window follows: a new title shows there, and what is typed there stays', async ({
  page,
  person,
  browser,
  baseURL,
}) => {
  const [plans, notes] = await Promise.all(
    ['Spring plans', 'Notes'].map((title) => person.api<PageRecord>('/v1/pages', { title, type: 'page' })),
  );
  if (!plans || !notes) throw new Error('The pages were not created.');
  const second = await (await browser.newContext({ baseURL })).newPage();
  await signIn(second, person);
  await second.goto(`/files/editor/${notes.id}`);
  await second.locator('[data-rich-text-display]').first().click();
  await second.keyboard.type('Half a sen');

  await page.goto(`/files/editor/${plans.id}`);
  await page.getByLabel('Page title').fill('Summer plans');
  await expect(second.getByRole('link', { name: 'Summer plans' }).first()).toBeVisible({ timeout: 3000 });
  await second.keyboard.type('tence');
  await expect(second.getByText('Half a sentence')).toBeVisible();
  await expect
    .poll(async () => (await person.api<PageRecord>(`/v1/pages/${notes.id}`)).content)
    .toContain('Half a sentence');

  // A row that is added elsewhere appears in the table that is open there.
  const tasks = await person.api<PageRecord>('/v1/pages', { title: 'Tasks', type: 'database' });
  await second.goto(`/files/editor/${tasks.id}`);
  await expect(second.getByText('No pages inside')).toBeVisible();
  await person.api('/v1/pages', { title: 'Buy seeds', type: 'database_row', database_id: tasks.id });
  await expect(second.getByRole('main').getByText('Buy seeds').first()).toBeVisible({ timeout: 3000 });
  await second.context().close();
});

test('old and shared addresses lead to their screens, without a step back to themselves', async ({ page, person }) => {
  const home = await person.api<{ database: PageRecord }>('/v1/talvodocs/home/ensure', {});
  for (const [address, destination] of [
    ['/', '/dashboard'],
    ['/signup', '/dashboard'],
    ['/support/some-session', '/screen-record'],
    ['/login?returnTo=%2Ftrash', '/trash'],
    ['/login?returnTo=%2F%2Felsewhere.example', '/dashboard'],
    ['/talvodocs', `/files/editor/${home.database.id}`],
    ['/files', `/files/editor/${home.database.id}`],
  ] as const) {
    await page.goto('/settings');
    await page.goto(address);
    await expect(page).toHaveURL((url) => url.pathname === destination);
    await page.goBack();
    await expect(page).toHaveURL(/\/settings$/);
  }
  await expect(page.getByRole('heading', { name: 'Settings', exact: true })).toBeVisible();
});

test('a window at rest holds none of the six connections that all windows share', async ({ page, person }) => {
  await person.api('/v1/pages', { title: 'Plans' });
  await page.goto('/trash');
  await expect(page.getByRole('link', { name: 'Plans' }).first()).toBeVisible();
  await page.waitForLoadState('networkidle');
});
