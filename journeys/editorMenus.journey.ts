/*
 * Drives the block editor in a real browser through its menus and checks the outcome on screen, on
 * the clipboard or in the content the server has stored. A test seeds a page through the API,
 * opens it under /files/editor/ and acts with mouse and keyboard. The helpers find blocks by their
 * position in the page, so an index means whichever block stands there at that moment. Steps
 * within a test build on each other: many undo their own change so that the next starts from the
 * same lines.
 */
import type { Page } from '@playwright/test';
import { slashCommandItems } from '../src/editor/model/slashCommands';
import { isPageAiOperation } from '../src/shared/pageAiOperations';
import type { EditorBlock, PageRecord } from '../src/shared/records';
import { menuViolations, seriousViolations } from './accessibility';
import { expect, type Person, test } from './fixtures';
import { createPage, createTable, waitUntilSaved } from './testData';

/* The menus of a page: "/", those of one block and of several, and the page's own. */

const blockAt = (page: Page, index: number) => page.locator('[data-block-id]').nth(index);
const textAt = (page: Page, index: number) => blockAt(page, index).locator('[data-rich-text-display]');
/**
 * The match is exact because names overlap: a loose "Text color" would also find "Red text color"
 * and "Default text color".
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const chooseInMenu = (page: Page, name: string) => page.getByRole('menuitem', { name }).click();

/**
 * Waiting for the save comes first, since an earlier read could return the content from before the
 * last edit. The content is a JSON string holding the array of blocks in page order.
 */
async function storedBlocks(page: Page, person: Person, pageId: string): Promise<EditorBlock[]> {
  await waitUntilSaved(page);
  return JSON.parse(String((await person.api<PageRecord>(`/v1/pages/${pageId}`)).content));
}

/**
 * Both points are viewport coordinates. The move is split into 4 steps so that the page receives
 * mouse moves on the way and not just a jump to the end.
 */
async function drag(page: Page, from: [number, number], to: [number, number]): Promise<void> {
  await page.mouse.move(...from);
  await page.mouse.down();
  await page.mouse.move(...to, { steps: 4 });
  await page.mouse.up();
}

/**
 * The result is a snapshot of the top left corner, not a live locator. It goes stale once blocks
 * above it change or the page scrolls.
 */
async function cornerOf(page: Page, index: number): Promise<{ x: number; y: number }> {
  const box = await blockAt(page, index).boundingBox();
  if (!box) throw new Error('The block is not on screen.');
  return box;
}

test('each of the 26 slash commands does what it says', async ({ page, person }) => {
  const operations: string[] = [];
  // The AI endpoint is answered here with one fixed paragraph, and the name of each requested
  // operation is kept for the comparison further down.
  await page.route('**/ai/operations', (route) => {
    operations.push(route.request().postDataJSON().operation);
    return route.fulfill({ json: { blocks: [{ type: 'paragraph', children: [{ text: 'An answer' }] }] } });
  });
  // One empty line for each command, at indexes 0 to 25, and a line with text after them that no
  // command uses.
  const id = await createPage(person, 'Menu', [...Array(26).fill(''), 'Notes']);
  await page.goto(`/files/editor/${id}`);
  // The ids are read once, before any command runs. They keep pointing at the right line even when
  // a command puts further blocks into the page.
  const lines = await storedBlocks(page, person, id);
  const commands = page.getByRole('listbox', { name: 'Slash commands' }).getByRole('option');
  const choose = async (name: string) => {
    // A command works on the line with its own index in the list. An unknown name gives index -1
    // and thus no line, so the click below finds nothing and times out.
    const line = lines[slashCommandItems.findIndex((item) => item.name === name)];
    await page.locator(`[data-block-id="${line?.id}"] .text-block`).click();
    await page.keyboard.type('/');
    await expect(commands).toHaveCount(26);
    await commands.getByText(name, { exact: true }).click();
  };

  await choose('Templates');
  await expect(page.getByRole('heading', { name: 'Template Gallery' })).toBeVisible();
  await page.keyboard.press('Escape');

  for (const { id: operation, name } of slashCommandItems.filter((item) => isPageAiOperation(item.id))) {
    await choose(name);
    // The line break at the end is typed as Enter, which sends the instruction.
    if (operation === 'ask_ai') await page.getByLabel('Ask AI instruction').pressSequentially('Why\n');
    await expect(page.getByText('An answer')).toBeVisible();
    await button(page, 'Discard').click();
  }
  // The filter keeps the order of the command list, so this fixes that order too. A request sent
  // twice would show up as a repeated word.
  expect(operations.join(' ')).toBe(
    'ask_ai summarize_page continue_writing improve_writing extract_action_items create_outline find_questions',
  );

  await choose('Page Link');
  await expect(page.getByLabel('Search pages to link')).toBeFocused();
  await page.keyboard.press('Escape');
  await choose('Synced Block');
  // With Templates, the seven AI operations, Page Link, Synced Block and the full-page database,
  // these fifteen make up the count: 1 + 7 + 1 + 1 + 15 + 1 = 26.
  for (const { name } of slashCommandItems.slice(0, 15)) await choose(name);
  // This one has to come last because it leaves the page, and the lines that choose clicks on are
  // then gone.
  await choose('Database - Full Page');
  await expect(page).not.toHaveURL(new RegExp(id));
  await expect(page.locator('.page-database')).toBeVisible();

  // The blocks come back in page order, not in the order of choosing: page_link and synced_block
  // were made early but stand at the end. Lines still of type paragraph are dropped.
  const made = (await storedBlocks(page, person, id)).map(({ type }) => type);
  expect(made.filter((type) => type !== 'paragraph').join(' ')).toBe(
    'heading-1 heading-2 heading-3 bulleted-list numbered-list to_do toggle code callout divider image file embed ' +
      'database database page_link synced_block',
  );
});

