/*
 * Drives the block editor in a real browser by keyboard, mouse and touch, then checks the result
 * from two sides: the blocks and child rows that the API returns for the page, and the blocks that
 * the DOM shows. Most tests create their page through the API, open it, edit it and poll until
 * storage agrees, because saving runs behind the typing. Only then do they reload or compare
 * windows, so a reload proves what was stored and not what was still in memory. The tests with two
 * windows open the second one in the same browser context, so both share one session.
 */
import type { Locator, Page } from '@playwright/test';
import type { BlockRecord, EditorBlock, PageRecord } from '../src/shared/records';
import { expect, type Person, signIn, test } from './fixtures';

/* Writing in the real workspace, and what is stored of it. */

interface StoredBlock {
  type: string;
  text: string;
}

/**
 * Joins the runs and drops their formatting: 'Apples are ', a bold 'ripe' and ' now' give 'Apples
 * are ripe now'. A run without text, or a block without children, counts as an empty string.
 */
const textOf = (block: EditorBlock) => (block.children ?? []).map((run) => ('text' in run ? run.text : '')).join('');

async function storedBlocks(person: Person, pageId: string): Promise<StoredBlock[]> {
  const { content } = await person.api<PageRecord>(`/v1/pages/${pageId}`);
  // The content is accepted both as a JSON string and as an array that is already parsed.
  const blocks: EditorBlock[] = typeof content === 'string' ? JSON.parse(content) : content;
  return blocks.map((block) => ({ type: block.type, text: textOf(block) }));
}

/**
 * Reads the page's child rows, which are counted apart from the blocks in its content. An answer
 * without children gives an empty list.
 */
async function storedRows(person: Person, pageId: string): Promise<string[]> {
  const { children = [] } = await person.api<PageRecord>(`/v1/pages/${pageId}?include=children`);
  return children.map((row: BlockRecord) => row.id);
}

async function newPage(person: Person, title: string, blocks?: EditorBlock[]): Promise<string> {
  // Without blocks the content stays undefined, and the spread below then leaves the key out of
  // the request altogether. An empty array would still be sent, as '[]'.
  const content = blocks && JSON.stringify(blocks);
  const { id } = await person.api<PageRecord>('/v1/pages', { title, type: 'page', ...(content && { content }) });
  return id;
}

/**
 * The index is resolved anew at each use, so after a move or an insertion the same number points
 * at a different block.
 */
const blockAt = (page: Page, index: number): Locator => page.locator('[data-block-id]').nth(index);

/**
 * Reads type and text of the blocks in a single evaluation, so the list is one moment of the page.
 * It doesn't wait for anything: callers poll it or first wait for something visible. A block's
 * text sits in an editor or in a display element, whichever is there, and the byte order marks are
 * stripped so that it compares equal to the stored text.
 */
const shownBlocks = (page: Page) =>
  page.locator('[data-block-id]').evaluateAll((blocks) =>
    blocks.map((block) => ({
      type: block.getAttribute('data-block-type') ?? '',
      text: (block.querySelector('.rich-text-editor, [data-rich-text-display]')?.textContent ?? '').replaceAll(
        '\uFEFF',
        '',
      ),
    })),
  );

const paragraph = (id: string, text: string): EditorBlock => ({ id, type: 'paragraph', children: [{ text }] });

test('write and return: the page is as it was left', async ({ page, person }) => {
  const pageId = await newPage(person, 'Untitled');
  await page.goto(`/files/editor/${pageId}`);
  await page.getByLabel('Page title').fill('Harvest');
  // Enter leaves the title for the first block; the keys that follow go to whatever has the focus.
  await page.getByLabel('Page title').press('Enter');
  await page.keyboard.type('Apples are ');
  await page.keyboard.press('Control+b');
  await page.keyboard.type('ripe');
  // The second press turns bold off again, so that only 'ripe' ends up in the strong element
  // checked below.
  await page.keyboard.press('Control+b');
  await page.keyboard.type(' now');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Pears follow');
  await page.keyboard.press('Enter');
  await page.keyboard.type('/h2');
  // This Enter takes the command from the menu and adds no line, which is why 'Cellar' is the
  // third block and not the fourth.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Cellar');
  const written = [
    { type: 'paragraph', text: 'Apples are ripe now' },
    { type: 'paragraph', text: 'Pears follow' },
    { type: 'heading-2', text: 'Cellar' },
  ];
  // The reload must wait for this, or it could cut off a save that is still on its way.
  await expect.poll(() => storedBlocks(person, pageId)).toEqual(written);
  await page.reload();
  await expect(page.getByRole('heading', { name: 'Cellar' })).toBeVisible();
  expect(await shownBlocks(page)).toEqual(written);
  await expect(page.locator('strong')).toHaveText('ripe');
  await expect(page.getByLabel('Page title')).toHaveValue('Harvest');
  // The first paragraph came with the page; the editor made the others.
  expect(await storedRows(person, pageId)).toHaveLength(2);
});

