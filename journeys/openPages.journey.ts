/*
 * Moves between pages while answers are held back, the connection is cut or the server restarts,
 * and checks that late events neither take over the screen nor lose text. Pages are prepared
 * through the API and mostly changed in the browser. Stored content is read back as raw JSON, so
 * expectations can include the quotes around a text. Where nothing is supposed to happen, a fixed
 * wait gives a wrong event time to show itself.
 */
import type { Page } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { expect, type Person, test } from './fixtures';
import { createTable, waitUntilSaved } from './testData';

/* Going from page to page, also faster than they load, and also while they cannot be saved. */

async function newPage(person: Person, title: string, text: string): Promise<string> {
  // The random block id keeps the paragraphs of pages made side by side distinct.
  const content = JSON.stringify([{ id: crypto.randomUUID(), type: 'paragraph', children: [{ text }] }]);
  return (await person.api<PageRecord>('/v1/pages', { title, type: 'page', content })).id;
}

const contentOf = async (person: Person, id: string) => (await person.api<PageRecord>(`/v1/pages/${id}`)).content;

test('hurrying through ten pages ends on the last one, with its own text', async ({ page, person }) => {
  const numbers = Array.from({ length: 10 }, (_, index) => index + 1);
  const ids = await Promise.all(numbers.map((number) => newPage(person, `Page ${number}`, `Text of ${number}.`)));
  // Earlier pages answer later than the ones after them.
  await page.route(/\/api\/v1\/pages\/[^/]+\?include=children/, async (route) => {
    const place = ids.findIndex((id) => route.request().url().includes(id));
    // The first page waits 600 ms and the tenth 60 ms, so answers tend to arrive in the reverse
    // order of the clicks.
    await new Promise((resolve) => setTimeout(resolve, (10 - place) * 60));
    await route.continue();
  });
  await page.goto('/dashboard');
  const links = page
    .getByRole('complementary')
    .first()
    .getByRole('link', { name: /^Page \d+$/ });
  await expect(links).toHaveCount(10);
  // Goes through all pages twice, so the second round also meets pages whose first request may
  // still be under way.
  for (const number of [...numbers, ...numbers]) {
    await page
      .locator(`a[href$="${ids[number - 1]}"]`)
      .last()
      .dispatchEvent('click', { button: 0 });
  }
  const title = page.getByLabel('Page title');
  await expect(title).toHaveValue('Page 10');
  await expect(page.getByText('Text of 10.')).toBeVisible();
  // Longer than the largest delay of 600 ms, so a late answer that replaced the open page would
  // show by now.
  await page.waitForTimeout(1000);
  await expect(title).toHaveValue('Page 10');
  await page.getByText('Text of 10.').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' More.');
  await expect(page.getByText('Saved', { exact: true })).toBeVisible();
  const stored = await Promise.all(ids.map((id) => contentOf(person, id)));
  // The opening quote ties the text to the start of its leaf, and the full stop keeps page 1 from
  // matching 'Text of 10.'. The closing quote is left out because page 10 has more text behind it.
  for (const [index, content] of stored.entries()) expect(content).toContain(`"Text of ${index + 1}.`);
  expect(stored[9]).toContain('Text of 10. More.');
});

test('full-page databases are created one after another, each from a new page', async ({ page, person }) => {
  const { id } = await createTable(person, 'Clients', 3);
  let hasCrashed = false;
  // Registered once before the rounds, so a crash in any of them leaves the flag set.
  page.on('crash', () => {
    hasCrashed = true;
  });
  for (let round = 1; round <= 3; round += 1) {
    await page.goto(`/files/editor/${id}`);
    await expect(page.getByText('Row 3', { exact: true })).toBeVisible();
    await page.getByRole('button', { name: 'Add a page' }).last().click();
    // The empty title shows that the new page has replaced the table; typing earlier could go to
    // the page before it.
    await expect(page.getByLabel('Page title')).toHaveValue('');
    await page.locator('.block-editor-container').click();
    await page.keyboard.type('/full');
    // Enter takes the option on offer, so the list must have arrived first.
    await expect(page.getByRole('option', { name: 'Database - Full Page' })).toBeVisible();
    await page.keyboard.press('Enter');
    await expect(page.getByLabel('Page title')).toHaveValue('New database');
    await expect(page.getByRole('tab', { name: 'Table view' })).toBeVisible();
    // The browser gave up on the tab up to a second later.
    await page.waitForTimeout(1000);
    expect(hasCrashed, `the tab lives on after database ${round}`).toBe(false);
  }
});