test('the bar of selected blocks follows the page, and only a click on free room adds a line', async ({
  page,
  person,
}) => {
  const id = await createPage(person, 'Lines', ['one', 'two', 'three words here']);
  await page.goto(`/files/editor/${id}`);
  const blocks = page.locator('[data-block-id]');
  // These corners are measured once and used to the end. That works because each round of changes
  // below is undone back to the same three lines.
  const [first, second, last] = [await cornerOf(page, 0), await cornerOf(page, 1), await cornerOf(page, 2)];
  const selectTwo = () => drag(page, [first.x + 4, first.y + 10], [second.x + 8, second.y + 10]);

  await textAt(page, 0).hover();
  await button(page, 'Open block actions').click();
  await page.getByRole('menu').waitFor();
  // With a menu open, a click on the free room below the text only closes the menu. The same point
  // is clicked again near the end with no menu open, and then it does add a line.
  await page.mouse.click(last.x + 300, last.y + 80);
  await expect(page.getByRole('menu')).toBeHidden();
  await expect(blocks).toHaveCount(3);

  await textAt(page, 0).hover();
  // Here the menu is used by keyboard alone, and focus must return to the button that opened it.
  await button(page, 'Open block actions').press('Enter');
  await page.getByRole('menuitem', { name: 'Copy link to block' }).press('Enter');
  await expect(button(page, 'Open block actions')).toBeFocused();
  await button(page, 'Open block actions').click();
  expect(await menuViolations(page)).toEqual([]);
  await chooseInMenu(page, 'Color');
  await expect(page.getByRole('dialog', { name: 'Block color' })).toBeVisible();
  expect(await menuViolations(page)).toEqual([]);
  await page.getByRole('button', { name: 'Red text color' }).first().click();
  await selectTwo();
  const color = page.getByRole('button', { description: 'Color selected blocks' });
  // Only the first block is red so far, so the two selected ones differ. The text is compared as a
  // whole, so the later check for "Color" fails as long as "Mixed" is still there.
  await expect(color).toHaveText('Color · Mixed');
  await color.click();
  await page.getByRole('button', { name: 'Teal text color' }).first().click();
  await expect(color).toHaveText('Color');
  for (const key of ['Escape', 'Escape']) await page.keyboard.press(key);
  await expect(color).toBeHidden();

  await selectTwo();
  await page.mouse.click(second.x + 200, second.y + 10, { button: 'right' });
  await chooseInMenu(page, 'Duplicate selected blocks');
  // The copies follow the selection as a group: one, two, one, two, and not one, one, two, two.
  await expect(blocks).toHaveText(['one', 'two', 'one', 'two', 'three words here']);
  await page.keyboard.press('Control+z');
  await expect(page.getByText('2 blocks selected')).toBeVisible();
  await expect(blocks).toHaveCount(3);

  await selectTwo();
  // The selection has to travel with the moved blocks. Were it tied to positions, Delete would
  // remove "three words here" instead. Move and delete are two steps of the history, hence two
  // undos.
  await page.getByRole('button', { name: 'Move selected blocks down' }).click();
  await page.keyboard.press('Delete');
  await expect(blocks).toHaveText(['three words here']);
  for (const key of ['Control+z', 'Control+z']) await page.keyboard.press(key);
  await expect(blocks).toHaveText(['one', 'two', 'three words here']);

  await selectTwo();
  await textAt(page, 1).hover();
  const grip = await button(page, 'Open block actions').boundingBox();
  // The grip belongs to one block of the selection, yet dragging it below the last line carries
  // both blocks along in their order.
  await drag(page, [(grip?.x ?? 0) + 8, (grip?.y ?? 0) + 8], [last.x + 60, last.y + 28]);
  await expect(blocks).toHaveText(['three words here', 'one', 'two']);
  await page.keyboard.press('Control+z');
  await expect(blocks).toHaveText(['one', 'two', 'three words here']);

  await blocks.nth(1).click();
  // After Escape, Control+a takes in the blocks of the page and not just the text of one. Deleting
  // them all still leaves a single block, without the old words.
  for (const key of ['Escape', 'Control+a', 'Delete']) await page.keyboard.press(key);
  await expect(blocks).toHaveCount(1);
  await expect(blocks).not.toContainText(/one|two|three/);
  await page.keyboard.press('Control+z');
  await expect(blocks).toHaveCount(3);

  const words = await textAt(page, 2).boundingBox();
  // This drag starts inside the text and ends on the free room. It must stay a text selection, and
  // letting go there must not add a line.
  await drag(page, [(words?.x ?? 0) + 30, last.y + 14], [last.x + 300, last.y + 80]);
  expect(await page.evaluate(() => String(getSelection()))).toContain('words here');
  await expect(blocks).toHaveCount(3);
  await page.mouse.click(last.x + 300, last.y + 80);
  await page.keyboard.type('/page link\n');
  const picker = page.getByRole('dialog');
  await picker.getByRole('button', { name: 'Lines' }).waitFor();
  // The click lands on the bare edge of the dialog, 6 pixels in and 20 above its bottom. It must
  // neither close the dialog nor reach the page behind it: the count of 4 is the three lines plus
  // the one just added. The wait before it lets the list load before the height is measured.
  await picker.click({ position: { x: 6, y: ((await picker.boundingBox())?.height ?? 0) - 20 } });
  await expect(picker).toBeVisible();
  await expect(blocks).toHaveCount(4);
});

