/*
 * Drives the layouts of a database in a browser the way a person would, by mouse, keyboard, drag
 * and clock, and compares what is shown with what the server has stored. A test starts by creating
 * its own database through the API, and openDatabase hands back readers that query the server
 * afresh on every call. Because saving goes on after a gesture, stored values are mostly polled
 * rather than read once. Drags go through carry, which leaves the button pressed so that a test
 * can look at the preview, cancel or let go. Failures are staged with refuseWrites, whose returned
 * function has to be called before later steps can save again.
 */
import { readFile } from 'node:fs/promises';
import type { Locator, Page } from '@playwright/test';
import type { ViewRecord } from '../src/data/databases/DatabaseViewService';
import { extractTextFromRichText, toRichText } from '../src/database/engine/values/text';
import type { DatabaseRow } from '../src/shared/databaseTypes';
import type { JsonRecord, PageRecord } from '../src/shared/records';
import { menuViolations } from './accessibility';
import { expect, type Person, test } from './fixtures';
import { asksBeforeLeaving, createTable, waitUntilSaved } from './testData';

/* The layouts of a database: what people do in them, and what is stored of it. */

const STATUSES = ['Open', 'Doing', 'Done'].map((name) => ({ id: name.toLowerCase(), name, color: 'blue' }));
/**
 * The property ids are the keys the tests hand to storedValue, and the option ids are the
 * lower-cased names, so "Doing" is stored as "doing". The order of the options matters too: Open
 * comes first, which is the status the tests expect on a page that was given none.
 */
const SCHEMA = [
  { property_id: 'title', property_name: 'Name', property_type: 'title' },
  { property_id: 'status', property_name: 'Status', property_type: 'status', property_config: { options: STATUSES } },
  { property_id: 'due', property_name: 'Due', property_type: 'date' },
  { property_id: 'note', property_name: 'Note', property_type: 'text' },
];

/** Opens a new database with the given rows, by title. */
async function openDatabase(page: Page, person: Person, rows: Record<string, JsonRecord>) {
  const database = { title: 'Plan', type: 'database', properties: { _needsSetup: false } };
  const { id } = await person.api<PageRecord>('/v1/pages', database);
  // The place in the array becomes the position, so Name gets 0, Status 1, Due 2 and Note 3.
  const properties = SCHEMA.map((property, index) => ({ ...property, property_position: index }));
  await person.api(`/database-schema/${id}/reorder`, { properties }, 'PUT');
  // The rows are added one after the other with positions 10, 20, 30 and so on, in the order in
  // which the titles are written. Titles serve as keys here and in storedRows, so they have to
  // differ within a test. A title that looks like a whole number would be moved to the front by
  // the language.
  for (const [index, [title, values]] of Object.entries(rows).entries()) {
    const row = { type: 'database_row', database_id: id, parent_id: id, position: (index + 1) * 10 };
    await person.api('/v1/blocks', { ...row, properties: { title: toRichText(title), ...values } });
  }
  await page.goto(`/files/editor/${id}`);
  await expect(page.getByRole('tab', { name: 'Table view' })).toBeVisible();

  // Asks the server anew and keeps the rows in the order of the answer, so that the keys of the
  // map double as the stored order. Two rows with the same title would collapse into one entry,
  // the later one. At most 500 rows are asked for, which a test must stay below.
  const storedRows = async () => {
    const answer = await person.api<{ rows: DatabaseRow[] }>('/v1/database-query', { databaseId: id, limit: 500 });
    return new Map(answer.rows.map((row) => [extractTextFromRichText(row.properties.title), row]));
  };
  return {
    storedRows,
    // Gives undefined both for a row that does not exist yet and for a property that is not set,
    // so a poll on it simply goes on until the page has been stored.
    storedValue: async (title: string, propertyId: string) => (await storedRows()).get(title)?.properties[propertyId],
    storedViews: async () => (await person.api<{ views: ViewRecord[] }>(`/database-views/${id}`)).views,
  };
}

/**
 * Expects the new view to carry the name of its layout and to be open, and returns only then, so
 * that the next step cannot act on the view before it. Adding the same layout twice in one
 * database would make the tab ambiguous.
 */
async function addView(page: Page, layout: string): Promise<void> {
  await page.getByRole('button', { name: 'Add a view' }).click();
  await page.getByRole('radio', { name: `${layout} view`, exact: true }).check();
  await page.getByRole('button', { name: 'Create view' }).click();
  await expect(page.getByRole('tab', { name: `${layout} view`, selected: true })).toBeVisible();
}

/**
 * The shares count from the upper left corner of the box, and may lie outside 0 to 1: a shareY of
 * 1.03 is a point just below the element. The result holds for the present scroll position only,
 * so measure right before use.
 */
async function pointOn(target: Locator, shareX = 0.5, shareY = 0.5) {
  const box = await target.boundingBox();
  if (!box) throw new Error('The element is not shown.');
  return { x: box.x + box.width * shareX, y: box.y + box.height * shareY };
}

