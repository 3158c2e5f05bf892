/*
 * Works in the sidebar by mouse and by keys, then checks the list on screen, the focus and the
 * stored records. Pages are created through the API with fixed positions, which makes the expected
 * order and the new positions predictable. Rows are looked up by title at the moment of use, so
 * the same expression still finds a row after it has moved. Changes reach the server after the
 * screen shows them, so most stored values are polled.
 */
import type { Locator, Page } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { seriousViolations } from './accessibility';
import { expect, type Person, test } from './fixtures';

const section = (page: Page, name: string) =>
  page.getByRole('complementary', { name: 'Sidebar' }).locator('section', { hasText: name });
/**
 * The text filter matches part of a row and ignores case. Titles within a test must therefore not
 * contain one another, or actions on a row would find two and fail. The section matters because
 * the same title can be listed in more than one.
 */
const rowOf = (page: Page, title: string, sectionName = 'Private') =>
  section(page, sectionName).getByRole('listitem').filter({ hasText: title });

/**
 * The requests run at once, so the order of creation is open and the positions decide the order in
 * the list. The results still come back in the order of the arguments, which lets callers name
 * them by destructuring.
 */
async function createPages(person: Person, ...pages: Array<[title: string, position: number]>): Promise<PageRecord[]> {
  return Promise.all(
    pages.map(([title, position]) => person.api<PageRecord>('/v1/pages', { title, type: 'page', position })),
  );
}

/** Drags a row straight up or down by the left of its grip to a height on another one: 0 is its upper edge, 1 its lower one. */
async function drag(page: Page, line: Locator, target: Locator, height: number): Promise<void> {
  // Hovering comes first and the overlay is awaited, because it is attached once the code for
  // dragging has arrived. A press before that is a case of its own, tested at the end.
  await line.hover();
  await expect(page.locator('[data-dnd-overlay]')).toBeAttached();
  const grip = await line.getByRole('button', { name: /^Move / }).boundingBox();
  const place = await target.boundingBox();
  // A box is null when its element is not visible. Stopping here names the cause, where a move
  // without coordinates would fail less clearly.
  if (!grip || !place) throw new Error('The pages are not on screen.');
  // Presses 3 pixels above the lower edge of the grip. The jump that follows ends 8 pixels below
  // that edge, so a single move of 11 pixels leaves the grip.
  await page.mouse.move(grip.x + 2, grip.y + grip.height - 3);
  await page.mouse.down();
  // A quick hand is over the next row before the drag begins.
  await page.mouse.move(grip.x + 2, grip.y + grip.height + 8);
  // The height is a share of the target row: for a row 30 pixels high that starts at 200, 0.5
  // leads to 215 and 0.1 to 203. The move is split into four, so the drag gets several positions
  // to follow.
  await page.mouse.move(grip.x + 2, place.y + place.height * height, { steps: 4 });
  await page.mouse.up();
}

test('arrange pages: into another one, between two others, by hand and by keys', async ({ page, person }) => {
  const [plans, notes, travel, recipes] = await createPages(
    person,
    ['Plans', 1000],
    ['Notes', 2000],
    ['Travel', 3000],
    ['Recipes', 4000],
  );
  // Destructured entries may be undefined for the type checker; after this check the ids can be
  // used without further guards.
  if (!plans || !notes || !travel || !recipes) throw new Error('The pages were not created.');
  const stored = ({ id }: PageRecord) => person.api<PageRecord>(`/v1/pages/${id}`);
  const titles = () => section(page, 'Private').locator('[data-row-link]').allTextContents();
  await expect.poll(titles).toEqual(['Plans', 'Notes', 'Travel', 'Recipes']);

  // The middle of a row means into it. Notes then stands right below Plans as before, so the
  // titles cannot show the change; the collapse button and the stored parent do.
  await drag(page, rowOf(page, 'Notes'), rowOf(page, 'Plans'), 0.5);
  await expect.poll(titles).toEqual(['Plans', 'Notes', 'Travel', 'Recipes']);
  await expect(rowOf(page, 'Plans').getByRole('button', { name: 'Collapse page children' })).toBeVisible();
  await expect.poll(async () => (await stored(notes)).parent_id).toBe(plans.id);

  await drag(page, rowOf(page, 'Recipes'), rowOf(page, 'Travel'), 0.1);
  await expect.poll(titles).toEqual(['Plans', 'Notes', 'Recipes', 'Travel']);
  // Notes has left this level, so the neighbours of Recipes are Plans at 1000 and Travel at 3000,
  // and the middle is 2000.
  await expect.poll(async () => (await stored(recipes)).position).toBe(2000);

  // A page cannot go into one of its own.
  await drag(page, rowOf(page, 'Plans'), rowOf(page, 'Notes'), 0.5);
  // Read once instead of polled, since the expected list is the one already there and a poll would
  // pass just as early.
  expect(await titles()).toEqual(['Plans', 'Notes', 'Recipes', 'Travel']);

  await rowOf(page, 'Travel').getByRole('link').focus();
  // The grip comes right before the link in the tab order, so one step back reaches it.
  await page.keyboard.press('Shift+Tab');
  await expect(rowOf(page, 'Travel').getByRole('button', { name: 'Move Travel' })).toBeFocused();
  for (const key of ['Space', 'ArrowUp', 'ArrowUp']) await page.keyboard.press(key);
  // The announcement is awaited before the second Space, which drops the page at the place reached
  // so far.
  await expect(page.getByText('Above Recipes')).toBeAttached();
  await page.keyboard.press('Space');
  await expect.poll(titles).toEqual(['Plans', 'Notes', 'Travel', 'Recipes']);
  await expect(page.getByText('Dropped: Above Recipes')).toBeAttached();
  await expect(rowOf(page, 'Travel').getByRole('button', { name: 'Move Travel' })).toBeFocused();

  // Travel now lies between Plans at 1000 and Recipes at 2000, which gives 1500. Polling until it
  // is stored also keeps the reload below from overtaking the save.
  await expect.poll(async () => (await stored(travel)).position).toBe(1500);
  await page.reload();
  // Notes is missing because Plans is collapsed again after the reload, and the titles cover just
  // the rows shown.
  await expect.poll(titles).toEqual(['Plans', 'Travel', 'Recipes']);
  // The first key comes before the code for it.
  await rowOf(page, 'Travel').getByRole('button', { name: 'Move Travel' }).press('Space');
  await expect(page.getByText('Moving Travel.')).toBeAttached();
});

