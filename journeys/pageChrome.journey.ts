/*
 * Drives a browser through the controls that surround a page's text and checks both what is shown
 * and what the server keeps. The pages and tables a test starts from are made through the person's
 * API client, then opened at their editor address, so the interface is used just for the steps
 * under test. Saving runs behind the typing, so stored results are mostly polled until they match.
 * Order matters throughout: request routes, waits for responses and waits for downloads are set up
 * before the action that sets them off.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { expect, type Person, test } from './fixtures';
import { asksBeforeLeaving, cellOf, createPage, createTable } from './testData';

/* What stands around a page's text: cover, icon, properties, templates, backlinks, comments, export. */

const PICTURE = {
  name: 'Hills.SVG',
  mimeType: 'image/svg+xml',
  buffer: Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" width="800" height="800"><circle r="700"/></svg>'),
};

/**
 * Waits for the title field so that the caller can press and type at once. `stored` fetches the
 * page anew on each call, which lets `expect.poll` repeat it until a save has arrived.
 */
async function openPage(page: Page, person: Person, title: string) {
  const { id } = await person.api<PageRecord>('/v1/pages', { title });
  await page.goto(`/files/editor/${id}`);
  await expect(page.getByLabel('Page title')).toBeVisible();
  return { id, stored: () => person.api<PageRecord>(`/v1/pages/${id}`) };
}

/**
 * The exact name keeps 'Remove' from matching 'Remove icon' as well, which would make the locator
 * ambiguous and the click fail.
 */
const button = (page: Page, name: string) => page.getByRole('main').getByRole('button', { name, exact: true });

/**
 * The items are pressed in the order given, so a nested entry is reached by naming its parent
 * first, as in 'Export' followed by 'Export with options...'.
 */
async function chooseInMenu(page: Page, ...items: string[]): Promise<void> {
  await page.locator('.page-menu-bar').getByRole('button', { name: 'More options' }).click();
  for (const name of items) await page.getByRole('menuitem', { name, exact: true }).click();
}

