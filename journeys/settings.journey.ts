import type { Page } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { expect, PASSWORD, type Person, type Server, signIn, test } from './fixtures';
import { createTable } from './testData';

const PICTURE = {
  name: 'me.png',
  mimeType: 'image/png',
  buffer: Buffer.from(
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==',
    'base64',
  ),
};

async function table(server: Server, person: Person, path: string, init: RequestInit = {}) {
  const headers = { Authorization: `Bearer ${person.accessToken}`, Prefer: 'resolution=merge-duplicates' };
  const reply = await fetch(`${server.address}/rest/v1/${path}`, { ...init, headers });
  expect(reply.ok).toBe(true);
  return init.method ? null : (await reply.json())[0];
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const openTab = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name }).click();

test('a name and a picture are set, and a failed load cannot wipe them', async ({ page, person, server }) => {
  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: 'Settings' }).click();
  await page.getByLabel('Display Name').fill('  Ada Lovelace ');
  await openTab(page, 'Account');
  await openTab(page, 'Profile Identity');
  await press(page, 'Restore changes');
  await expect(page.getByRole('button', { name: 'Upload', exact: true })).toBeFocused();
  const picture = page.getByRole('img', { name: 'Profile', exact: true });
  await page.getByLabel('Picture file').setInputFiles({ ...PICTURE, name: 'scan #1' });
  await expect(page.getByText('Avatar updated successfully!')).toBeVisible();
  const first = (await picture.getAttribute('src')) ?? '';
  await page.getByLabel('Picture file').setInputFiles(PICTURE);
  await expect(picture).not.toHaveAttribute('src', first);
  await expect(page.getByRole('button', { name: 'Change', exact: true })).toBeEnabled();
  await page.getByLabel('Picture file').setInputFiles({ ...PICTURE, buffer: Buffer.from('not a picture') });
  await expect(page.getByText('Please upload a valid image')).toBeVisible();
  const fromAnotherWindow = { method: 'PATCH', body: JSON.stringify({ bio: 'Countess' }) };
  await table(server, person, `profiles?id=eq.${person.id}`, fromAnotherWindow);
  await press(page, 'Save Changes');
  await expect(page.getByText('Profile updated successfully')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Save Changes' })).toBeFocused();
  await press(page, 'User menu');
  await expect(page.getByRole('menu')).toContainText('Ada Lovelace');

  const profile = await table(server, person, `profiles?id=eq.${person.id}`);
  expect(profile).toMatchObject({ full_name: 'Ada Lovelace', username: null, bio: 'Countess', email: person.email });
  expect([(await fetch(first)).ok, (await fetch(profile.avatar_url)).ok]).toEqual([false, true]);

  await page.route('**/rest/v1/profiles*', (route) => route.fulfill({ status: 500, json: { message: 'Down' } }));
  await page.reload();
  await expect(page.getByText('Failed to load profile: Down')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Save Changes' })).toHaveCount(0);
  await page.unrouteAll();
  await expect(page.getByLabel('Display Name')).toHaveValue('Ada Lovelace');
  await expect(picture).toHaveAttribute('src', profile.avatar_url);

  const other = await server.signUp('other');
  const taken = `user_${other.id.slice(0, 8)}`;
  await table(server, other, `profiles?id=eq.${other.id}`, {
    method: 'PATCH',
    body: JSON.stringify({ username: taken }),
  });
  await page.goto('/profile');
  await press(page, 'Edit Profile');
  await page.getByLabel('Username').fill(taken);
  await press(page, 'Save Changes');
  await expect(page.getByText('This username is already taken')).toBeVisible();
  await page.getByLabel('Username').fill(`${taken}_2`);
  await page.getByLabel('Email Address').fill(other.email);
  await press(page, 'Save Changes');
  await expect(page.getByText('Use the address that you sign in with')).toBeVisible();
  await page.getByLabel('Email Address').fill(person.email);
  await page.context().setOffline(true);
  await press(page, 'Save Changes');
  await expect(page.getByText('The server cannot be reached.')).toBeVisible();
  await page.context().setOffline(false);
  await press(page, 'Save Changes');
  await expect(page.getByRole('button', { name: 'Edit Profile' })).toBeVisible();
  expect(await table(server, person, `profiles?id=eq.${person.id}`)).toMatchObject({
    username: `${taken}_2`,
    avatar_url: profile.avatar_url,
  });
});

