/*
 * Moves one browser between accounts and checks that the windows show and save data for the right
 * one. Content is prepared through a person's own API access, the switch is made in the interface,
 * and the outcome is read from links, headings, notices and the workspace's in-memory list of
 * pages. Windows opened from the same context share cookies and storage, so a switch in one must
 * reach the others. Where a session has to end, a direct call to the logout endpoint does it, and
 * the interface has to find out by itself.
 */
import type { Page } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { addAccount, chooseAccount, expect, PASSWORD, type Person, switchAccount, test } from './fixtures';
import { cellOf, createTable, storedRows } from './testData';

/**
 * Uses the API access of the given person, so a page can be made for an account that is not the
 * one signed in in the browser.
 */
const create = (person: Person, title: string) =>
  person.api<PageRecord>('/v1/pages', { title, type: 'page', properties: { is_favorite: true } });

/** The titles of all pages that the workspace holds, on screen or not. */
const heldTitles = (page: Page) =>
  page.evaluate(() => (window.__talvoMindraWorkspacePages ?? []).map((held) => 'title' in held && held.title));

test('switching accounts shows only what belongs to the other one', async ({ page, person, server }) => {
  const second = await server.signUp('second');
  await create(person, "The first one's plans");
  await create(second, "The second one's notes");
  await page.goto('/trash');
  // Polled because the list fills after navigation. An entry without a title would appear as
  // false, so the exact match rules that out too.
  await expect.poll(() => heldTitles(page)).toEqual(["The first one's plans"]);

  await addAccount(page, second);
  await expect(page.getByRole('link', { name: "The second one's notes" }).first()).toBeVisible();
  // Read once, without polling: as soon as the second account's link shows, nothing of the first
  // may be left in memory.
  expect(await heldTitles(page)).toEqual(["The second one's notes"]);

  // Leaves the dashboard first, as otherwise the address check after the switch would pass without
  // any navigation.
  await page.goto('/trash');
  await chooseAccount(page, person.email);
  await expect(page).toHaveURL(/\/dashboard$/);
  await expect(page.getByRole('link', { name: "The first one's plans" }).first()).toBeVisible();
  expect(await heldTitles(page)).toEqual(["The first one's plans"]);

  // The other account signs out everywhere, and this server has no sign-in provider to send it to.
  const headers = { Authorization: `Bearer ${second.accessToken}` };
  // Sent from the test process and not by the page, so the browser still holds a session that the
  // server has already ended.
  await fetch(`${server.address}/auth/v1/logout?scope=global`, { method: 'POST', headers });
  await page.route('**/auth/v1/authorize?*', (route) =>
    route.fulfill({ status: 302, headers: { location: '/login?error=provider_disabled' } }),
  );
  await chooseAccount(page, second.email);
  // The address is filled in from the chosen account, so the password alone completes the switch.
  await expect(page.getByLabel('Email')).toHaveValue(second.email);
  await expect(page.getByRole('alert')).toHaveText('Sign in again to finish switching accounts.');
  await page.getByLabel('Password').fill(PASSWORD);
  await page.keyboard.press('Enter');
  await expect(page.getByRole('link', { name: "The second one's notes" }).first()).toBeVisible();
});

test('an account whose session has ended signs in again at its provider', async ({ page, person }) => {
  const greeting = page.getByRole('heading', { name: 'Welcome back' });
  // The time keeps the name distinct between runs. It is later used both to recognize the greeting
  // and to pick the account in the menu.
  const name = `provided-${Date.now()}`;
  await chooseAccount(page, 'Add account');
  await page.getByRole('button', { name: 'Sign in with Google' }).click();
  await page.getByLabel('E-mail').fill(`${name}@example.com`);
  // Listening starts before the click, because the response could arrive before a later wait
  // began.
  const exchange = page.waitForResponse('**/auth/v1/token?grant_type=pkce');
  await page.getByRole('button', { name: 'Accept' }).click();
  // This account comes from the provider and not from signUp, so its token has to be taken from
  // the exchange in order to end its session below.
  const { access_token } = await (await exchange).json();
  await expect(greeting).toContainText(name);
  await chooseAccount(page, person.email);
  await expect(greeting).not.toContainText(name);

  await page.request.post('/auth/v1/logout?scope=global', { headers: { Authorization: `Bearer ${access_token}` } });
  await chooseAccount(page, name);
  // No address is typed this time: accepting at the provider is enough to come back as the same
  // account.
  await page.getByRole('button', { name: 'Accept' }).click();
  await expect(greeting).toContainText(name);
});

test('a window whose session is ended elsewhere tells that another account has taken its place', async ({
  page,
  person,
  server,
}) => {
  const second = await server.signUp('second');
  await addAccount(page, second);
  const headers = { Authorization: `Bearer ${second.accessToken}` };
  await page.request.post('/auth/v1/logout?scope=global', { headers });
  // The second account is the current one when its session ends. Moving on inside the app brings
  // this to light, and the window falls back to the first account.
  await page.getByRole('link', { name: 'Trash' }).click();
  const notice = page.getByRole('region', { name: 'Notifications' });
  await expect(notice).toContainText(
    `Your session as ${second.email} has ended. You are now signed in as ${person.email}.`,
  );
  await notice.getByRole('button', { name: 'Choose account' }).click();
  await expect(page.getByRole('heading', { name: 'Choose Account' })).toBeVisible();
});

