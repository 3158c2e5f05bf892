/*
 * Presses keys in a real browser, in tables, on gallery cards, in row panels, in the text editor
 * and in the chat, and compares the screen with what the server has stored. Helpers create the
 * tables and pages, a test puts the focus somewhere, and the keys go to whatever holds it, so the
 * order of focusing and typing is itself under test. A key press returns before its save is done;
 * stored values are therefore polled, or read once after waitUntilSaved. Tests that use the
 * browser's clipboard grant its permissions first.
 */
import type { Page } from '@playwright/test';
import { extractTextFromRichText } from '../src/database/engine/values/text';
import { expect, type Person, test } from './fixtures';
import { cellOf, createPage, createTable, storedRows, waitUntilSaved } from './testData';

/* A key acts where the hand is: letters, pastes and Enter in a table and beside it. */

const DRAWING =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/**
 * Sorting makes the result independent of the order of the rows. Duplicates stay, so an entry that
 * was written twice fails an equality check.
 */
const namesOf = async (person: Person, databaseId: string) =>
  (await storedRows(person, databaseId)).map(({ properties }) => extractTextFromRichText(properties.title)).sort();

/**
 * Runs inside the page, since the clipboard belongs to the browser. DRAWING is handed over as an
 * argument, because a function that is sent to the page cannot see the constants of this module.
 */
const copyPicture = (page: Page) =>
  page.evaluate(async (address) => {
    // The blob takes its type, image/png, from the data address, and that type is then the key
    // under which the clipboard item holds the picture.
    const picture = await (await fetch(address)).blob();
    await navigator.clipboard.write([new ClipboardItem({ [picture.type]: picture })]);
  }, DRAWING);
const copyText = (page: Page, text: string) => page.evaluate((words) => navigator.clipboard.writeText(words), text);

test('from the name of a database, Enter leads to its rows, however quickly one types', async ({ page, person }) => {
  // Each line break is typed as Enter: the first leads from the name Stock to the rows, the next
  // ones end the names Chairs and Tables.
  const typed = 'Stock\nChairs\nTables\n';
  for (const [index, kind] of ['Inline', 'Full Page'].entries()) {
    const pageId = await createPage(person, 'Office', ['Plan']);
    await page.goto(`/files/editor/${pageId}`);
    await page.getByText('Plan', { exact: true }).click();
    await page.keyboard.press('End');
    await page.keyboard.type('\n/database');
    await page.getByRole('option', { name: new RegExp(kind) }).click();
    // The index sets the speed as well: Inline is typed without a pause (0 * 60), Full Page with
    // 60 ms between the keys.
    await page.keyboard.type(typed, { delay: index * 60 });
    await expect(page.getByText('Tables', { exact: true })).toBeVisible();
    const findStock = async () => {
      const pages = await person.api<{ id: string; type: string; title?: string }[]>('/v1/pages');
      return pages.find(({ type, title }) => type === 'database' && title === 'Stock')?.id;
    };
    await expect.poll(findStock).toBeDefined();
    const id = (await findStock()) ?? '';
    await expect.poll(() => namesOf(person, id)).toEqual(['Chairs', 'Tables']);
    // Both rounds name their database Stock. Without this removal the second round could find the
    // one from the first, and would then read the wrong rows.
    await person.api(`/v1/pages/${id}`, undefined, 'DELETE');
  }
});