test('two windows change one setting each at once, and all others stay', async ({ page, person, server, context }) => {
  const before = { temperature: 0.3, quickTaskSkipPreview: true, fromANewerVersion: { kept: [1] } };
  const body = JSON.stringify({ user_id: person.id, settings: before });
  await table(server, person, 'user_settings?on_conflict=user_id', { method: 'POST', body });
  const { id } = await person.api<PageRecord>('/v1/pages', { title: 'Plan', type: 'page' });

  const second = await context.newPage();
  await second.goto('/trash');
  await second.getByRole('button', { name: 'User menu' }).click();
  await second.getByRole('menuitem', { name: 'Appearance' }).press('ArrowRight');
  await page.goto('/settings?tab=editor-layout');
  await page.getByRole('radio', { name: 'Wide' }).check();
  // On a slow line, both windows have read the record before either has written it.
  await context.route('**/rest/v1/**', async (route) => {
    const response = await route.fetch();
    await new Promise((resolve) => setTimeout(resolve, 400));
    await route.fulfill({ response });
  });
  await Promise.all([press(page, 'Save Layout'), second.getByRole('menuitemradio', { name: 'Dark' }).click()]);
  await expect(page.getByText('Editor layout saved.')).toBeVisible();
  await expect
    .poll(async () => (await table(server, person, 'user_settings')).settings)
    .toEqual({ ...before, editorPageWidth: 'wide', theme: 'dark' });
  await expect(page.locator('html')).toHaveClass(/dark/);
  await context.unrouteAll({ behavior: 'ignoreErrors' });

  // Settings that cannot be read are not passed off as the defaults.
  await page.route('**/rest/v1/user_settings*', (route) => route.fulfill({ status: 500, json: { message: 'Down' } }));
  await page.reload();
  await expect(page.getByText('Your settings could not be read')).toBeVisible();
  await expect(page.getByRole('radio')).toHaveCount(0);
  await page.unrouteAll();
  await expect(page.getByRole('radio', { name: 'Wide' })).toBeChecked();
  await page.goto(`/files/editor/${id}`);
  await expect(page.locator('.editor-width-wide')).toBeVisible();
});

test('a choice that was not saved is offered again, and one that could not be saved is sent again', async ({
  page,
  person,
  server,
}) => {
  page.on('dialog', (question) => question.accept());
  await page.goto('/settings?tab=quick-task');
  await expect(page).toHaveTitle('Settings | TalvoMindra');
  const skipsPreview = page.getByRole('switch', { name: 'Create Quick Tasks immediately without preview' });
  await skipsPreview.click();
  await openTab(page, 'Editor Layout');
  await page.getByRole('radio', { name: 'Wide' }).check();

  const saves = '**/rest/v1/user_settings*';
  await page.route(saves, (route) =>
    route.request().method() === 'GET' ? route.continue() : route.fulfill({ status: 500, json: { message: 'Down' } }),
  );
  await press(page, 'Save Layout');
  await expect(page.getByText('Save failed: Down')).toBeVisible();
  await openTab(page, 'Quick Task');
  await expect(page.getByText('Changes not saved yet')).toBeVisible();
  await expect(page.getByText('Save failed')).toHaveCount(0);
  await expect(skipsPreview).not.toBeChecked();
  await press(page, 'Restore changes');
  await expect(skipsPreview).toBeChecked();

  await page.reload();
  await openTab(page, 'Editor Layout');
  await expect(page.getByRole('radio', { name: 'Wide' })).toBeChecked();
  await expect(page.getByText('Save failed: Down')).toBeVisible();
  await page.unroute(saves);
  await expect(page.getByText('Your changes are saved now.')).toBeVisible({ timeout: 10_000 });
  await expect(page.getByText('Synced workspace')).toBeVisible();
  const { settings } = await table(server, person, 'user_settings');
  expect(settings).toMatchObject({ editorPageWidth: 'wide', quickTaskSkipPreview: false });
});