test("a block's menu copies it with its text, and a link that leads back to it", async ({ page, context, person }) => {
  // Without these permissions the page could not read the clipboard back in the copy helper.
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const blocks = [
    { id: crypto.randomUUID(), type: 'paragraph', children: [{ text: 'one' }] },
    { id: crypto.randomUUID(), type: 'to_do', children: [{ text: 'two' }], properties: { checked: true } },
  ];
  await page.goto(`/files/editor/${await createPage(person, 'Lines', [], { content: JSON.stringify(blocks) })}`);
  const copy = async (item: string, notice: string) => {
    await textAt(page, 1).hover();
    await button(page, 'Open block actions').click();
    await page.getByRole('menuitem', { name: item, exact: true }).click();
    // The notice is awaited before reading, as the clipboard may still hold its earlier text until
    // then.
    await expect(page.getByText(notice)).toBeVisible();
    return page.evaluate(() => navigator.clipboard.readText());
  };
  const link = await copy('Copy link to block', 'Block link copied');
  // Going straight to the link would change just the part after "#", which the browser treats as a
  // move within the open document. The blank page in between forces a real load.
  await page.goto('about:blank');
  await page.goto(link);
  await expect(page.locator('.block-container-linked')).toHaveText('two');
  expect(await copy('Copy block', 'Block copied')).toBe('two');
  await textAt(page, 0).click();
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Control+v');
  // The plain text on the clipboard is only "two", so a second ticked checkbox shows that the
  // paste kept the block's type and its checked state as well.
  await expect(page.getByRole('checkbox', { checked: true })).toHaveCount(2);
});

