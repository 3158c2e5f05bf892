/*
 * Holds the things a writer can do at random during a day, each with a weight. A step gets the
 * writer, the random source and the day's ids, goes to its place, often through openAny or
 * chooseLine, and then types through the writer, who notes each word in `typed`. When a page does
 * not open or a click finds nothing, the step mostly ends quietly, because a lost connection or a
 * sign-in can come at any moment. Those two are steps themselves, and their effect lasts into the
 * steps that follow.
 */
import type { Random } from '../../src/data/testing/random';
import type { Person } from '../fixtures';
import { cellOf } from '../testData';
import type { LateWriter } from './lateWriter';
import type { Place } from './typedWords';

export interface LateDay {
  address: string;
  person: Person;
  /** Each page with lines, by its name. */
  pages: Record<string, string>;
  /** A database that stands in the first page. */
  table: { id: string; rowIds: string[] };
}

/** Which of them has which name is not known before they are there. */
export const NEW_PAGES: Place = { id: 'new', field: 'titles', label: 'the name of a new page' };

type Step = (writer: LateWriter, random: Random, day: LateDay) => Promise<unknown>;

/**
 * Name and id of the page in the address, or null where that is another place, such as the
 * dashboard or the sign-in.
 */
const pageOf = ({ pages }: LateDay, writer: LateWriter) =>
  Object.entries(pages).find(([, id]) => id === writer.openId) ?? null;

/** Shows one of the pages: mostly the one that is open anyway. */
async function openAny(writer: LateWriter, random: Random, day: LateDay): Promise<Place | null> {
  const open = pageOf(day, writer);
  const names = Object.keys(day.pages);
  // The open page is kept with a chance of 0.7, and the draw among all names can hit it again:
  // with two pages that makes 0.85.
  const name = open && random.chance(0.7) ? open[0] : (random.pick(names) ?? '');
  const id = day.pages[name] ?? '';
  if (open?.[1] !== id && !(await writer.open(id, name))) return null;
  return { id, field: 'text', label: name };
}

/** Puts the caret into a line, and tells in which page. */
async function chooseLine(writer: LateWriter, random: Random, day: LateDay): Promise<Place | null> {
  const place = await openAny(writer, random, day);
  const count = await writer.lines.count();
  if (!place || count === 0) return null;
  const index = random.below(count);
  const label = `line ${index + 1} of ${place.label}`;
  // The place stays the page as a whole, with the line in the label alone, so a word still belongs
  // there after its line was broken or joined.
  return (await writer.click(writer.lines.nth(index))) ? { ...place, label } : null;
}

