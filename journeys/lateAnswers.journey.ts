/*
 * Keeps typing while answers are delayed, lost or refused, and checks that the words end up on the
 * screen and in the stored records. A test creates its data, opens the page, and only then puts a
 * route or a cut connection between the page and the server, so that the first load is not
 * disturbed. From there the moment of a key counts: some fall before an answer arrives and some
 * after it. Stored results are polled for, or read once the page has settled.
 */
import type { Page } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { addAccount, chooseAccount, expect, signInWithForm, switchAccount, test } from './fixtures';
import { addInDialog, cellOf, createPage, createTable, storedRows, waitUntilSaved } from './testData';

/* What somebody writes while the server answers late, or not at all. */

const WRITES = /\/(api|rest)\/(v1\/|database-)/;

/** The server does its work at once, and its answers to what is written take their time. */
const holdAnswers = (page: Page, milliseconds = 2500) =>
  page.route(WRITES, async (route) => {
    if (route.request().method() === 'GET') return route.continue();
    // The request is sent on at once, so the server has the change long before the page hears of
    // it.
    const response = await route.fetch();
    await new Promise((resolve) => setTimeout(resolve, milliseconds));
    // The page may have moved on or closed during the wait, and then there is no request left to
    // answer; that must not fail the test.
    await route.fulfill({ response }).catch(() => {});
  });

test('a title that is corrected while its save is answered reads as it was typed', async ({ page, person }) => {
  const id = await createPage(person, 'Rome in May', ['Packing']);
  await page.goto(`/files/editor/${id}`);
  await holdAnswers(page);
  const title = page.getByLabel('Page title');
  await title.click();
  await page.keyboard.press('End');
  // "Rome in May" has eleven characters, so nine presses leave "Ro".
  for (let count = 0; count < 9; count += 1) await page.keyboard.press('Backspace');
  // The save of "Ro" is on its way from here on.
  await page.waitForTimeout(1000);
  // Held for 2500 ms, the answer to "Ro" is still to come after a pause of 1000 ms, and must not
  // replace what is typed here.
  await page.keyboard.type('me in May');
  await page.getByText('Packing').click();
  await title.click();
  await page.keyboard.press('End');
  // Six presses take away "in May" and leave "Rome " with its space, so that "by train" completes
  // "Rome by train".
  for (let count = 0; count < 6; count += 1) await page.keyboard.press('Backspace');
  await page.keyboard.type('by train');
  await waitUntilSaved(page);
  await expect(title).toHaveValue('Rome by train');
  expect((await person.api<PageRecord>(`/v1/pages/${id}`)).title).toBe('Rome by train');
});

test('a property that is typed on a page without a connection is saved when there is one again', async ({
  page,
  person,
  context,
}) => {
  const id = await createPage(person, 'Trip', ['Packing']);
  await createPage(person, 'Other', ['Else'], { properties: { is_favorite: true } });
  await page.goto(`/files/editor/${id}`);
  await page.locator('.page-menu-bar').getByRole('button', { name: 'More options' }).click();
  await page.getByRole('menuitem', { name: 'Show properties', exact: true }).click();
  const panel = page.getByRole('complementary', { name: 'Page properties' });
  await panel.getByRole('button', { name: 'Add page property' }).click();
  await page.getByRole('menuitem', { name: 'Text', exact: true }).click();
  // The new property itself must be stored before the connection goes, so that only its value is
  // left waiting.
  await waitUntilSaved(page);
  await context.setOffline(true);
  await panel.getByRole('textbox', { name: /property$/ }).click();
  await page.keyboard.type('By train\n');
  await page.getByRole('link', { name: 'Other' }).first().click();
  await expect(page.getByText('Your last changes to "Trip" are not saved yet')).toBeVisible({ timeout: 20_000 });
  await context.setOffline(false);
  const values = async () => Object.values((await person.api<PageRecord>(`/v1/pages/${id}`)).metadata);
  await expect.poll(values, { timeout: 20_000 }).toContain('By train');
});