test('a new page has what was typed before it was there', async ({ page, person }) => {
  // Holds back the request that creates the page, so that the typing starts before the page
  // exists.
  await page.route('**/api/v1/pages', async (route) => {
    await page.waitForTimeout(300);
    await route.continue();
  });
  await page.getByRole('button', { name: 'New page', exact: true }).click();
  await page.keyboard.type('Shopping');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Milk');
  await expect(page.getByLabel('Page title')).toHaveValue('Shopping');
  // Typed without another click: the caret must still be behind 'Milk' once the real page has
  // taken over.
  await page.keyboard.type(' and bread');
  const pageId = page.url().split('/').at(-1) ?? '';
  await expect.poll(() => storedBlocks(person, pageId)).toEqual([{ type: 'paragraph', text: 'Milk and bread' }]);

  // A command opens its menu, and the database that it makes takes its name in the same way.
  await page.getByRole('link', { name: 'Dashboard' }).click();
  await page.getByRole('button', { name: 'New page', exact: true }).click();
  // The line break is sent as Enter, so 'Host' goes to the title and '/database' to the first
  // block.
  await page.keyboard.type('Host\n/database');
  await expect(page.getByRole('option', { name: 'Database - Inline' })).toBeVisible();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect(page.locator('.page-database')).toBeVisible();
  // The name is typed without a click, so the focus has to be on the title first.
  await expect(page.getByLabel('Page title')).toBeFocused();
  await page.keyboard.type('Guests');
  await expect(page.getByLabel('Page title')).toHaveValue('Guests');
});

test('what is typed for a new page names that one, whatever is opened before it is there', async ({ page, person }) => {
  const unnamed = await newPage(person, 'New Page');
  await page.goto('/dashboard');
  await page.route('**/api/v1/pages', async (route) => {
    await page.waitForTimeout(500);
    await route.continue();
  });
  // Returns without waiting for the new page, so what comes next happens while its request is
  // still held for 500 ms.
  const add = async (name: string) => {
    await page.getByRole('button', { name: 'Add a page' }).first().click();
    await page.keyboard.type(name);
  };
  await add('Recipe');
  // Opens an existing page while 'Recipe' is still being created. 'Stew' must then name this page
  // and 'Recipe' the new one.
  await page.locator(`a[data-row-link][href$="${unnamed}"]`).click();
  await expect(page).toHaveURL(new RegExp(unnamed));
  await page.keyboard.type('Stew');
  // Sorted, as the order of the answer doesn't matter here. The whole list is compared, so a
  // leftover 'New Page' or a page made twice would fail the test.
  const titles = async () => {
    const pages = await person.api<PageRecord[]>('/v1/pages?types=page,database_row');
    return pages.map(({ title }) => title).sort();
  };
  await expect.poll(titles).toEqual(['Recipe', 'Stew']);
  // The late arrival of 'Recipe' must not carry the user away from the page opened meanwhile.
  await expect(page).toHaveURL(new RegExp(unnamed));

  await add('Bread');
  // The second page is asked for while the first is still held, so two names wait at once and each
  // must reach its own page.
  await add('Cheese');
  await page.getByRole('button', { name: 'Quick Task' }).click();
  await page.keyboard.type('Call Ana');
  await expect(page.getByLabel('Task description')).toHaveValue('Call Ana');
  await expect.poll(titles).toEqual(['Bread', 'Cheese', 'Recipe', 'Stew']);
  // Checked again now that both pages are stored: their arrival must not take the text or add to
  // it.
  await expect(page.getByLabel('Task description')).toHaveValue('Call Ana');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toHaveCount(0);

  await page.getByRole('button', { name: 'Go to AI Chat' }).click();
  await page.keyboard.type('Hello');
  await expect(page.getByRole('textbox', { name: 'Message' })).toHaveValue('Hello');
});