test('a page gets a cover, an icon and a star, and keeps them', async ({ page, person }) => {
  // The route has to stand before the cover picker opens, because its failed request is what
  // brings up the notice about recommendations.
  await page.route('**/v1/images/**', (route) => route.abort());
  const { stored } = await openPage(page, person, 'Hills');
  const band = page.locator('.page-cover');
  await button(page, 'Add cover').click();
  await expect(page.getByText('Recommendations unavailable')).toBeVisible();
  await page.getByRole('button', { name: 'Choose cover color #FFD166' }).click();
  // Computed styles are reported in decimal: FF is 255, D1 is 13 × 16 + 1 = 209 and 66 is 6 × 16 +
  // 6 = 102.
  await expect(band).toHaveCSS('background-color', 'rgb(255, 209, 102)');

  // Makes the pasted address fail at once and without the network, so that the message for a
  // broken cover appears.
  await page.route('https://example.com/**', (route) => route.abort());
  await button(page, 'Change cover').click();
  await page.getByPlaceholder('Paste an image URL...').fill('https://example.com/gone.png');
  await page.keyboard.press('Enter');
  await expect(band.getByText('This cover could not be loaded.')).toBeVisible();

  await button(page, 'Change cover').click();
  // The file is handed to the input directly, so no file chooser of the system opens. Its name
  // ends in upper case, while the stored address is later expected to end in '.svg'.
  await page.getByRole('dialog').locator('input[type="file"]').setInputFiles(PICTURE);
  await button(page, 'Reposition').click();
  await expect(button(page, 'Drag to reposition')).toBeFocused();
  // `naturalWidth` is 0 until the picture has loaded. A drag before that would start without a
  // picture to move.
  await expect.poll(() => band.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth)).toBeTruthy();
  const box = await band.boundingBox();
  if (!box) throw new Error('The cover is not shown.');
  await page.mouse.move(box.x + 100, box.y + 60);
  await page.mouse.down();
  // The picture is square, so when it is drawn to the width of the band it is as high as the band
  // is wide. Pulling it down by half that width is more than a centred picture can overhang at the
  // top, so the position has to stop at its limit, stored below as `position_y: 0`.
  await page.mouse.move(box.x + 100, box.y + 60 + box.width / 2);
  await page.mouse.up();
  await page.getByRole('slider', { name: 'Cover zoom' }).press('End');
  await button(page, 'Save').click();
  await expect(button(page, 'Reposition')).toBeFocused();

  // Removed and chosen again before the first change was saved.
  await button(page, 'Add icon').click();
  const skinTone = page.getByRole('button', { name: /^Change skin tone/ });
  // One press changes the tone to the one checked further down. By then the picker has been closed
  // and opened again, so the choice must outlast it.
  await skinTone.click();
  await page.getByLabel('Search emoji').fill('rocket');
  // An astronaut is found as well, in an earlier category.
  await expect(page.getByRole('gridcell', { name: 'Rocket' })).toHaveAttribute('aria-selected', 'true');
  // Enter goes to the search field, which still has the focus, and takes the option that is marked
  // as selected. Without the wait above it could take an earlier result.
  await page.keyboard.press('Enter');
  await expect(button(page, 'Change page icon')).toHaveText('🚀');
  await button(page, 'Change page icon').click();
  await expect(skinTone).toHaveText('✋🏻');
  await page.getByRole('button', { name: 'Remove icon' }).click();
  await button(page, 'Add icon').click();
  // The picker can show the same emoji in more than one place, and a click needs a single match.
  await page.getByRole('button', { name: '🎯' }).last().click();
  await page.locator('.page-menu-bar').getByRole('button', { name: 'Add to favorites' }).click();
  // The uploaded file gets a new name: a folder with the person's id, then digits, then the
  // ending. The backslashes are doubled because the pattern is given as a string.
  const cover = {
    type: 'image',
    value: expect.stringMatching(`/${person.id}/\\d+\\.svg$`),
    saved_at: expect.any(Number),
  };
  // Polled because the changes are saved after the presses. The icon must be the one chosen last:
  // an older save that arrives late and wins would leave the rocket or no icon here.
  await expect.poll(stored).toMatchObject({
    icon: '🎯',
    metadata: { cover: { ...cover, position_x: 50, position_y: 0, zoom: 200 } },
    properties: { is_favorite: true },
  });

  await page.reload();
  // Browsers differ in whether they name the automatic height.
  await expect(band).toHaveCSS('background-size', /^200%( auto)?$/);
  await expect(band).toHaveCSS('background-position', '50% 0%');
  await expect(button(page, 'Change page icon')).toHaveText('🎯');
  await page.locator('.page-menu-bar').getByRole('button', { name: 'Remove from favorites' }).click();
  await button(page, 'Remove').click();
  // The reload further down would drop a change that is still on its way, so the saved state is
  // awaited first, on the screen and then in the store.
  await expect(page.locator('.page-menu-bar').getByText('Saved')).toBeVisible();
  await expect.poll(stored).toMatchObject({ cover: null, properties: { is_favorite: false } });
  await page.reload();
  await button(page, 'Add cover').click();
  // The route that stops the recommendations outlives the reload, so the gallery has to show up
  // without them.
  await expect(page.getByRole('button', { name: 'Use gallery image 1 as cover' })).toBeVisible();
});

test('a template fills a blank page, and becomes a page of its own from the top bar, which is named at once', async ({
  page,
  person,
  context,
}) => {
  const { id, stored } = await openPage(page, person, 'New Page');
  await page.getByRole('button', { name: /Browse pre-defined layouts/ }).click();
  await page.getByRole('button', { name: 'Use Weekly Planner template' }).click();
  await expect(page.getByLabel('Page title')).toHaveValue('Weekly Planner');
  await page.getByText('Monday:').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' dentist');
  // `stored` still asks for the first id, so this proves that the template went into the open page
  // and did not make another one.
  await expect.poll(async () => (await stored()).content).toMatch(/Three priorities.*Monday: dentist/);

  await page.getByRole('button', { name: 'Templates', exact: true }).click();
  await page.getByRole('button', { name: 'Use Class Notes template' }).click();
  // Nothing is clicked or awaited before typing. The title of the new page must take the keys by
  // itself and give up the template's name, or 'Bio 4' would not be its whole value.
  await page.keyboard.type('Bio 4');
  const title = page.locator('.page-title-editable');
  await expect(title).toHaveValue('Bio 4');
  await expect(title).toBeFocused();
  // The address no longer holds the first page's id, so the second template has made a page and
  // opened it.
  await expect(page).not.toHaveURL(new RegExp(id));

  // A cell that is copied from a spreadsheet ends with a line break.
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  // The title is a single line: the break inside the text becomes a space and the one at the end
  // is dropped, so 'Budget\n2027\n' arrives as 'Budget 2027'. The permission has to be granted
  // before the clipboard is written.
  await page.evaluate(() => navigator.clipboard.writeText('Budget\n2027\n'));
  for (const keys of ['Control+a', 'Control+v']) await page.keyboard.press(keys);
  await expect(title).toHaveValue('Budget 2027');
  // A single undo must bring the old title back whole, so the paste over the selection counts as
  // one step.
  await page.keyboard.press('Control+z');
  await expect(title).toHaveValue('Bio 4');
});

