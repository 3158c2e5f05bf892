/*
 * Drives one or two browser windows through named pieces of a writing day, and leaves it to the
 * `Writer` to remember what must be stored. A step brings the caret somewhere, often through
 * `openTable`, `beginTyping` or `writeInNewPage`, and types words under the id of the page or row
 * that they belong to. That id has to be right, since `findMissing` looks for the words in that
 * record. Random choices come from the window's own `Random`, so an added or dropped draw shifts
 * the ones after it.
 */
import type { Locator, Page } from '@playwright/test';
import type { Random } from '../../src/data/testing/random';
import { expect, type Person, type Server } from '../fixtures';
import { cellOf, waitUntilSaved } from '../testData';
import type { Writer } from './writer';

export function choose<Item>(random: Random, items: readonly Item[]): Item {
  const item = random.pick(items);
  if (item === undefined) throw new Error('There is nothing to choose from.');
  return item;
}

export interface Day {
  writer: Writer;
  /** Writes in a second window. */
  other: Writer;
  person: Person;
  server: Server;
  /** Pages whose first line belongs to the second window. */
  sharedPageIds: readonly string[];
  /** More rows than two requests bring. The first row belongs to the second window. */
  table: { id: string; rowIds: readonly string[] };
}

const sidebar = (page: Page) => page.getByRole('complementary', { name: 'Sidebar' });
const lines = (place: Page | Locator) => place.locator('[data-rich-text-display], [data-slate-editor]');

/** Goes to an address without loading the app anew, as a link inside it does. */
async function goTo(page: Page, path: string): Promise<void> {
  await page.evaluate((address) => {
    history.pushState(null, '', address);
    // `pushState` fires no event of its own, so without this one the address would change while
    // the app's router heard nothing of it.
    window.dispatchEvent(new PopStateEvent('popstate'));
  }, path);
}

async function openPage(page: Page, pageId: string): Promise<void> {
  const link = sidebar(page).locator(`a[href$="${pageId}"]`).first();
  // Leaving for the dashboard first makes the old title go away. Otherwise the last check could be
  // met by the page that was open before.
  await goTo(page, '/dashboard');
  await expect(page.getByLabel('Page title')).toHaveCount(0);
  // `isVisible` answers at once and does not wait. A page without a visible link in the sidebar is
  // opened by its address.
  if (await link.isVisible()) await link.click();
  else await goTo(page, `/files/editor/${pageId}`);
  await expect(page.getByLabel('Page title')).toBeVisible();
}

async function writeInNewPage({ writer }: Day, create: (page: Page) => Promise<void>): Promise<void> {
  const { page } = writer;
  // Must be read before `create`. Coming from the dashboard it is `dashboard`, coming from another
  // page it is that page's id, so the check below cannot pass on the old address.
  const before = writer.openId;
  await create(page);
  await expect(page).toHaveURL((url) => url.pathname.includes('/editor/') && !url.pathname.endsWith(before));
  await expect(page.getByLabel('Page title')).toHaveValue('');
  await expect(page.getByLabel('Page title')).toBeFocused();
  // The focus is already in the empty title, so this word becomes the name. The next two go into
  // the text after Enter, and `openId` now gives the new page.
  await writer.typeWord(writer.openId);
  await page.keyboard.press('Enter');
  await expect(page.locator('[data-slate-editor]')).toBeFocused();
  await writer.typeWord(writer.openId, () => writer.pause());
  await writer.typeWord(writer.openId);
}

/** A row on screen that this window may write in. */
async function openTable({ writer: { page, random }, table }: Day): Promise<string> {
  if (!page.url().includes(table.id) || (await page.getByRole('dialog').count()) > 0) await openPage(page, table.id);
  const rows = page.locator(`tr[data-row-id]:not([data-row-id="${table.rowIds[0]}"])`);
  await expect(rows.first()).toBeVisible();
  // `evaluateAll` does not wait, so a row has to be visible before. Only the first five ids can be
  // chosen, which brings the steps back to the same rows.
  const ids = await rows.evaluateAll((found) => found.map((row) => row.getAttribute('data-row-id') ?? ''));
  return choose(random, ids.slice(0, 5));
}

/** Puts the caret into a page's text or a cell, and gives the id of the page or row. */
async function beginTyping(day: Day): Promise<string> {
  const { writer } = day;
  const { page, random } = writer;
  if (random.chance(0.5)) {
    const rowId = await openTable(day);
    await writer.clickInto(cellOf(page, rowId, 'note').getByRole('textbox'));
    return rowId;
  }
  // Pages in which this window has typed before. No step adds to `rowIds`, so a row made by 'a new
  // row' stays in the list and is opened as a page.
  const ownIds = [...writer.expected.keys()].filter((id) => !day.table.rowIds.includes(id));
  const pageId = choose(random, [...day.sharedPageIds, ...ownIds]);
  await openPage(page, pageId);
  await writer.clickInto(lines(page).last());
  if (random.chance(0.5)) await page.keyboard.press('Enter');
  return pageId;
}

/** Ends an edit in one of the ways in which people do. */
async function leave({ writer: { page, random } }: Day): Promise<void> {
  await choose(random, [
    () => page.keyboard.press('Enter'),
    () => page.getByLabel('Page title').last().click(),
    () => goTo(page, '/dashboard'),
    () => sidebar(page).locator('a[href*="/editor/"]').first().click(),
  ])();
}