export const LATE_STEPS: Record<string, [weight: number, step: Step]> = {
  'a word in a line': [
    8,
    async (writer, random, day) => {
      const place = await chooseLine(writer, random, day);
      if (!place) return;
      // One or two words. readLines searches all lines on screen, where the default reader would
      // look at the focused field alone.
      for (let words = 1 + random.below(2); words > 0; words -= 1) await writer.type(place, random, writer.readLines);
    },
  ],

  'a word that is taken back': [
    1,
    async (writer, random, day) => {
      const place = await chooseLine(writer, random, day);
      if (!place) return;
      const word = await writer.type(place, random, writer.readLines);
      await writer.page.waitForTimeout(random.below(1500));
      // The sign-in may have taken the page's place.
      if (!(await writer.readLines()).includes(word)) return;
      writer.tell(`takes "${word}" back`);
      // One press for each character of the word and one for its space: "a12z" takes five. This
      // works at both edges, since the caret stands right behind what was typed.
      for (const _letter of ` ${word}`) await writer.page.keyboard.press('Backspace');
      writer.typed.remove(place, word);
      // Its first letters stay when the sign-in came before the last press.
      if (await writer.isSignedOut()) writer.typed.cut(place, word);
    },
  ],

  'a line that is broken': [
    4,
    async (writer, random, day) => {
      const place = await chooseLine(writer, random, day);
      if (!place) return;
      const words = random.below(3);
      writer.tell(`breaks ${place.label} before its last ${words} words`);
      await writer.page.keyboard.press('Control+End');
      // With two words, "a1z a2z a3z" is broken before "a2z"; with none, Enter opens an empty line
      // at the end.
      for (let count = 0; count < words; count += 1) await writer.page.keyboard.press('Control+ArrowLeft');
      await writer.page.keyboard.press('Enter');
      if (random.chance(0.5)) await writer.type({ ...place, label: 'the new line' }, random, writer.readLines);
    },
  ],

  'a line that is joined with the one above': [
    3,
    async (writer, random, day) => {
      const place = await chooseLine(writer, random, day);
      if (!place || place.label.startsWith('line 1 ')) return;
      writer.tell(`joins ${place.label} with the one above`);
      await writer.page.keyboard.press('Control+Home');
      await writer.page.keyboard.press('Backspace');
    },
  ],

  'a picture': [
    2,
    async (writer, random, day) => {
      const place = await chooseLine(writer, random, day);
      if (!place) return;
      writer.tell(`pastes a picture into ${place.label}`);
      // The paste event is built in the page with a picture of its own, so the system's clipboard
      // is not needed. It must be cancelable for an editor to take it over.
      await writer.page.evaluate(async () => {
        const canvas = new OffscreenCanvas(40, 10);
        canvas.getContext('2d')?.fillRect(0, 0, 40, 10);
        const clipboardData = new DataTransfer();
        clipboardData.items.add(new File([await canvas.convertToBlob()], 'paste.png', { type: 'image/png' }));
        const paste = new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData });
        // The sign-in may have taken the page's place.
        document.querySelector('[data-slate-editor]')?.dispatchEvent(paste);
      });
    },
  ],

  'another page': [3, openAny],

  'a page that is left for a moment': [
    3,
    async (writer, random, day) => {
      const open = pageOf(day, writer);
      if (!open) return;
      writer.tell(`leaves ${open[0]}`);
      await writer.goTo(random.chance(0.5) ? '/dashboard' : '/trash');
      await writer.page.waitForTimeout(random.below(800));
      await writer.open(open[1], open[0]);
    },
  ],

  "a page's name": [
    2,
    async (writer, random, day) => {
      const place = await openAny(writer, random, day);
      if (!place || !(await writer.click(writer.page.getByLabel('Page title')))) return;
      await writer.type({ ...place, field: 'title', label: `the name of ${place.label}` }, random);
    },
  ],

  'a new page': [
    2,
    async (writer, random) => {
      const add = writer.page
        .getByRole('complementary', { name: 'Sidebar' })
        .getByRole('button', { name: 'Add a page' });
      // The second press does not wait for the page that the first one adds, and the word then
      // goes to whatever has the focus.
      const presses = random.chance(0.3) ? 2 : 1;
      writer.tell(`adds a page with ${presses} presses`);
      for (let count = 0; count < presses; count += 1) if (!(await writer.click(add))) return;
      await writer.type(NEW_PAGES, random);
    },
  ],

  'a value of a page': [
    2,
    async (writer, random, day) => {
      // The day needs a page with the name Notes for this step.
      const id = day.pages.Notes ?? '';
      if (writer.openId !== id && !(await writer.open(id, 'Notes'))) return;
      const { page } = writer;
      // The property goes by the writer's letter, so windows with different letters do not write
      // to the same value.
      const value = page.getByRole('button', { name: new RegExp(`^Edit Place ${writer.letter} property`) });
      if (!(await value.isVisible())) {
        if (!(await writer.click(page.locator('.page-menu-bar').getByRole('button', { name: 'More options' })))) return;
        if (!(await writer.click(page.getByRole('menuitem', { name: 'Show properties', exact: true })))) return;
      }
      if (!(await writer.click(value))) return;
      await writer.type({ id, field: `place_${writer.letter}`, label: 'a value of Notes' }, random);
      await page.keyboard.press('Tab');
    },
  ],

  "a database's name": [
    2,
    async (writer, random, day) => {
      // The first entry of `pages` has to be the page that holds the database, so the order in
      // which the pages were put in matters.
      const [name, id] = Object.entries(day.pages)[0] ?? ['', ''];
      if (writer.openId !== id && !(await writer.open(id, name))) return;
      if (!(await writer.click(writer.page.getByRole('button', { name: /^Edit database name/ })))) return;
      const place = { id: day.table.id, field: 'title', label: 'the name of the database' };
      await writer.type(place, random);
      await writer.page.keyboard.press('Enter');
    },
  ],

  'a cell': [
    5,
    async (writer, random, day) => {
      const [name, id] = Object.entries(day.pages)[0] ?? ['', ''];
      if (writer.openId !== id && !(await writer.open(id, name))) return;
      const index = random.below(day.table.rowIds.length);
      const rowId = day.table.rowIds[index] ?? '';
      if (!(await writer.click(cellOf(writer.page, rowId, 'note').getByRole('textbox')))) return;
      await writer.type({ id: rowId, field: 'note', label: `the note of row ${index + 1}` }, random);
      // In three of ten cases the cell keeps the focus, so the next step can begin while it is
      // still being edited.
      if (random.chance(0.7)) await writer.page.keyboard.press(random.chance(0.5) ? 'Enter' : 'Tab');
    },
  ],

  'a connection that goes or comes back': [
    4,
    async (writer, random) => {
      if (writer.line.state === 'down') return writer.connect();
      // Some browsers notice that they are offline; on some lines just nothing arrives.
      const isNoticed = random.chance(0.5);
      writer.tell(isNoticed ? 'is offline' : 'gets no answers');
      // The line goes down in both cases, and setOffline decides only whether the browser knows of
      // it. connect takes back both.
      writer.line.become('down');
      await writer.page.context().setOffline(isNoticed);
    },
  ],

  'a session that ends': [
    1,
    async (writer, _random, { address, person }) => {
      writer.tell('is signed out everywhere');
      // The request is sent from outside the window, so it goes through even while the window's
      // line is down. Its scope spares the session of this token and ends the person's others.
      const headers = { Authorization: `Bearer ${person.accessToken}` };
      await fetch(`${address}/auth/v1/logout?scope=others`, { method: 'POST', headers });
    },
  ],
};