test('links to a block, to a heading and in the contents end at their place in a long page', async ({
  page,
  person,
  server,
}) => {
  const line = (type: string, text: string, href?: string) => ({
    id: crypto.randomUUID(),
    type,
    children: [{ text, href }],
  });
  // Headings stand at indexes 0, 100 and so on to 800, as Part 0 to Part 8. The paragraphs between
  // them repeat their sentence 0 to 19 times, so their heights differ and some are empty.
  const blocks = Array.from({ length: 900 }, (_, at) =>
    at % 100 === 0
      ? line('heading-2', `Part ${at / 100}`)
      : line('paragraph', 'Some words of a long text. '.repeat(at % 20)),
  );
  // The page is created empty and filled afterwards, because one of the links in its content needs
  // the page's id.
  const id = await createPage(person, 'Book', []);
  const path = `/files/editor/${id}`;
  const linkTo = (part: number) => `${path}#block-${blocks[100 * part]?.id}`;
  const content = JSON.stringify([
    line('table_of_contents', ''),
    line('paragraph', 'See part 7', '#part-7'),
    line('paragraph', 'See part 2', server.address + linkTo(2)),
    ...blocks,
  ]);
  await person.api(`/v1/pages/${id}`, { content }, 'PUT');
  // The distance from the top is compared in units of 50 pixels: 9 accepts about 425 to 475, and 2
  // about 75 to 125. A missing element counts as 0 and matches neither. The last match is taken
  // because the contents repeat the heading's text further up. Polling gives the scrolling time to
  // settle.
  const isAt = (name: string, top: number) =>
    expect
      .poll(async () => Math.round(((await page.getByText(name, { exact: true }).last().boundingBox())?.y ?? 0) / 50))
      .toBe(top);
  await page.goto(linkTo(6));
  await isAt('Part 6', 9);
  await page.goto('about:blank');
  await page.goto(path);
  // Links by heading text and those in the contents put the heading near the top, while a link to
  // a block puts it further down the window.
  for (const [link, top] of [
    ['See part 7', 2],
    ['Part 3', 2],
    ['See part 2', 9],
  ] as const) {
    await page.getByRole('link', { name: link }).click();
    await isAt(link.replace('See p', 'P'), top);
    // Scrolls back to the start, where the next link is.
    await page.mouse.wheel(0, -100_000);
  }
});

test("the page's menu adds contents, colors, undoes and locks", async ({ page, person }) => {
  const block = (type: string, text: string) => ({ id: crypto.randomUUID(), type, children: [{ text }] });
  const content = JSON.stringify([
    block('heading-1', 'Café Menu'),
    block('heading-2', ''),
    { id: crypto.randomUUID(), type: 'table', headers: ['Dish', 'Price'], rows: [['Dish', 'Price'], ['Soup']] },
  ]);
  const id = await createPage(person, 'Lunch', [], { content });
  await page.goto(`/files/editor/${id}`);
  // The first stored row repeats the headers and is not shown as cells. The second is one value
  // short and is filled up with an empty cell.
  await expect(page.getByRole('cell')).toHaveText(['Soup', '']);
  const fromPageMenu = async (name: string) => {
    await button(page, 'More options').click();
    await page.getByRole('menu').getByText(name).click();
  };

  await fromPageMenu('Table of contents');
  const sections = page.getByRole('navigation', { name: 'Table of contents' }).getByRole('link');
  // The empty second heading gets no entry. The address of the remaining one is its text in lower
  // case, without the accent and with a hyphen for the space.
  await expect(sections).toHaveText(['Café Menu']);
  await sections.click();
  await expect(page).toHaveURL(/#cafe-menu$/);
  await fromPageMenu('Undo');
  await expect(sections).toBeHidden();

  await page.getByText('Café Menu').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' www.example.com. ');
  await page.keyboard.press('Control+a');
  await expect(button(page, 'Text color')).toBeVisible();
  // Alt+F10 moves focus from the text to the color choices and Escape leaves them. The selection
  // has to survive this, or the red chosen next would not reach the text.
  await page.keyboard.press('Alt+F10');
  await expect(button(page, 'Default text color')).toBeFocused();
  await page.keyboard.press('Escape');
  await button(page, 'Text color').click();
  await page.getByRole('button', { name: 'Red text color' }).first().click();
  await fromPageMenu('Page background');
  await expect(button(page, 'Default background color')).toBeVisible();
  expect(await menuViolations(page)).toEqual([]);
  await page.getByRole('button', { name: 'Teal background color' }).click();
  await expect(page.locator('.has-page-background')).toBeVisible();
  await waitUntilSaved(page);
  // After a reload the background can only come from what was stored, which is why the save is
  // awaited first.
  await page.reload();
  await expect(page.locator('.has-page-background')).toBeVisible();
  // Up to the edge of the window, beside the scroll bar too.
  await expect(page.getByRole('main')).toHaveCSS('background-color', 'rgb(226, 243, 239)');

  await fromPageMenu('Lock page');
  await page.keyboard.press('Escape');
  await page.locator('.editor-page-locked').waitFor();
  // The page is locked by now, so this key must bring up the notice and leave the text alone. The
  // stored heading below has no "x" in it.
  await textAt(page, 0).press('x');
  await expect(page.getByText('Unlock the page to edit it')).toBeVisible();
  const [heading] = await storedBlocks(page, person, id);
  const textColor = { kind: 'preset', id: 'red' };
  expect(heading?.children).toEqual([
    { text: 'Café Menu ', textColor },
    { text: 'www.example.com', href: 'https://www.example.com', textColor },
    { text: '. ', textColor },
  ]);
});