test('what is typed before a dialog or a list is there arrives in it, with Backspace and Enter', async ({
  page,
  person,
}) => {
  await createPage(person, 'Garden', []);
  // The second block is empty and receives the typing. The first one is there to show at the end
  // that nothing strayed into it.
  const id = await createPage(person, 'Plan', ['First', '']);
  await page.goto(`/files/editor/${id}`);
  await page.locator('[data-block-id]').nth(1).click();
  // Holds back scripts that are requested from here on by half a second. The page itself is
  // already loaded, so this slows just the parts that are fetched on demand, and the keys below
  // are typed before those parts can answer. Set up before `goto`, it would delay the whole page
  // instead.
  await page.route(/\/assets\/.*\.js$/, async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    await route.continue();
  });
  await page.keyboard.type('Ask @Gar');
  await page.keyboard.press('Enter');
  await page.keyboard.type('soon');
  await expect(page.getByText('Ask @Garden soon', { exact: true })).toBeVisible();
  await page.keyboard.press('Enter');

  await page.keyboard.type('/templates');
  await page.keyboard.press('Enter');
  await page.keyboard.type('meeting');
  await expect(page.getByLabel('Search templates')).toHaveValue('meeting');
  await page.keyboard.press('Escape');
  // Typing goes to whatever has the focus, so the next command would be lost if closing the dialog
  // did not hand it back to the text.
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.type('/ask ai');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Write a poem');
  await expect(page.getByLabel('Ask AI instruction')).toHaveValue('Write a poem');
  await page.keyboard.press('Escape');
  await page.keyboard.type('last');
  // The exact list of three shows that neither '/templates' nor '/ask ai' nor the words meant for
  // the dialogs were left in the text, and that 'last' went into the block where the commands were
  // typed.
  await expect(page.locator('[data-block-id]')).toHaveText(['First', 'Ask @Garden soon', 'last']);

  await button(page, 'Add icon').click();
  await page.keyboard.type('rocked');
  // Turns 'rocked' into 'rocke', and the next key makes it 'rocket'. If Backspace were lost or
  // came out of order, the search would not find the rocket.
  await page.keyboard.press('Backspace');
  await page.keyboard.type('t');
  await page.keyboard.press('Enter');
  await expect(button(page, 'Change page icon')).toHaveText('🚀');
});

