/*
 * Plays what depends on the timing and movement of a hand: swipes, long presses, taps and calm
 * double clicks. Gestures that Playwright's own actions don't express are sent as raw input events
 * over a Chrome DevTools session, with the pauses and timestamps the case needs. The phone tests
 * share one touch profile, and the last test runs with a mouse outside it. Outcomes are read from
 * the scroll position, the address, what is visible and the stored data, so a gesture that wrongly
 * did something else shows up too.
 */
import type { Locator, Page } from '@playwright/test';
import type { PageRecord } from '../src/shared/records';
import { expect, test } from './fixtures';
import { createPage, createTable, runs, storedRows } from './testData';

const PHONE = { viewport: { width: 390, height: 780 }, isMobile: true, hasTouch: true };

/** A finger that goes down on an element, rests, and moves by so many pixels. */
async function drag(page: Page, element: Locator, [right, down]: [number, number], restMs = 0) {
  const box = await element.boundingBox();
  if (!box) throw new Error('There is nothing to touch.');
  const session = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove', part: number) => {
    // `part` is the share of the way already covered: for a move of `[0, 80]`, 0.5 puts the finger
    // 40 pixels below the middle of the element.
    const point = { x: box.x + box.width / 2 + right * part, y: box.y + box.height / 2 + down * part };
    return session.send('Input.dispatchTouchEvent', { type, touchPoints: [point] });
  };
  await touch('touchStart', 0);
  // The rest decides what the gesture means: without one it is a swipe, and with a long enough one
  // a drag.
  await page.waitForTimeout(restMs);
  // Ten sums of 0.1 come to just under 1, so ten moves are sent and the last ends practically at
  // the full distance. A move of 200 pixels goes in steps of 20.
  for (let part = 0.1; part <= 1; part += 0.1) await touch('touchMove', part);
  // Lifted at once, it would leave the page scrolling on.
  await page.waitForTimeout(100);
  // The protocol wants an empty list of points for the end of a touch.
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  await session.detach();
}

test.describe('on a phone', () => {
  test.use(PHONE);

  test('the way back leads to the place in a page and to the view of its table, and a new screen begins at its top', async ({
    page,
    person,
  }) => {
    const { id: databaseId } = await createTable(person, 'Rows', 30);
    for (const [name, view_type] of Object.entries({ Lines: 'list', Cards: 'gallery' })) {
      await person.api(`/database-views/${databaseId}`, { name, view_type, query: {}, format: {} });
    }
    const lines = Array.from({ length: 30 }, (_, index) => ({
      id: `line-${index}`,
      type: 'paragraph',
      children: [{ text: `Line ${index}` }],
    }));
    const table = { id: 'table', type: 'database_embed', database_id: databaseId };
    // The table stands below thirty lines, so its cards can only be reached by scrolling far down.
    const pageId = await createPage(person, 'Office', [], { content: JSON.stringify([...lines, table]) });
    await page.goto(`/files/editor/${pageId}`);
    const main = page.getByRole('main');
    // The main element scrolls here, not the window, so its own offset is what has to be measured.
    const scrolledBy = () => main.evaluate((element) => element.scrollTop);

    await page.getByRole('tab', { name: 'Cards' }).tap();
    const card = page.getByRole('article', { name: 'Row 3' });
    await card.scrollIntoViewIfNeeded();
    const before = await scrolledBy();
    // Makes sure there is a place to come back to. Near the top, a lost position could go
    // unnoticed.
    expect(before).toBeGreaterThan(1000);
    await card.getByText('Cover').tap();
    await expect(page.getByRole('heading', { name: 'Row 3' })).toBeVisible();
    // Read once and not polled: by the time the heading is visible, the new screen must already be
    // at its top.
    expect(await scrolledBy()).toBe(0);
    await page.goBack();
    await expect(card).toBeInViewport();
    await expect.poll(scrolledBy).toBe(before);
  });

  test('a finger that swipes scrolls, and one that rests on a handle drags', async ({ page, person }) => {
    const main = page.getByRole('main');
    const scrolledBy = () => main.evaluate((element) => element.scrollTop);
    const lines = Array.from({ length: 40 }, (_, index) => `Line ${index}`);
    const pageId = await createPage(person, 'Long', lines);
    // Collects the lines in the order of the stored content, so a line's index is its position on
    // the page.
    const storedLines = async () => {
      const { content } = await person.api<PageRecord>(`/v1/pages/${pageId}?include=children`);
      return [...JSON.stringify(content).matchAll(/Line \d+/g)].map(([text]) => text);
    };
    await page.goto(`/files/editor/${pageId}`);
    await page.getByText('Line 9', { exact: true }).tap();
    const handle = page.getByRole('button', { name: 'Open block actions' });
    await drag(page, handle, [0, -200]);
    await expect.poll(scrolledBy).toBeGreaterThan(100);
    // The finger started on the handle, yet without a rest it must only have scrolled and moved no
    // line.
    expect(await storedLines()).toEqual(lines);
    await drag(page, handle, [0, 80], 400);
    await expect.poll(async () => (await storedLines()).indexOf('Line 9')).toBe(11);

    const { id: databaseId } = await createTable(person, 'Rows', 5);
    // Keeps year, month and the hyphen after them, so adding `13` gives the thirteenth of the
    // current month.
    const today = new Date().toISOString().slice(0, 8);
    const properties = { title: runs('Dentist'), due: { start: `${today}13` } };
    const id = crypto.randomUUID();
    await person.api('/v1/blocks', { id, type: 'database_row', database_id: databaseId, position: 9, properties });
    const due = async () =>
      JSON.stringify((await storedRows(person, databaseId)).find((row) => row.id === id)?.properties.due);

    const columns = page.getByRole('columnheader');
    await page.goto(`/files/editor/${databaseId}`);
    await expect(columns.nth(1)).toBeVisible();
    const names = await columns.allInnerTexts();
    await drag(page, columns.nth(1), [-120, 0]);
    // A swipe of 120 pixels to the left has to scroll the table sideways and leave the order of
    // its columns as it was.
    await expect
      .poll(() => page.locator('[data-table-frame]').evaluate((frame) => frame.scrollLeft))
      .toBeGreaterThan(50);
    expect(await columns.allInnerTexts()).toEqual(names);

    // Where the whole entry can be dragged, it takes a long press.
    const { view } = await person.api<{ view: { id: string } }>(`/database-views/${databaseId}`, {
      ...{ name: 'Month', view_type: 'calendar', query: {}, format: { date_property: 'due' } },
    });
    await page.goto(`/files/editor/${databaseId}?view=${view.id}`);
    const entry = page.getByRole('article', { name: 'Dentist' });
    await entry.scrollIntoViewIfNeeded();
    // A rest of 250 ms is still too short here, so the date stays. With 700 ms the same move of 60
    // pixels carries the entry one day on.
    await drag(page, entry, [60, 0], 250);
    expect(await due()).toContain(`${today}13`);
    await drag(page, entry, [60, 0], 700);
    await expect.poll(due).toContain(`${today}14`);
  });

  test('the tap that closes a list of options does nothing else', async ({ page, person }) => {
    const { id: databaseId } = await createTable(person, 'Rows', 8);
    const option = { id: 'option_1_red', name: 'Red', color: 'red' };
    const config = { property_name: 'Color', property_type: 'select', property_config: { options: [option] } };
    await person.api('/database-schema/', {
      database_id: databaseId,
      property_id: 'color',
      property_position: 1,
      ...config,
    });
    await page.goto(`/files/editor/${databaseId}`);
    await page.getByRole('button', { name: 'Color property' }).first().tap();
    const list = page.getByRole('listbox');
    await expect(list).toBeVisible();
    const name = await page.getByRole('button', { name: 'Row 8', exact: true }).boundingBox();
    // Tapped by coordinates, because a locator would first wait until nothing covers the row, and
    // the open list may do just that.
    await page.touchscreen.tap((name?.x ?? 0) + 10, (name?.y ?? 0) + 10);
    await expect(list).toBeHidden();
    // Gives an unwanted opening of the row time to show in the address, which would otherwise be
    // checked too early.
    await page.waitForTimeout(500);
    await expect(page).toHaveURL(new RegExp(databaseId));
    // What a row offers once it was touched must not take the place of its name's end before that.
    const next = await page.getByRole('button', { name: 'Row 7', exact: true }).boundingBox();
    // Ten pixels inside the right end of the name. With the list closed, a tap on a name does open
    // its row and so changes the address.
    await page.touchscreen.tap((next?.x ?? 0) + (next?.width ?? 0) - 10, (next?.y ?? 0) + 10);
    await expect(page).not.toHaveURL(new RegExp(databaseId));
  });
});

