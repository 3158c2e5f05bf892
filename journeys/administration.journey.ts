/*
 * Takes an operator through the administration screens on a server started for this test alone.
 * The baseURL fixture provides that server from a copy of the prepared data and removes it
 * afterwards. The journey is one chain whose order matters: the owner signs up first, the
 * colleague is looked at before and after the grant, growth is seen empty before visits are
 * recorded, and the published versions count up from 1.
 */
import { cp, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test as base } from '@playwright/test';
import { expect, type Person, preparedData, signIn, signUp, startServer } from './fixtures';
import { asksBeforeLeaving } from './testData';

/** A server of its own, because only a server's first account owns it. */
const test = base.extend({
  // biome-ignore lint/correctness/noEmptyPattern: the runner reads from the pattern what the fixture needs
  baseURL: async ({}, use) => {
    const dataDir = await mkdtemp(join(tmpdir(), 'journey-'));
    // The server gets a copy to write to, so the prepared data stays as it is for others.
    await cp(preparedData(), dataDir, { recursive: true });
    const server = await startServer(dataDir);
    await use(server.address);
    // What follows use() runs when the test is over. The server stops before its directory is
    // deleted, so no running process loses its files.
    await server.stop();
    await rm(dataDir, { recursive: true, force: true });
  },
});

async function recordVisits(address: string, person: Person): Promise<void> {
  // Two page views and one signup from the same source make the figures expected later: "Traffic:
  // 2" and 1 of 2, a conversion of 50%.
  const events = ['landing_page_view', 'landing_page_view', 'signup_complete'].map((event_type) => ({
    event_type,
    utm_source: 'newsletter',
    metadata: { country: 'Norway', city: 'Oslo', longitude: 10.7, latitude: 59.9 },
  }));
  const headers = { Authorization: `Bearer ${person.accessToken}` };
  await fetch(`${address}/rest/v1/app_business_metrics`, { method: 'POST', headers, body: JSON.stringify(events) });
}