/** Carries something to a point; the caller lets go. */
async function carry(page: Page, source: Locator, to: () => Promise<{ x: number; y: number }>): Promise<void> {
  // Hovering scrolls the source into view, which can shift everything else. That is why the target
  // is passed as a function and measured only afterwards.
  await source.hover();
  const [from, { x, y }] = [await pointOn(source), await to()];
  await page.mouse.down();
  // A first pull of 12 pixels starts the drag, and the preview proves that it has begun. Going
  // straight to the target could end the gesture before the page treats it as a drag.
  await page.mouse.move(from.x + 12, from.y, { steps: 3 });
  await expect(page.locator('[data-drag-preview]')).toBeAttached();
  // Intermediate steps give the page several pointer moves on the way, as a hand would, instead of
  // one jump onto the target.
  await page.mouse.move(x, y, { steps: 4 });
}

/** Makes the server refuse every change of a row until the returned function is called. */
async function refuseWrites(page: Page) {
  // Matches by path, and GET requests on these paths still go through, so the page can reload its
  // rows while changes fail. The query path that storedRows uses does not match.
  const isRowWrite = ({ pathname }: URL) => /\/rest\/v1\/(blocks|rpc\/)|\/v1\/database-rows/.test(pathname);
  await page.route(isRowWrite, (route) =>
    route.request().method() === 'GET'
      ? route.continue()
      : route.fulfill({ status: 403, json: { message: 'Refused' } }),
  );
  // The route is removed by the very same function it was registered with, so the matcher has to
  // stay one shared constant.
  return () => page.unroute(isRowWrite);
}

// The size is part of the tests: the timeline test lets go at x 1435, five pixels inside this
// width. Tests that need less room change it themselves.
test.use({ viewport: { width: 1440, height: 1100 } });

test('cards move between the columns of a board, and come back when that is canceled or refused', async ({
  page,
  person,
}) => {
  const rows = {
    Write: { status: 'open' },
    Test: { status: 'open' },
    Ship: { status: 'done' },
    Rest: { status: 'done' },
  };
  const { storedRows, storedValue } = await openDatabase(page, person, rows);
  await addView(page, 'Board');
  const column = (name: string) => page.getByRole('region', { name: `${name} column` });
  const card = (title: string) => page.getByRole('article', { name: title });
  const handle = (title: string) => page.getByRole('button', { name: `Drag ${title}` });
  // A list of titles is compared by number and order, so an extra or misplaced card fails as well.
  // The header runs name and count together, as in "Done3" for three cards.
  const expectCards = async (name: string, titles: string[]) => {
    await expect(column(name).getByRole('article')).toContainText(titles);
    await expect(page.locator(`[data-column-header][data-column-id="${name.toLowerCase()}"]`)).toHaveText(
      `${name}${titles.length}`,
    );
  };
  // Kept to show later that moving one card leaves the stored rows of the other three exactly as
  // they were, positions included.
  const before = await storedRows();

  // Nine tenths down the card is its lower half, so Write lands after Ship and not before it.
  await carry(page, handle('Write'), () => pointOn(card('Ship'), 0.5, 0.9));
  // Checked while the button is still down: the header counts the carried card along, two cards
  // plus one.
  await expect(page.locator('[data-column-header][data-column-id="done"]')).toHaveText('Done3');
  await page.mouse.up();
  await expectCards('Done', ['Ship', 'Write', 'Rest']);
  await expectCards('Open', ['Test']);
  // The order is one sequence through the whole database and not one per column. Write began as
  // the first of four and now stands between Ship and Rest.
  await expect.poll(async () => [...(await storedRows()).keys()]).toEqual(['Test', 'Ship', 'Write', 'Rest']);
  await expect.poll(() => storedValue('Write', 'status')).toBe('done');
  for (const title of ['Test', 'Ship', 'Rest']) expect((await storedRows()).get(title)).toEqual(before.get(title));

  await carry(page, handle('Test'), () => pointOn(column('Doing')));
  await expect(column('Doing')).toContainText('Drop here');
  // Escape ends the drag while the button is still pressed, so the release that follows must not
  // drop the card after all.
  await page.keyboard.press('Escape');
  await page.mouse.up();
  await expectCards('Open', ['Test']);

  const allowWrites = await refuseWrites(page);
  await carry(page, handle('Test'), () => pointOn(card('Rest')));
  await page.mouse.up();
  await expect(page.getByText('Failed to reorder rows')).toBeVisible();
  // The drop changes both the order and the status, but a refusal should be reported once. The
  // absence is checked after the first message is there, since before that it would prove nothing.
  await expect(page.getByText('Failed to update cell')).toHaveCount(0);
  await expectCards('Open', ['Test']);
  await allowWrites();

  await handle('Test').focus();
  // The keyboard moves the focused card, wherever the pointer rests.
  await card('Ship').hover();
  await page.keyboard.press('Space');
  await expect(page.locator('[data-drag-preview]')).toBeAttached();
  // Space picks the card up, one step to the right leads from Open to its neighbour Doing, and a
  // second Space drops it there.
  await page.keyboard.press('ArrowRight');
  await expect(column('Doing')).toContainText('Drop here');
  await page.keyboard.press('Space');
  await expect.poll(() => storedValue('Test', 'status')).toBe('doing');
  // Doing was empty, so the card takes position 1. The message only has to be in the document,
  // because an announcement for screen readers need not be visible.
  await expect(page.getByRole('status').filter({ hasText: 'Dropped: Doing, position 1' })).toBeAttached();
  await expect(handle('Test')).toBeFocused();

  // At this width the columns no longer fit side by side. Focusing a card in the last column must
  // therefore scroll the board sideways until the card is entirely in view.
  await page.setViewportSize({ width: 900, height: 720 });
  await card('Ship').focus();
  await expect(card('Ship')).toBeInViewport({ ratio: 1 });
  // The browser's own search scrolls to a heading without focusing it.
  const offset = () => page.getByRole('region', { name: 'Board columns', exact: true }).evaluate((it) => it.scrollLeft);
  expect(await offset()).toBeGreaterThan(0);
  const heading = page.locator('[data-column-header]').first();
  // Scrolling to the "nearest" edge moves no further than the heading needs, and still the board
  // has to end up at its very start.
  await heading.evaluate((it) => it.scrollIntoView({ block: 'nearest' }));
  await expect.poll(offset).toBe(0);
  await page.setViewportSize({ width: 1280, height: 800 });

  await page.getByRole('button', { name: 'Column actions for Doing' }).click();
  expect(await menuViolations(page)).toEqual([]);
  await page.getByRole('menuitem', { name: 'New in group', description: 'New page in Doing' }).click();
  await page.keyboard.type('Polish');
  await page.keyboard.press('Enter');
  await expectCards('Doing', ['Test', 'Polish']);
  await expect.poll(() => storedValue('Polish', 'status')).toBe('doing');

  await page.getByRole('button', { name: 'Column actions for Open' }).press('Enter');
  await page.getByRole('menuitem', { name: 'Hide column', description: 'Hide Open column' }).press('Enter');
  // The button that was pressed disappears together with its column, so the focus has to go to the
  // board. Otherwise a keyboard user would be thrown back to the top of the document.
  await expect(page.getByRole('region', { name: 'Board columns', exact: true })).toBeFocused();

  // The window remembers the views as they were loaded: first without the board, then with the board as the open one.
  for (const name of ['Board view', 'Table view']) {
    if (name === 'Table view') await page.getByRole('tab', { name }).click();
    await page.getByRole('link', { name: 'Dashboard' }).first().click();
    // Waiting until the tab is gone makes sure the database was really left. Without it, the check
    // after going back could pass on the page that was there before.
    await expect(page.getByRole('tab', { name })).toBeHidden();
    await page.goBack();
    await expect(page.getByRole('tab', { name, selected: true })).toBeVisible();
  }
});

