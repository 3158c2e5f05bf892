/*
 * Follows people through signing up, in and out, resetting a password, switching accounts and
 * using Google. The helpers fill the forms and menus, and leave it to the caller to check what
 * came of it. Messages are read from the server's data folder, and the session is aged in the
 * browser's own storage instead of waiting for it to expire. Where timing matters, a route holds
 * back or replaces an answer of the sign-in service, and it has to be in place before the step
 * that sends the request. New addresses contain the current time, so that repeated runs do not
 * collide.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page, Request } from '@playwright/test';
import { expect, PASSWORD, signIn, test } from './fixtures';
import { waitUntilSaved } from './testData';

const NEW_PASSWORD = 'battery staple horse';

/**
 * Starts from the sign-in form and returns right after the last click, without waiting for
 * success. That lets a caller try a password that is refused.
 */
async function signUp(page: Page, email: string, password = PASSWORD): Promise<void> {
  await page.getByRole('button', { name: 'Sign up' }).click();
  await page.getByLabel('Email').fill(email);
  await page.getByLabel('Password', { exact: true }).fill(password);
  await page.getByRole('button', { name: 'Create Account' }).click();
}

/**
 * Clicks the names in the given order, so a submenu comes before its entry, as in `/Appearance/,
 * 'Dark'`. An entry may be a plain item or one of a group of choices, which have different roles.
 */
async function chooseFromUserMenu(page: Page, ...names: (string | RegExp)[]): Promise<void> {
  await page.getByRole('button', { name: 'User menu' }).click();
  for (const name of names)
    await page.getByRole('menuitem', { name }).or(page.getByRole('menuitemradio', { name })).click();
}

/** The link in the newest email to an address, read from the server's data folder. */
async function linkInEmail(dataDir: string, email: string): Promise<string> {
  const folder = join(dataDir, 'mail');
  // The file whose name sorts last is read first, so "newest" holds as long as the names sort by
  // time.
  for (const name of (await readdir(folder)).sort().reverse()) {
    const message = await readFile(join(folder, name), 'utf8');
    // Takes a line that consists of nothing but the link. One in the middle of a sentence is
    // passed over.
    const link = /^http\S+$/m.exec(message)?.[0];
    // The line break belongs to the comparison: without it an address would also match a longer
    // one that begins the same way.
    if (message.startsWith(`To: ${email}\n`) && link) return link;
  }
  throw new Error(`No message for ${email}`);
}

/** Makes the browser believe that the access token expires in this many seconds. */
const ageSession = (page: Page, secondsLeft: number) =>
  page.evaluate((seconds) => {
    // This function runs in the browser and sees no variables from here, which is why the seconds
    // are handed over as an argument.
    const key = Object.keys(localStorage).find((name) => name.endsWith('-auth-token')) ?? '';
    const session = JSON.parse(localStorage.getItem(key) ?? '{}');
    // The expiry is kept in seconds, while `Date.now()` gives milliseconds. Only this note
    // changes, not the token itself, and callers reload so that the app reads it anew.
    session.expires_at = Math.floor(Date.now() / 1000) + seconds;
    localStorage.setItem(key, JSON.stringify(session));
  }, secondsLeft);

