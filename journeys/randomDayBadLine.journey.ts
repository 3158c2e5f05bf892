/*
 * Plays random days for two windows that each reach the server through a line of their own, and
 * judges both the server and the screens against one shared `TypedWords`. `prepare` registers the
 * words that stand there from the start, and the writers made by `openWindows` get the same
 * object. Judging starts only after both writers have run `saveAll`. Problems are gathered as
 * text, so that a failure shows them together with the diary of both windows.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { Browser } from '@playwright/test';
import { Random } from '../src/data/testing/random';
import type { PageRecord } from '../src/shared/records';
import { extractTitle, isUntitledTitle } from '../src/shared/titles';
import { expect, type Server, signIn, test } from './fixtures';
import { BadLine } from './randomDay/badLine';
import { randomDays } from './randomDay/days';
import { LATE_STEPS, type LateDay, NEW_PAGES } from './randomDay/lateSteps';
import { LateWriter } from './randomDay/lateWriter';
import { type Place, readStored, TypedWords } from './randomDay/typedWords';
import { cellOf, createPage, createTable, storedRows } from './testData';

/*
 * A day on which two windows write in the same pages over bad lines. In the end every word stands once, where it was
 * typed, on both screens and on the server. RANDOM_DAYS=200 plays the seeds 1 to 200; RANDOM_DAYS=7-9 plays those three.
 */

const STEPS_PER_DAY = 24;
/**
 * A step stands in the list as often as its weight says, so with weights 3 and 1 the first is
 * picked three times as often.
 */
const STEPS = Object.entries(LATE_STEPS).flatMap(([name, [weight, step]]) =>
  Array.from({ length: weight }, () => ({ name, step })),
);

type Tell = (who: string) => (event: string) => void;

async function prepare(server: Server, typed: TypedWords): Promise<LateDay> {
  const person = await server.signUp('late');
  const properties = {
    _properties: { place_a: { name: 'Place a', type: 'text' }, place_b: { name: 'Place b', type: 'text' } },
  };
  // No word is used twice across the pages and the table, so one that turns up in a wrong place is
  // noticed there as a stranger.
  const pages = {
    Plans: await createPage(person, 's1z', ['s2z s3z', 's4z s5z', 's6z s7z']),
    Notes: await createPage(person, 's11z', ['s12z s13z', 's14z s15z', 's16z s17z'], { properties }),
  };
  const table = await createTable(person, 's21z', 3, { parent_id: pages.Plans });
  for (const [label, id] of Object.entries(pages)) {
    const { text = '', title = '' } = await readStored(person, id);
    typed.begin({ id, field: 'text', label }, text);
    typed.begin({ id, field: 'title', label: `the name of ${label}` }, title);
  }
  typed.begin({ id: table.id, field: 'title', label: 'the name of the database' }, 's21z');
  return { address: server.address, person, pages, table };
}

async function openWindows(
  { address, person, pages }: LateDay,
  seed: number,
  browser: Browser,
  typed: TypedWords,
  tell: Tell,
) {
  const open = async (letter: string, edge: 'End' | 'Home') => {
    // Each window gets a browser context, a line and a line seed of its own, such as `7 a` and `7
    // b` on day 7. The line's address is the base URL, so relative addresses go through it.
    const line = await BadLine.open(address, `${seed} ${letter}`, tell(`  (${letter})`));
    const page = await (await browser.newContext({ baseURL: line.address })).newPage();
    page.setDefaultTimeout(15_000);
    await signIn(page, person);
    await page.goto(`/files/editor/${pages.Plans}`);
    await page.locator('tr[data-row-id]').first().waitFor({ timeout: 60_000 });
    return new LateWriter(page, line, person, letter, edge, typed, tell(letter));
  };
  return Promise.all([open('a', 'End'), open('b', 'Home')]);
}

