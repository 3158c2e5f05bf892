/*
 * Tests how Share divides a place between accounts: how much each can take, whose droppable parts
 * give way, who waits and what wakes them, and how noted sizes count. Most tests use a place of
 * 100 bytes with share 1, where an account may hold as much as it leaves free.
 */
import { expect, test, vi } from 'vitest';
import { Share } from './held';

const memory = () => new Share({ free: (held) => 100 - held, share: 1 });

test('however many take all that they can, there is room for the next', () => {
  const held = memory();
  const taken = ['eve', 'mal', 'joe', 'ada'].map((account) => {
    let bytes = 0;
    while (held.hold(account, 1)) bytes += 1;
    return bytes;
  });
  // Eve stops at 50, with 50 left. Of these mal gets 25, joe 12 of the remaining 25, and ada 6 of
  // the remaining 13.
  expect(taken).toEqual([50, 25, 12, 6]);
});

test('an account takes the place of what is not needed: its own when it holds most, else that of whoever does', () => {
  const held = memory();
  const dropped: string[] = [];
  const cache = (account: string, name: string, bytes: number) =>
    held.hold(account, bytes, () => dropped.push(name) > 0) !== null;
  expect([cache('eve', 'e1', 20), cache('eve', 'e2', 20), cache('ada', 'a1', 10), cache('eve', 'e3', 20)]).toEqual([
    true,
    true,
    true,
    true,
  ]);
  expect(dropped).toEqual(['e1']);
  // Ben's 40 need 40 left free. Eve holds 40 and ada 10, so eve's parts go first: without e2 only
  // 30 would be left, without e3 it is 50, and a1 stays.
  expect([cache('ben', 'b1', 40), dropped]).toEqual([true, ['e1', 'e2', 'e3']]);
  expect([cache('ben', 'b2', 51), dropped.length], 'what can never fit takes no place').toEqual([false, 3]);
});

test('what can wait leaves room for what cannot, and is told when something was given back', async () => {
  const held = memory();
  const little = held.hold('joe', 5);
  const first = await held.holdSoon('eve', 1000);
  // Whoever waits must leave three times its size free: at most 100 / 4 = 25, of which 0.8 is
  // asked for.
  expect(first.bytes).toBe(20);
  const soon = vi.fn();
  // Ada's 20 need 60 left free, but 55 would be. With ben's 20 held as well, it takes both
  // releases to get there.
  const waiting = held.holdSoon('ada', 20).then(soon);
  await Promise.resolve();
  expect(soon).not.toHaveBeenCalled();
  expect(held.hold('ben', 20), 'who cannot wait').not.toBeNull();
  first.release();
  little?.release();
  await waiting;
});

test('whoever waits for room gets that of a cache as soon as nobody uses it', async () => {
  const held = memory();
  let isUsed = true;
  const cache = held.hold('ada', 50, () => !isUsed);
  const soon = vi.fn();
  const waiting = held.holdSoon('ben', 20).then(soon);
  await Promise.resolve();
  expect(soon).not.toHaveBeenCalled();
  isUsed = false;
  // The changed flag wakes nobody by itself; this call makes ben try again, and now the drop
  // succeeds.
  cache?.offer();
  await waiting;
});

test('who has stored much stops earlier on a disk that fills up, while others still save', () => {
  let free = 1000;
  const disk = new Share({ free: () => free, share: 4, enough: 100 });
  disk.note(new Map([['eve', 2000]]));
  // Leaving 100 of 1000 free allows 900, more than the share, (4 * 1000 - 2000) / 5 = 400.
  expect([disk.hasRoom('eve', 900), disk.hasRoom('eve', 901)], 'nobody needs more than enough').toEqual([true, false]);
  free = 90;
  // Below 100 only the share counts: ada gets 4 * 90 / 5 = 72, while eve is far beyond hers.
  expect([disk.hasRoom('eve', 1), disk.hasRoom('ada', 70)]).toEqual([false, true]);
  disk.note(new Map());
  expect(disk.hasRoom('eve', 1)).toBe(true);
});
