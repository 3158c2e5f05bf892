import { Random } from '../src/data/testing/random';
import { signIn, test } from './fixtures';
import { randomDays } from './randomDay/days';
import { ShapedTable } from './randomDay/shapedTable';
import { SHAPING_STEPS } from './randomDay/shapingSteps';

/*
 * A database that is shaped and filled in random order, in two windows. A value that no step touched stays as it is,
 * what was typed stands in one row, and both windows agree. RANDOM_DAYS chooses the seeds.
 */

const STEPS_PER_DAY = 10;

for (const seed of randomDays(2)) {
  test(`no value changes that nobody touched on random day ${seed}`, async ({ page, person, browser, baseURL }) => {
    test.slow();
    const random = new Random(seed);
    const other = await (await browser.newContext({ baseURL })).newPage();
    for (const window of [page, other]) window.setDefaultTimeout(15_000);
    await signIn(other, person);
    const table = await ShapedTable.create(page, other, person, random);
    await table.check('the start');
    for (let count = 0; count < STEPS_PER_DAY; count += 1) {
      if (random.chance(0.5)) [table.page, table.other] = [table.other, table.page];
      const [name, step] = table.choose(Object.entries(SHAPING_STEPS));
      await test.step(name, async () => {
        await step(table);
        await table.check(name);
      });
    }
    await other.context().close();
  });
}