/** What is wrong on the server, by place. */
async function checkServer({ person }: LateDay, typed: TypedWords): Promise<string[]> {
  const home = (await person.api<PageRecord[]>('/v1/pages')).find(({ title }) => title === 'TalvoDocs');
  const names = home ? (await storedRows(person, home.id)).map(extractTitle) : [];
  const read = async ({ id, field }: Place) =>
    id === NEW_PAGES.id
      ? names.filter((name) => !isUntitledTitle(name)).join('\n')
      : ((await readStored(person, id))[field] ?? '');
  const found = typed.places.map(async (place) => typed.judge(place, await read(place)));
  return (await Promise.all(found)).flat().map((problem) => `on the server, ${problem}`);
}

/** What is wrong on a screen, once it had time to show everything. */
async function checkScreen(writer: LateWriter, { pages, table }: LateDay, typed: TypedWords): Promise<string[]> {
  const { page } = writer;
  const problems: string[] = [];
  for (const [label, id] of Object.entries(pages)) {
    await writer.open(id, label);
    const judge = async () => [
      ...typed.judge({ id, field: 'title', label }, await page.getByLabel('Page title').inputValue()),
      ...typed.judge({ id, field: 'text', label }, await writer.readLines()),
      ...(id === pages.Plans ? await judgeNotes() : []),
    ];
    const judgeNotes = async () => {
      const notes = typed.places.filter((place) => table.rowIds.includes(place.id));
      const texts = notes.map((place) => cellOf(page, place.id, 'note').getByRole('textbox').textContent());
      return (await Promise.all(texts)).flatMap((text, index) => typed.judge(notes[index] ?? NEW_PAGES, text ?? ''));
    };
    // Reported if no look gets as far as judging. After that, `found` holds the result of the
    // latest judgement.
    let found = [`${label} is not shown`];
    const look = async () => {
      // A window that had nothing to save may notice only now that its session has ended.
      if (await writer.signInIfAsked()) await writer.open(id, label);
      found = await judge();
      expect(found).toEqual([]);
    };
    // A failed look is tried again for up to 30 seconds, as changes from the other window may
    // still be arriving. Catching the failure lets the remaining pages be judged too.
    await expect(look)
      .toPass({ timeout: 30_000 })
      .catch(() => problems.push(...found.map((problem) => `on screen ${writer.letter}, ${problem}`)));
  }
  return problems;
}

// Together, these two take every kind of step.
for (const seed of randomDays(2, 34)) {
  test(`every word stays where it was typed on the bad line of day ${seed}`, async ({ server, browser }) => {
    test.slow();
    const start = Date.now();
    const diary: string[] = [];
    const tell: Tell = (who) => (event) => {
      diary.push(`${((Date.now() - start) / 1000).toFixed(1).padStart(5)} ${who} ${event}`);
    };
    const typed = new TypedWords();
    const day = await prepare(server, typed);
    const writers = await openWindows(day, seed, browser, typed, tell);
    const problems: string[] = [];
    try {
      // The lines turn bad only after both windows have signed in and shown the table.
      for (const { line } of writers) line.become('bad');
      // At count 3, day 7 draws from seed 7003, and with 24 steps no day reaches the seeds of the
      // next.
      for (let count = 0; count < STEPS_PER_DAY; count += 1) {
        // Each step has chances of its own, which do not depend on how the ones before went.
        const random = new Random(seed * 1000 + count);
        const writer = random.pick(writers);
        await writer?.signInIfAsked();
        if (writer) await random.pick(STEPS)?.step(writer, random, day);
        await sleep(random.below(400));
      }
      for (const { line, page } of writers) {
        // Both lines are good before either window saves, and both have saved before anything is
        // judged. A word still on its way would otherwise count as lost.
        line.become('good');
        await page.context().setOffline(false);
      }
      for (const writer of writers) await writer.saveAll();
      problems.push(...(await checkServer(day, typed)));
      for (const writer of writers) problems.push(...(await checkScreen(writer, day, typed)));
    } catch (error) {
      // A step that fails becomes one more problem, so the windows and lines are still closed and
      // the diary is still shown.
      problems.push(String(error));
    }
    for (const { page, line } of writers) {
      await page.context().close();
      line.close();
    }
    expect(problems, `What happened:\n${diary.join('\n')}`).toEqual([]);
  });
}