test('a mention shows as a backlink for as long as its text is there', async ({ page, person }) => {
  const { id: gardenId } = await person.api<PageRecord>('/v1/pages', { title: 'Gardening' });
  const { id } = await openPage(page, person, 'Diary');
  // The text is matched as a part, so this still finds the entry after the page has been renamed
  // to 'Gardens'.
  const openGarden = () => page.getByRole('complementary').getByText('Garden').first().click();
  await page.getByLabel('Page title').press('Enter');
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.type('See @Gar');
  const garden = page.getByRole('option', { name: /Garden/ });
  const chosen = String(await garden.getAttribute('id'));
  // The focus stays in the text while the list is open, so assistive technology learns of the
  // marked option through its id.
  await expect(page.locator('.rich-text-editor')).toHaveAttribute('aria-activedescendant', chosen);
  await garden.click();
  // The mention has to be stored before the other page is renamed, as the next step checks that
  // the new name reaches a mention that already exists.
  await expect.poll(() => person.api(`/v1/mentions/page/${id}`)).toHaveLength(1);
  await person.api(`/v1/pages/${gardenId}`, { title: 'Garden' }, 'PUT');
  await expect(page.locator('.rich-text-editor')).toHaveText('See @Garden');
  // An address is no mention, and a name that nobody has takes no Enter away.
  for (const line of ['write ana@example.org', 'ask @nobody-of-this-name', 'last']) {
    await page.keyboard.type(line);
    await page.keyboard.press('Enter');
  }
  await expect(page.getByText('ask @nobody-of-this-name', { exact: true })).toBeVisible();
  await page.keyboard.type('due @');
  await page.getByRole('tab', { name: 'Date' }).click();
  await page.getByRole('option', { name: /Tomorrow/ }).click();
  // The date is matched by its shape alone, since tomorrow depends on the day of the run.
  await expect(page.getByText(/^due \w{3}, \w{3} \d+, \d{4} $/)).toBeVisible();

  await page.getByRole('link', { name: '@Garden' }).click();
  await expect(page.getByLabel('Page title')).toHaveValue('Garden');
  await page.getByLabel('Page title').fill('Gardens');
  await expect(page.locator('.page-menu-bar').getByText('Saved')).toBeVisible();
  await button(page, '1 backlink').click();
  await page.getByRole('button', { name: /Diary.*Mentioned in/ }).click();
  // Presses near the left edge of the line, which puts the caret before 'See' and keeps the press
  // off the link.
  await page.getByText('See @Gardens').click({ position: { x: 3, y: 8 } });
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  // Eight presses: four take 'See ' and four reach into the mention, which is enough to end it.
  // The mention of a date further down must survive.
  for (let key = 0; key < 'See @Gar'.length; key += 1) await page.keyboard.press('Delete');
  await expect.poll(() => person.api(`/v1/mentions/page/${id}`)).toMatchObject([{ mention_type: 'date' }]);
  await page.getByText(/^due /).click();
  await page.keyboard.press('End');
  await page.keyboard.type('in @Gar');
  await garden.click();
  await expect.poll(() => person.api(`/v1/mentions/page/${id}`)).toHaveLength(2);
  await page.keyboard.press('Control+a');
  // The page is left right after this, with no wait for a save, so the removal of both mentions
  // has to be stored although the page is closing.
  await page.keyboard.press('Delete');
  // The page that opens can count its backlinks before the one that closes has removed its mentions.
  await openGarden();
  await expect.poll(() => person.api(`/v1/mentions/page/${id}`)).toEqual([]);
  await expect(page.getByLabel('Page title')).toHaveValue('Gardens');
  // The check retries, so a count that was read too early may show for a moment, but it must go
  // away without a reload.
  await expect(button(page, '1 backlink')).toBeHidden();
});

test("a comment on a cell is counted and answered on the row's page, until it is resolved", async ({
  page,
  context,
  person,
}) => {
  const { id, rowIds } = await createTable(person, 'Guests', 1);
  const panel = page.getByRole('complementary', { name: /comments$/ });
  const cell = cellOf(page, rowIds[0], 'amount');
  await page.goto(`/files/editor/${id}`);
  await cell.hover();
  await cell.getByRole('button', { name: /^Open comments/ }).click();
  await panel.getByLabel('New comment').fill('Is this right?');
  await panel.getByRole('button', { name: 'Comment', exact: true }).click();
  await expect(cell.getByRole('button', { name: /1 active comment$/ })).toBeVisible();

  // A row is a page as well: its id opens in the same editor, where the comment made on the cell
  // has to be counted.
  await page.goto(`/files/editor/${rowIds[0]}`);
  await expect(page.getByRole('group', { name: 'Page activity' }).getByTitle('1 active comments')).toBeVisible();
  // A second tab of the same session stays open on the row. It is never reloaded after this, so
  // its count can change just by being told of the change.
  const other = await context.newPage();
  await other.goto(page.url());
  for (const window of [other, page]) await window.getByRole('button', { name: /^Properties/ }).click();
  const countElsewhere = other.getByRole('button', { name: /1 active comment$/ });
  await expect(countElsewhere).toBeVisible();
  await page.getByRole('button', { name: /1 active comment$/ }).click();
  await panel.getByRole('button', { name: 'Reply' }).click();
  await page.keyboard.type('It is');
  await panel.getByRole('button', { name: 'Reply' }).click();
  // A list item within a list item: the answer stands under the comment it belongs to.
  await expect(panel.getByRole('listitem').getByRole('listitem')).toContainText('It is');
  await panel.getByRole('button', { name: 'Resolve comment' }).click();
  await expect(panel.getByRole('button', { name: '1 resolved comment' })).toBeVisible();
  await expect(page.getByRole('group', { name: 'Page activity' })).toBeHidden();
  await expect(countElsewhere).toBeHidden();
  // Matching an array also fixes its length, so there are exactly two comments, the question
  // before its answer.
  expect(await person.api(`/v1/comments/page/${rowIds[0]}`)).toMatchObject([
    { content: 'Is this right?', resolved_by: person.id },
    { content: 'It is' },
  ]);
});

