/*
 * Drives an open page through late, repeated and cut-off requests and then compares the stored
 * lines with what was typed. Pages are stored through the API and opened with the caret behind the
 * first line, so the tests type straight away. Routes and the offline state are set before the
 * action whose requests they catch. The stored text lags behind the keyboard, so it is read after
 * a finished save or polled.
 */
import type { Page, Route } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { expect, type Person, test } from './fixtures';
import { waitUntilSaved } from './testData';

/* What is written while answers, uploads or other windows are late. */

const linesOf = async (person: Person, id: string) => {
  const { content = '[]' } = await person.api<PageRecord>(`/v1/pages/${id}`);
  // Gives one string per top-level block with its text leaves joined: leaves 'Pack' and ' one'
  // become 'Pack one'. A block without children gives an empty string, so indexes still match the
  // blocks.
  return JSON.parse(content).map(({ children = [] }) => children.map(({ text = '' }) => text).join('')) as string[];
};

/**
 * Leaves the caret at the end of the first line, which the callers rely on. Block ids come from
 * title and index, such as 'Trip-0' and 'Trip-1', so they stay distinct within the page.
 */
async function openNewPage(page: Page, person: Person, title: string, ...lines: string[]): Promise<string> {
  const content = JSON.stringify(
    lines.map((text, at) => ({ id: `${title}-${at}`, type: 'paragraph', children: [{ text }] })),
  );
  const { id } = await person.api<PageRecord>('/v1/pages', { title, type: 'page', content });
  await page.goto(`/files/editor/${id}`);
  await page.getByText(lines[0] ?? '').click();
  await page.keyboard.press('End');
  return id;
}

test('a save that the browser repeats because its answer got lost is no edit of somebody else', async ({
  page,
  person,
}) => {
  const id = await openNewPage(page, person, 'Trip', 'Pack', 'Leave');
  let isElsewhere = true;
  await page.route(`**/api/v1/pages/${id}`, async (route) => {
    if (route.request().method() !== 'PUT') return route.continue();
    // The first delivery stores the save, but its answer is dropped. The same request goes out
    // again below, and the page sees just that second answer.
    await route.fetch();
    // Later saves are delivered twice as well, but the foreign edit is made once, between the
    // first two deliveries.
    if (isElsewhere) {
      isElsewhere = false;
      const { content = '' } = await person.api<PageRecord>(`/v1/pages/${id}`);
      await person.api(`/v1/pages/${id}`, { content: content.replace('Leave', 'Leave at ten') }, 'PUT');
    }
    return route.fulfill({ response: await route.fetch() });
  });
  await page.keyboard.type(' one');
  // The foreign edit has to arrive before ' two' is typed, so that the next save builds on it.
  await expect(page.getByText('Leave at ten')).toBeVisible();
  await page.keyboard.type(' two');
  await waitUntilSaved(page);
  expect(await linesOf(person, id)).toEqual(['Pack one two', 'Leave at ten']);
});

test('a file whose upload ends after its page was left takes nothing from what was written there since', async ({
  page,
  person,
}) => {
  const id = await openNewPage(page, person, 'Tickets', 'Bring these');
  await page.keyboard.press('Enter');
  await page.keyboard.type('/file');
  await page.getByRole('option', { name: /^File/ }).click();
  let upload: Route | undefined;
  // The handler neither continues nor answers, so the upload hangs until the kept route is
  // continued.
  await page.route('**/storage/v1/object/**', (route) => {
    upload = route;
  });
  const file = { name: 'Ticket.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4 ticket') };
  await page.getByLabel('Choose a file to attach').setInputFiles(file);
  await expect.poll(() => upload !== undefined).toBe(true);
  // Leaves by a link, because page.goto would load a new document and end the hanging upload.
  await page.getByRole('link', { name: 'Trash' }).click();
  await expect(page.getByText('Bring these')).toHaveCount(0);
  await page.goBack();
  await page.getByText('Bring these').click();
  await page.keyboard.press('End');
  for (const line of ['Passport', 'Glasses']) {
    await page.keyboard.press('Enter');
    await page.keyboard.type(line);
  }
  // The new lines must be stored before the upload may end, or it would have nothing to overwrite.
  await expect.poll(() => linesOf(person, id)).toContain('Glasses');
  await upload?.continue();
  await expect(page.getByText('PDF · 15 bytes')).toBeVisible();
  await waitUntilSaved(page);
  expect((await linesOf(person, id)).slice(0, 3)).toEqual(['Bring these', 'Passport', 'Glasses']);
  await page.reload();
  await expect(page.getByText('PDF · 15 bytes')).toBeVisible();
  await expect(page.getByText('Glasses')).toBeVisible();
});

test('words written without a connection stay in a line that was broken or joined meanwhile', async ({
  page,
  person,
  browser,
}) => {
  test.slow();
  const id = await openNewPage(page, person, 'Letter', 'Dear Ada, thank you', 'for the tea', 'Yours');
  // The second context shares the sign-in but has its own network state, so going offline leaves
  // the first window connected.
  const context = await browser.newContext({ storageState: await page.context().storageState() });
  const other = await context.newPage();
  await other.goto(page.url());
  await other.getByText('Dear Ada, thank you').click();
  await other.keyboard.press('End');
  await context.setOffline(true);
  await other.keyboard.type(' so much');
  await other.getByText('for the tea').click();
  await other.keyboard.press('End');
  await other.keyboard.type(' and cake');

  await page.keyboard.press('Home');
  // Nine steps put the caret behind the comma, so Enter splits the line into 'Dear Ada,' and '
  // thank you'.
  for (let step = 0; step < 'Dear Ada,'.length; step += 1) await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  await page.getByText('Yours').click();
  await page.keyboard.press('Home');
  await page.keyboard.press('Backspace');
  // This save comes before the reconnection, so the offline words meet lines that are already
  // split and joined.
  await waitUntilSaved(page);
  await context.setOffline(false);
  await waitUntilSaved(other);
  // ' so much' follows its words into the second half, and ' and cake' lands before the joined
  // 'Yours', not at the end of the line.
  const lines = ['Dear Ada,', ' thank you so much', 'for the tea and cakeYours'];
  await expect.poll(() => linesOf(person, id), { timeout: 30_000 }).toEqual(lines);
  await other.reload();
  await expect(other.getByText('thank you so much')).toBeVisible();
  await expect(page.getByText('for the tea and cakeYours')).toBeVisible();
  await context.close();
});