test('two devices that each change one choice keep both', async ({ page, person, server, browser, baseURL }) => {
  await createTable(person, 'Errands', 0);
  const other = await (await browser.newContext({ baseURL })).newPage();
  await signIn(other, person);
  const devices = [page, other];
  const saveBoth = async (
    tab: string,
    button: string,
    done: string,
    changes: ((device: Page) => Promise<unknown>)[],
  ) => {
    // Both show the settings as they were before either change.
    for (const device of devices) {
      await device.goto(`/settings?tab=${tab}`);
      await expect(device.getByRole('button', { name: button })).toBeEnabled();
    }
    for (const [index, device] of devices.entries()) {
      await changes[index]?.(device);
      await press(device, button);
      await expect(device.getByText(done)).toBeVisible();
    }
  };
  const iconOf = (device: Page, kind: string) => device.getByRole('group', { name: kind }).getByLabel('Page icon');
  await saveBoth('recording-pages', 'Save Changes', 'Recording page defaults saved.', [
    (device) => iconOf(device, 'Audio recordings').fill('🎧'),
    (device) => iconOf(device, 'Screen recordings').fill('📼'),
  ]);
  await saveBoth('quick-task', 'Save preference', 'Quick Task preferences saved.', [
    (device) => device.getByRole('switch', { name: 'Create Quick Tasks immediately without preview' }).click(),
    async (device) => {
      await device.getByRole('combobox', { name: 'Save Quick Tasks to' }).click();
      await device.getByRole('option', { name: 'Errands' }).click();
    },
  ]);
  const { settings } = await table(server, person, 'user_settings');
  expect(settings).toMatchObject({
    recordingPageDefaults: { audio: { icon: '🎧' }, screen: { icon: '📼' } },
    quickTaskSkipPreview: true,
    quickTaskDatabaseId: expect.any(String),
  });
});

test('an API key is shown once and works until it is revoked; the password is changed', async ({
  page,
  person,
  server,
}) => {
  await page.goto('/settings');
  await openTab(page, 'API Keys');
  await expect(page).toHaveURL(/\/settings\?tab=api-keys$/);
  await page.getByLabel('Key name').fill('Backup');
  await press(page, 'Create API Key');
  const key = await page.getByRole('status').filter({ hasText: 'Copy this key now' }).locator('code').innerText();
  const createPage = () =>
    fetch(`${server.address}/api/v1/pages`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}`, 'Content-Type': 'application/json' },
      body: JSON.stringify({ title: 'From a script' }),
    });
  expect((await createPage()).status).toBe(201);
  await expect(page.getByRole('link', { name: 'From a script' }).first()).toBeVisible();

  await page.reload();
  await expect(page.getByLabel('Name for Backup')).toBeVisible();
  await expect(page.getByText(key)).toHaveCount(0);
  await expect(page.getByText('Last used Never')).toHaveCount(0);
  await press(page, 'Revoke');
  await press(page, 'Cancel');
  await expect(page.getByRole('alertdialog')).toHaveCount(0);
  expect((await createPage()).status).toBe(201);
  await page.getByLabel('Name for Backup').fill('Nightly backup');
  // The key is revoked, and the answer gets lost.
  await page.route('**/api/v1/api-keys/*', (route) => route.fetch().then(() => route.abort()), { times: 1 });
  await press(page, 'Revoke');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Revoke' }).click();
  await expect(page.getByText('Waiting for a connection to the server')).toBeVisible();
  await expect(page.getByText('API key revoked.')).toBeVisible();
  await expect(page.getByLabel('Name for Backup')).toBeDisabled();
  expect((await createPage()).status).toBe(401);

  await openTab(page, 'Account');
  await openTab(page, 'API Keys');
  await expect(page.getByLabel('Name for Backup')).toBeDisabled();
  await expect(page.getByRole('button', { name: 'Restore changes' })).toHaveCount(0);

  await openTab(page, 'Account');
  const password = 'a much better password';
  await page.getByLabel('Current Password').fill('not the password');
  await page.getByLabel('New Password', { exact: true }).fill(password);
  await page.getByLabel('Confirm New Password').fill(password);
  await press(page, 'Save Changes');
  await expect(page.locator('.settings-status.error')).toBeVisible();
  await page.getByLabel('Current Password').fill(PASSWORD);
  await person.api('/v1/api-keys', { name: 'Calendar' });
  await press(page, 'Save Changes');
  await expect(page.getByText('Password updated.')).toBeVisible();
  await expect(page.getByRole('status').getByRole('listitem')).toHaveText([/^The API key “Calendar”/]);
  const signedIn = await fetch(`${server.address}/auth/v1/token?grant_type=password`, {
    method: 'POST',
    body: JSON.stringify({ email: person.email, password }),
  });
  expect(signedIn.ok).toBe(true);
});