test('an operator grants access, reads health and growth, and publishes prompts', async ({
  page,
  browser,
  baseURL,
}) => {
  // The type of baseURL allows undefined; this check narrows it for the calls below.
  if (!baseURL) throw new Error('The server has no address.');
  // The owner has to sign up before the colleague, since the first account gets the ownership.
  const owner = await signUp(baseURL, 'owner');
  const colleague = await signUp(baseURL, 'colleague');
  // A page made from the browser has a context of its own, so both accounts can be signed in at
  // the same time.
  const theirs = await browser.newPage({ baseURL });
  await signIn(theirs, colleague);
  await theirs.goto('/admin');
  // Before the grant the admin address leads back to the dashboard. The same address is opened
  // again after it.
  await expect(theirs).toHaveURL(/\/dashboard$/);

  await signIn(page, owner);
  await page.getByRole('button', { name: 'User menu' }).click();
  await page.getByRole('menuitem', { name: 'Admin', exact: true }).click();
  await expect(page.getByRole('row', { name: owner.email }).getByRole('button')).toBeDisabled();
  // Capitals show that the search ignores case. With the owner's row filtered out, the role cells
  // checked below can belong to the colleague alone.
  await page.getByPlaceholder('Search users...').fill('COLLEAGUE');
  await expect(page.getByRole('row', { name: owner.email })).toHaveCount(0);
  const grant = page.getByRole('button', { name: `Grant administrator access for ${colleague.email}` });
  await grant.click();
  // Canceling must leave the role at "user"; the second round confirms and turns it into "admin".
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect(page.getByRole('alertdialog')).toHaveCount(0);
  await expect(page.getByRole('cell', { name: 'user', exact: true })).toBeVisible();
  await grant.click();
  await page.getByRole('button', { name: 'Grant access', exact: true }).click();
  await expect(page.getByRole('cell', { name: 'admin', exact: true })).toBeVisible();
  await theirs.goto('/admin');
  await expect(theirs.getByRole('heading', { name: 'User Management' })).toBeVisible();
  await theirs.close();

  await page.getByRole('tab', { name: 'Health' }).click();
  await expect(page.getByRole('region', { name: 'Project Pulse' })).toContainText('2 Registered Users');
  await expect(page.getByRole('region', { name: 'Error Hub' })).toContainText('Not configured');
  await expect(page.getByRole('figure', { name: 'Database latency' }).locator('svg')).toBeVisible();

  // A read that gets no reply is replaced by the next poll.
  await page.clock.install();
  // The reload lets the page start its timers under the installed clock, which fastForward can
  // then move.
  await page.reload();
  await page.getByRole('button', { name: 'Force Sync' }).waitFor();
  // A handler that does nothing leaves the request pending. It applies once, so the next poll
  // reaches the server.
  await page.route('**/*system-health', () => {}, { times: 1 });
  // The wait and the click start together, so a request sent at once is not missed.
  await Promise.all([
    page.waitForRequest('**/*system-health'),
    page.getByRole('button', { name: 'Force Sync' }).click(),
  ]);
  await expect(page.getByRole('button', { name: 'Syncing...' })).toBeDisabled();
  // Jumps 30 seconds ahead so that the next poll falls due without real waiting. Its reply has to
  // release the button although the first request never ended.
  await page.clock.fastForward(30_000);
  await expect(page.getByRole('button', { name: 'Force Sync' })).toBeEnabled();

  await page.getByRole('tab', { name: 'Growth' }).click();
  await expect(page.getByText('No growth data yet')).toBeVisible();
  await expect(page.getByRole('combobox', { name: 'Time range' })).toHaveCount(0);
  await recordVisits(baseURL, colleague);
  await page.reload();
  await expect(page.getByText('newsletter (50% conversion)')).toBeVisible();
  // The keyboard moves through the days of the chart, which brings up the figures of a day.
  await page.getByRole('figure', { name: 'Daily traffic and signups' }).press('ArrowLeft');
  await expect(page.getByText('Traffic: 2')).toBeVisible();
  await expect.poll(() => page.getByRole('img', { name: 'World map' }).locator('path').count()).toBeGreaterThan(150);

  // With the overrides failing to load there must be no Save button, so an empty form cannot
  // overwrite what is stored.
  await page.route('**/admin/prompts/overrides', (route) => route.abort());
  await page.getByRole('tab', { name: 'AI Prompts' }).click();
  await expect(page.getByRole('button', { name: 'Try again' })).toBeVisible();
  const save = page.getByRole('button', { name: 'Save', exact: true });
  await expect(save).toHaveCount(0);
  // From here requests get through again, and the fields below must become usable without a press
  // on "Try again".
  await page.unrouteAll();

  await page.getByLabel('base', { exact: true }).fill('Be kind.');
  await page.getByRole('button', { name: '+ Add', exact: true }).click();
  await page.getByLabel('Override for route.name').fill('Rewrite.');
  await page.getByLabel('Name of the route').fill('base');
  await expect(page.getByText('This name is already in use.')).toBeVisible();
  // Typing on from "base" gives "basement". The name was taken for a moment on the way, and the
  // text "Rewrite." must survive that.
  await page.getByLabel('Name of the route').pressSequentially('ment');
  await expect(page.getByLabel('Override for basement')).toHaveValue('Rewrite.');
  await page.getByLabel('Name of the route').fill('outlook.rewriteDraft');
  await page.getByRole('tab', { name: 'Improve Draft Presets' }).click();
  await page.getByRole('button', { name: 'Seed defaults' }).click();
  await page.getByRole('button', { name: 'Polish' }).click();
  await page.getByLabel('Constraints (JSON)').fill('');
  // Typed key by key, the field holds invalid JSON until the closing brace, and must not reset or
  // reformat itself meanwhile.
  await page.getByLabel('Constraints (JSON)').pressSequentially('{"maxWords": 120}');
  await page.keyboard.press('Escape');
  expect(await asksBeforeLeaving(page)).toBe(true);
  await save.click();
  await expect(page.getByText('Overrides saved successfully')).toBeVisible();
  // Polled, unlike the check before saving, as the warning may go away slightly after the message
  // appears.
  await expect.poll(() => asksBeforeLeaving(page)).toBe(false);
  await page.getByRole('button', { name: 'Publish' }).click();
  await expect(page.getByText('Published successfully (v1)')).toBeVisible();

  await page.getByRole('tab', { name: 'Compose Preview' }).click();
  await page.getByRole('combobox', { name: 'routeName' }).click();
  await page.getByRole('option', { name: 'Outlook: Rewrite Draft' }).click();
  await page.getByRole('button', { name: 'Compose', exact: true }).click();
  // The parts come in a fixed order: base, route, preset, constraints. The space typed after the
  // colon is gone, so the constraints were parsed and written out again.
  await expect(page.locator('pre')).toHaveText(
    /^Be kind\.\s+Rewrite\.\s+Polish the draft.*\s+Constraints: {"maxWords":120}$/,
  );
  // Fetched without an access token, as a reader of the published prompts would. The version is 1,
  // and the seeded presets number 8.
  const snapshot = await (await fetch(`${baseURL}/api/prompts/presets`)).json();
  expect([snapshot.version, snapshot.presets.length]).toEqual([1, 8]);

  // What is published is what the screen shows, also before it was saved.
  await page.getByRole('tab', { name: 'Overrides' }).click();
  // Save is not pressed before publishing, yet version 2 must begin with the new text.
  await page.getByLabel('base', { exact: true }).fill('Be brief.');
  await page.getByRole('button', { name: 'Publish' }).click();
  await expect(page.getByText('Published successfully (v2)')).toBeVisible();
  await page.getByRole('tab', { name: 'Compose Preview' }).click();
  await page.getByRole('button', { name: 'Compose', exact: true }).click();
  await expect(page.locator('pre')).toHaveText(/^Be brief\./);
});
