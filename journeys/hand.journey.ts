import { expect, test } from './fixtures';
import { createPage, createTable } from './testData';

const PHONE = { viewport: { width: 390, height: 780 }, isMobile: true, hasTouch: true };

test.describe('on a phone', () => {
  test.use(PHONE);

  test('the way back leads to the place in a page and to the view of its table, and a new screen begins at its top', async ({
    page,
    person,
  }) => {
    const { id: databaseId } = await createTable(person, 'Rows', 30);
    const cards = { name: 'Cards', view_type: 'gallery', query: {}, format: {} };
    await person.api(`/database-views/${databaseId}`, cards);
    const lines = Array.from({ length: 30 }, (_, index) => ({
      id: `line-${index}`,
      type: 'paragraph',
      children: [{ text: `Line ${index}` }],
    }));
    const table = { id: 'table', type: 'database_embed', database_id: databaseId };
    const pageId = await createPage(person, 'Office', [], { content: JSON.stringify([...lines, table]) });
    await page.goto(`/files/editor/${pageId}`);
    const main = page.getByRole('main');
    const scrolledBy = () => main.evaluate((element) => element.scrollTop);

    await page.getByRole('tab', { name: 'Cards' }).tap();
    const card = page.getByRole('article', { name: 'Row 3' });
    await card.scrollIntoViewIfNeeded();
    const before = await scrolledBy();
    expect(before).toBeGreaterThan(1000);
    await card.getByText('Cover').tap();
    await expect(page.getByRole('heading', { name: 'Row 3' })).toBeVisible();
    expect(await scrolledBy()).toBe(0);
    await page.goBack();
    await expect(card).toBeInViewport();
    await expect.poll(scrolledBy).toBe(before);
  });
});
