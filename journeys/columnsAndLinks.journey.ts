import type { EditorBlock, PageRecord } from '../src/shared/records';
import { expect, test } from './fixtures';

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
  const { id } = await makePage('Garden', [
    { id: crypto.randomUUID(), type: 'column_list', children: [column] },
    { id: crypto.randomUUID(), type: 'database_embed', database_id: target.id, children: [] },
  ]);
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
  await expect(page.getByLabel('Search pages to link')).toBeFocused();
  await page.keyboard.type('spring');
  await page.getByRole('dialog').getByRole('button', { name: 'Spring plans' }).click();
  await expect(card).toContainText('Spring plans');
  // The new link has the focus, and writing goes on below it.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Below');
  const stored = async () => (await person.api<PageRecord>(`/v1/pages/${id}`)).content ?? '';
  await expect.poll(stored).toContain('Below');

  await person.api(`/v1/pages/${target.id}`, { title: 'Summer plans' }, 'PUT');
  await page.reload();
  await expect(card).toContainText('Summer plans');
  const [left, right] = [await page.getByText('Left').boundingBox(), await page.getByText('Right').boundingBox()];
  expect(right?.y).toBe(left?.y);
  await card.click();
  await expect(page).toHaveURL(new RegExp(target.id));
  await expect(page.getByLabel('Page title')).toHaveValue('Summer plans');

  await person.api(`/v1/pages/${target.id}`, undefined, 'DELETE');
  await page.goto(`/files/editor/${id}`);
  await expect(page.getByText('Page may have been deleted or moved')).toBeVisible();
});