test('a page that is open in another window does not take the account back', async ({
  page,
  person,
  server,
  context,
}) => {
  const second = await server.signUp('second');
  await create(second, "The second one's notes");
  await addAccount(page, second);
  // Adding an account also makes it the current one, so the first has to be chosen again before
  // its page can be opened.
  await switchAccount(page, person);
  const { id } = await create(person, "The first one's plans");
  const other = await context.newPage();
  await other.goto(`/files/editor/${id}`);
  await expect(other.getByLabel('Page title')).toHaveValue("The first one's plans");

  // What is being typed in a cell of a third window belongs to the account that is left.
  const { id: databaseId, rowIds } = await createTable(person, 'Costs', 1);
  const typing = await context.newPage();
  await typing.goto(`/files/editor/${databaseId}`);
  await cellOf(typing, rowIds[0], 'amount').click();
  // Neither Enter nor a click elsewhere follows, so the number is still being edited when the
  // account changes.
  await typing.keyboard.type('4711');

  await chooseAccount(page, second.email);
  // Read with the first person's own access after the browser has switched, which proves that the
  // typed 4711 was saved as a number to the account being left.
  await expect.poll(async () => (await storedRows(person, databaseId))[0]?.properties.amount).toBe(4711);
  for (const window of [other, page]) {
    await expect(window).toHaveURL(/\/dashboard$/);
    await expect(window.getByRole('link', { name: "The second one's notes" }).first()).toBeVisible();
  }
  const notices = (window: Page) => window.getByRole('region', { name: 'Notifications' });
  await expect(notices(other)).toContainText(`You are now signed in as ${second.email}`);

  // A link to a page of the other account leads there, and says so in every window.
  await page.goto(`/files/editor/${id}`);
  await expect(page.getByLabel('Page title')).toHaveValue("The first one's plans");
  await expect(notices(page)).toContainText(`This page belongs to ${person.email}`);
  await expect(notices(other)).toContainText(`You are now signed in as ${person.email}`);
});

test('a page that is still being created stays with the account that asked for it', async ({
  page,
  person,
  server,
}) => {
  const second = await server.signUp('second');
  await addAccount(page, second);
  await switchAccount(page, person);
  // The promise runs its callback at once, so this placeholder has been replaced by the real
  // resolver long before the test calls it.
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds back the reply, not the request: the server creates the page right away, but the window
  // hears of it once answer() is called. Requests other than POST pass through, so lists still
  // load.
  await page.route('**/api/v1/pages', async (route) => {
    if (route.request().method() !== 'POST') return route.continue();
    const response = await route.fetch();
    await isAnswered;
    await route.fulfill({ response });
  });
  await page.getByRole('main').getByRole('button', { name: 'New page' }).click();
  await page.keyboard.type('Salary plan');

  await chooseAccount(page, second.email);
  const greeting = page.getByRole('heading', { name: 'Welcome back' });
  // The greeting is compared with the part of the address before the @ sign.
  await expect(greeting).toContainText(second.email.split('@')[0] ?? '');
  await expect(page.getByRole('alert').filter({ hasText: 'The last changes of' })).toContainText(person.email);
  answer();
  // A fixed pause, because the late reply must change nothing and there is no event to wait for.
  // Without it the checks below could pass before the reply was handled.
  await page.waitForTimeout(1500);
  await expect(greeting).toContainText(second.email.split('@')[0] ?? '');
  await expect(page.getByText(/Salary plan|Creating your page/)).toHaveCount(0);
  // The second account has no pages, so any title here would have leaked from the first.
  expect(await heldTitles(page)).toEqual([]);

  await chooseAccount(page, person.email);
  // What was typed during the wait has become the title, under the account that asked for the
  // page.
  await expect(page.getByRole('link', { name: 'Salary plan' }).first()).toBeVisible();
  await expect(page).toHaveURL(/\/dashboard$/);
});

test('other windows follow whoever signs out and in again', async ({ page, person, context }) => {
  await create(person, 'Plans');
  const pages = (window: Page) => window.getByRole('link', { name: 'Plans' }).first();
  const other = await context.newPage();
  await other.goto('/dashboard');
  await expect(pages(other)).toBeVisible();

  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: 'Log out' }).click();
  await page.getByRole('button', { name: 'Continue to Sign In' }).click();
  await expect(pages(other)).toBeHidden();
  // Opened while nobody is signed in, so it starts at the form. It must still follow the sign-in
  // made in the first window, just as the window that was open before does.
  const late = await context.newPage();
  await late.goto('/login');
  await expect(late.getByLabel('Email')).toBeVisible();

  await page.getByLabel('Email').fill(person.email);
  await page.getByLabel('Password').fill(PASSWORD);
  await page.keyboard.press('Enter');
  for (const window of [page, other, late]) await expect(pages(window)).toBeVisible();
});