// The clocks change on March 8 in Los Angeles and on April 5 in Auckland.
for (const [timezoneId, month, monthName] of [
  ['America/Los_Angeles', '03', 'March'],
  ['Pacific/Auckland', '04', 'April'],
] as const) {
  test.describe(timezoneId, () => {
    // The browser's time zone can be set only for a group of tests, hence one describe block per
    // zone.
    test.use({ timezoneId });
    test('a page made on a day moves across a clock change, on the calendar and on the timeline', async ({
      page,
      person,
    }) => {
      const { storedValue } = await openDatabase(page, person, {});
      // Noon UTC on the 15th is five in the morning of the 15th in Los Angeles, but midnight at
      // the start of the 16th in Auckland. Both are in the month under test, which is what the
      // calendar needs. The fixed time leaves timers running.
      await page.clock.setFixedTime(`2026-${month}-15T12:00:00Z`);
      await addView(page, 'Calendar');
      const addOn = (date: number) => page.getByRole('button', { name: `New page on ${monthName} ${date}, 2026` });
      const day = (date: number) => page.locator('[data-day]').filter({ has: addOn(date) });
      await addOn(3).click();
      await page.keyboard.type('Launch');
      await page.keyboard.press('Enter');
      // A due date is stored as a plain day without a time. Moving it from the 3rd to the 10th by
      // adding seven times 24 hours would go wrong in Auckland: the day the clocks go back has 25
      // hours, so the sum ends at 23:00 on the 9th.
      await expect.poll(() => storedValue('Launch', 'due')).toEqual({ start: `2026-${month}-03` });

      const event = page.getByRole('button', { name: 'Edit Launch' });
      const allowWrites = await refuseWrites(page);
      await carry(page, event, () => pointOn(day(20)));
      await page.mouse.up();
      await expect(page.getByText('Failed to move the page')).toBeVisible();
      await expect(day(3)).toContainText('Launch');
      await allowWrites();
      await carry(page, event, () => pointOn(day(10)));
      await page.mouse.up();
      await expect(day(10)).toContainText('Launch');
      await expect.poll(() => storedValue('Launch', 'due')).toEqual({ start: `2026-${month}-10` });

      await addView(page, 'Gantt / Timeline');
      const line = page.getByRole('article', { name: 'Open Launch' });
      // Number drops the leading zero, so "03" with 10 and 12 gives "3/10/2026 - 3/12/2026".
      const dates = (start: number, end: number) => `${Number(month)}/${start}/2026 - ${Number(month)}/${end}/2026`;
      await expect(line).toContainText(dates(10, 10));
      const bar = page.getByRole('article', { name: 'Open timeline bar for Launch' });
      // The plan is a day long, and scrolls on while its end is pulled out.
      await carry(page, bar.locator('[data-drag-id^="resize-end"]'), async () => {
        // Only the horizontal place comes from the button. The height is taken from the bar, so
        // that the pointer stays in its row while it travels.
        const { x } = await pointOn(page.getByRole('button', { name: 'New timeline page' }), 0.9);
        return { x, y: (await pointOn(bar)).y };
      });
      // Read during the drag: the line follows the pulled edge before anything is stored, and
      // Escape then brings back the single day.
      await expect(line).toContainText(dates(10, 12));
      await page.keyboard.press('Escape');
      await page.mouse.up();
      await expect(line).toContainText(dates(10, 10));
      // The window is now 56 days wide, and the shortest bar takes a tenth of it.
      await page.getByRole('button', { name: 'Today', exact: true }).click();
      // The jump to today shifts the window, and the drag measures the bar, so it has to wait
      // until the bar has moved away from the left edge.
      await expect.poll(() => bar.evaluate(({ style }) => style.left)).not.toBe('0%');
      // A tenth of 56 days is 5.6 days, so the bar is drawn 5.6 days wide although it lasts one.
      // Eight days are then 8 / 5.6, about 1.43 bar widths, to the left of the middle: from the
      // 10th to the 2nd, back across the clock change.
      await carry(page, bar, () => pointOn(bar, 0.5 - 8 / 5.6));
      await page.mouse.up();
      // Safari reports the release as a click.
      await bar.dispatchEvent('click', { detail: 1 });
      await expect(page).not.toHaveURL(/side_peek/);
      await expect.poll(() => storedValue('Launch', 'due')).toEqual({ start: `2026-${month}-02` });
      // The same scale from the right edge: 9 / 5.6 bar widths are nine days, which takes the end
      // from the 2nd to the 11th.
      await carry(page, bar.locator('[data-drag-id^="resize-end"]'), () => pointOn(bar, 1 + 9 / 5.6));
      await page.mouse.up();
      await expect
        .poll(() => storedValue('Launch', 'due'))
        .toEqual({ start: `2026-${month}-02`, end: `2026-${month}-11` });
      // A quick pull has left the edge before the drag begins.
      await bar.locator('[data-drag-id^="resize-end"]').hover();
      // The bar now covers ten days, the 2nd to the 11th, which is more than the shortest width,
      // so it is drawn to scale. At 0.45 the pointer is 4.5 days in, the middle of the fifth day,
      // which is the 6th.
      const sixth = await pointOn(bar, 0.45);
      await page.mouse.down();
      await page.mouse.move(sixth.x + 20, sixth.y);
      await page.mouse.move(sixth.x, sixth.y);
      await page.mouse.up();
      await expect
        .poll(() => storedValue('Launch', 'due'))
        .toEqual({ start: `2026-${month}-02`, end: `2026-${month}-06` });
      // A click that slips opens the page and moves nothing. A slow pull of the same length drags.
      const { x, y } = await pointOn(bar);
      // Six pixels in one move are ambiguous on purpose. Released at once they count as a click,
      // and held until the preview appears they are a drag.
      const pull = async () => {
        await page.mouse.move(x, y);
        await page.mouse.down();
        await page.mouse.move(x + 6, y);
      };
      await pull();
      await page.mouse.up();
      await expect(page).toHaveURL(/side_peek/);
      await page.goBack();
      await pull();
      await expect(page.locator('[data-drag-preview]')).toBeAttached();
      await page.keyboard.press('Escape');
      await page.mouse.up();
      // An edge that is pulled too little for a day opens nothing.
      const edge = await pointOn(bar.locator('[data-drag-id^="resize-end"]'));
      // Four pixels are far less than a day here, so the dates stay. The release must not be taken
      // for a click on the bar either.
      await page.mouse.move(edge.x, edge.y);
      await page.mouse.down();
      await page.mouse.move(edge.x + 4, edge.y);
      await page.mouse.up();
      await expect(line).toContainText(dates(2, 6));
      await expect(page).not.toHaveURL(/side_peek/);

      const allowAgain = await refuseWrites(page);
      await bar.press('Shift+ArrowRight');
      await expect(page.getByText('Failed to update scheduled dates')).toBeVisible();
      await expect(line).toContainText(dates(2, 6));
      await allowAgain();
      // Let go of beside the chart, the end stays at the chart's edge.
      await carry(page, bar.locator('[data-drag-id^="resize-end"]'), async () => ({
        x: 1435,
        y: (await pointOn(bar)).y,
      }));
      await page.mouse.up();
      // For March this expects a date beginning with "2026-04-", for April "2026-05-". The exact
      // day depends on where the chart ends, so only the month is fixed. The leading zero is good
      // for months up to September.
      const nextMonth = expect.stringContaining(`2026-0${Number(month) + 1}-`);
      await expect.poll(() => storedValue('Launch', 'due')).toEqual({ start: `2026-${month}-02`, end: nextMonth });

      await page.getByRole('button', { name: 'New page', exact: true }).last().click();
      await page.keyboard.type('Party');
      await page.keyboard.press('Enter');
      await expect(page.getByRole('article', { name: 'Open timeline bar for Party' })).toBeVisible();
    });
  });
}

