/*
 * Checks the sidebar, the dashboard and the trash in a real browser, partly by keyboard alone.
 * Pages are prepared through `person.api` or made in the interface, and what the sidebar shows is
 * compared with what the server stores. Locators are looked up again at each use, so one constant
 * serves before and after a change. The steps of a test build on each other: counts and orders
 * hold only for the pages that earlier steps left behind. Server failures are played with
 * `page.route` and ended with `page.unroute`.
 */
import type { PageRecord } from '../src/shared/records';
import { expect, test } from './fixtures';

test('a teamspace takes a page with its subpage, and a long section shows ten pages first', async ({
  page,
  person,
}) => {
  const create = (title: string, position: number, parent_id?: string) =>
    person.api<PageRecord>('/v1/pages', { title, type: 'page', position, parent_id });
  const plans = await create('Plans', 1);
  const seeds = await create('Seeds', 2, plans.id);
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  // Matches by prefix, so `ts-` finds the rows of whichever teamspace exists without knowing its
  // id.
  const rowsOf = (section: string) => sidebar.locator(`[data-row^="${section}"]`);

  await sidebar.getByRole('button', { name: 'Create a teamspace' }).click();
  await page.getByLabel('Enter teamspace name:').fill('Garden');
  await page.keyboard.press('Enter');
  await expect(sidebar.getByRole('link', { name: 'Garden' })).toBeVisible();

  // An action on a locator fails if several elements match, so this relies on "Plans" being the
  // only private row at this point.
  await rowsOf('private').hover();
  const actions = rowsOf('private').getByRole('button', { name: 'Page actions' });
  const menu = page.getByRole('menu', { name: 'Page actions' });
  const move = menu.getByRole('menuitem', { name: 'Move to...' });
  // From here to the search in the dialog everything is done by keyboard. Tab has to close the
  // menu and give the focus back to its button, because the next Enter goes to whatever has the
  // focus and is meant to open the menu again.
  await actions.press('Enter');
  await expect(move).toBeFocused();
  await page.keyboard.press('Tab');
  await expect(menu).toBeHidden();
  await expect(actions).toBeFocused();
  await page.keyboard.press('Enter');
  await expect(move).toBeFocused();
  // Forced colors remove box shadows, so a focus mark made of a shadow alone would vanish. A real
  // outline has to remain.
  await page.emulateMedia({ forcedColors: 'active' });
  await expect(move).toHaveCSS('outline-style', 'solid');
  await page.emulateMedia({ forcedColors: null });
  await page.keyboard.press('Enter');
  const dialog = page.getByRole('dialog', { name: 'Move "Plans" to...' });
  // "Seeds" lies below "Plans", and a page moved below its own subpage would form a loop, so it
  // must not be offered. The next `fill` replaces this text, and "gard" finds the teamspace.
  await dialog.getByPlaceholder('Search destinations...').fill('seeds');
  await expect(dialog.getByText('No destinations found.')).toBeVisible();
  await dialog.getByPlaceholder('Search destinations...').fill('gard');
  await page.keyboard.press('Enter');
  await expect(dialog).toBeHidden();
  await rowsOf('ts-').hover();
  await rowsOf('ts-').getByRole('button', { name: 'Expand page children' }).click();
  await expect(rowsOf('ts-')).toHaveText(['Plans', 'Seeds']);
  // Only "Plans" was moved. Its subpage has to get the teamspace in its own stored record too, not
  // just appear there.
  expect((await person.api<PageRecord>(`/v1/pages/${seeds.id}`)).teamspace_id).not.toBeNull();

  await sidebar.getByRole('link', { name: 'Garden' }).press('Space');
  await expect(page.getByRole('main').getByRole('link')).toHaveText([/^Plans/, /^Seeds/]);

  // "Plans" and "Seeds" have left the private section, so these twelve are all it holds: ten rows
  // are shown and 12 - 10 = 2 are left for the button. The requests may finish in any order, since
  // only the count matters.
  await Promise.all(Array.from({ length: 12 }, (_, index) => create(`Note ${index}`, index)));
  await expect(sidebar.getByRole('button', { name: 'Show 2 more...' })).toBeVisible();
  await expect(rowsOf('private')).toHaveCount(10);
  await sidebar.getByRole('button', { name: 'Show 2 more...' }).click();
  await expect(rowsOf('private')).toHaveCount(12);

  // The route has to stand before the reload, so that the first request for teamspaces already
  // fails. After it is lifted nobody presses the retry button: the teamspace must return without
  // help.
  await page.route('**/rest/v1/teamspaces*', (route) => route.fulfill({ status: 500, json: {} }));
  await page.reload();
  await expect(sidebar.getByRole('button', { name: 'Retry loading teamspaces' })).toBeVisible();
  await page.unroute('**/rest/v1/teamspaces*');
  await expect(sidebar.getByRole('link', { name: 'Garden' })).toBeVisible();
});