test('find and open: a row by a part of its title, screens before pages', async ({ page, person }) => {
  const home = await person.api<{ database: PageRecord }>('/v1/talvodocs/home/ensure', { migrate: true });
  const row = await person.api<PageRecord>('/v1/pages', {
    title: 'Dashboard of the harbour',
    type: 'database_row',
    parent_id: home.database.id,
    database_id: home.database.id,
  });
  await page.getByRole('searchbox', { name: 'Universal search' }).fill('dashb');
  const results = page.getByRole('listbox', { name: 'Universal search results' }).getByRole('option');
  // A list of patterns checks number and order too. The first pattern would also match the harbour
  // row, but the second one matches nothing else, which fixes the order.
  await expect(results).toHaveText([/^Dashboard/, /^Dashboard of the harbour/]);
  await expect(page.getByRole('listbox').getByText(/^(Apps|Pages)$/)).toHaveText(['Apps', 'Pages']);

  // Starts listening before the keys that cause the request and is awaited further down. Awaiting
  // it here would block, as nothing has been chosen yet.
  const recorded = page.waitForRequest(/app_business_metrics/);
  // The first result is already active, so one step down reaches the harbour row.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await expect(page).toHaveURL(`/files/editor/${row.id}`);
  await expect(page.getByRole('navigation', { name: 'Page location' }).getByRole('button')).toHaveText([
    'TalvoDocs',
    'Dashboard of the harbour',
  ]);
  expect((await recorded).postDataJSON()).toMatchObject({ event_type: 'useful_retrieval', user_id: person.id });

  // A quick Enter waits for the results of what was typed: those of the last search are still at hand.
  await page.getByRole('searchbox', { name: 'Universal search' }).click();
  // The line break is typed as Enter, right behind the last letter and without a pause for the
  // results.
  await page.keyboard.type('trash\n');
  await expect(page).toHaveURL(/\/trash$/);
  await expect(page.getByRole('main')).toBeFocused();
  // The open screen can be chosen as well.
  await page.getByRole('searchbox', { name: 'Universal search' }).click();
  await page.keyboard.type('trash\n');
  // The address stays the same when the open screen is chosen, so the focus on the main area is
  // what shows that the choice worked.
  await expect(page.getByRole('main')).toBeFocused();
});

test('by keyboard, one press leads past the sidebar', async ({ page, person }) => {
  await createPages(person, ['Plans', 1000]);
  await page.goto('/dashboard');
  // The first button of the main area stands for the place where the content begins. It must be
  // visible before the keys are pressed, or the last Tab could find nothing there.
  const newPage = page.getByRole('main').getByRole('button').first();
  await expect(newPage).toBeVisible();
  // The first Tab reaches the skip link, Enter follows it, and the next Tab must land in the
  // content and not on a sidebar row.
  for (const key of ['Tab', 'Enter', 'Tab']) await page.keyboard.press(key);
  await expect(newPage).toBeFocused();
});