test.describe('overnight', () => {
  test.use({ timezoneId: 'UTC' });
  test('an open calendar and timeline follow midnight', async ({ page, person }) => {
    // Unlike a fixed time, an installed clock also controls the timers, so moving it on can set
    // off what the page has planned for midnight. It has to be in place before the database is
    // opened.
    await page.clock.install({ time: '2026-03-15T23:55:00Z' });
    const { storedValue } = await openDatabase(page, person, {});
    await addView(page, 'Calendar');
    const today = page.locator('[data-day][aria-current="date"] [title]').first();
    await expect(today).toHaveAttribute('title', 'March 15, 2026');
    // Ten minutes from 23:55 lead to 00:05 on the next day, and the calendar must follow without a
    // reload.
    await page.clock.fastForward('10:00');
    await expect(today).toHaveAttribute('title', 'March 16, 2026');

    await addView(page, 'Gantt / Timeline');
    // This sets the time without firing any timers, as when a computer wakes up. The new page must
    // therefore take its day from the clock at the click, and not from the day the view last drew.
    await page.clock.setSystemTime('2026-03-17T00:00:01Z');
    await page.getByRole('button', { name: 'New timeline page' }).click();
    await page.keyboard.type('Breakfast');
    await page.keyboard.press('Enter');
    await expect.poll(() => storedValue('Breakfast', 'due')).toEqual({ start: '2026-03-17' });
  });
});