test('a double click on "+" makes one page, which stays where the "+" is, and among the recent ones', async ({
  page,
  person,
}) => {
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  const recent = sidebar.locator('[data-row^="recent"]');
  const listed = sidebar.locator('[data-row="private"]');
  // The second click arrives while the first page is still being made. The lists below are
  // compared as a whole, so a second page would fail them.
  await sidebar.getByRole('button', { name: 'Add a page' }).dblclick();
  await expect(page.getByLabel('Page title')).toBeFocused();
  await page.keyboard.type('Field notes');
  await expect(recent).toHaveText(['Field notes']);
  await expect(listed).toHaveText(['TalvoDocs', 'Field notes']);
  // Asks the server rather than the screen. It is polled because the title is saved some time
  // after it was typed.
  const stored = () => person.api<PageRecord[]>('/v1/pages?types=database_row&openedOnly=true');
  await expect.poll(async () => (await stored()).map(({ title }) => title)).toEqual(['Field notes']);
  await page.goto('/dashboard');
  await expect(recent).toHaveText(['Field notes']);
  await expect(page.getByRole('main').getByRole('listitem')).toHaveText([/Field notes/]);

  const { database } = await person.api<{ database: PageRecord }>('/v1/talvodocs/home/ensure', {});
  // Created one after the other, so that their order is certain: "Day 11" is the newest. They are
  // never opened, so they do not join the recent ones.
  for (let day = 1; day <= 11; day += 1) {
    await person.api('/v1/pages', { title: `Day ${day}`, type: 'database_row', database_id: database.id });
  }
  // There are twelve pages besides "TalvoDocs": eleven days and "Field notes". Ten are shown,
  // which makes 1 + 3 + 7 = 11 rows, and leaves "Day 1" and "Field notes" for the button. "Field
  // notes" is the oldest and therefore comes last.
  await expect(listed).toHaveText(['TalvoDocs', /Day 11/, /Day 10/, /Day 9/, ...Array(7).fill(/Day/)]);
  await sidebar.getByRole('button', { name: 'Show 2 more...' }).click();
  await expect(listed.last()).toHaveText('Field notes');
});