test("a property that is added in a database's panel becomes a column of its table", async ({ page, person }) => {
  const { id } = await createTable(person, 'Guests', 1);
  await page.goto(`/files/editor/${id}`);
  // Waits until the table has its rows, so that the column is added to a table that is already on
  // the screen and has to appear there without a reload.
  await expect(page.getByText('Row 1')).toBeVisible();
  await chooseInMenu(page, 'Show properties');
  await page.getByRole('button', { name: 'Add page property' }).click();
  await page.getByRole('menuitem', { name: 'Email', exact: true }).click();
  await expect(page.getByRole('columnheader', { name: /Email/ })).toBeVisible();
});

test('a page keeps properties of its own, and is exported with what was just typed', async ({ page, person }) => {
  const { stored } = await openPage(page, person, 'Trip: Oslo');
  const panel = page.getByRole('complementary', { name: 'Page properties' });
  await chooseInMenu(page, 'Show properties');
  await panel.getByRole('button', { name: 'Add page property' }).click();
  await page.getByRole('menuitem', { name: 'Text', exact: true }).click();
  await panel.getByRole('textbox', { name: /property$/ }).click();
  await page.keyboard.type('By train');
  // Gathers two answers: one right after typing and one while the request that carries the text is
  // held back. Leaving must be guarded at both moments. As the list is compared whole, a second
  // request with the same text would add an entry and fail the test.
  const isGuarded = [await asksBeforeLeaving(page)];
  await page.route('**/v1/pages/*', async (route) => {
    // Requests without a body give null here, hence the optional call. The request goes on after
    // the question is answered, so the text cannot be stored in the meantime.
    if (route.request().postData()?.includes('By train')) isGuarded.push(await asksBeforeLeaving(page));
    await route.continue();
  });
  // A press beside the panel closes it and does what it was meant for, and what was typed is kept.
  await button(page, 'Add description').click({ delay: 300 });
  await expect(panel).toBeHidden();
  await expect(page.getByLabel('Page description')).toBeFocused();
  // The keys of the metadata are made by the program and unknown here, so just the values are
  // compared.
  const values = async () => Object.values((await stored()).metadata);
  await expect.poll(values).toContain('By train');
  expect(isGuarded).toEqual([true, true]);

  await page.reload();
  await chooseInMenu(page, 'Show properties');
  await expect(panel.getByRole('textbox')).toHaveValue('By train');
  await panel.getByRole('button', { name: 'Delete property' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(values).not.toContain('By train');
  await page.keyboard.press('Escape');
  await expect(panel).toBeHidden();

  await page.getByLabel('Page title').press('Enter');
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.type('Pack boots');
  // No save is awaited after typing, so the export has to take the text from the editor or wait
  // for it to be stored.
  await chooseInMenu(page, 'Export', 'Export with options...');
  // The wait starts before the press and is not awaited yet. Started afterwards it could miss the
  // download, and awaited here it would hold up the press it depends on.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export Markdown' }).click();
  // The title 'Trip: Oslo' is put in lower case, and the colon and space together become one
  // hyphen.
  expect((await download).suggestedFilename()).toBe('trip-oslo.md');
  expect(await readFile(await (await download).path(), 'utf8')).toContain('Pack boots');

  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await page.getByRole('button', { name: 'Share', exact: true }).click();
  await expect(page.getByText('Page link copied')).toBeVisible();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(page.url());
});

test('a number that a page keeps is read once it is typed, and stays in its field when it is none', async ({
  page,
  person,
}) => {
  const { stored } = await openPage(page, person, 'Trip');
  const panel = page.getByRole('complementary', { name: 'Page properties' });
  await chooseInMenu(page, 'Show properties');
  await panel.getByRole('button', { name: 'Add page property' }).click();
  await page.getByRole('menuitem', { name: 'Number', exact: true }).click();
  await panel.getByRole('button', { name: /^Edit .* property: Empty$/ }).click();
  // The line break is typed as Enter and tries to store the text. '1/2' is refused, and the field
  // stays open for the next try.
  await page.keyboard.type('1/2\n');
  await expect(panel.getByRole('alert')).toContainText('valid number');
  await panel.getByRole('spinbutton').fill('12,50 €');
  await page.keyboard.press('Enter');
  await expect(panel).toContainText('12.5');
  // '12,50 €' is read with the comma as decimal sign and without the currency. `toContain`
  // compares strictly, so the number 12.5 must be stored and not the text '12.5'.
  await expect.poll(async () => Object.values((await stored()).metadata)).toContain(12.5);
});

test('a date that a page keeps reminds of the page, until it is deleted', async ({ page, person }) => {
  const { id } = await openPage(page, person, 'Trip');
  const panel = page.getByRole('complementary', { name: 'Page properties' });
  // Leaves out reminders with any other status, so one that is kept but no longer scheduled counts
  // as gone.
  const reminders = async () => {
    const query = `/v1/reminders?target_block_id=${id}`;
    const found = await person.api<{ reminders: { status: string; title: string }[] }>(query);
    return found.reminders.filter(({ status }) => status === 'scheduled').map(({ title }) => title);
  };
  await chooseInMenu(page, 'Show properties');
  await panel.getByRole('button', { name: 'Add page property' }).click();
  await page.getByRole('menuitem', { name: 'Date', exact: true }).click();
  await panel.getByRole('button', { name: /^Edit .* property: Empty$/ }).click();
  // A day in the next month lies in the future whenever the test runs. The 15th also appears once
  // in a month's grid, where the days of neighbouring months stand at the edges.
  await page.getByRole('button', { name: 'Next month' }).click();
  await page.getByRole('cell').getByText('15', { exact: true }).click();
  await page.getByRole('button', { name: 'Add reminder' }).click();
  await page.getByRole('textbox', { name: 'Date', exact: true }).press('Enter');
  await expect.poll(reminders).toEqual(['Trip']);

  await panel.getByRole('button', { name: 'Delete property' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(reminders).toEqual([]);
});

/** Stores a picture, and gives the address that blocks and cells keep. */
async function storePicture({ id, accessToken }: Person, baseURL: string | undefined): Promise<string> {
  const path = `${id}/images/dot.png`;
  const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  await fetch(`${baseURL}/storage/v1/object/talvo-mindra-media/${path}`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${accessToken}`, 'Content-Type': 'image/png' },
    body: Buffer.from(dot, 'base64'),
  });
  return `${baseURL}/api/platform/storage/media/view?path=${path}`;
}

/**
 * Call it before `goto` and await it afterwards, or the response may already have passed.
 * `finished` also waits for the body and not just for the headers.
 */
const untilSigned = async (page: Page) => (await page.waitForResponse('**/storage/v1/object/sign/**')).finished();

test('a long page is printed on as many sheets as it takes, with a picture and a table that were never scrolled to', async ({
  page,
  person,
  baseURL,
}) => {
  // The 160 paragraphs make the page long enough to keep the picture and the table, which come
  // last, out of view. Together they are 162 blocks.
  const lines = Array.from({ length: 160 }, (_, index) => ({ id: `line-${index}`, type: 'paragraph', children: [] }));
  const picture = { id: 'dot', type: 'image', url: await storePicture(person, baseURL), children: [] };
  const content = JSON.stringify([...lines, picture]);
  const { id } = await person.api<PageRecord>('/v1/pages', { title: 'Long', content });
  await createTable(person, 'Budget', 1, { parent_id: id });
  const signed = untilSigned(page);
  await page.goto(`/files/editor/${id}`);
  await signed;
  await expect(page.locator('[data-block-id]')).toHaveCount(lines.length + 2);
  await page.evaluate(() => {
    window.print = () => {
      document.body.dataset.printed = document.querySelector('tr[data-row-id]')?.textContent ?? 'no row';
    };
  });
  await page.keyboard.press('ControlOrMeta+p');
  await expect(page.locator('body')).toHaveAttribute('data-printed', /Row 1/);
  // In latin1 each byte becomes one character, so the binary file can be searched as text. The
  // word boundary keeps '/Type /Pages', the node that groups the sheets, out of the count.
  const print = (await page.pdf({ format: 'A4' })).toString('latin1');
  expect(print.match(/\/Type\s*\/Page\b/g)?.length).toBeGreaterThan(3);
  expect(print).toMatch(/\/Subtype\s*\/Image\b/);

  // The browser's own menu leaves no time to load the table.
  await page.reload();
  await expect(page.locator('[data-block-id]')).toHaveCount(lines.length + 2);
  // The note is looked for as it would stand on paper, so the print styles must be in force before
  // its visibility is read.
  await page.emulateMedia({ media: 'print' });
  const paper = await page.evaluate(() => {
    // Event and reading share one uninterrupted step. With a pause between them the table could
    // load and the note would be gone.
    window.dispatchEvent(new Event('beforeprint'));
    const notes = [...document.querySelectorAll('.database-loading > p')];
    return notes.filter((note) => note.checkVisibility()).map(({ textContent }) => textContent);
  });
  expect(paper).toEqual(['This database was not loaded yet. Print again to include it.']);
});

test('a large table is printed with all its rows, columns and pictures, and scrolls as before afterwards', async ({
  page,
  person,
  baseURL,
}) => {
  const { id } = await createTable(person, 'Stock', 59);
  const files = { property_id: 'files', property_name: 'Files', property_type: 'files', property_position: 4 };
  await person.api('/database-schema/', { database_id: id, ...files });
  // Gives the positions 5 to 35. With the files column these are 32 columns, and the 4 that the
  // table already has make the 36 counted below.
  for (const position of Array.from({ length: 31 }, (_, index) => index + 5)) {
    const property = { property_id: `text-${position}`, property_name: `Text ${position}`, property_type: 'text' };
    await person.api('/database-schema/', { database_id: id, ...property, property_position: position });
  }
  const properties = { files: [{ name: 'dot.png', mime_type: 'image/png', url: await storePicture(person, baseURL) }] };
  // The 60th row comes last and holds the table's one picture, so both lie outside the part that
  // is drawn at first.
  await person.api('/v1/blocks', { type: 'database_row', database_id: id, position: 60, properties });
  const signed = untilSigned(page);
  await page.goto(`/files/editor/${id}`);
  const rows = page.locator('tr[data-row-id]');
  const cells = rows.first().locator('td[data-property-id]');
  await expect(rows.first()).toBeAttached();
  // The test rests on this: if the rows were all drawn from the start, the print event would have
  // nothing to add.
  expect(await rows.count()).toBeLessThan(60);
  // The signed address has to be there before the print event, as fetching it then would come too
  // late for the sheet.
  await signed;

  /** Tells how many pictures there are at once: a print does not wait for more. */
  const send = (event: string) =>
    page.evaluate((name) => {
      window.dispatchEvent(new Event(name));
      return document.querySelectorAll('td img').length;
    }, event);
  expect(await send('beforeprint')).toBe(1);
  // Counted after the event and before `afterprint`, while the table is still laid out in full.
  expect([await rows.count(), await cells.count()]).toEqual([60, 36]);
  await send('afterprint');
  await expect.poll(() => rows.count()).toBeLessThan(60);
});

test('a sheet of paper shows the wide tables and lines of code of a page to their end', async ({ page, person }) => {
  const { id: databaseId } = await createTable(person, 'Budget', 2);
  for (const number of [4, 5, 6, 7, 8, 9]) {
    const property = { property_id: `text-${number}`, property_name: `Text ${number}`, property_type: 'text' };
    await person.api('/database-schema/', { database_id: databaseId, ...property, property_position: number });
  }
  const cells = Array.from({ length: 12 }, (_, index) => `Column ${index}`);
  // The database block carries the id of the table made above, which is how the page shows that
  // table. The code is one line of 20 × 12 = 240 characters, too long for a narrow sheet unless it
  // wraps.
  const content = JSON.stringify([
    { id: databaseId, type: 'database', properties: { _needsSetup: false }, children: [] },
    { id: 'table', type: 'table', headers: cells, rows: [cells, cells], children: [] },
    { id: 'code', type: 'code', children: [{ text: 'a_long_name '.repeat(20) }] },
  ]);
  const { id } = await person.api<PageRecord>('/v1/pages', { title: 'Report', content });
  await page.goto(`/files/editor/${id}`);
  await expect(page.getByRole('columnheader', { name: 'Text 9' })).toBeAttached();

  await page.emulateMedia({ media: 'print' });
  await page.setViewportSize({ width: 700, height: 990 });
  for (const wide of ['[data-table-frame]', '.simple-table-block', '.code-block pre']) {
    // The difference is the width that would be cut off on paper, where nobody can scroll. One
    // pixel is allowed because both values are rounded to whole numbers.
    const hidden = await page.locator(wide).evaluate((element) => element.scrollWidth - element.clientWidth);
    expect(hidden, wide).toBeLessThanOrEqual(1);
  }
});

test('writing goes on at the same place after the buttons around the text, their menus and dialogs', async ({
  page,
  person,
}) => {
  await createPage(person, 'Other', []);
  await page.goto(`/files/editor/${await createPage(person, 'Draft', ['one two'])}`);
  const text = page.getByRole('textbox', { name: 'Paragraph' });
  await page.getByText('one two').click();
  // The caret starts before 'one two', so a caret that is lost and put at the end or at a pressed
  // spot shows up in the text.
  await page.keyboard.press('Home');
  const row = page.getByRole('listitem').filter({ hasText: 'Other' }).first();
  const pageMenu = page.getByRole('button', { name: 'More options' });
  // Compares the whole text to prove the place as well as the focus. After 'a ' the next letters
  // must give 'a b one two'; a caret thrown back to the start would give 'b a one two'.
  const goesOn = async (letter: string, written: string) => {
    await expect(text).toBeFocused();
    await page.keyboard.type(letter);
    await expect(text).toHaveText(written);
  };

  await pageMenu.click();
  // Escape must not be sent before the menu holds the focus, or it would go to the text and leave
  // the menu to open later.
  await expect(page.locator('[role="menu"]:focus-within')).toBeVisible();
  await page.keyboard.press('Escape');
  await goesOn('a ', 'a one two');

  await pageMenu.click();
  await expect(page.locator('[role="menu"]:focus-within')).toBeVisible();
  await page.mouse.click(700, 600);
  await goesOn('b ', 'a b one two');

  await pageMenu.click();
  await page.getByRole('menuitem', { name: 'Move to', exact: true }).click();
  await page.getByLabel('Search move destinations').fill('Oth');
  // Beside the dialog.
  await page.mouse.click(20, 700);
  await goesOn('c ', 'a b c one two');

  await row.hover();
  await row.getByRole('button', { name: 'Page actions' }).click();
  await page.getByRole('menuitem', { name: 'Delete' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Move to Trash' }).click();
  await goesOn('d ', 'a b c d one two');

  await page.getByRole('button', { name: 'Add to favorites' }).first().click();
  await goesOn('e ', 'a b c d e one two');

  // Kept as functions, so that nothing is pressed until a round calls them. Two openers times two
  // ways to leave make four rounds, which end at 'a b c d e f f f f one two'.
  const leave = [() => page.keyboard.press('Escape'), () => page.mouse.click(1270, 790)];
  const openers = [
    page.getByRole('button', { name: 'Open block actions' }),
    page.getByRole('button', { name: 'Add icon' }),
  ];
  let written = 'a b c d e ';
  for (const opener of openers) {
    for (const close of leave) {
      // Brings the pointer back to the block, since a press beside a menu has left it in a far
      // corner.
      await text.hover();
      await opener.click();
      await expect(page.locator(':is([role="menu"], [role="dialog"]):focus-within')).toBeVisible();
      await close();
      written += 'f ';
      await goesOn('f ', `${written}one two`);
    }
  }

  // Whoever came by the keyboard goes on there.
  await pageMenu.press('Enter');
  await page.keyboard.press('Escape');
  await expect(pageMenu).toBeFocused();
});