test('a card that is held above or below a long column makes it scroll, and lands at its end', async ({
  page,
  person,
}) => {
  const names = Array.from({ length: 20 }, (_, index) => `Card ${index + 1}`);
  const { storedRows } = await openDatabase(page, person, {
    ...Object.fromEntries(['Above', 'Below'].map((title) => [title, { status: 'open' }])),
    ...Object.fromEntries(names.map((title) => [title, { status: 'done' }])),
  });
  await addView(page, 'Board');
  const column = page.getByRole('region', { name: 'Done column' });
  const list = column.locator('> div').first();
  // Starting away from the top leaves the list something to scroll when the first card is held
  // above it.
  await list.evaluate((it) => it.scrollTo(0, 400));
  for (const [title, shareY, end] of [
    ['Above', -0.05, 'Card 1'],
    ['Below', 1.03, 'Card 20'],
  ] as const) {
    await carry(page, page.getByRole('button', { name: `Drag ${title}` }), () => pointOn(list, 0.5, shareY));
    // The pointer rests while the list scrolls by itself, and the card is let go of only when the
    // far end has arrived. The name has to match exactly, since "Card 1" is also the beginning of
    // "Card 10" to "Card 19".
    await expect(column.locator('[data-drop]').getByRole('article', { name: end, exact: true })).toBeInViewport();
    await page.mouse.up();
    await expect.poll(async () => (await storedRows()).get(title)?.properties.status).toBe('done');
  }
  const order = async () => [...(await storedRows()).keys()];
  // Both cards were stored before the twenty others. Above must come before Card 1 and Below after
  // Card 20, so the drop has to use the end that was scrolled to.
  await expect.poll(order).toEqual(['Above', ...names, 'Below']);
});

test('the names of new pages are typed one after the other, each beside the first one', async ({ page, person }) => {
  // So many that the header of their group scrolls out of the document.
  const date = new Date(Date.now() + 3 * 86_400_000);
  // The Swedish format writes a date as year, month and day with hyphens, the form in which due
  // dates are stored. It uses the local day, where an ISO string would give the day in UTC.
  const due = { start: date.toLocaleDateString('sv') };
  const old = Array.from({ length: 160 }, (_, index) => [`Old ${index}`, { note: 'Home', status: 'open', due }]);
  const { storedValue } = await openDatabase(page, person, Object.fromEntries(old));
  // Nothing is clicked or awaited between the names: after Enter the keys go to whatever has the
  // focus. If the next field is late or the focus is lost, letters go missing and the stored
  // titles no longer match.
  const typeNames = async (names: readonly string[]) => {
    for (const name of names) {
      await page.keyboard.type(name);
      await page.keyboard.press('Enter');
    }
  };
  // Returns a function, so that a poll asks the server again on each try instead of looking at one
  // old answer.
  const valuesOf = (names: readonly string[], propertyId: string) => () =>
    Promise.all(names.map((name) => storedValue(name, propertyId)));

  await page.getByTitle('Add group').click();
  await page.getByRole('button', { name: 'Add a group' }).click();
  // Each name takes its row into a group of its own.
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'New page', exact: true }).last().click();
  const groups = ['Oak', 'Birch wood', 'Elm', 'Fir'];
  for (const name of groups) {
    await typeNames([name]);
    // Short fixed pauses instead of waiting for a state: the next name begins whether or not the
    // row before it has settled in its group. One pause is longer, so that typing resumes at
    // different moments of that move.
    await page.waitForTimeout(name === 'Birch wood' ? 150 : 40);
  }
  await expect.poll(valuesOf(groups, 'status')).toEqual(['open', 'open', 'open', 'open']);

  await page.getByTitle(/group/i).first().click();
  await page.getByRole('button', { name: 'Change group property for Name' }).click();
  await page.getByRole('menuitemradio', { name: 'Group by Note' }).click();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'New page in Note: Home' }).click();
  const rows = ['Lamp', 'Desk oak', 'Chair'];
  await typeNames(rows);
  // Nobody typed a note. The value comes from the group in which the page was added, and has to
  // reach the second and third name as well as the first.
  await expect.poll(valuesOf(rows, 'note')).toEqual(['Home', 'Home', 'Home']);

  await addView(page, 'Board');
  await page.getByRole('region', { name: 'Doing column' }).getByRole('button', { name: 'New' }).click();
  const cards = ['Buy milk', 'Call Anna today', 'Rent'];
  await typeNames(cards);
  await expect.poll(valuesOf(cards, 'status')).toEqual(['doing', 'doing', 'doing']);
  await page.getByRole('region', { name: 'Open column' }).getByRole('button', { name: 'New' }).click();
  await typeNames(['Last card']);
  const lastCard = page.getByRole('article', { name: 'Last card' });
  await expect(lastCard).toBeInViewport({ ratio: 1 });
  // The form for the next name is higher than the button.
  await page.keyboard.press('Enter');
  await expect(lastCard).toBeInViewport({ ratio: 1 });

  await addView(page, 'List');
  await page.getByRole('region', { name: 'Database' }).getByRole('button', { name: 'Add a page' }).click();
  const lines = ['Tea', 'Green soap', 'Salt'];
  await typeNames(lines);
  await expect.poll(valuesOf(lines, 'status')).toEqual(['open', 'open', 'open']);

  await addView(page, 'Calendar');
  await page.getByRole('button', { name: 'Agenda', exact: true }).click();
  // The same local day as the stored due date, now in the words of the button's label.
  const longDate = date.toLocaleDateString('en-US', { dateStyle: 'long' });
  await page.getByRole('button', { name: `New page on ${longDate}` }).click();
  const events = ['Lunch', 'Long walk', 'Dinner'];
  await typeNames(events);
  await expect(page.getByRole('button', { name: 'Dinner' })).toBeInViewport();
  await expect.poll(valuesOf(events, 'due')).toEqual([due, due, due]);
});