export const STEPS: Record<string, (day: Day) => Promise<void>> = {
  'a new page from the dashboard': async (day) => {
    await goTo(day.writer.page, '/dashboard');
    await expect(day.writer.page.getByLabel('Page title')).toHaveCount(0);
    await writeInNewPage(day, (page) =>
      page.getByRole('main').getByRole('button', { name: 'New page', exact: true }).click(),
    );
  },

  'a new page beside Private': (day) =>
    writeInNewPage(day, (page) => sidebar(page).getByRole('button', { name: 'Add a page' }).click()),

  'a new subpage': (day) =>
    writeInNewPage(day, async (page) => {
      const row = sidebar(page).locator('a[href*="/editor/"]:not([title="Tasks"], [title="TalvoDocs"])').last();
      await row.hover();
      await row.locator('..').getByRole('button', { name: 'Add sub-page' }).click();
    }),

  'typing in a page or a cell': async (day) => {
    await day.writer.typeWord(await beginTyping(day));
    await leave(day);
  },

  'a new row': async (day) => {
    const { page, random } = day.writer;
    await openTable(day);
    const buttons = page.getByRole('main').getByRole('button', { name: 'New page', exact: true });
    await choose(random, [buttons.first(), buttons.last()]).click();
    const name = page.getByRole('textbox', { name: 'Name', exact: true });
    await expect(name).toBeFocused();
    // The id is known only once the row exists, so the row is found by the name field that it
    // contains.
    const rowId = (await page.locator('tr[data-row-id]').filter({ has: name }).getAttribute('data-row-id')) ?? '';
    await day.writer.typeWord(rowId, () => day.writer.pause());
    if (random.chance(0.5)) {
      await page.keyboard.press('Tab');
      // Wherever Tab has put the caret within the row, the same id holds, as words are remembered
      // by row and not by column.
      await day.writer.typeWord(rowId);
    }
    await leave(day);
  },

  'a day, then a text cell': async (day) => {
    const { writer } = day;
    const { page, random } = writer;
    const rowId = await openTable(day);
    if (writer.expected.get(rowId)?.includes('"start":')) return;
    await cellOf(page, rowId, 'due').getByRole('button').first().click();
    await page
      .getByRole('dialog', { name: 'Date editor' })
      .locator('[data-day]')
      .nth(8 + random.below(14))
      .click();
    // `findMissing` searches the stored record as JSON, so this key shows that a day was stored
    // without saying which one.
    writer.expect(rowId, '"start":');
    await writer.clickInto(cellOf(page, rowId, 'note').getByRole('textbox'));
    await writer.typeWord(rowId);
    await leave(day);
  },

  'a row beside its table, then as a page': async (day) => {
    const { writer } = day;
    const { page, random } = writer;
    const rowId = await openTable(day);
    await cellOf(page, rowId, 'title').locator('.title-cell-name').click();
    const peek = page.getByRole('dialog', { name: 'Database row side peek' });
    const toggle = peek.getByRole('button', { name: /^Properties/ });
    // Clicked only when folded, as a click on open properties would fold them and hide the note.
    if ((await toggle.getAttribute('aria-expanded')) === 'false') await toggle.click();
    await writer.clickInto(peek.getByRole('textbox', { name: /^Note/ }));
    await writer.typeWord(rowId);
    if (random.chance(0.5)) {
      await peek.getByRole('button', { name: 'Open as full page', description: 'Open row as full page' }).click();
      await expect(peek).toBeHidden();
    }
    await writer.clickInto(lines(page).last());
    await writer.typeWord(rowId);
    await leave(day);
  },

  'a second window writes meanwhile': async (day) => {
    const { writer, other, table } = day;
    const recordId = await beginTyping(day);
    // Everything in this callback happens while the first window's word is half typed: with prefix
    // `a` and count 5, ` a5` stands there, and `end` follows only after the other window has
    // saved.
    await writer.typeWord(recordId, async () => {
      const isTable = writer.openId === table.id;
      const theirId = day.sharedPageIds.find((id) => id === recordId) ?? day.sharedPageIds[0] ?? '';
      await openPage(other.page, isTable ? table.id : theirId);
      const cell = cellOf(other.page, table.rowIds[0], 'note').getByRole('textbox');
      await other.clickInto(isTable ? cell : lines(other.page).first());
      // The empty callback keeps `typeWord` from drawing a random pause, which it may do when it
      // gets none.
      await other.typeWord(isTable ? (table.rowIds[0] ?? '') : theirId, async () => {});
      await other.page.getByLabel('Page title').click();
      await waitUntilSaved(other.page);
      // A new page makes every window reload its page list.
      await day.person.api('/v1/pages', { title: 'From elsewhere', type: 'page' });
    });
    await leave(day);
  },

  offline: async (day) => {
    const { writer } = day;
    const recordId = await beginTyping(day);
    // The connection goes in the middle of the word, so its beginning is typed online and its
    // `end` offline.
    await writer.typeWord(recordId, () => writer.page.context().setOffline(true));
    await writer.page.getByLabel('Page title').first().click();
    await writer.pause();
    await writer.page.context().setOffline(false);
  },

  'a server restart': async (day) => {
    const { writer } = day;
    const recordId = await beginTyping(day);
    await day.server.restart(async () => {
      await writer.typeWord(recordId);
      await writer.page.getByLabel('Page title').first().click();
      await writer.pause();
    });
  },

  'a reload once all is saved': async ({ writer: { page } }) => {
    // Taking the focus away ends an edit that is still open, without clicking on anything.
    await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
    await waitUntilSaved(page);
    await page.reload();
    await expect(sidebar(page)).toBeVisible();
  },
};