test('a letter or a paste begins an entry wherever a value rests, and a capital F opens no filter', async ({
  page,
  person,
  context,
}) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const { id, rowIds } = await createTable(person, 'Stock', 2);
  await page.goto(`/files/editor/${id}`);
  const rest = (property: string) => cellOf(page, rowIds[0], property).locator('[role="button"]').first().focus();
  await rest('due');
  await page.keyboard.type('February 9, 2027');
  await page.keyboard.press('Enter');
  await rest('title');
  // The letters replace the name at rest, so Row 1 becomes Fix and not Row 1Fix. The capital F is
  // also the key that must leave the filter button closed, which is checked below.
  await page.keyboard.type('Fix');
  // Enter leads to the next name, and F2 to its end.
  for (const key of ['Enter', 'F2']) await page.keyboard.press(key);
  // F2 has opened the second name with the caret behind it, so Row 2 becomes Row 2! and is not
  // replaced.
  await page.keyboard.type('!');
  await page.keyboard.press('Enter');
  await copyText(page, '42');
  await rest('amount');
  await page.keyboard.press('Control+v');
  await page.keyboard.press('Enter');
  await expect(page.getByTitle('Add filter').first()).toHaveAttribute('aria-expanded', 'false');
  await expect.poll(() => namesOf(person, id)).toEqual(['Fix', 'Row 2!']);
  await expect
    .poll(async () => (await storedRows(person, id)).find((row) => row.id === rowIds[0])?.properties)
    .toMatchObject({ amount: 42, due: { start: '2027-02-09' } });
});

test('Tab leads the words from value to value, in a table, on a card and above the text of a row', async ({
  page,
  person,
}) => {
  const { id, rowIds } = await createTable(person, 'Stock', 3);
  // Expects the caret in the note of a row. Two Tabs lead on to the date and the amount, and Enter
  // ends the last entry; the wait lets the saves finish before the test goes on.
  const write = async () => {
    for (const words of ['bring red wine', '2027-02-09']) {
      await page.keyboard.type(words);
      await page.keyboard.press('Tab');
    }
    await page.keyboard.type('12');
    await page.keyboard.press('Enter');
    await waitUntilSaved(page);
  };
  await page.goto(`/files/editor/${id}`);
  await cellOf(page, rowIds[0], 'note').click();
  await write();
  // The card shows the values in this order, which is the one that the Tabs of write count on.
  const format = { preview_properties: ['note', 'due', 'amount'] };
  const gallery = { name: 'Cards', view_type: 'gallery', format };
  const { view } = await person.api<{ view: { id: string } }>(`/database-views/${id}`, gallery);
  await page.goto(`/files/editor/${id}?view=${view.id}`);
  const card = page.getByRole('article').filter({ hasText: 'Row 2' });
  await card.getByRole('button', { name: /^Edit Note/ }).click();
  await write();
  await page.goto(`/files/editor/${rowIds[2]}`);
  const panel = page.getByRole('region', { name: 'Database row properties' });
  await panel.getByRole('button', { name: /^Properties/ }).click();
  await panel.getByRole('textbox', { name: 'Note property' }).click();
  await write();
  const written = { note: 'bring red wine', due: { start: '2027-02-09' }, amount: 12 };
  const stored = async () => (await storedRows(person, id)).map(({ properties }) => properties);
  // The first row was written in the table, the second on its card, the third on its own page, and
  // all three must hold the same values.
  await expect.poll(stored).toMatchObject([written, written, written]);
  // The buttons beside the values follow after the last one.
  await panel.getByRole('textbox', { name: 'Note property' }).focus();
  for (let step = 0; step < 3; step += 1) await page.keyboard.press('Tab');
  await expect(panel.getByRole('button', { name: /^Open comments for Note/ })).toBeFocused();
});

test('with any other key held, Enter is a new line in a text alone, which is cut and pasted as a whole', async ({
  page,
  person,
  context,
}) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const { id, rowIds } = await createTable(person, 'Stock', 2);
  await page.goto(`/files/editor/${id}`);
  const note = (row: number) => cellOf(page, rowIds[row], 'note');
  await note(0).click();
  await page.keyboard.type('1');
  // Starting from 1, each round adds a line break and a 2, so the note ends as 1, 2, 2, 2 on four
  // lines.
  for (const key of ['Shift', 'Alt', 'Control']) {
    await page.keyboard.press(`${key}+Enter`);
    await page.keyboard.type('2');
  }
  await cellOf(page, rowIds[0], 'amount').click();
  // In a number, Shift+Enter ends the entry as Enter does and leads down: 12 goes into the first
  // row and 13 into the second. Control+a selects the old number first, otherwise the new digits
  // could join it.
  for (const [number, key] of [
    ['12', 'Shift+Enter'],
    ['13', 'Enter'],
  ] as const) {
    await page.keyboard.press('Control+a');
    await page.keyboard.type(number);
    await page.keyboard.press(key);
  }
  const stored = async () => (await storedRows(person, id)).map(({ properties: { note, amount } }) => [note, amount]);
  await expect.poll(stored).toEqual([
    ['1\n2\n2\n2', 12],
    [undefined, 13],
  ]);
  await note(0).click();
  // Escape ends the writing but leaves the cell in hand, so that Control+x takes the whole note
  // and not a selection inside it.
  for (const key of ['Escape', 'Control+x']) await page.keyboard.press(key);
  await expect(note(0).getByRole('textbox')).toHaveValue('');
  await note(1).click();
  for (const key of ['Escape', 'Control+v', 'Enter']) await page.keyboard.press(key);
  // An emptied note may be stored as an empty text or not at all; both count as empty here.
  await expect.poll(async () => (await stored()).map(([text]) => text || '')).toEqual(['', '1\n2\n2\n2']);
});