/**
 * For example, byGroup('status', 'note') groups by status and by note within it. The collapsed
 * keys of the table follow this nesting: "Open" is the outer group, "Open|Empty" the one inside it
 * for rows without a note.
 */
const byGroup = (...ids: string[]) => ({ groups: ids.map((id) => ({ id, property_id: id, direction: 'asc' })) });
/** Views in which a new row would be out of sight, or which name it beforehand. */
const HIDING_VIEWS = {
  table: { format: { collapsed_group_keys: ['Open', 'Open|Empty'] }, query: byGroup('status', 'note') },
  board: { format: { group_by_property: 'status', hidden_board_columns: ['open'] } },
  calendar: { format: { date_property: 'due', show_weekends: false } },
  timeline: { format: { timeline_group_by_property: 'status', collapsed_timeline_groups: ['Open'] } },
  list: { query: { filter: [{ id: 'f', property: 'title', condition: 'equals', value: 'Row 4' }] } },
  chart: {},
  map: {},
};

test('the name of a new page is typed at once in every layout, also where the view hides it or shows no pages', async ({
  page,
  person,
}) => {
  // Seven layouts are loaded in turn within one test, so it gets three times the usual time.
  test.slow();
  const { storedRows } = await openDatabase(page, person, { Tea: { status: 'open' } });
  const path = new URL(page.url()).pathname;
  // A Saturday.
  await page.clock.setFixedTime('2026-03-14T12:00:00Z');
  for (const [view_type, settings] of Object.entries(HIDING_VIEWS)) {
    // The settings come last, so they replace the empty format or query, and a layout without
    // settings keeps both empty.
    const view = { name: view_type, view_type, format: {}, query: {}, ...settings };
    const { id } = (await person.api<{ view: ViewRecord }>(`/database-views/${path.split('/').at(-1)}`, view)).view;
    // A window can be narrow and have a keyboard all the same.
    await page.setViewportSize({ width: view_type === 'chart' ? 600 : 1280, height: 800 });
    await page.goto(`${path}?view=${id}`);
    const newPage = page.getByRole('button', { name: 'New page', exact: true }).first();
    // The button must be ready before the connection is cut, because the view could not finish
    // loading without it.
    await expect(newPage).toBeEnabled();
    // While the server is away, no page opens, and the view itself takes the name.
    await page.context().setOffline(view_type === 'map');
    await newPage.click();
    await page.keyboard.type(`Milk for the ${view_type}`);
    const field = page.getByRole('textbox', { name: view_type === 'chart' ? 'Page title' : 'Name', exact: true });
    await expect(field.last()).toHaveValue(`Milk for the ${view_type}`);
    await expect(field.last()).toBeInViewport({ ratio: 1 });
    await page.keyboard.press('Enter');
    // The name typed into the map can only be stored once the server is reachable again, so the
    // connection returns before the wait for saving.
    await page.context().setOffline(false);
    await waitUntilSaved(page);
  }
  const names = ['Tea', ...Object.keys(HIDING_VIEWS).map((view_type) => `Milk for the ${view_type}`)];
  // They were all made at the same moment.
  await expect.poll(async () => [...(await storedRows()).keys()].sort()).toEqual(names.sort());
});