test('what is typed in a table after the session has ended is stored after the next sign-in', async ({
  page,
  person,
}) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 1);
  await page.goto(`/files/editor/${id}`);
  await cellOf(page, rowIds[0], 'note').getByRole('textbox').click();
  const session: { access_token: string } = await page.evaluate(() =>
    JSON.parse(Object.entries(localStorage).find(([key]) => key.endsWith('auth-token'))?.[1] ?? '{}'),
  );
  const headers = { Authorization: `Bearer ${session.access_token}` };
  // Ends the session on the server by a request beside the page, whose own code is not told and
  // goes on with the old token.
  await page.request.post('/auth/v1/logout?scope=local', { headers });
  // It takes a moment until the window knows.
  await page.route('**/auth/v1/token*', async (route) => {
    // Holds back a request for a new token by three seconds, which leaves time to type Milk and
    // Bread before the page learns that the session is over.
    await page.waitForTimeout(3000);
    await route.continue();
  });
  await page.keyboard.type('Milk');
  await page.keyboard.press('Enter');
  await page.getByRole('main').getByRole('button', { name: 'New page' }).first().click();
  await page.keyboard.type('Bread');
  await page.keyboard.press('Enter');
  await expect(page.getByLabel('Password')).toBeVisible({ timeout: 20_000 });
  // Waits for handlers that are still running and removes the routes, so that the delay does not
  // slow the sign-in that follows.
  await page.unrouteAll({ behavior: 'wait' });
  await signInWithForm(page, person, /./);
  const stored = async () => (await storedRows(person, id)).map(({ properties }) => JSON.stringify(properties)).join();
  await expect.poll(stored, { timeout: 20_000 }).toContain('Milk');
  await expect.poll(stored, { timeout: 20_000 }).toContain('Bread');
});

test('whoever logs out or switches accounts is told what is not saved, and finds it again', async ({
  page,
  person,
  server,
}) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 1);
  const second = await server.signUp('second');
  await addAccount(page, second);
  await switchAccount(page, person);
  await expect(page.getByRole('link', { name: 'Tasks' }).first()).toBeVisible();
  await page.goto(`/files/editor/${id}`);
  // From here on no row change reaches the server, so Milk stays unsaved in the browser until the
  // routes are removed.
  await page.route('**/api/v1/database-rows', (route) => route.abort());
  await cellOf(page, rowIds[0], 'note').getByRole('textbox').click();
  await page.keyboard.type('Milk');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: /Log out/ }).click();
  const dialog = page.getByRole('alertdialog');
  await expect(dialog).toContainText('a value in a database');
  await dialog.getByRole('button', { name: 'Stay signed in' }).click();

  await chooseAccount(page, second.email);
  const notice = page.getByRole('alert').filter({ hasText: 'The last changes of' });
  await expect(notice).toContainText(person.email);
  await expect(notice.getByRole('button')).toHaveCount(0);
  await page.unrouteAll({ behavior: 'wait' });
  await chooseAccount(page, person.email);
  // Nothing is typed again: coming back to the account is enough for the value to be sent.
  await expect.poll(async () => (await storedRows(person, id))[0]?.properties.note, { timeout: 20_000 }).toBe('Milk');
  await expect(notice).toBeHidden();
});