test('on a phone: from the dashboard through the sidebar to the trash and out', async ({ page, person }) => {
  await page.setViewportSize({ width: 380, height: 740 });
  const main = page.getByRole('main');
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  // Waits until the sidebar is gone, because on a narrow screen it would otherwise still lie over
  // the content that the caller clicks next.
  const goTo = async (name: string) => {
    await page.getByRole('button', { name: 'Open sidebar' }).click();
    await sidebar.getByRole('navigation', { name: 'Workspace utilities' }).getByRole('link', { name }).click();
    await expect(sidebar).toBeHidden();
  };

  // The open sidebar has to keep the keyboard to itself: two Tabs lead to the close button and on,
  // but never into the content behind it. Escape then gives the focus back to the button that
  // opened it.
  await page.getByRole('button', { name: 'Open sidebar' }).press('Enter');
  await sidebar.getByRole('button', { name: 'Go to AI Chat' }).press('Tab');
  await expect(page.getByRole('button', { name: 'Close navigation menu' })).toBeFocused();
  await page.keyboard.press('Tab');
  await expect(page.locator('.app-main :focus')).toHaveCount(0);
  await page.keyboard.press('Escape');
  await expect(page.getByRole('button', { name: 'Open sidebar' })).toBeFocused();

  await main.getByRole('button', { name: 'Create a page' }).click();
  await expect(page.getByLabel('Page title')).toBeVisible();
  await goTo('Dashboard');
  // The text of neighbouring elements is joined without a space, hence "New PagePage".
  await expect(main.getByRole('listitem')).toHaveText(['New PagePage opened Just now']);
  await main.getByRole('button', { name: 'More actions for New Page' }).click();
  await page.getByRole('menuitem', { name: 'Duplicate' }).click();
  await expect(page.getByLabel('Page title')).toHaveValue('New Page Copy');

  // Both rounds use the same two pages. The second finds them on the dashboard only because the
  // first restored them, and deleting needs one more confirmation than restoring.
  for (const [action, notice] of [
    ['Restore 2 item(s)', '2 page(s) restored from trash'],
    ['Delete 2', '2 item(s) permanently deleted'],
  ]) {
    await goTo('Dashboard');
    for (const title of ['New Page Copy', 'New Page']) {
      // Names match in part by default, so "New Page" would also fit "New Page Copy" without
      // `exact`.
      await main.getByRole('button', { name: `More actions for ${title}`, exact: true }).click();
      await page.getByRole('menuitem', { name: 'Move to trash' }).click();
      await expect(main.getByText(title, { exact: true })).toBeHidden();
    }
    await goTo('Trash');
    await main.getByRole('button', { name: 'Select All' }).click();
    await main.getByRole('button', { name: action }).click();
    if (action === 'Delete 2') await page.getByRole('button', { name: 'Delete Permanently' }).click();
    await expect(page.getByText(String(notice))).toBeVisible();
    await expect(main.getByText('Trash is empty')).toBeVisible();
  }

  await page.getByRole('button', { name: 'Open profile menu' }).click();
  await expect(page.getByRole('menu')).toContainText(person.email);
  await page.getByRole('menuitem', { name: /^Log out/ }).click();
  await expect(page).toHaveURL(/\/login/);
});

test('while the server refuses, the dashboard, the sidebar and the search say so and recover by themselves', async ({
  page,
  person,
}) => {
  await person.api('/v1/pages', { title: 'Plans', type: 'page' });
  // Data requests are refused while the page's own document and scripts still load, so the app can
  // start and report the failure.
  const requests = /\/api\/|\/rest\/v1\/blocks/;
  await page.route(requests, (route) => route.fulfill({ status: 503, json: { error: 'Unavailable' } }));
  await page.reload();
  await expect(page.getByText("We couldn't refresh your dashboard.")).toBeVisible();
  const search = page.getByRole('searchbox', { name: 'Universal search' });
  await search.fill('plans');
  await expect(page.getByText('Search is temporarily unavailable')).toBeVisible();
  // "plans" brings the notice that search is unavailable, "trash" the milder one that some results
  // may be missing.
  await search.fill('trash');
  const gap = page.getByText('Some workspace results may be unavailable');
  await expect(gap).toBeVisible();
  await expect(page.getByRole('button', { name: 'Retry loading pages' })).toBeVisible();

  // No reload and no retry follows. The notices have to go away by themselves once the requests
  // get through.
  await page.unroute(requests);
  await expect(gap).toBeHidden();
  await search.press('Escape');
  await expect(page.getByRole('link', { name: 'Plans' })).toBeVisible();
  await expect(page.getByText("We couldn't refresh your dashboard.")).toBeHidden();
});
