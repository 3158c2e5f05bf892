/*
 * Tests the order in which ConcurrencyLimit starts work: between accounts by the time they used
 * lately, within an account by rank, and within the limits for both. The order is recorded as the
 * work starts.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { ConcurrencyLimit } from './waiting';

/** Runs work of these accounts that takes a moment each, all asked for at once, and tells whose came when. */
async function play(limit: ConcurrencyLimit, accounts: string, ranks?: number[]): Promise<string> {
  let order = '';
  const work = [...accounts].map((account, index) =>
    limit.run(
      async () => {
        order += account;
        // Keeps the thread busy for a millisecond, so that the account has measurable time counted
        // against it.
        for (const start = performance.now(); performance.now() < start + 1; );
        await nextTurn();
      },
      account,
      ranks && (() => ranks[index] ?? 0),
    ),
  );
  await Promise.all(work);
  return order;
}

test('accounts take turns, however much one of them has asked for before', async () => {
  expect(await play(new ConcurrencyLimit({ all: 1 }), 'aaaaaaaabc')).toMatch(/^a[bca]{3}.*a$/);
  const order = await play(new ConcurrencyLimit({ all: 1 }), 'aaaaaaaabc');
  expect([order.indexOf('b') < 4, order.indexOf('c') < 4]).toEqual([true, true]);
});

test('an account never gets every place, and its lowest rank comes first', async () => {
  // The third place stays closed to a third 'a', so b starts before it.
  expect(await play(new ConcurrencyLimit({ all: 3, ofAccount: 2 }), 'aaaab')).toMatch(/^aab/);
  const limit = new ConcurrencyLimit({ ofAccount: 1 });
  const order: string[] = [];
  const ask = (name: string, rank: number) =>
    limit.run(
      async () => void order.push(name),
      'a',
      () => rank,
    );
  // The first finds a free place, so its rank 9 does not matter. The other three are picked by
  // rank, before a fourth pick would take the oldest.
  await Promise.all([ask('first', 9), ask('last', 3), ask('second', 1), ask('third', 2)]);
  expect(order).toEqual(['first', 'second', 'third', 'last']);
});