test('a text that is typed in a new row replaces the one that its template brings late', async ({ page, person }) => {
  const { id, rowIds } = await createTable(person, 'Tasks', 1);
  await person.api('/v1/database-rows', { changes: { [rowIds[0] ?? '']: { note: 'Ask Ben' } } }, 'PATCH');
  // The template is made from a row with the note "Ask Ben" and the amount 1, so a new row
  // receives both of them.
  const template = await person.api<PageRecord>(`/v1/templates/${rowIds[0]}/create-template`, {});
  await person.api(`/v1/templates/${template.id}/set-default`, { databaseId: id });
  await page.goto(`/files/editor/${id}`);
  await expect(cellOf(page, rowIds[0], 'note')).toBeVisible();
  await holdAnswers(page, 1500);
  // Looked up anew at each use, so in the second round it means the row that was added last.
  const line = page.locator('tr[data-row-id]').last();
  // In the first case "By " is typed before the values of the template come and "train" after
  // them, giving "By train". In the second nothing is typed before, so "Ask Ben" may already stand
  // in the note, and "On Monday" has to replace it whole.
  for (const [title, before, after] of [
    ['Milk 1', 'By ', 'train'],
    ['Milk 2', '', 'On Monday'],
  ] as const) {
    await page.getByRole('button', { name: 'New page', exact: true }).first().click();
    await page.keyboard.type(title);
    await page.keyboard.press('Tab');
    await page.keyboard.type(before);
    // The other values of the template show that it is there.
    await expect(line.locator('td[data-property-id="amount"]')).toContainText('1');
    await page.keyboard.type(after);
    await page.keyboard.press('Enter');
  }
  await waitUntilSaved(page);
  const notes = (await storedRows(person, id)).map(({ properties }) => properties.note);
  expect(notes).toEqual(['Ask Ben', 'By train', 'On Monday']);
});

