import { Random } from '../src/data/testing/random';
import { expect, test } from './fixtures';
import { randomDays } from './randomDay/days';
import { findHeldParts, findStrangeChanges, KEYS, layDesk, PLACES, readParts, rest } from './randomDay/hand';
import { choose } from './randomDay/steps';

/* A hand goes to any place of a page and presses any keys there. Nothing is stored but in what it was in. */

const PLACES_PER_DAY = 8;

for (const seed of randomDays(3)) {
  test(`no key changes anything but what the hand is in on random day ${seed}`, async ({ page, person }) => {
    test.slow();
    page.setDefaultTimeout(15_000);
    const random = new Random(seed);
    for (let count = 0; count < PLACES_PER_DAY; count += 1) {
      const desk = await layDesk(page, person, random);
      const [name, go] = choose(random, Object.entries(PLACES));
      await go(desk);
      await page.waitForTimeout(300);
      const before = await readParts(desk);
      const held = new Set<string>();
      const done = [`in ${name}:`];
      for (let presses = 1 + random.below(4); presses > 0; presses -= 1) {
        const key = choose(random, KEYS);
        const parts = await findHeldParts(desk, key);
        if (!parts) continue;
        for (const part of parts) held.add(part);
        done.push(key);
        await page.keyboard.press(key);
        await page.waitForTimeout(80);
      }
      await rest(desk);
      const strange = findStrangeChanges(before, await readParts(desk), [...held]);
      expect(strange, done.join(' ')).toEqual([]);
    }
  });
}
