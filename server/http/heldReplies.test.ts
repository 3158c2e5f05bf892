import { expect, test } from 'vitest';
import { HeldReplies } from './heldReplies';

test('unread replies go to the disk when memory is full, and those who leave the most unread make room for others', () => {
  const held = new HeldReplies({ memory: 10, disk: 60 }, { memory: 15, disk: 100 });
  const cutOff: string[] = [];
  const hold = (account: string, length: number) => held.hold(account, length, () => cutOff.push(account));
  const first = hold('eve', 10);
  expect([first?.place, hold('ada', 10)?.place, hold('eve', 60)?.place, hold('eve', 1)]).toEqual([
    'memory',
    'disk',
    'disk',
    null,
  ]);
  first?.release();
  expect(hold('ada', 10)?.place).toBe('memory');
  expect([hold('ada', 40)?.place, cutOff]).toEqual(['disk', ['eve']]);
  expect([hold('ben', 50)?.place, cutOff]).toEqual(['disk', ['eve']]);
  expect([hold('ben', 5)?.place, cutOff]).toEqual(['memory', ['eve']]);
});