test('what closes hands the keys back, and nobody writes where the focus only came back', async ({
  page,
  person,
  context,
}) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const { id, rowIds } = await createTable(person, 'Stock', 2);
  const content = JSON.stringify([{ id: crypto.randomUUID(), type: 'paragraph', children: [{ text: 'Words' }] }]);
  await person.api(`/v1/pages/${rowIds[1]}`, { content }, 'PUT');
  await page.goto(`/files/editor/${id}`);
  await page.getByRole('textbox', { name: 'Page title' }).press('Enter');
  // Nobody has chosen a cell here, so this letter must not become part of a name. The same holds
  // for the q that is typed after the panel closes; the names at the end cover both.
  await page.keyboard.type('x');
  await page.getByRole('button', { name: 'Row 2', exact: true }).click();
  const row = page.getByRole('dialog', { name: 'Database row side peek' });
  await row.getByText('Words', { exact: true }).click();
  await page.keyboard.press('End');
  await page.keyboard.type(' more');
  // In the panel, but beside the text.
  await row.locator('[data-scrolls]').click({ position: { x: 4, y: 4 } });
  await page.keyboard.press('Control+z');
  await expect(row.getByText('Words', { exact: true })).toBeVisible();
  await page.keyboard.press('Control+a');
  expect(await page.evaluate(() => String(document.getSelection()).trim())).toBe('Words');
  await row.getByRole('button', { name: 'Close row peek' }).click();
  await expect(row).toBeHidden();
  await page.keyboard.type('q');
  await cellOf(page, rowIds[0], 'amount').locator('[role="button"]').first().focus();
  await page.keyboard.press('Control+c');
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('1');
  await waitUntilSaved(page);
  // Shows that something did not happen, so it is read once after the saves are done. A poll would
  // succeed at once, before a stray letter had reached the server.
  expect(await namesOf(person, id)).toEqual(['Row 1', 'Row 2']);
});

