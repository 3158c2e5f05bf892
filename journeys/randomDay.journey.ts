import { Random } from '../src/data/testing/random';
import { expect, signIn, test } from './fixtures';
import { randomDays } from './randomDay/days';
import { choose, type Day, STEPS } from './randomDay/steps';
import { Writer } from './randomDay/writer';
import { createPage, createTable, waitUntilSaved } from './testData';

/*
 * A day of ordinary use in random order. Two things must hold: the editor never goes away under the caret, and every
 * word that was typed is stored. RANDOM_DAYS=50 plays the seeds 1 to 50; RANDOM_DAYS=7-9 plays those three.
 */

const STEPS_PER_DAY = 8;

for (const seed of randomDays(2)) {
  test(`nothing typed is lost on random day ${seed}`, async ({ page, person, server, browser, baseURL }) => {
    test.slow();
    const random = new Random(seed);
    const second = await (await browser.newContext({ baseURL })).newPage();
    for (const window of [page, second]) window.setDefaultTimeout(15_000);
    await signIn(second, person);
    const day: Day = {
      person,
      server,
      writer: new Writer(page, random, 'mine'),
      other: new Writer(second, random, 'theirs'),
      sharedPageIds: [
        await createPage(person, 'Plans', ['Theirs', 'Mine']),
        await createPage(person, 'Notes', ['Theirs', 'Mine']),
      ],
      table: await createTable(person, 'Tasks', 205),
    };
    await page.clock.install();
    await page.reload();

    const steps = Object.entries(STEPS);
    for (let count = 0; count < STEPS_PER_DAY; count += 1) {
      const [name, step] = choose(random, steps);
      await test.step(name, () => step(day));
    }

    await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur());
    await waitUntilSaved(page);
    expect([...(await day.writer.findMissing(person)), ...(await day.other.findMissing(person))]).toEqual([]);
    await second.context().close();
  });
}
