/*
 * Builds one page whose lines, cells and name are wrapped as `Value`s, which are overwritten on a
 * screen but read from the server. Random devices overwrite them with rising numbers, and `made`
 * keeps the corrections in order, so the last one of a value or of a device can be looked up. Then
 * the devices come back one after the other, and each value is compared with what is stored and
 * with the notice on the phone.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from '@playwright/test';
import { Random } from '../src/data/testing/random';
import { expect, type Person, signIn, test } from './fixtures';
import { BadLine } from './randomDay/badLine';
import { randomDays } from './randomDay/days';
import { readStored } from './randomDay/typedWords';
import { cellOf, createPage, createTable, storedRows, waitUntilSaved } from './testData';

/*
 * A phone without a connection and a laptop correct the same values and lines. In the end the last correction of each
 * stands, or its device says that it was not kept; so does the phone of its own ones. RANDOM_DAYS chooses the seeds.
 */

const CORRECTIONS = 10;
/** Edits that are older than this have waited. */
const WAIT_MS = 5500;

interface Value {
  label: string;
  /** Types a text in the place of all that it says. */
  correct(page: Page, text: string): Promise<void>;
  read(): Promise<string>;
}

async function createValues(person: Person): Promise<{ pageId: string; values: Value[] }> {
  const pageId = await createPage(person, 'Plan', ['one', 'two', 'three']);
  const { id, rowIds } = await createTable(person, 'Stock', 2, { parent_id: pageId });
  const line = (index: number): Value => ({
    label: `line ${index + 1}`,
    async correct(page, text) {
      await page.locator('[data-rich-text-display], [data-slate-editor]').nth(index).click();
      await page.keyboard.press('End');
      // Selects from the end of the line back to its start, so typing replaces it. No Enter
      // follows, as a new line would shift the index by which `read` finds its line.
      await page.keyboard.press('Shift+Home');
      await page.keyboard.type(text);
    },
    read: async () => (await readStored(person, pageId)).text?.split('\n')[index] ?? '',
  });
  const cell = (row: number, column: string): Value => ({
    label: `${column} of row ${row + 1}`,
    async correct(page, text) {
      const field = cellOf(page, rowIds[row], column);
      await field.click();
      // Without the focus in the field, Control+a and the number would go to whatever else had it.
      await expect(field.locator('input, textarea')).toBeFocused();
      await page.keyboard.press('Control+a');
      await page.keyboard.type(text);
      await page.keyboard.press('Enter');
    },
    async read() {
      const stored = (await storedRows(person, id)).find((one) => one.id === rowIds[row]);
      // Makes a stored number comparable with the typed text; a missing row or value reads as
      // empty.
      return String(stored?.properties[column] ?? '');
    },
  });
  const title: Value = {
    label: 'the name',
    correct: (page, text) => page.getByLabel('Page title').fill(text),
    read: async () => (await readStored(person, pageId)).title ?? '',
  };
  // Ten corrections on six values mean that at least one value is corrected more than once.
  return { pageId, values: [line(0), line(1), cell(0, 'amount'), cell(1, 'amount'), cell(0, 'note'), title] };
}

for (const seed of randomDays(1)) {
  test(`no correction is undone unseen on random day ${seed}`, async ({ server, browser }) => {
    test.slow();
    const random = new Random(seed);
    const person = await server.signUp('corrections');
    const { pageId, values } = await createValues(person);
    const diary: string[] = [];
    const open = async (name: string) => {
      const line = await BadLine.open(server.address, `${seed} ${name}`, (event) => diary.push(`  (${name}) ${event}`));
      const page = await (await browser.newContext({ baseURL: line.address })).newPage();
      await signIn(page, person);
      await page.goto(`/files/editor/${pageId}`);
      await page.locator('tr[data-row-id]').first().waitFor({ timeout: 60_000 });
      return { name, line, page };
    };
    const [phone, laptop] = await Promise.all([open('phone'), open('laptop')]);
    phone.line.become('down');
    // Half the time the browser knows that it is offline; otherwise it believes it is online while
    // its line is down.
    await phone.page.context().setOffline(random.chance(0.5));
    if (random.chance(0.5)) laptop.line.become('bad');

    const made: { device: typeof phone; value: Value; text: string }[] = [];
    for (let count = 0; count < CORRECTIONS; count += 1) {
      const [device, value] = [random.pick([phone, laptop]) ?? phone, random.pick(values)];
      if (!value) continue;
      // Any value can hold a number.
      const text = String(1001 + count);
      await value.correct(device.page, text);
      diary.push(`${device.name} corrects ${value.label} to ${text}`);
      // The texts run from 1001 to 1010, all of four digits, so none is part of another and
      // `includes` cannot mix them up.
      made.push({ device, value, text });
      await sleep(random.below(1500));
    }
    await sleep(WAIT_MS);
    // The laptop has saved everything before the phone's line returns, so waiting corrections of
    // the phone may arrive after newer ones of the laptop.
    for (const { line, page } of [laptop, phone]) {
      line.become('good');
      await page.context().setOffline(false);
      await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
      await waitUntilSaved(page);
    }

    const notice = phone.page.locator('.notification').filter({ hasText: 'Later changes were kept' });
    // Counting does not wait, whereas `innerText` would time out if there is no notice.
    const told = (await notice.count()) > 0 ? await notice.innerText() : '';
    const problems: string[] = [];
    for (const value of values) {
      const corrections = made.filter((correction) => correction.value === value);
      const stored = await value.read();
      // Say the phone typed 1002 and the laptop 1005 later: 1005 must be stored, and 1002 must be
      // stored or named in the notice. If both are the same correction, the set keeps one, and a
      // value that nobody corrected gives none.
      const last = [corrections.at(-1), corrections.findLast(({ device }) => device === phone)];
      for (const { device, text } of new Set(last.flatMap((correction) => correction ?? []))) {
        const isTold = device === phone && told.includes(`: ${text}`);
        diary.push(
          `${value.label} says ${stored}; ${text} of the ${device.name} ${isTold ? 'was told' : 'was not told'}`,
        );
        if (!stored.includes(text) && !isTold) problems.push(`${value.label} says ${stored}, and ${text} is gone`);
      }
    }
    for (const { page, line } of [phone, laptop]) {
      await page.context().close();
      line.close();
    }
    if (process.env.RANDOM_DAYS) console.log(`day ${seed}: ${told.match(/: \d+/g)?.length ?? 0} not kept and told`);
    expect(problems, `What happened:\n${diary.join('\n')}`).toEqual([]);
  });
}
