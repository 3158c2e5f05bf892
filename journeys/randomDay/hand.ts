/*
 * Lays out a page of lines with a table in it, puts the focus into one of many places there, and
 * works out what a key press may change. Each helper takes the same desk, so places, keys and rows
 * share one page and one random source. findHeldParts goes by the focus, so it has to be asked
 * before the key is pressed. readParts gives the stored state before and after, and
 * findStrangeChanges reports the differences outside the held parts. rest belongs before a
 * reading, or a change that is not stored yet would be missed.
 */
import type { Locator, Page } from '@playwright/test';
import type { Random } from '../../src/data/testing/random';
import { asRecord } from '../../src/shared/json';
import { mergePageChildrenIntoContent } from '../../src/shared/pageRecords';
import type { PageRecord } from '../../src/shared/records';
import type { Person } from '../fixtures';
import { asksBeforeLeaving, cellOf, createPage, createTable, storedRows } from '../testData';
import { choose } from './steps';

/* Where a hand can be, what it does there, and what may change by that. */

const DRAWING =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const LINES = ['Plan for the week', 'Ask for a sample', 'Call the office'];

export interface Desk {
  page: Page;
  person: Person;
  random: Random;
  pageId: string;
  table: { id: string; rowIds: readonly string[] };
}

/** Opens a page with lines, a task, a picture, and a table among them, where a word was just written. */
export async function layDesk(page: Page, person: Person, random: Random): Promise<Desk> {
  // The page comes first because the table needs its id as parent, and the content last because
  // its database block needs the table's id.
  const pageId = await createPage(person, 'Office', []);
  const table = await createTable(person, 'Stock', 3, { parent_id: pageId });
  const text = (words: string, type = 'paragraph') => ({ type, children: [{ text: words }] });
  const blocks = [
    { type: 'image', url: DRAWING, children: [{ text: '' }] },
    text(LINES[0] ?? ''),
    text('Order paper', 'to_do'),
    { type: 'database', id: table.id, children: [{ text: '' }] },
    text(LINES[1] ?? ''),
    text(LINES[2] ?? ''),
  ];
  // The spread comes after the random id, so the database block keeps the table's id while the
  // other blocks get a new one. findHeldParts counts on that when it turns the block's id into the
  // part for the database's name.
  const content = JSON.stringify(blocks.map((block) => ({ id: crypto.randomUUID(), ...block })));
  await person.api(`/v1/pages/${pageId}`, { content }, 'PUT');
  await page.goto(`/files/editor/${pageId}`);
  await page.locator('tr[data-row-id]').first().waitFor();
  await page.getByText(LINES[1] ?? '', { exact: true }).click();
  await page.keyboard.press('End');
  await page.keyboard.type(' today');
  const desk = { page, person, random, pageId, table };
  // The word must be stored before the parts are first read, or it would show up later as a change
  // made by a key.
  await rest(desk);
  return desk;
}

/** All that is stored, by part: a block of the page, a value of a row, a name. */
export async function readParts({ person, pageId, table }: Desk): Promise<Map<string, string>> {
  const loaded = await person.api<PageRecord>(`/v1/pages/${pageId}?include=children`);
  const { content, title } = mergePageChildrenIntoContent(loaded, loaded.children);
  const blocks: Record<string, unknown>[] = JSON.parse(content || '[]');
  const parts = new Map([['title', title]]);
  for (const { id, type, children, checked, url } of blocks) {
    // Blocks are kept by id, so their order is not compared. Undefined becomes null within the
    // array, thus a missing `checked` differs from false. What is inside a database block is left
    // out, as its rows are parts of their own.
    parts.set(`block ${id}`, JSON.stringify([type, type === 'database' ? null : children, checked, url]));
  }
  for (const { id, properties } of await storedRows(person, table.id)) {
    // A row without any value still has a part, so its coming or going is seen.
    parts.set(`row ${id}`, 'is there');
    for (const [property, value] of Object.entries(asRecord(properties))) {
      if (property !== 'metadata') parts.set(`row ${id} ${property}`, JSON.stringify(value));
    }
  }
  for (const other of await person.api<PageRecord[]>('/v1/pages')) {
    if (other.id !== pageId) parts.set(`page ${other.id}`, other.title ?? '');
  }
  return parts;
}

/** The parts that changed and were not held, each with what it was and is. */
export function findStrangeChanges(before: Map<string, string>, after: Map<string, string>, held: readonly string[]) {
  // The first two words name the thing itself: "row 7 note" asks for "row 7". A first value in a
  // row that was there before is therefore not new.
  const isNew = (part: string) => !before.has(part.split(' ').slice(0, 2).join(' '));
  // Held entries are beginnings, so "block" covers each block and "block 5" that one. An entry
  // such as "new row" begins no part; it matches by kind, and holds for all values of a row that
  // was not there before.
  const isHeld = (part: string) =>
    held.some((start) => part.startsWith(start) || (start === `new ${part.split(' ')[0]}` && isNew(part)));
  // The keys of both maps are joined, so parts that vanished or appeared count too; the missing
  // side reads "undefined" in the message.
  return [...new Set([...before.keys(), ...after.keys()])]
    .filter((part) => before.get(part) !== after.get(part) && !isHeld(part))
    .map((part) => `${part}: ${before.get(part)} became ${after.get(part)}`);
}