/** Two presses of a calm hand, a third of a second apart. The second one finds what the first has opened. */
async function pressTwice(page: Page, element: Locator, isOpen: () => Promise<unknown>) {
  // Brings the element into view and the pointer onto it, so the box measured next is the one that
  // gets pressed.
  await element.hover();
  const box = await element.boundingBox();
  if (!box) throw new Error('There is nothing to press.');
  const session = await page.context().newCDPSession(page);
  const start = Date.now() / 1000;
  for (const clickCount of [1, 2]) {
    const at = { x: box.x + box.width / 2, y: box.y + box.height / 2, button: 'left', clickCount } as const;
    // The events carry their own times in seconds: presses at 0 and 0.35, releases at 0.05 and
    // 0.40. However long `isOpen` takes, the stated gap stays the same.
    const timestamp = start + (clickCount - 1) * 0.35;
    await session.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...at, timestamp });
    await session.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...at, timestamp: timestamp + 0.05 });
    // The second press is held back until the first has had its effect, so it really meets the
    // changed screen.
    if (clickCount === 1) await isOpen();
  }
  await session.detach();
}

test('the second press of a calm double click leaves alone what the first has opened, and steady ones count', async ({
  page,
  person,
}) => {
  const sidebar = page.getByRole('complementary', { name: 'Sidebar' });
  const title = page.getByLabel('Page title');
  await pressTwice(page, sidebar.getByRole('button', { name: 'Add a page' }), () => expect(title).toBeFocused());
  await page.keyboard.type('Field notes');
  // A second press that counted would have added another page, or taken the focus from the title
  // before the name was typed.
  await expect(sidebar.locator('[data-row="private"]')).toHaveText(['TalvoDocs', 'Field notes']);

  // Nobody who writes loses a press on what stays in its place.
  const section = sidebar.getByRole('button', { name: 'Private', exact: true });
  // The button stays in its place, so both presses count: the first closes the section and the
  // second opens it again.
  await pressTwice(page, section, () => expect(section).toHaveAttribute('aria-expanded', 'false'));
  await expect(section).toHaveAttribute('aria-expanded', 'true');

  const { id } = await createTable(person, 'Rows', 3);
  await page.goto(`/files/editor/${id}`);
  const row = page.getByRole('dialog', { name: 'Database row side peek' });
  // The first press opens the row beside the table, and the second must leave it open, so that a
  // single Escape then closes it.
  await pressTwice(page, page.getByRole('button', { name: 'Row 2', exact: true }), () => expect(row).toBeVisible());
  await page.keyboard.press('Escape');
  await expect(row).toBeHidden();
});
