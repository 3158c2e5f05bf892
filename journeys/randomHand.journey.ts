import { Random } from '../src/data/testing/random';
import { expect, test } from './fixtures';
import { randomDays } from './randomDay/days';
import {
  findHeldParts,
  findStrangeChanges,
  isDeskFree,
  KEYS,
  layDesk,
  OTHER_PLACES,
  readParts,
  rest,
  TEXT_PLACES,
} from './randomDay/hand';
import { choose } from './randomDay/steps';

/* A hand goes to any place of a page and presses any keys there. Nothing is stored but in what it was in. */

const PLACES_PER_DAY = 12;

for (const seed of randomDays(3)) {
  test(`no key changes anything but what the hand is in on random day ${seed}`, async ({ page, person }) => {
    test.slow();
    page.setDefaultTimeout(15_000);
    const random = new Random(seed);
    let desk = await layDesk(page, person, random);
    let done: string[] = [];
    for (let count = 0; count < PLACES_PER_DAY; count += 1) {
      const isTextPlace = random.chance(0.3);
      const [name, go] = choose(random, Object.entries(isTextPlace ? TEXT_PLACES : OTHER_PLACES));
      await go(desk);
      await page.waitForTimeout(200);
      const before = await readParts(desk);
      const held = new Set<string>();
      done.push(`in ${name}:`);
      for (const key of `${choose(random, KEYS)} ${choose(random, KEYS)}`.split(' ')) {
        const parts = await findHeldParts(desk, key, isTextPlace);
        if (!parts) continue;
        for (const part of parts) held.add(part);
        done.push(key);
        await page.keyboard.press(key);
        await page.waitForTimeout(60);
      }
      await rest(desk);
      expect(findStrangeChanges(before, await readParts(desk), [...held]), done.join(' ')).toEqual([]);
      // What was changed in the text or opened may be in the way of the next place.
      if (held.has('new block') || !(await isDeskFree(desk))) {
        desk = await layDesk(page, person, random);
        done = [];
      }
    }
  });
}