test('whoever presses a control beside the text writes on, in a value at the caret, and words press no button', async ({
  page,
  person,
}) => {
  const { rowIds } = await createTable(person, 'Stock', 1);
  const blocks = ['to_do', 'paragraph', 'code'].map((type) => ({ id: type, type, children: [{ text: type }] }));
  await person.api(`/v1/pages/${rowIds[0]}`, { content: JSON.stringify(blocks) }, 'PUT');
  await page.goto(`/files/editor/${rowIds[0]}`);
  const properties = page.getByRole('button', { name: /^Properties/ });
  await properties.click();
  await page.getByText('paragraph', { exact: true }).click();
  await page.keyboard.press('End');
  const text = page.getByRole('textbox', { name: 'Paragraph' });

  const task = page.getByRole('checkbox', { name: 'Toggle to-do state' });
  await task.click();
  await page.keyboard.type(' is done');
  await expect(text).toHaveText('paragraph is done');
  await expect(task).toBeChecked();

  await page.getByLabel('Code language').click();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect(text).toBeFocused();
  await page.getByRole('button', { name: 'Edit Amount property: 1' }).click();
  await page.keyboard.type('7');
  await page.keyboard.press('Enter');
  await expect(text).toBeFocused();
  // The value was changed last, and has nothing to undo.
  await page.keyboard.press('Control+z');
  await page.keyboard.type(' now');
  // Had the undo gone to the older change of the paragraph, " is done" would be missing here.
  await expect(text).toHaveText('paragraph is done now');
  await expect(page.getByRole('button', { name: 'Edit Amount property: 7' })).toBeVisible();

  const note = page.getByRole('textbox', { name: 'Note property' });
  for (const words of ['From the farm', ' (organic)']) {
    await text.click();
    await page.keyboard.type('!');
    await note.click();
    await page.keyboard.type(words);
  }
  await page.keyboard.type(' https://example.org');
  await text.click();
  // A text with a link in it is corrected where it is pressed, too.
  await note.click({ position: { x: 1, y: 10 } });
  // The press at the left edge puts the caret before the F. Typing "Fresh f" gives "Fresh fFrom
  // the farm", and Delete removes the old capital.
  await page.keyboard.type('Fresh f');
  await page.keyboard.press('Delete');
  await expect(note).toHaveValue('Fresh from the farm (organic) https://example.org');

  await properties.focus();
  await page.keyboard.type('big red lamp');
  await expect(properties).toHaveAttribute('aria-expanded', 'true');
});

test('a pasted picture leaves the value that it cannot replace', async ({ page, person, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const { id, rowIds } = await createTable(person, 'Stock', 1);
  await page.goto(`/files/editor/${id}`);
  const value = cellOf(page, rowIds[0], 'amount').locator('[role="button"]').first();
  await value.focus();
  await copyPicture(page);
  await page.keyboard.press('Control+v');
  // The paste has to leave an input with the focus, or there is nothing here to press Enter in.
  // Ending the entry must then keep the 1.
  await page.locator('input:focus').press('Enter');
  await expect(value).toHaveText('1');
  await waitUntilSaved(page);
  expect((await storedRows(person, id))[0]?.properties).toMatchObject({ amount: 1 });
});

test('a picture is copied by the keys that are pressed on it', async ({ page, person, context }) => {
  await context.grantPermissions(['clipboard-read', 'clipboard-write']);
  const content = JSON.stringify([{ id: crypto.randomUUID(), type: 'image', url: DRAWING, children: [{ text: '' }] }]);
  await page.goto(`/files/editor/${await createPage(person, 'Office', [], { content })}`);
  const pictures = page.locator('[data-block-type="image"] img');
  await pictures.click();
  await page.keyboard.press('Control+c');
  // Waits for the notice, so that the paste does not begin before the copy is done.
  await expect(page.getByText('Block copied')).toBeVisible();
  await page.keyboard.press('Control+v');
  await expect(pictures).toHaveCount(2);
});

// The person is not used in the body, but naming the fixture makes Playwright set it up.
test('a picture that is pasted into the search does not join the message behind it', async ({
  page,
  person: _person,
}) => {
  await page.goto('/ai-chat');
  /** Whether somebody took it. */
  const paste = () =>
    page.evaluate(async (address) => {
      const transfer = new DataTransfer();
      const picture = await (await fetch(address)).blob();
      transfer.items.add(new File([picture], 'plan.png', { type: 'image/png' }));
      // This event carries its own data and needs no clipboard. It must be cancelable, or
      // preventDefault would have no effect and the result would always be false. Dispatching is
      // synchronous, so the answer is settled when it is read.
      const event = new ClipboardEvent('paste', { clipboardData: transfer, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(event);
      return event.defaultPrevented;
    }, DRAWING);
  const chat = page.getByRole('region', { name: 'AI chat' });
  const composer = chat.locator('textarea').first();
  await expect(composer).toBeVisible();
  await page.getByRole('searchbox', { name: 'Universal search' }).click();
  expect(await paste()).toBe(false);
  await composer.click();
  expect(await paste()).toBe(true);
  // One picture, from the second paste alone; the paste into the search has added none.
  await expect(chat.locator('img')).toHaveCount(1);
});