test('a name is typed to its end while the default template takes the new page elsewhere', async ({ page, person }) => {
  const due = { start: '2031-05-05' };
  const { storedRows, storedValue } = await openDatabase(page, person, { Rent: { status: 'done', due } });
  const rent = (await storedRows()).get('Rent');
  // The template is made from Rent, so a new page gets the status "done" and the due date in May
  // 2031, and leaves the place where its name is being typed.
  const template = await person.api<PageRecord>(`/v1/templates/${rent?.id}/create-template`, {});
  await person.api(`/v1/templates/${template.id}/set-default`, { databaseId: rent?.database_id });
  for (const layout of ['Board', 'Calendar']) {
    await addView(page, layout);
    // The wait is set up before the click, since an answer that comes quickly would otherwise be
    // missed.
    const answered = page.waitForResponse('**/v1/blocks');
    await page.getByRole('button', { name: 'New page', exact: true }).first().click();
    // Who thinks first types only once the template is there.
    if (layout === 'Board') await page.keyboard.type(layout);
    await answered;
    await page.waitForTimeout(300);
    // On the board the name is typed in two halves, around the moment the template arrives, and on
    // the calendar entirely after it. Either way one page must end up with the full name.
    await page.keyboard.type(layout === 'Board' ? ' and heating' : `${layout} and heating`);
    await page.keyboard.press('Enter');
    await expect.poll(() => storedValue(`${layout} and heating`, 'status')).toBe('done');
  }
  await expect(page.getByText('"Calendar and heating" is on May 5, 2031.')).toBeVisible();

  // A table moves it when nobody works there any more.
  const { view } = await person.api<{ view: { id: string } }>(`/database-views/${rent?.database_id}`, {
    name: 'Grouped',
    view_type: 'table',
    query: { groups: [{ property_id: 'status' }] },
    format: { collapsed_group_keys: ['Done'] },
  });
  await page.goto(`/files/editor/${rent?.database_id}?view=${view.id}`);
  await page.getByRole('button', { name: 'New page', exact: true }).first().click();
  await page.keyboard.type('Table');
  await page.keyboard.press('Enter');
  await expect.poll(() => storedValue('Table', 'status')).toBe('done');
  // The row belongs in the collapsed group Done but stays put while someone works in the table.
  // Moving the focus to the tab ends that work, and the message has to appear exactly once.
  await page.getByRole('tab', { name: 'Grouped' }).focus();
  await expect(page.getByText('"Table" was added, but a hidden part of this view holds it.')).toHaveCount(1);
});

test('the name of a card that is not added yet waits on its board, and no reload loses it', async ({
  page,
  person,
}) => {
  const { storedValue } = await openDatabase(page, person, { Tea: { status: 'open' } });
  await addView(page, 'Board');
  const name = page.getByRole('textbox', { name: 'Title of the new page in Open' });
  // With an empty text this only opens the field of a column again, which shows whether an earlier
  // draft is still there.
  const begin = async (column: string, text: string) => {
    await page
      .getByRole('region', { name: `${column} column` })
      .getByRole('button', { name: 'New' })
      .click();
    await page.keyboard.type(text);
  };
  await begin('Open', 'Buy');
  await begin('Done', 'Sell');
  await expect(name).toBeHidden();
  // Neither name has been entered with Enter, and the one in Open is no longer even visible.
  // Leaving would lose both, so the browser has to ask.
  expect(await asksBeforeLeaving(page)).toBe(true);
  await begin('Open', '');
  await page.getByRole('tab', { name: 'Table view' }).click();
  expect(await asksBeforeLeaving(page)).toBe(true);
  await page.getByRole('tab', { name: 'Board view' }).click();
  await expect(name).toHaveValue('Buy');
  // Asked for again, it has the focus, as often as that is.
  for (const word of [' green', ' soap']) {
    await page.getByRole('button', { name: 'Column actions for Open' }).click();
    await page.getByRole('menuitem', { name: /^New/ }).click();
    await expect(name).toBeFocused();
    // The caret may be anywhere after the focus returns. Moving it to the end makes the pieces add
    // up to "Buy green soap".
    await page.keyboard.press('End');
    await page.keyboard.type(word);
  }
  await page.keyboard.press('Enter');
  await expect.poll(() => storedValue('Buy green soap', 'status')).toBe('open');
  // "Sell" is still waiting in Done at this point. Escape gives it up, and with no draft left the
  // page can be closed without a question.
  await begin('Done', '');
  await page.keyboard.press('Escape');
  expect(await asksBeforeLeaving(page)).toBe(false);
});

test('a view that is opened by its link shows its tab', async ({ page, person }) => {
  const { id } = await createTable(person, 'Plants', 1);
  let last = '';
  for (const name of ['In the garden', 'On the balcony', 'In the kitchen', 'In the cellar', 'At the neighbours']) {
    const view = { name, view_type: 'list', format: {}, config: {} };
    // Overwritten on every pass, so after the loop it holds the id of the fifth view, the one
    // whose tab is furthest along the row.
    last = (await person.api<{ view: { id: string } }>(`/database-views/${id}`, view)).view.id;
  }
  await page.goto(`/files/editor/${id}?view=${last}`);
  await expect(page.getByRole('tab', { name: 'At the neighbours' })).toBeInViewport({ ratio: 1 });
});