test('a new page takes its name, and not the line in which a word was just deleted', async ({ page, person }) => {
  const id = await newPage(person, 'Letters', 'Dear Ada,');
  await page.goto(`/files/editor/${id}`);
  await page.getByText('Dear Ada,').click();
  await page.keyboard.press('Home');
  // Typing and deleting a letter leaves the text as it was, but the page has just been edited when
  // the new one is asked for.
  await page.keyboard.type('x');
  await page.keyboard.press('Backspace');
  // Placing the caret and clicking happen in one call inside the browser, so nothing can move the
  // caret in between.
  await page
    .getByRole('button', { name: 'Add a page' })
    .first()
    .evaluate((button: HTMLElement) => {
      // Deleting can leave the caret beside the text.
      document.getSelection()?.collapse(document.querySelector('[data-slate-editor] [data-slate-leaf]'), 0);
      // A scripted click sends no mouse press, so focus and caret are still in the old line when
      // the new page is made.
      button.click();
    });
  // Typed without a click on the title: the new page has to take the focus by itself, or the word
  // would land in the letter.
  await page.keyboard.type('Milk');
  await expect(page.getByLabel('Page title')).toHaveValue('Milk');
  // The quotes on both sides prove that the line is exactly as before, with neither 'x' nor 'Milk'
  // in it.
  expect(await contentOf(person, id)).toContain('"Dear Ada,"');
});

test('a page that is left while it cannot be saved keeps its text until it can', async ({ page, person, context }) => {
  test.slow();
  const id = await newPage(person, 'Letters', 'Dear Ada,');
  await page.goto(`/files/editor/${id}`);
  await page.getByText('Dear Ada,').click();
  await page.keyboard.press('End');
  await context.setOffline(true);
  await page.keyboard.type(' thank you.');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Yours,');
  await expect(page.getByText('Error saving')).toBeVisible({ timeout: 30_000 });
  await expect(page.getByText(/cannot be reached/)).toBeVisible();
  // Leaves by a link inside the app, since a full page load would fail without a connection.
  await page.getByRole('link', { name: 'Trash' }).click();
  const notice = page.getByText('Your last changes to "Letters" are not saved yet.');
  await expect(notice).toBeVisible({ timeout: 30_000 });

  // The line that was added meanwhile is there, and is edited as any other.
  await page.goBack();
  await expect(page.getByText('Dear Ada, thank you.')).toBeVisible();
  await page.getByText('Yours,').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Ben');
  // The page is left again before the connection returns, so its text has to be saved while it is
  // not open.
  await page.getByRole('link', { name: 'Trash' }).click();
  await context.setOffline(false);
  await expect(notice).toBeHidden({ timeout: 30_000 });
  // Waits for the second edit, which was made on top of text that had never reached the server.
  // The full load below then shows that both edits are stored.
  await expect.poll(() => contentOf(person, id), { timeout: 30_000 }).toContain('Yours, Ben');
  await page.goto(`/files/editor/${id}`);
  await expect(page.getByText('Yours, Ben')).toBeVisible();
  await expect(page.getByText('Dear Ada, thank you.')).toBeVisible();
});