test('delete and recover from the sidebar', async ({ page, person }) => {
  const [plans] = await createPages(person, ['Spring plans', 1000], ['Notes', 2000]);
  await person.api('/v1/talvodocs/home/ensure', { migrate: true });
  await expect(rowOf(page, 'TalvoDocs')).toBeVisible();

  // Opens the menu and chooses by Enter instead of a click, so the focus has to be led on after
  // the row is gone; it is expected on the remaining row, Notes.
  const chooseDelete = async (title: string) => {
    await rowOf(page, title).hover();
    await rowOf(page, title).getByRole('button', { name: 'Page actions' }).press('Enter');
    await page.getByRole('menuitem', { name: 'Delete' }).press('Enter');
  };
  await chooseDelete('TalvoDocs');
  await expect(page.getByText('The permanent TalvoDocs home database cannot be deleted.')).toBeVisible();

  await chooseDelete('Spring plans');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Move to Trash' }).press('Enter');
  await expect(page.getByText('Moved "Spring plans" to trash.')).toBeVisible();
  await expect(rowOf(page, 'Spring plans')).toHaveCount(0);
  await expect(rowOf(page, 'Notes').getByRole('link')).toBeFocused();
  expect((await person.api<PageRecord>(`/v1/pages/${plans?.id}`)).in_trash).toBe(true);

  await page.getByRole('link', { name: 'Trash' }).click();
  await page.getByRole('main').getByRole('button', { name: 'Restore' }).click();
  await expect(rowOf(page, 'Spring plans')).toBeVisible();
});

/** Serious accessibility violations, and elements that overflow the window. */
async function accessibilityProblems(page: Page): Promise<string[]> {
  // Runs in the browser and returns strings, because elements cannot be handed back to the test.
  // Controls without width are hidden and skipped. One pixel of tolerance absorbs rounding: at a
  // width of 1280, a right edge of 1281 passes and 1281.5 is reported.
  const outside = await page.evaluate(() => {
    const wide = [...document.querySelectorAll('button, a, input')].filter((control) => {
      const { right, width } = control.getBoundingClientRect();
      return width > 0 && right > innerWidth + 1;
    });
    return wide.map((control) => `outside: ${control.outerHTML.slice(0, 200)}`);
  });
  return [...(await seriousViolations(page)), ...outside];
}

for (const theme of ['Light', 'Dark', 'Brand']) {
  test(`the workspace fits and reads well in the theme ${theme}`, async ({ page, person }) => {
    // The title is 114 characters long, so the row and the page have to cope with text that does
    // not fit.
    const [plans] = await createPages(person, [`Plans ${'and more '.repeat(12)}`, 1000]);
    await page.getByRole('button', { name: 'User menu' }).click();
    await page.getByRole('menuitem', { name: /Appearance/ }).click();
    await page.getByRole('menuitemradio', { name: theme }).click();
    // A string is compared with the whole class attribute, so a class left over from another theme
    // fails as well. Brand is built on the light theme and carries both names.
    await expect(page.locator('html')).toHaveClass(theme === 'Brand' ? 'light brand' : theme.toLowerCase());
    await page.goto(`/files/editor/${plans?.id}`);
    await expect(page.getByRole('button', { name: 'More options' })).toBeVisible();
    for (const width of [1920, 1280, 769]) {
      await page.setViewportSize({ width, height: 800 });
      expect(await accessibilityProblems(page), `${width} pixels wide`).toEqual([]);
    }
    await page.setViewportSize({ width: 360, height: 740 });
    expect(await accessibilityProblems(page)).toEqual([]);
    // At this width the sidebar is opened by a button, so it is checked again with the sidebar and
    // a search result showing.
    await page.getByRole('button', { name: 'Open sidebar' }).click();
    await page.getByRole('searchbox').fill('plans');
    await expect(page.getByRole('option')).toHaveCount(1);
    expect(await accessibilityProblems(page)).toEqual([]);
  });
}

test('a grip that is held before the code for dragging has arrived drags all the same', async ({ page, person }) => {
  await createPages(person, ['Plans', 1000], ['Notes', 2000]);
  let release = () => {};
  const isHeld = new Promise<void>((resolve) => {
    // The promise runs this function at once, so release is set before the route can hold a
    // request. Despite its name, isHeld settles when the hold ends.
    release = resolve;
  });
  await page.route('**/PageDragging-*.js', (route) => isHeld.then(() => route.continue()));
  const line = rowOf(page, 'Notes');
  await line.hover();
  await line.getByRole('button', { name: 'Move Notes' }).hover();
  await page.mouse.down();
  // The button is already down when the script may load, so the drag has to start from a press
  // that came before its code.
  release();
  await expect(page.locator('[data-dnd-overlay]')).toBeAttached();
  const place = await rowOf(page, 'Plans').boundingBox();
  // Two pixels below the upper edge of Plans means above it, as a low share does in the drag
  // helper.
  await page.mouse.move(Number(place?.x) + 80, Number(place?.y) + 2, { steps: 6 });
  await expect(page.getByText('Above Plans')).toBeAttached();
  await page.mouse.up();
  await expect(section(page, 'Private').locator('[data-row-link]')).toHaveText(['Notes', 'Plans']);
});