test('a finger below the title of a new page writes there', async ({ browser, baseURL, person }) => {
  const ids = await Promise.all(['One', 'Two', 'Three'].map((title) => newPage(person, title)));
  // A page made from the browser gets a context of its own, so it has to sign in by itself and be
  // closed at the end.
  const phone = await browser.newPage({
    baseURL,
    hasTouch: true,
    isMobile: true,
    viewport: { width: 380, height: 780 },
  });
  await signIn(phone, person);
  for (const id of ids) {
    await phone.goto(`/files/editor/${id}`);
    await expect(phone.getByLabel('Page title')).toBeVisible();
    // Half of the 380 pixel width and well below the title, on a page where nothing has been
    // written yet.
    await phone.touchscreen.tap(190, 500);
    await expect(phone.locator('.rich-text-editor')).toBeFocused();
    await phone.keyboard.type('Milk');
    await expect.poll(() => storedBlocks(person, id)).toEqual([{ type: 'paragraph', text: 'Milk' }]);
  }
  await phone.close();
});

test('structure and undo: rows and order follow every change', async ({ page, person }) => {
  const pageId = await newPage(person, 'Steps', [
    paragraph(crypto.randomUUID(), 'onetwo'),
    { ...paragraph(crypto.randomUUID(), 'item'), type: 'bulleted-list' },
    paragraph(crypto.randomUUID(), 'last'),
  ]);
  await page.goto(`/files/editor/${pageId}`);
  await blockAt(page, 0).locator('[data-rich-text-display]').click();
  // The click lands somewhere inside the text, so Home gives a known start. Three steps right put
  // the caret behind 'one', and Enter splits 'onetwo' there.
  await page.keyboard.press('Home');
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  // Goes from 'two' to 'item', which Tab then changes in structure only: the order of the texts
  // stays the same.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Tab');
  const texts = async () => (await shownBlocks(page)).map(({ text }) => text);
  expect(await texts()).toEqual(['one', 'two', 'item', 'last']);

  await blockAt(page, 3).hover();
  await blockAt(page, 3).getByRole('button', { name: 'Open block actions' }).focus();
  // Space picks the block up, three steps take it from index 3 to index 0, and Space drops it.
  for (const key of ['Space', 'ArrowUp', 'ArrowUp', 'ArrowUp', 'Space']) await page.keyboard.press(key);
  expect(await texts()).toEqual(['last', 'one', 'two', 'item']);
  // Takes back the move, the Tab and the split, in that order. Each must count as exactly one step
  // for three presses to reach the start.
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('Control+z');
  expect(await texts()).toEqual(['onetwo', 'item', 'last']);
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('Control+Shift+z');
  await expect
    .poll(async () => (await storedBlocks(person, pageId)).map(({ text }) => text))
    .toEqual(['last', 'one', 'two', 'item']);
  // The three first blocks came with the page, so only the one made by the split has a row. Undo
  // and redo must not leave a second one behind.
  await expect.poll(() => storedRows(person, pageId)).toHaveLength(1);
  await page.reload();
  await expect.poll(texts).toEqual(['last', 'one', 'two', 'item']);
});