test('a page follows another window within seconds of a restart, without a reload', async ({
  page,
  person,
  server,
}) => {
  test.slow();
  const id = await newPage(person, 'Letters', 'Dear Ada,');
  const other = await page.context().newPage();
  let reloads = 0;
  for (const window of [page, other]) {
    await window.goto(`/files/editor/${id}`);
    await window.getByText('Dear Ada,').click();
    await window.waitForLoadState('networkidle');
    // Registered after the first load, so the count covers later loads alone and has to stay at
    // zero.
    window.on('domcontentloaded', () => {
      reloads += 1;
    });
  }
  await server.restart(() => page.waitForTimeout(6000));
  await other.keyboard.press('End');
  // Two pieces show that the windows stay in step and do not just catch up once. The second window
  // types and the first has to show each piece without being touched.
  for (const text of [' thank you', ' for the tea.']) {
    await other.keyboard.type(text);
    await expect(page.getByText(text)).toBeVisible({ timeout: 7000 });
  }
  // A window that missed scripts during the outage would reload now that nobody writes in it.
  for (const window of [page, other]) await window.locator(':focus').blur();
  // A missing reload cannot be awaited, so the windows get five seconds in which one would be
  // counted.
  await page.waitForTimeout(5000);
  expect(reloads).toBe(0);
});

