/*
 * Checks where unread replies are kept, when one is refused and whose is cut off, with limits for
 * each account first and for all together second.
 */
import { expect, test, vi } from 'vitest';
import { HeldReplies } from './heldReplies';

test('unread replies go to the disk when memory is full, and those who leave the most unread make room for others', () => {
  const held = new HeldReplies({ memory: 10, disk: 60 }, { memory: 15, disk: 100 }, () => true);
  const cutOff: string[] = [];
  const hold = (account: string, length: number) => held.hold(account, length, () => cutOff.push(account));
  const first = hold('eve', 10);
  // Ada's 10 would make 20 in memory, over the 15 for all, so they go to the disk. Eve's last byte
  // exceeds both of her own limits.
  expect([first?.place, hold('ada', 10)?.place, hold('eve', 60)?.place, hold('eve', 1)]).toEqual([
    'memory',
    'disk',
    'disk',
    null,
  ]);
  first?.release();
  expect(hold('ada', 10)?.place).toBe('memory');
  // The disk would hold 110 of 100, so Eve's 60 go.
  expect([hold('ada', 40)?.place, cutOff]).toEqual(['disk', ['eve']]);
  expect([hold('ben', 50)?.place, cutOff]).toEqual(['disk', ['eve']]);
  expect([hold('ben', 5)?.place, cutOff]).toEqual(['memory', ['eve']]);
  expect(held.hold('zoe', 1, () => {}, true)?.place, 'It was written there already').toBe('disk');
});

test("nobody's reply is cut off for one that the disk has no room for", () => {
  let free = 100;
  const held = new HeldReplies({ memory: 0, disk: 60 }, { memory: 0, disk: 100 }, (length) => length <= free);
  const cutOff = vi.fn();
  expect(held.hold('eve', 60, cutOff)?.place).toBe('disk');
  free = 40;
  // Cutting Eve off would satisfy the limit of 100, but 50 do not fit into the 40 that are free.
  expect([held.hold('ada', 50, cutOff), cutOff.mock.calls]).toEqual([null, []]);
  free = 50;
  expect([held.hold('ada', 50, cutOff)?.place, cutOff.mock.calls.length]).toEqual(['disk', 1]);
});