test('a menu that is slow to load says so, and does not open for somebody who writes on', async ({ page, person }) => {
  let release = () => {};
  // The function given to a Promise runs at once, so release is already the real one before the
  // route or the test can use it.
  const isReleased = new Promise<void>((resolve) => {
    release = resolve;
  });
  // The script of the menus is held back until release is called, which keeps the loading state on
  // screen for as long as the test needs it.
  await page.route('**/assets/menus-*.js', async (route) => {
    await isReleased;
    await route.continue();
  });
  const id = await createPage(person, 'Slow', ['One', 'Two']);
  await page.goto(`/files/editor/${id}`);
  const waiting = page.getByRole('status').filter({ hasText: 'Loading...' });
  const openMenu = async () => {
    await blockAt(page, 0).hover();
    await blockAt(page, 0).getByRole('button', { name: 'Open block actions' }).click();
    await expect(waiting).toBeVisible();
  };
  await textAt(page, 1).click();
  await openMenu();
  // Writing on while the menu loads calls off its opening. The second attempt is left alone and
  // opens once the script arrives.
  await page.keyboard.type('!');
  await expect(waiting).toBeHidden();
  await openMenu();
  release();
  await expect(page.getByRole('menuitem', { name: 'Delete' })).toBeVisible();
});

test('the menu of "/" stays below its text when that wraps', async ({ page, person }) => {
  await page.setViewportSize({ width: 380, height: 800 });
  const id = await createPage(person, 'Narrow', ['']);
  await page.goto(`/files/editor/${id}`);
  await page.locator('.text-block').click();
  // A slash and 8 times 10 characters make 81, too many for one line in a window 380 pixels wide.
  await page.keyboard.type(`/${'etc/hosts '.repeat(8)}`);
  const gap = () =>
    page.evaluate(() => {
      const [menu, text] = ['.slash-command-menu', '.rich-text-editor'].map((name) =>
        document.querySelector(name)?.getBoundingClientRect(),
      );
      // A positive gap means that the menu starts below the last line of text. While either
      // element is missing the result is null, which never passes the check.
      return menu && text ? menu.top - text.bottom : null;
    });
  await expect.poll(gap).toBeGreaterThan(0);
});

test('a page is readable on gray, and on a background that suits the other theme', async ({ page, person }) => {
  const block = (type: string, text: string, properties = {}) => ({
    id: crypto.randomUUID(),
    type,
    children: [{ text }],
    properties,
  });
  const content = JSON.stringify([
    block('heading-1', 'Menu'),
    block('table_of_contents', ''),
    block('to_do', 'Soup', { checked: true }),
    block('code', 'const soup = 1;'),
    block('paragraph', 'See https://soup.example'),
  ]);
  // One background is a middle gray and the other nearly black, so no single text color suits both
  // equally well.
  for (const hex of ['#A0A0A0', '#303030']) {
    const appearance = { pageBackground: { kind: 'custom', hex } };
    const id = await createPage(person, 'Lunch', [], { content, properties: { appearance } });
    await createTable(person, 'Dishes', 1, { parent_id: id });
    await page.goto(`/files/editor/${id}`);
    // The table's rows must be on screen before the contrast check, or it would pass without
    // having looked at them.
    await expect(page.getByText('Row 1')).toBeVisible();
    expect(await seriousViolations(page, ['color-contrast'])).toEqual([]);
  }
});