test('a page that opens late does not pull the user away from where they went since', async ({ page, person }) => {
  await newPage(person, 'Letters', 'Dear Ada,');
  const link = page.getByRole('complementary').getByRole('link', { name: 'Letters' }).first();
  // Both clicks fall into one frame, as they do in a busy window.
  await link.evaluate(async (element) => {
    for (const target of [element, document.querySelector('a[href="/trash"]')]) {
      if (target instanceof HTMLElement) target.click();
    }
    // Resolves after the next frame has begun and its callbacks have run, so the reaction to both
    // clicks is under way before the address is checked.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  });
  await expect(page).toHaveURL(/\/trash$/);

  await page.getByRole('link', { name: 'Dashboard' }).click();
  // Holds back the creation of the new page until release is called. The promise sets the function
  // at once, before the route is in place.
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  await page.route(/\/api\/v1\/pages$/, async (route) => {
    // Loading the list uses the same address, so just the POST is held and other requests pass.
    if (route.request().method() === 'POST') await released;
    await route.continue();
  });
  await page.getByRole('main').getByRole('button', { name: 'New page', exact: true }).click();
  // Names a page that the server does not know yet, then leaves it for Letters while its creation
  // is still pending.
  await page.keyboard.type('Ideas');
  await link.click();
  await page.getByText('Dear Ada,').click();
  await page.keyboard.press('End');
  // Released once the caret stands in Letters, so the late answer finds the user at work
  // elsewhere.
  release();
  await expect(page.getByRole('complementary').getByRole('link', { name: 'Ideas' }).first()).toBeVisible();
  // No click comes before this, so the words reach the letter just when the late page has left the
  // focus alone.
  await page.keyboard.type(' thank you.');
  await expect(page.getByText('Dear Ada, thank you.')).toBeVisible();
});

test('a page that cannot be loaded offers a retry, and one that is not there says so', async ({ page, person }) => {
  const { id } = await person.api<{ id: string }>('/v1/pages', { title: 'Far away', type: 'page' });
  const sidebar = page.getByRole('complementary').first();
  // The connection is back with the press and no moment earlier: the list also loads again by itself.
  await page.addInitScript(() => {
    // Listens in the capture phase, so the mark is set before the button's own handler sends its
    // requests. A new document starts without the mark, which cuts the connection again for the
    // second round.
    document.addEventListener('click', () => document.documentElement.setAttribute('data-pressed', ''), true);
  });
  // The question can fail while the document is being replaced; that counts as not pressed, so the
  // request is aborted.
  const hasPressed = () =>
    page.evaluate(() => document.documentElement.hasAttribute('data-pressed')).catch(() => false);
  await page.route(/\/v1\/pages/, async (route) => ((await hasPressed()) ? route.continue() : route.abort()));
  for (const pressed of [page.getByRole('main'), sidebar]) {
    await page.goto(`/files/editor/${id}`);
    // One button stands in the main area and one in the sidebar, and both must be there before one
    // is pressed.
    await expect(page.getByRole('button', { name: 'Retry loading pages' })).toHaveCount(2);
    // Either button brings back both the page and the list.
    await pressed.getByRole('button', { name: 'Retry loading pages' }).click();
    await expect(page.getByLabel('Page title')).toHaveValue('Far away');
    await expect(page).toHaveTitle('Far away | TalvoMindra');
    await expect(sidebar.getByRole('link', { name: 'Far away' }).first()).toBeVisible();
  }
  // Handlers may still be asking the page about the mark, and their errors no longer matter.
  // Without the routes, the last step gets a real answer from the server instead of an aborted
  // request.
  await page.unrouteAll({ behavior: 'ignoreErrors' });

  await page.goto(`/files/editor/${crypto.randomUUID()}`);
  await expect(page.getByText('This page is not available in your saved accounts')).toBeVisible();
});

test('a database that moves leaves its open page at once, whatever was changed there, and joins the other, also out of the trash', async ({
  page,
  person,
  context,
}) => {
  // The first page does not name it in its text; without the line, nothing else stands there.
  const withText = await newPage(person, 'Garden', 'Beds');
  // An empty paragraph, so that the database is the one thing to see once it has moved here.
  const blank = await newPage(person, 'House', '');
  const { id } = await createTable(person, 'Tools', 1, { parent_id: withText });
  const other = await context.newPage();
  await page.goto(`/files/editor/${withText}`);
  await other.goto(`/files/editor/${blank}`);
  await expect(other.getByLabel('Page title')).toHaveValue('House');
  const block = '[data-block-type="database"]';
  // Changes the parent through the API and not in either window, so both have to learn of the move
  // from outside.
  const move = (parent_id: string | null) => person.api(`/v1/pages/${id}`, { parent_id }, 'PUT');
  const rename = async (window: Page, name: string) => {
    await window.getByRole('button', { name: /^Edit database name/ }).click();
    await window.keyboard.type(name);
    await window.keyboard.press('Enter');
    await waitUntilSaved(window);
  };

  // Renamed before the move, so the page that loses the database has changes of its own to it,
  // which must not hold the block there.
  await rename(page, 'Spades');
  await move(blank);
  await expect(page.locator(block)).toHaveCount(0);
  await expect(other.getByRole('button', { name: 'Edit database name: Spades' })).toBeVisible();
  // Renamed again in its new place, which shows that the block can be edited there and gives the
  // restore a name to bring back.
  await rename(other, 'Brooms');
  await other.getByRole('button', { name: /^Edit database name/ }).hover();
  // The block carries the id of the database page itself, which singles out its own menu among
  // those on the page.
  await other.locator(`[data-block-id="${id}"]`).getByRole('button', { name: 'Open block actions' }).first().click();
  await other.getByRole('menuitem', { name: /^Delete/ }).click();
  await expect(other.locator(block)).toHaveCount(0);
  // The deletion must be saved before the trash is opened, or there might be nothing to restore
  // yet.
  await waitUntilSaved(other);
  await page.goto('/trash');
  await page
    .getByRole('button', { name: /Restore/ })
    .first()
    .click();
  // The second window was not reloaded, so the restored database has to come back into the open
  // page, under its latest name.
  await expect(other.getByRole('button', { name: 'Edit database name: Brooms' })).toBeVisible();
  await move(null);
  await expect(other.locator(block)).toHaveCount(0);
  // After the move to no parent, neither page may still name the database in its stored text, or
  // it could reappear there on the next load.
  expect(await contentOf(person, withText)).not.toContain(id);
  expect(await contentOf(person, blank)).not.toContain(id);
});