test('a link to a page leads there through sign-in, and the session lasts', async ({ page, server }) => {
  const ada = await server.signUp('ada');
  const { id } = await ada.api<{ id: string }>('/v1/pages', { title: 'Harvest plan', type: 'page' });

  await page.goto(`/files/editor/${id}`);
  await expect(page.getByRole('heading', { name: 'Sign In' })).toBeVisible();
  await page.getByLabel('Email').fill(ada.email);
  await page.getByLabel('Password').fill(PASSWORD);
  await page.getByRole('button', { name: 'Sign in with Email' }).click();
  await expect(page).toHaveURL(new RegExp(`/files/editor/${id}$`));
  await expect(page.getByRole('textbox', { name: 'Page title' })).toHaveText('Harvest plan');

  // Counting begins before the reload, so that a refresh sent while the page loads is not missed.
  let refreshes = 0;
  page.on('request', (request) => {
    if (request.url().includes('grant_type=refresh_token')) refreshes += 1;
  });
  await ageSession(page, 299);
  await page.reload();
  await expect(page.getByRole('textbox', { name: 'Page title' })).toHaveText('Harvest plan');
  await expect.poll(() => refreshes).toBe(1);

  // The sign-in service is down: whoever is signed in stays so.
  await page.route(/grant_type=refresh_token/, (route) => route.fulfill({ status: 503, body: '{}' }));
  // Aged once more, because the refresh above brought a session with a new expiry. Without this no
  // refresh would be due and the refusal would go unnoticed.
  await ageSession(page, 299);
  await page.reload();
  await expect(page.getByRole('textbox', { name: 'Page title' })).toHaveText('Harvest plan');
  await expect(page.getByRole('heading', { name: 'Sign In' })).toBeHidden();
});

test('somebody signs up, forgets the password and sets a new one from the message', async ({ page, server }) => {
  const email = `grace-${Date.now()}@example.com`;
  await page.goto('/');
  // Eleven characters, one fewer than the 12 that the alert has to name. The form stays filled in,
  // so afterwards only the password is replaced.
  await signUp(page, email, 'elevenchars');
  await expect(page.getByRole('alert')).toContainText('12');
  await page.getByLabel('Password', { exact: true }).fill(PASSWORD);
  await page.getByRole('button', { name: 'Create Account' }).click();
  await expect(page).toHaveURL(/\/dashboard$/);

  const refused: string[] = [];
  // Listens from before the sign-out, so that a request sent with the ended session shows up as a
  // 401 in the list checked below.
  page.on('response', (response) => response.status() === 401 && refused.push(response.url()));
  await chooseFromUserMenu(page, /Log out/);
  await page.getByRole('button', { name: 'Continue to Sign In' }).click();
  await page.getByRole('button', { name: 'Forgot password?' }).click();
  expect(refused, 'what was still asked for after signing out').toEqual([]);
  await page.getByLabel('Email').fill(email);
  await page.getByRole('button', { name: /reset/i }).click();
  // The message may take a moment. Until it is there `linkInEmail` throws, which counts as null
  // here and lets the poll go on.
  await expect.poll(() => linkInEmail(server.dataDir, email).catch(() => null)).not.toBeNull();
  await page.goto(await linkInEmail(server.dataDir, email));
  await page.getByLabel('New password', { exact: true }).fill(NEW_PASSWORD);
  await page.getByLabel(/confirm/i).fill(NEW_PASSWORD);
  await page.getByRole('button', { name: /password/i }).click();
  await expect(page).toHaveURL(/\/dashboard$/);

  await chooseFromUserMenu(page, /Log out/);
  await page.getByRole('button', { name: 'Continue to Sign In' }).click();
  await page.getByLabel('Email').fill(email);
  // The old password has to fail now. The address stays in the form, so the second attempt only
  // changes the password.
  await page.getByLabel('Password').fill(PASSWORD);
  await page.getByRole('button', { name: 'Sign in with Email' }).click();
  await expect(page.getByRole('alert')).toBeVisible();
  await page.getByLabel('Password').fill(NEW_PASSWORD);
  await page.getByRole('button', { name: 'Sign in with Email' }).click();
  await expect(page).toHaveURL(/\/dashboard$/);
});

test('nothing is asked for with the ended session while another device writes', async ({ page, person }) => {
  // Holds the requests sent after the server ended the session. A 401 for an older one does not
  // count.
  const asked = new Set<Request>();
  const refused: string[] = [];
  page.on('response', (response) => {
    if (response.status() === 401 && asked.has(response.request())) refused.push(response.url());
  });
  await page.route('**/auth/v1/logout?*', async (route) => {
    // The server ends the session here, but the page does not hear of it until `fulfill`. In
    // between, a page is written from elsewhere and half a second passes, which gives the window
    // both a reason and the time to ask for something with the ended session.
    const response = await route.fetch();
    // What was asked for before may still be on its way.
    page.on('request', (request) => asked.add(request));
    await person.api('/v1/pages', { title: 'Written elsewhere', type: 'page' });
    await page.waitForTimeout(500);
    await route.fulfill({ response });
  });
  await chooseFromUserMenu(page, /Log out/);
  await expect(page.getByRole('button', { name: 'Continue to Sign In' })).toBeVisible();
  expect(refused).toEqual([]);
});

