/*
 * Drives the editor with keyboard and mouse to build columns and page links, and checks the result
 * on screen and through the API. Pages are set up with person.api, whose ids give the editor
 * addresses. The link card is then followed through a renaming, a click and the deletion of its
 * target. What was typed must be stored before the editor is opened again.
 */
import type { EditorBlock, PageRecord } from '../src/shared/records';
import { expect, test } from './fixtures';
import { waitUntilSaved } from './testData';

/* A page laid out in columns, with links to other pages. */

const paragraph = (text: string): EditorBlock => ({ id: crypto.randomUUID(), type: 'paragraph', children: [{ text }] });

test('columns are written in and kept, and a link leads to its page under its present name', async ({
  page,
  person,
}) => {
  const makePage = (title: string, blocks: EditorBlock[]) =>
    person.api<PageRecord>('/v1/pages', { title, type: 'page', content: JSON.stringify(blocks) });
  const target = await makePage('Spring plans', [paragraph('Beans go in first.')]);
  const column = { id: crypto.randomUUID(), type: 'column', children: [paragraph('Left')] };
  // The embed names a plain page as its database, so the editor has to show "Database not found"
  // and still open the rest.
  const { id } = await makePage('Garden', [
    { id: crypto.randomUUID(), type: 'column_list', children: [column] },
    { id: crypto.randomUUID(), type: 'database_embed', database_id: target.id, children: [] },
  ]);
  // Found by the first paragraph of the target, which does not change, so one locator holds under
  // both titles.
  const card = page.getByRole('button', { name: 'Beans go in first.' });

  await page.goto(`/files/editor/${id}`);
  await expect(page.getByText('Database not found')).toBeVisible();
  await page.getByText('Left').hover();
  await page.getByRole('button', { name: 'Open column actions' }).click();
  await page.getByRole('menuitem', { name: 'Add column after' }).click();
  await page.keyboard.type('Right');
  await page.keyboard.press('Enter');
  await page.keyboard.type('/page link');
  await page.keyboard.press('Enter');
  // Keys go to whatever has the focus, so "spring" must wait for the search field.
  await expect(page.getByLabel('Search pages to link')).toBeFocused();
  await page.keyboard.type('spring');
  await page.getByRole('dialog').getByRole('button', { name: 'Spring plans' }).click();
  await expect(card).toContainText('Spring plans');
  // The new link has the focus, and writing goes on below it.
  await page.keyboard.type('Below');
  const stored = async () => (await person.api<PageRecord>(`/v1/pages/${id}`)).content ?? '';
  await expect.poll(stored).toContain('Below');

  // The open editor is not reloaded, so the card has to take up the new title by itself.
  await person.api(`/v1/pages/${target.id}`, { title: 'Summer plans' }, 'PUT');
  await expect(card).toContainText('Summer plans');
  // Equal top edges mean that the columns stand side by side.
  const [left, right] = [await page.getByText('Left').boundingBox(), await page.getByText('Right').boundingBox()];
  expect(right?.y).toBe(left?.y);
  await card.click();
  await expect(page).toHaveURL(new RegExp(target.id));
  await expect(page.getByLabel('Page title')).toHaveValue('Summer plans');

  await person.api(`/v1/pages/${target.id}`, undefined, 'DELETE');
  await page.goto(`/files/editor/${id}`);
  await expect(card).toContainText('Summer plansPage · In the trash');
});

test('a page that was made in the sidebar can be linked', async ({ page, person }) => {
  const { id } = await person.api<PageRecord>('/v1/pages', { title: 'Index', content: [paragraph('See')] });
  await page.getByRole('button', { name: 'New page' }).first().click();
  await page.getByLabel('Page title').fill('Seed list');
  await waitUntilSaved(page);
  await page.goto(`/files/editor/${id}`);
  // Without exact, "See" would also match "Seed list".
  await page.getByText('See', { exact: true }).click();
  await page.keyboard.press('End');
  // Typed on without a look at the screen: the search gets all of it, and Enter waits for the pages.
  await page.keyboard.type('\n/page link\nseed\n');
  await expect(page.locator('[data-block-id]').getByText('Seed list')).toBeVisible();
});
