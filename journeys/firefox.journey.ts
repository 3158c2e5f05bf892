/*
 * Drives a Firefox found on the machine through puppeteer, while the shared `server` fixture
 * supplies the backend and a new account. One browser session signs in through the form, edits a
 * page, fills in a table and drags a card on a board. The data is prepared and partly checked over
 * the account's API, so what the screen shows can be held against what is stored. Each part waits
 * for saving before it reloads or moves on, since leaving earlier could lose the last change.
 */
import puppeteer, { type Page } from 'puppeteer-core';
import { findFirefox } from '../scripts/prepare.mjs';
import { expect, PASSWORD, type Person, type Server, test } from './fixtures';
import { createPage, createTable, storedRows, waitUntilSaved } from './testData';

/* The same product in another browser. */

async function signIn(page: Page, server: Server, { email }: Person): Promise<void> {
  await page.goto(`${server.address}/login`);
  await page.locator('input[type="email"]').fill(email);
  await page.locator('input[type="password"]').fill(PASSWORD);
  await page.keyboard.press('Enter');
  // Enter returns before the sign-in is done, and a `goto` sent too soon could cut it off.
  await page.waitForFunction(() => window.location.pathname === '/dashboard');
}

async function middleOf(page: Page, selector: string): Promise<{ x: number; y: number }> {
  // The box is null for an element that is in the document but not rendered, so that case fails
  // here with the selector in the message.
  const box = await (await page.waitForSelector(selector))?.boundingBox();
  if (!box) throw new Error(`${selector} is not on screen.`);
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

test('in Firefox, what is written, filled in and dragged is there after a reload', async ({ server }) => {
  const executablePath = findFirefox();
  // A true condition ends the test here, so nothing is launched without a path.
  test.skip(!executablePath, 'This machine has no Firefox.');
  test.slow();
  const person = await server.signUp('firefox');
  const longText = 'word '.repeat(60).trim();
  const letter = await createPage(person, 'Letter', ['Dear Ada', longText]);
  const { id, rowIds } = await createTable(person, 'Tasks', 2);
  // The ids are the names in lower case, and the rows below refer to them as `open` and `done`.
  const options = ['Open', 'Done'].map((name) => ({ id: name.toLowerCase(), name, color: 'blue' }));
  await person.api('/database-schema/', {
    database_id: id,
    property_id: 'status',
    property_name: 'Status',
    property_type: 'status',
    property_position: 4,
    property_config: { options },
  });
  const [first = '', second = ''] = rowIds;
  const changes = { [first]: { status: 'open' }, [second]: { status: 'done' } };
  await person.api('/v1/database-rows', { changes }, 'PATCH');

  const browser = await puppeteer.launch({
    browser: 'firefox',
    executablePath,
    defaultViewport: { width: 1280, height: 800 },
  });
  // The browser is a process of its own that no fixture closes, so it has to end even when an
  // expectation fails.
  try {
    const page = await browser.newPage();
    await signIn(page, server, person);

    await page.goto(`${server.address}/files/editor/${letter}`);
    // From the start of the second line, the arrow key leads to the first one, and from there to the text above.
    await page.locator('[data-block-id] ~ [data-block-id] [data-rich-text-display]').click();
    await page.keyboard.down('Control');
    await page.keyboard.press('Home');
    await page.keyboard.up('Control');
    // This has to leave the caret before the first word of the long text, or `First ` would land
    // elsewhere and the comparison after the reload would fail.
    for (const key of ['ArrowDown', 'Home', 'ArrowUp'] as const) await page.keyboard.press(key);
    await page.keyboard.type('First ');
    await page.keyboard.press('ArrowUp');
    await page.keyboard.press('End');
    await page.keyboard.type(' Lovelace,');
    // Enter at the end of the first block puts a new one between the two, which makes the three
    // blocks expected below.
    await page.keyboard.press('Enter');
    await page.keyboard.type('it works.');
    const lines = () => page.$$eval('[data-block-id]', (blocks) => blocks.map(({ textContent }) => textContent));
    const stored = async () => (await person.api<{ content: string }>(`/v1/pages/${letter}`)).content;
    await waitUntilSaved(page);
    expect(await stored()).toContain('it works.');
    await page.reload();
    // The selector matches only once a second block exists, so the lines are not read from a page
    // that is still empty.
    await page.waitForSelector('[data-block-id] ~ [data-block-id]');
    expect(await lines()).toEqual(['Dear Ada Lovelace,', 'it works.', `First ${longText}`]);

    await page.goto(`${server.address}/files/editor/${id}`);
    const cell = (rowId: string, name: string) => `tr[data-row-id="${rowId}"] td[data-property-id="${name}"]`;
    await page.locator(cell(first, 'note')).click();
    // Only the first cell is clicked. Enter has to carry the caret to the same column of the next
    // row, or `Bread` would not be stored there.
    for (const text of ['Milk', 'Bread']) {
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
    }
    const values = async (name: string) => (await storedRows(person, id)).map(({ properties }) => properties[name]);
    await expect.poll(() => values('note')).toEqual(['Milk', 'Bread']);
    await waitUntilSaved(page);

    const board = { name: 'Board', view_type: 'board', format: { group_by_property: 'status' }, query: {} };
    const { view } = await person.api<{ view: { id: string } }>(`/database-views/${id}`, board);
    await page.goto(`${server.address}/files/editor/${id}?view=${view.id}`);
    const from = await middleOf(page, '[aria-label="Drag Row 1"]');
    const to = await middleOf(page, 'article[aria-label="Row 2"]');
    await page.mouse.move(from.x, from.y);
    await page.mouse.down();
    // A short move first lets the drag begin, and its preview is awaited before the pointer heads
    // for the other card.
    await page.mouse.move(from.x + 20, from.y, { steps: 3 });
    await page.waitForSelector('[data-drag-preview]');
    await page.mouse.move(to.x, to.y, { steps: 4 });
    await page.mouse.up();
    // Row 1 began as `open` and was dropped on Row 2, which is `done`, so both now hold `done`.
    await expect.poll(() => values('status')).toEqual(['done', 'done']);
    await waitUntilSaved(page);
    await page.reload();
    await page.waitForSelector('[aria-label="Done column"] article');
    expect(await page.$$eval('[aria-label="Done column"] article', (cards) => cards.length)).toBe(2);
  } finally {
    await browser.close();
  }
});