/**
 * What the next key may change, as beginnings of parts; null for a button, which does what it says. `isTextPlace` says whose the
 * keys are while nothing has the focus.
 */
export const findHeldParts = ({ page }: Desk, key: string, isTextPlace: boolean): Promise<string[] | null> =>
  page.evaluate(
    ([pressed, isTextPlace]) => {
      // This function runs in the browser and sees nothing of the module around it, so the key and
      // `isTextPlace` are handed over as arguments.
      const focused = document.activeElement;
      const isButton = focused?.matches('button, a, [role="button"], [role="tab"], [role="option"]') ?? false;
      const within = (selector: string) => focused?.closest<HTMLElement>(selector);
      const row = within('[data-row-id]')?.dataset.rowId;
      const property = within('[data-property-id]')?.dataset.propertyId;
      const isPressed = ['Enter', 'Space'].includes(pressed);
      // A name opens its row.
      if (row && property)
        return isPressed && focused?.matches('.title-cell-name, button') ? null : [`row ${row} ${property}`, 'new row'];
      if (focused?.matches('[data-adds-row]')) return ['new row'];
      const list = document.querySelector('.block-editor-container');
      const isFree = focused === document.body || focused?.matches('main');
      const lines = document.getSelection()?.toString().includes('\n') ?? false;
      // Where nothing else has the keys, "select all" is for the text.
      const isOnPage = isFree ? isTextPlace || lines || pressed === 'Control+a' : list?.contains(focused);
      // The table lies inside the list of blocks, so it has to be ruled out before the focus
      // counts as being in the text. In this branch a title or the database's name may change, and
      // the empty list means that nothing may.
      if (within('[aria-label="Database"]') || !isOnPage) {
        if (isPressed && isButton) return null;
        if (focused?.matches('[aria-label="Page title"]')) return ['title'];
        const database = within('[data-block-type="database"]')?.dataset.blockId;
        return focused?.matches('[aria-label="Database name"]') ? [`page ${database}`] : [];
      }
      const isText = focused?.matches('[data-rich-text-display]');
      // A line on display can match the button selector as well, but Enter there is for the text.
      if (isPressed && isButton && !isText) return null;
      const isControl = focused?.matches('button, input');
      // A focused checkbox or button takes the key itself, so highlighted lines beside it do not
      // put every block at stake.
      const hasHighlight = lines && !isControl;
      const isSelecting = document.querySelector('.block-selection-toolbar') !== null;
      // These bare beginnings hold all blocks, rows and other pages, since a selection or an undo
      // can reach the table too. The title stays out, and Control+c and Control+b alone do not
      // lead here.
      if (hasHighlight || isSelecting || /Control\+[axzyv]/.test(pressed)) return ['block', 'new block', 'row', 'page'];
      const blocks = [...(list?.querySelectorAll<HTMLElement>('.block-container') ?? [])];
      const at = blocks.findIndex((block) => block.contains(focused));
      // Backspace and Delete can join a line with its neighbour, so one block on either side is
      // held: index 2 gives blocks 1 to 3, index 0 gives 0 and 1. With the focus in no block, none
      // of the old ones is held.
      const around = at < 0 ? [] : blocks.slice(Math.max(0, at - 1), at + 2);
      return [
        'new block',
        ...around
          .filter((block) => block.dataset.blockType !== 'database')
          .map((block) => `block ${block.dataset.blockId}`),
      ];
    },
    [key, isTextPlace] as const,
  );

const button = (place: Page | Locator, name: string | RegExp) => place.getByRole('button', { name }).first();
const database = (page: Page) => page.getByRole('region', { name: 'Database' });
/**
 * The desk is laid with four texts, the task among them, so the index goes from 0 to 3.
 */
const line = ({ page, random }: Desk) =>
  page.locator('[data-rich-text-display], .rich-text-editor').nth(random.below(4));
const value = ({ page, random, table }: Desk, property: string) => cellOf(page, choose(random, table.rowIds), property);

/**
 * Drags the mouse from the first text to the last, at half the height of each. If either one has
 * no box, it returns and nothing is highlighted.
 */
async function selectLines({ page }: Desk): Promise<void> {
  const texts = page.locator('.block-editor-container [data-rich-text-display], .rich-text-editor');
  const [from, to] = [await texts.first().boundingBox(), await texts.last().boundingBox()];
  if (!from || !to) return;
  await page.mouse.move(from.x + 20, from.y + from.height / 2);
  await page.mouse.down();
  await page.mouse.move(to.x + 20, to.y + to.height / 2, { steps: 5 });
  await page.mouse.up();
}

type Places = Record<string, (desk: Desk) => Promise<unknown>>;