test('signing out leaves the other account in the list', async ({ page, person }) => {
  // Adds a second account in the same browser. It becomes the current one, so the sign-out further
  // down ends that account and not the one of `person`.
  await chooseFromUserMenu(page, /^Switch from/, 'Add account');
  const other = `second-${Date.now()}@example.com`;
  await signUp(page, other);
  await expect(page).toHaveURL(/\/dashboard$/);
  await expect(page.getByRole('complementary').getByText('No pages yet.')).toBeVisible();

  await chooseFromUserMenu(page, /Log out/);
  await expect(page.getByRole('heading', { name: 'Signed Out' })).toBeVisible();
  await expect(page.getByText('Other accounts are still saved on this device.')).toBeVisible();
  // Whoever signs in next does not land where this person was.
  await expect(page).toHaveURL(/\/login$/);
  await page.getByRole('button', { name: 'Continue to Sign In' }).click();
  await expect(page.getByText(person.email)).toBeVisible();
  await expect(page.getByText(other)).toBeHidden();
  await page.reload();
  await expect(page.getByText(person.email)).toBeVisible();
  // Opening the start page must not pick the remaining account by itself. It is entered only once
  // somebody chooses it.
  await page.goto('/');
  await expect(page.getByRole('heading', { name: 'Signed Out' })).toBeVisible();
  await page.getByRole('button', { name: 'Continue to Sign In' }).click();
  // A click at once, in the same place, would count as the second one of a double click.
  await page.getByRole('button', { name: person.email }).press('Enter');
  await expect(page).toHaveURL(/\/dashboard$/);
  await page.reload();
  await expect(page.getByRole('button', { name: 'User menu' })).toBeVisible();
});

test('a theme follows the account to another browser', async ({ page, person, browser, baseURL }) => {
  await chooseFromUserMenu(page, /Appearance/, 'Dark');
  const isDark = (one: Page) => expect(one.locator('html')).toHaveClass(/dark/);
  await isDark(page);
  // The other browser can get the theme only from the server, so the choice has to be saved there
  // first.
  await waitUntilSaved(page);
  await page.reload();
  await isDark(page);

  // A new context shares no storage with the first, so nothing local can carry the theme over.
  const elsewhere = await (await browser.newContext({ baseURL })).newPage();
  await signIn(elsewhere, person);
  await isDark(elsewhere);
});

test('Google signs somebody in, or says why it did not', async ({ page }) => {
  let answer = () => {};
  // The promise runs its function at once, so `answer` is already the real `resolve` when it is
  // called below.
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds back the settings until `answer()` is called. The Google button waits for them, so the
  // email field can be measured before and after the button appears.
  await page.route('**/auth/v1/settings', (route) => answered.then(() => route.continue()));
  await page.goto('/');
  const email = page.getByLabel('Email');
  await expect(email).toBeVisible();
  const place = await email.boundingBox();
  answer();
  const google = page.getByRole('button', { name: 'Sign in with Google' });
  await expect(google).toBeVisible();
  expect(await email.boundingBox(), 'what comes later moves no field away under the pointer').toEqual(place);
  await google.click();
  await page.getByRole('button', { name: 'Refuse' }).click();
  await expect(page.getByRole('heading', { name: 'Sign-In Needs Attention' })).toBeVisible();
  await page.getByRole('button', { name: 'Try again' }).click();
  await page.getByLabel('E-mail').fill(`google-${Date.now()}@example.com`);
  await page.getByRole('button', { name: 'Accept' }).click();
  await expect(page).toHaveURL(/\/dashboard$/);
});