test('many blocks at once: copied to another page, colored, deleted', async ({ page, person, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const blocks = ['a', 'b', 'c', 'd', 'e'].map((text) => paragraph(crypto.randomUUID(), text));
  // The italic run shows later whether formatting survives the clipboard.
  blocks[1] = { ...paragraph(crypto.randomUUID(), ''), children: [{ text: 'b', italic: true }] };
  const [from, to] = [await newPage(person, 'From', blocks), await newPage(person, 'To')];
  // Selects by dragging from the left edge of one block to that of another. Both boxes are
  // measured before the button goes down, and the move is sent in four steps so that the page sees
  // a drag and not a jump.
  const select = async (first: number, last: number) => {
    const [start, end] = [await blockAt(page, first).boundingBox(), await blockAt(page, last).boundingBox()];
    if (!start || !end) throw new Error('The blocks are not on screen.');
    await page.mouse.move(start.x + 4, start.y + 10);
    await page.mouse.down();
    await page.mouse.move(end.x + 8, end.y + 10, { steps: 4 });
    await page.mouse.up();
  };
  await page.goto(`/files/editor/${from}`);
  await blockAt(page, 4).waitFor();
  await select(0, 3);
  await expect(page.getByText('4 blocks selected')).toBeVisible();
  await page.keyboard.press('Control+c');
  await expect(page.getByText('4 blocks copied')).toBeVisible();
  await page.getByRole('button', { name: 'Color', description: 'Color selected blocks' }).click();
  await page.getByRole('button', { name: 'Teal background color' }).click();
  await page.keyboard.press('Escape');
  // Takes 'c' and 'd', which leaves 'a', 'b' and 'e'. The clipboard still holds all four blocks
  // copied before.
  await select(2, 3);
  await page.keyboard.press('Delete');
  await expect.poll(async () => (await storedBlocks(person, from)).map(({ text }) => text).join('')).toBe('abe');
  // 'e' was never colored and 'c' and 'd' are gone, so the color found here belongs to 'a' or 'b'.
  expect((await person.api<PageRecord>(`/v1/pages/${from}`)).content).toContain('"teal"');

  await page.goto(`/files/editor/${to}`);
  await blockAt(page, 0).locator('[data-rich-text-display]').click();
  await page.keyboard.press('Control+v');
  // Joining the texts hides empty blocks, so a blank line left beside the pasted ones doesn't
  // matter.
  await expect.poll(async () => (await storedBlocks(person, to)).map(({ text }) => text).join('')).toBe('abcd');
  await expect(page.locator('em')).toHaveText('b');
  const { content } = await person.api<PageRecord>(`/v1/pages/${to}`);
  // Pasted blocks need ids of their own; none of the source page's ids may turn up in the copy.
  expect(blocks.some(({ id }) => String(content).includes(id))).toBe(false);
});

test('a page open in two windows: both see what the other writes, and neither overwrites it', async ({
  page,
  person,
  context,
}) => {
  const pageId = await newPage(
    person,
    'Shared',
    ['a', 'b', 'c'].map((text) => paragraph(crypto.randomUUID(), text)),
  );
  const other = await context.newPage();
  const write = async (window: Page, at: number, text: string) => {
    // Both selectors are needed, as a block may be shown as plain display or already be open in an
    // editor.
    await blockAt(window, at).locator('[data-rich-text-display], .rich-text-editor').click();
    await window.keyboard.press('End');
    await window.keyboard.type(text);
  };
  const texts = async (window: Page) => (await shownBlocks(window)).map(({ text }) => text);
  for (const window of [page, other]) {
    await window.goto(`/files/editor/${pageId}`);
    await blockAt(window, 2).waitFor();
  }
  await write(page, 0, '1');
  await expect.poll(() => texts(other)).toEqual(['a1', 'b', 'c']);

  // One window hears nothing for a while, and both go on.
  await other.route(/.*/, (route) => route.abort());
  // Aborting requests doesn't tell the page that it is offline, so the event is sent by hand.
  // Inside evaluate, window is the browser's own object and not the parameter of the helpers
  // above.
  await other.evaluate(() => window.dispatchEvent(new Event('offline')));
  await write(other, 2, '3');
  await other.keyboard.press('Enter');
  await other.keyboard.type('d');
  await write(page, 1, '2');
  // Puts the caret before 'a1', so that Enter adds an empty block on top.
  await page.keyboard.press('Control+Home');
  await page.keyboard.press('Enter');
  // Three blocks and the empty one: 'c3' and 'd' are still held in the other window.
  await expect.poll(async () => (await storedBlocks(person, pageId)).length).toBe(4);
  // The way must be open before the event, or the requests that it sets off would be aborted too.
  await other.unroute(/.*/);
  await other.evaluate(() => window.dispatchEvent(new Event('online')));

  const whole = ['a1', '', 'b2', 'c3', 'd'];
  // Both sides are sorted, so this proves that no block is lost or doubled, whatever its place.
  // That the windows agree on the order is checked next.
  await expect
    .poll(async () => (await storedBlocks(person, pageId)).map(({ text }) => text).sort())
    .toEqual(whole.sort());
  await expect.poll(() => texts(page)).toEqual(await texts(other));
});

test('a toggle that another window closes stays open for whoever writes in it', async ({ page, person, context }) => {
  // The children are the toggle's heading, and content is the text of its body.
  const toggle = {
    id: crypto.randomUUID(),
    type: 'toggle',
    isOpen: true,
    children: [{ text: 'Plans' }],
    content: 'one',
  };
  const pageId = await newPage(person, 'Shared', [toggle]);
  const other = await context.newPage();
  for (const window of [page, other]) await window.goto(`/files/editor/${pageId}`);
  const body = (window: Page) => window.getByRole('textbox', { name: 'Toggle content' });
  await body(page).click();
  await page.keyboard.press('End');
  await other.getByRole('button', { name: 'Collapse toggle' }).click();
  // Puts state and text into one string, so 'false one' means closed with the body unchanged.
  const storedToggle = async () => {
    const { content } = await person.api<{ content: string }>(`/v1/pages/${pageId}`);
    const [{ isOpen, content: text }] = JSON.parse(content);
    return `${isOpen} ${text}`;
  };
  await expect.poll(storedToggle).toBe('false one');
  // Typed without a click, into a body that has to be still open here although the stored toggle
  // is closed.
  await page.keyboard.type(' two');
  await expect.poll(storedToggle).toContain('one two');
  await page.keyboard.type(' three');
  await expect.poll(storedToggle).toContain('one two three');
  // The button exists only while the toggle is open in this window, and its own user can still
  // close it.
  await page.getByRole('button', { name: 'Collapse toggle' }).click();
  await expect(body(page)).toBeHidden();
});

test('two windows that write in one line at once keep the words of both', async ({ page, person, context }) => {
  const pageId = await newPage(person, 'Shared', [paragraph(crypto.randomUUID(), 'start end')]);
  const other = await context.newPage();
  const windows = [page, other];
  for (const window of windows) {
    await window.goto(`/files/editor/${pageId}`);
    await blockAt(window, 0).locator('[data-rich-text-display]').click();
  }
  await page.keyboard.press('Home');
  await other.keyboard.press('End');
  // 49 characters at 60 ms and 40 at 75 ms both take about three seconds, so the two windows write
  // over nearly the same span. Text put in at the front keeps shifting the place where the other
  // one writes.
  const [one, two] = ['one two three four five six seven eight nine ten ', ' eleven twelve thirteen fourteen fifteen'];
  await Promise.all([page.keyboard.type(one, { delay: 60 }), other.keyboard.type(two, { delay: 75 })]);
  const whole = [`${one}start end${two}`];
  await expect.poll(async () => (await storedBlocks(person, pageId)).map(({ text }) => text)).toEqual(whole);
  for (const window of windows) {
    await expect.poll(async () => (await shownBlocks(window)).map(({ text }) => text)).toEqual(whole);
    // Seen before and after the reload: first what the windows merged, then what was stored.
    await window.reload();
    await expect.poll(async () => (await shownBlocks(window)).map(({ text }) => text)).toEqual(whole);
  }
});

test('a line that one window splits and joins keeps the words and the caret of the other', async ({
  page,
  person,
  context,
}) => {
  const lines = ['First.', 'second line'].map((text) => paragraph(crypto.randomUUID(), text));
  const pageId = await newPage(person, 'Shared', lines);
  const other = await context.newPage();
  for (const window of [page, other]) {
    await window.goto(`/files/editor/${pageId}`);
    await blockAt(window, 1).locator('[data-rich-text-display]').click();
    await window.keyboard.press('End');
  }
  const texts = async (window: Page) => (await shownBlocks(window)).map(({ text }) => text);

  // Five steps left from the end put the caret between 'second' and ' line'.
  for (let step = 0; step < ' line'.length; step += 1) await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('Enter');
  await expect.poll(() => texts(other)).toEqual(['First.', 'second', ' line']);
  // This caret stood at the end of the line, so it has to follow ' line' into the new block.
  await other.keyboard.type(', split');
  await expect.poll(() => texts(page)).toEqual(['First.', 'second', ' line, split']);

  // The caret is still at the start of ' line', where the split left it, so this joins the two
  // halves again.
  await page.keyboard.press('Backspace');
  await expect.poll(() => texts(other)).toEqual(['First.', 'second line, split']);
  await other.keyboard.type(', joined');
  await expect.poll(() => texts(page)).toEqual(['First.', 'second line, split, joined']);

  await page.keyboard.press('Home');
  // Not awaited yet: 33 characters at 60 ms take about two seconds, and the join at 700 ms falls
  // in the middle of them.
  const typing = other.keyboard.type(', and joined while somebody wrote', { delay: 60 });
  await page.waitForTimeout(700);
  await page.keyboard.press('Backspace');
  await typing;
  const whole = ['First.second line, split, joined, and joined while somebody wrote'];
  await expect.poll(async () => (await storedBlocks(person, pageId)).map(({ text }) => text)).toEqual(whole);
  for (const window of [page, other]) await expect.poll(() => texts(window)).toEqual(whole);

  // The save of the words has begun when the window hears that their line is gone.
  await page.keyboard.press('Enter');
  await expect.poll(() => texts(other)).toHaveLength(2);
  await page.keyboard.press('Backspace');
  // Typed at once, without waiting for this window to show the join.
  await other.keyboard.type('. At last');
  const last = whole.map((text) => `${text}. At last`);
  await expect.poll(async () => (await storedBlocks(person, pageId)).map(({ text }) => text)).toEqual(last);
  // Leaves time for a late save to arrive, so that the reload would show it if it had undone
  // anything.
  await other.waitForTimeout(2000);
  for (const window of [page, other]) {
    await window.reload();
    await expect.poll(() => texts(window)).toEqual(last);
  }
});

test('a long page and a bad network: nothing is lost and nothing moves', async ({ page, person, context }) => {
  test.slow();
  const blocks = Array.from({ length: 2000 }, (_, at) =>
    paragraph(crypto.randomUUID(), `Line ${at} of a long page that holds more text than anybody will read twice.`),
  );
  const pageId = await newPage(person, 'Long', blocks);
  await page.goto(`/files/editor/${pageId}`);
  // Found by id and not by index, because the steps below insert, move and delete lines around it.
  const line = (at: number) => page.locator(`[data-block-id="${blocks[at]?.id}"]`);
  await line(1000).waitFor();
  await line(1000).locator('[data-rich-text-display]').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Typed.');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Inserted.');
  await line(1002).hover();
  await line(1002).getByRole('button', { name: 'Open block actions' }).click();
  await page.getByRole('menuitem', { name: 'Move up' }).click();
  await line(1003).hover();
  await line(1003).getByRole('button', { name: 'Open block actions' }).click();
  await page.getByRole('menuitem', { name: 'Delete block' }).click();

  await context.setOffline(true);
  await line(1004).locator('[data-rich-text-display], .rich-text-editor').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Offline.');
  // Leaves the editor while offline, so the last words must outlive the view in which they were
  // typed.
  await page.getByRole('link', { name: 'Dashboard' }).click();
  await page.waitForTimeout(2000);
  await context.setOffline(false);

  const middle = async () => (await storedBlocks(person, pageId)).slice(999, 1005).map(({ text }) => text);
  const whole = (at: number, more = '') => `${textOf(blocks[at] as EditorBlock)}${more}`;
  const expected = [
    ...[whole(999), whole(1000, ' Typed.'), 'Inserted.', whole(1002), whole(1001), whole(1004, ' Offline.')],
  ];
  await expect.poll(middle, { timeout: 40_000 }).toEqual(expected);
  // One line was added and one deleted, so the count is back at 2000; a change sent twice would
  // show here.
  expect(await storedBlocks(person, pageId)).toHaveLength(2000);
  await page.goto(`/files/editor/${pageId}`);
  await expect(line(1004)).toContainText('Offline.');
  await expect(page.getByText('Inserted.')).toHaveCount(1);
});

test('a block that cannot be shown leaves the rest of its page to write in, and is kept', async ({ page, person }) => {
  // The emoji is an object here, and the block is stored like that through the API, without
  // passing the editor.
  const broken = { id: 'a', type: 'callout', emoji: { name: 'bulb' }, children: [{ text: 'Inside' }] };
  const written = { id: 'b', type: 'paragraph', children: [{ text: 'Below' }] };
  const pageId = await newPage(person, 'Imported', [broken, written] as unknown as EditorBlock[]);
  await page.goto(`/files/editor/${pageId}`);
  await expect(blockAt(page, 0)).toContainText('This block cannot be shown. Its content is kept.');
  await blockAt(page, 1).getByText('Below').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' it');
  const texts = async () => (await storedBlocks(person, pageId)).map(({ text }) => text);
  // Saving the edit below must carry the block that can't be shown along unchanged in its text.
  await expect.poll(texts).toEqual(['Inside', 'Below it']);
});