test('a form adds a page, and a chart counts it and is exported', async ({ page, person }) => {
  const { storedValue, storedViews } = await openDatabase(page, person, {
    Write: { status: 'open' },
    Ship: { status: 'done' },
  });
  await addView(page, 'Form');
  const form = page.getByRole('form', { name: 'New page' });
  await form.getByLabel('Name *').fill('Celebrate');
  // Looking something up in another view loses nothing.
  await page.getByRole('tab').first().click();
  await expect(form).toBeHidden();
  await page.getByRole('tab', { name: 'Form view' }).click();
  await expect(form.getByLabel('Name *')).toHaveValue('Celebrate');
  // Every new page starts at the first status, and the form says so.
  await expect(form.getByRole('combobox', { name: 'Status' })).toHaveText('Open');
  await form.getByRole('combobox', { name: 'Status' }).click();
  await page.getByRole('option', { name: 'Done' }).click();
  await form.getByRole('button', { name: 'Submit' }).click();
  await expect(page.getByText('Page saved. You can submit another entry.')).toBeVisible();
  await expect(form.getByLabel('Name *')).toHaveValue('');
  await expect(form.getByLabel('Name *')).toBeFocused();
  await expect.poll(() => storedValue('Celebrate', 'status')).toBe('done');

  // The view is already open, so this click on its tab brings up its menu. The same holds for the
  // Chores tab in the next test.
  await page.getByRole('tab', { name: 'Form view' }).click();
  expect(await menuViolations(page)).toEqual([]);
  await page.getByRole('menuitem', { name: 'Edit view', description: 'Edit Form view' }).click();
  await page.getByLabel('Form access').selectOption('Closed');
  await page.keyboard.press('Escape');
  await expect(page.getByText('This form is closed')).toBeVisible();

  await addView(page, 'Chart');
  await expect(page.getByText('3 pages · Page count by Status')).toBeVisible();
  await page.getByRole('button', { name: 'Open drilldown for Done' }).click();
  // The titles of the rows follow each other without a space in the text of the region. Celebrate
  // is there because the form stored it as done.
  await expect(page.getByRole('region', { name: 'Done drilldown rows' })).toContainText('ShipCelebrate');
  await page.getByRole('button', { name: 'Hide Open group' }).click();
  // Not awaited here: the download begins with the click below, and waiting for it first would
  // block the test.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Export chart as SVG' }).click();
  await expect(page.getByText('Download started: chart.svg.')).toBeVisible();
  const svg = await readFile(await (await download).path(), 'utf8');
  expect(svg).toContain('>Done: 2<');
  // The group was hidden before the export, so the file may not mention it, not even in a legend.
  expect(svg).not.toContain('Open');
  expect((await storedViews()).at(-1)?.format.hidden_chart_groups).toEqual(['Open']);
});

test('views are copied, renamed, ordered and deleted, and lists are edited in place', async ({ page, person }) => {
  const { storedRows, storedValue, storedViews } = await openDatabase(page, person, { Write: {}, Test: {}, Ship: {} });
  const storedNames = async () => (await storedViews()).map(({ name }) => name);
  await page.getByRole('tab', { name: 'Table view' }).click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Duplicate Table as list view' }).click();
  await expect(page.getByLabel('Rename Table List view')).toBeFocused();
  await page.keyboard.type('Chores');
  await page.keyboard.press('Enter');
  const tab = page.getByRole('tab', { name: 'Chores view' });
  // After renaming, the focus is back on the tab, which the next keys rely on: Home goes to the
  // first tab and End to the last.
  await expect(tab).toBeFocused();
  await page.keyboard.press('Home');
  await expect(page.getByRole('tab', { name: 'Table view' })).toBeFocused();
  await page.keyboard.press('End');
  await expect(tab).toBeFocused();
  await tab.dragTo(page.getByRole('tab', { name: 'Table view' }));
  await expect.poll(storedNames).toEqual(['Chores', 'Table']);

  const line = (title: string) => page.getByRole('article', { name: title });
  await line('Test').getByRole('button', { name: 'Edit Note: Empty' }).click();
  await page.keyboard.type('twice');
  await page.keyboard.press('Enter');
  // A text property is stored as rich text, so its plain text is taken out before comparing.
  await expect.poll(async () => extractTextFromRichText(await storedValue('Test', 'note'))).toBe('twice');
  await carry(page, page.getByRole('button', { name: 'Reorder Write' }), () => pointOn(line('Ship')));
  await page.mouse.up();
  await expect.poll(async () => [...(await storedRows()).keys()]).toEqual(['Test', 'Ship', 'Write']);

  await page.getByRole('button', { name: 'More options' }).last().click();
  await page.getByRole('button', { name: 'Layout', exact: true }).click();
  await page.getByTitle('Gallery view').click();
  await expect(page.getByLabel('Card size')).toBeVisible();
  await page.keyboard.press('Escape');
  await page.getByText('Add a page').click();
  await page.keyboard.type('Rest');
  await page.keyboard.press('Enter');
  // Only the presence of the page is checked, since its place in the order is not the point here.
  await expect.poll(async () => [...(await storedRows()).keys()]).toContain('Rest');

  await tab.click();
  await page.getByRole('menuitem', { name: 'Delete Chores view' }).click();
  const question = page.getByRole('alertdialog', { name: 'Delete view' });
  await question.getByRole('button', { name: 'Cancel' }).click();
  // Cancelling has to return the focus to the tab from which the question was asked, and leave the
  // view stored.
  await expect(tab).toBeFocused();
  expect(await storedNames()).toContain('Chores');
  await tab.click();
  await page.getByRole('menuitem', { name: 'Delete Chores view' }).click();
  await question.getByRole('button', { name: 'Delete' }).click();
  // The focused tab is gone with its view, so both the selection and the focus pass to the one
  // that remains.
  await expect(page.getByRole('tab', { name: 'Table view', selected: true })).toBeFocused();
  expect(await storedNames()).toEqual(['Table']);
});
