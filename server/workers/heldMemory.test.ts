/*
 * Gives each test a new budget of 100 bytes, with 60 for an account and 10 guaranteed, and reads
 * its state from what is granted, refused or dropped.
 */
import { expect, test, vi } from 'vitest';
import { MemoryBudget } from './heldMemory';

const budget = () => new MemoryBudget({ all: 100, ofAccount: 60, always: 10 });

test('an account takes the place of its own caches first, then that of whoever holds the most', () => {
  const memory = budget();
  const dropped: string[] = [];
  const cache = (account: string, name: string, bytes: number) =>
    memory.hold(account, bytes, () => dropped.push(name) > 0) !== null;
  // The fourth would bring eve to 90 of 60, so e1, the oldest of that account, goes.
  expect([cache('eve', 'e1', 30), cache('eve', 'e2', 30), cache('ada', 'a1', 20), cache('eve', 'e3', 30)]).toEqual([
    true,
    true,
    true,
    true,
  ]);
  expect(dropped).toEqual(['e1']);
  // 80 + 40 passes 100, and eve holds the most.
  expect([cache('ben', 'b1', 40), dropped]).toEqual([true, ['e1', 'e2']]);
  // 61 exceeds an account's limit, which is checked before anything is dropped.
  expect([cache('ben', 'b2', 61), dropped.length]).toEqual([false, 2]);
});

test('what is in use stays, and leaves every account a little', async () => {
  const memory = budget();
  const held = [memory.hold('eve', 60, () => false), memory.hold('mal', 40)];
  expect(held).not.toContain(null);
  expect([memory.hold('ada', 11), memory.hold('eve', 1)]).toEqual([null, null]);
  // The total passes 100, but ada may still reach 10.
  const little = memory.hold('ada', 9);
  expect([little?.grow(1), little?.grow(1)]).toEqual([true, false]);

  const soon = vi.fn();
  const waiting = memory.holdSoon('ada', 30).then(soon);
  await Promise.resolve();
  expect(soon).not.toHaveBeenCalled();
  held[0]?.release();
  await waiting;
  // Ada's 40 and mal's 40 leave only 20.
  expect(memory.hold('eve', 30)).toBeNull();
});

test('whoever waits for room gets that of a cache as soon as nobody uses it', async () => {
  const memory = budget();
  let isUsed = true;
  const cache = memory.hold('ada', 50, () => !isUsed);
  const soon = vi.fn();
  const waiting = memory.holdSoon('ada', 30).then(soon);
  await Promise.resolve();
  expect(soon).not.toHaveBeenCalled();
  isUsed = false;
  // No bytes are returned here, so this call has to wake the waiter.
  cache?.offer();
  await waiting;
});