test('a name that was typed for a new column, or for a page that is still opening, stays with it', async ({
  page,
  person,
}) => {
  const { id } = await createTable(person, 'Costs', 1);
  for (const name of ['First', 'Second']) {
    const config = { visible_properties: ['title', 'note'] };
    await person.api(`/database-views/${id}`, { name, view_type: 'table', config, is_default: name === 'First' });
  }
  const letterId = await createPage(person, 'Letter', ['Dear Ada,']);
  const unnamedId = await createPage(person, 'Untitled', ['Milk']);
  await page.goto(`/files/editor/${id}`);
  const columns = page.locator('th [data-name]');
  await expect(columns).toHaveText(['Name', 'Note']);
  await holdAnswers(page, 1500);
  await page.getByRole('button', { name: 'Add a property' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Number', exact: true }).click();
  await page.keyboard.type('Price');
  // Leaves the view while the answer about the new column is still held and no Enter has ended the
  // name, so Price has to survive the change.
  await page.getByRole('tab', { name: 'Second' }).click();
  await waitUntilSaved(page);
  // Every table shows it.
  await expect(columns).toHaveText(['Name', 'Note', 'Price']);
  await page.getByRole('tab', { name: 'First' }).click();
  await expect(columns).toHaveText(['Name', 'Note', 'Price']);

  // A gate: the executor of the promise runs at once, so open already holds resolve when the route
  // below is set up. Until it is called, reads of the unnamed page get no answer.
  let open = () => {};
  const isOpened = new Promise<void>((resolve) => {
    open = resolve;
  });
  // The route that was added last is asked first. It stops only reads, and fallback passes the
  // writes on to holdAnswers; continue would send them straight to the server.
  await page.route(`**/api/v1/pages/${unnamedId}*`, async (route) => {
    if (route.request().method() === 'GET') await isOpened;
    await route.fallback();
  });
  await page.getByRole('link', { name: 'Untitled' }).first().click();
  await page.keyboard.type('Shopping');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Bread');
  await page.getByRole('link', { name: 'Letter' }).first().click();
  await page.getByText('Dear Ada,').click();
  // Released only now that another page is open, where the late words could land by mistake.
  open();
  await expect(page.getByRole('link', { name: 'Shopping', exact: true }).first()).toBeVisible();
  const storedText = async () => (await person.api<PageRecord>(`/v1/pages/${unnamedId}`)).content;
  await expect.poll(storedText).toMatch(/"Bread".*"Milk"/);
  expect((await person.api<PageRecord>(`/v1/pages/${letterId}`)).title).toBe('Letter');
});

test('a page that has a text but no name takes the one that is typed before and after it opens', async ({
  page,
  person,
}) => {
  const id = await createPage(person, 'Untitled', ['Milk']);
  await page.reload();
  await page.route(`**/api/v1/pages/${id}*`, async (route) => {
    if (route.request().method() === 'GET') await page.waitForTimeout(500);
    await route.fallback();
  });
  // The first letter follows the press before a busy window has drawn anything.
  await page
    .getByRole('link', { name: 'Untitled' })
    .first()
    .evaluate((link: HTMLElement) => {
      // The click and the insertion run in one task, with no drawing between them. The text goes
      // to whatever has the focus, so the press must already have placed it by then.
      link.click();
      document.execCommand('insertText', false, 'S');
    });
  await page.keyboard.type('hop');
  await page.getByText('Milk').waitFor();
  // S, hop and ping are typed before the first drawing, before the text shows and after it, and
  // must join to one Shopping.
  await page.keyboard.type('ping');
  await expect(page.getByLabel('Page title')).toHaveValue('Shopping');
  await expect.poll(async () => (await person.api<PageRecord>(`/v1/pages/${id}`)).title).toBe('Shopping');
});

test('a new view that comes late stands once among the others, and takes no cell from whoever writes on', async ({
  page,
  person,
}) => {
  const { id, rowIds } = await createTable(person, 'Costs', 1);
  await page.goto(`/files/editor/${id}`);
  await expect(page.getByRole('tab')).toHaveCount(1);
  await holdAnswers(page);
  await page.getByRole('button', { name: 'Add a view' }).click();
  await page.getByLabel('View name').fill('Late');
  await page.keyboard.press('Enter');
  await cellOf(page, rowIds[0], 'note').getByRole('textbox').click();
  // "By" falls in the time before the answer, " train" comes after the notice. If the new view
  // took the focus when it arrived, the second half would be missing from the note.
  await page.keyboard.type('By');
  await expect(page.getByText('Late view created successfully')).toBeVisible();
  await page.keyboard.type(' train');
  await page.keyboard.press('Enter');
  await expect(page.getByRole('tab')).toHaveCount(2);
  await waitUntilSaved(page);
  expect((await storedRows(person, id))[0]?.properties.note).toBe('By train');
});

test('a column and a deleted view are waited for when their answers get lost, and the screen says so', async ({
  page,
  person,
}) => {
  const { id } = await createTable(person, 'Stock', 1);
  for (const name of ['Main', 'Extra']) await person.api(`/database-views/${id}`, { name, view_type: 'table' });
  await page.goto(`/files/editor/${id}`);
  const isWaiting = page.getByText('Waiting for a connection to the server');
  // Lets the server carry out the request and then drops the answer, so to the page it looks like
  // a failure although the change is made. Requests of other methods go on as usual.
  const loseAnswer = (address: string, method: string) =>
    page.route(address, (route) =>
      route.request().method() === method ? route.fetch().then(() => route.abort()) : route.fallback(),
    );

  const columns = '**/api/database-schema/';
  await loseAnswer(columns, 'POST');
  // Not awaited yet, since the dialog cannot finish while its answers are dropped. That happens
  // once the route is gone.
  const adding = addInDialog(page, 'text', 'Color');
  await expect(isWaiting).toBeVisible();
  // The dialog takes no more changes, which would be lost.
  await page.getByLabel('Property Type').selectOption('number');
  await expect(page.getByLabel('Property Type')).toHaveValue('text');
  await page.unroute(columns);
  await adding;
  await expect(isWaiting).toBeHidden();
  const { schemas } = await person.api<{ schemas: { property_name: string }[] }>(`/database-schema/${id}`);
  // The server had the column from the first request, so repeating it must not add a second Color.
  expect(schemas.filter(({ property_name }) => property_name === 'Color')).toHaveLength(1);

  const views = '**/api/database-views/view/*';
  await loseAnswer(views, 'DELETE');
  await page.getByRole('tab', { name: /Extra/ }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: /Delete/ }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete', exact: true }).click();
  await expect(isWaiting).toBeVisible();
  await page.unroute(views);
  await expect(isWaiting).toBeHidden();
  // A repeated deletion meets a view that is already gone; that has to count as done and show no
  // error.
  await expect(page.getByText(/error/i)).toHaveCount(0);
  await expect(page.getByRole('tab', { name: /Extra/ })).toHaveCount(0);
});