/** How one gets to a place in the text. Nothing is stored by that. */
export const TEXT_PLACES: Places = {
  'a line': (desk) => line(desk).click(),
  'lines that are highlighted': selectLines,
  'a task beside highlighted lines': async (desk) => {
    await selectLines(desk);
    await desk.page.locator('[data-block-type="to_do"] input').first().focus();
  },
  'selected blocks': async ({ page, ...desk }) => {
    const box = await line({ page, ...desk }).boundingBox();
    if (!box) return;
    // Starting 60 pixels to the right of the line keeps the drag out of the text, so that blocks
    // are selected and not words.
    await page.mouse.move(box.x + box.width + 60, box.y);
    await page.mouse.down();
    await page.mouse.move(box.x + box.width + 60, box.y + 40, { steps: 4 });
    await page.mouse.up();
  },
  'a line that was left with Escape': async (desk) => {
    await line(desk).click();
    await desk.page.keyboard.press('Escape');
  },
  'the picture': ({ page }) => page.locator('[data-block-type="image"] img').first().click(),
  'free room beside the text': ({ page }) => page.mouse.click(1270, 400),
};

/** And how to one beside it. */
export const OTHER_PLACES: Places = {
  'a text in the table': (desk) => value(desk, 'note').getByRole('textbox').click(),
  'a number in the table': (desk) => value(desk, 'amount').locator('[role="button"], input').first().click(),
  'a number that was left with Escape': async (desk) => {
    await value(desk, 'amount').locator('[role="button"], input').first().click();
    await desk.page.keyboard.press('Escape');
  },
  'a date in the table': (desk) => value(desk, 'due').getByRole('button').first().focus(),
  'the name of a row': (desk) => value(desk, 'title').locator('.title-cell-name').focus(),
  'the checkbox of a row': async (desk) => {
    await value(desk, 'title').hover();
    await desk.page.locator('tr[data-row-id] input[type="checkbox"]').first().check();
  },
  'the name of the table': async ({ page }) => {
    await button(page, /^Edit database name/).click();
  },
  'the name of the table, left with Enter': async ({ page }) => {
    await button(page, /^Edit database name/).click();
    await page.keyboard.press('Enter');
  },
  'the search of the table': ({ page }) => button(database(page), 'Search database').click(),
  'a menu of the table, just closed': async ({ page, random }) => {
    await button(database(page), choose(random, [/^Sort/, /^Filter/, 'More options'])).click();
    // Gives the menu time to open, so that Escape meets it.
    await page.waitForTimeout(300);
    await page.keyboard.press('Escape');
  },
  'free room in the table': async ({ page }) => {
    const box = await database(page).boundingBox();
    if (box) await page.mouse.click(box.x + box.width - 4, box.y + 12);
  },
  'the title': ({ page }) => page.getByLabel('Page title').first().click(),
  'the search of the workspace': ({ page }) => page.getByRole('searchbox', { name: 'Universal search' }).click(),
  'the dialog for a quick task': async ({ page }) => {
    await button(page, 'Quick Task').click();
    await page.getByLabel('Task description').waitFor();
  },
  'that dialog, just closed': async ({ page }) => {
    await button(page, 'Quick Task').click();
    // An Escape before the field is there could come too early and leave the dialog open.
    await page.getByLabel('Task description').waitFor();
    await page.keyboard.press('Escape');
  },
};

/** What hands do by reflex. */
export const KEYS = [
  ...['x', 'F', '7', 'Space', 'Enter', 'Backspace', 'Delete', 'Tab', 'Shift+Tab', 'Escape', 'Control+x', 'Control+v'],
  ...[
    'Control+z Control+z',
    'Control+y',
    'Control+a x',
    'Control+a Backspace',
    'Control+a Enter',
    'Control+a Control+x',
  ],
  ...['Enter x', 'Tab x', 'ArrowDown x', 'ArrowUp Backspace', 'Escape Backspace', 'Escape x', 'Shift+ArrowDown x'],
  ...['Control+c Control+v', 'Home Backspace', 'End Delete', 'Control+b', 'Shift+Tab Space'],
];

/** Leaves what has the focus, and waits until that is stored. What was typed for a new task is never stored here. */
export async function rest({ page }: Desk): Promise<void> {
  await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
  // A save may start a little after the focus is gone, so the first question waits for it.
  await page.waitForTimeout(250);
  // Asks up to 15 times with 200 ms between, so for about 3 seconds, and then goes on without an
  // error. The bound matters for the text of a new task, for which the wait would otherwise not
  // end.
  for (let turn = 0; turn < 15 && (await asksBeforeLeaving(page)); turn += 1) await page.waitForTimeout(200);
}

/** Whether nothing lies over the page, and its table shows its rows. */
export const isDeskFree = async ({ page, pageId, table }: Desk): Promise<boolean> =>
  page.url().endsWith(pageId) &&
  (await page.locator('[role="dialog"], [role="menu"]').count()) === 0 &&
  (await page.locator(`[data-row-id="${table.rowIds[0]}"]`).count()) > 0 &&
  (await page.getByRole('button', { name: 'Search database' }).count()) > 0;
