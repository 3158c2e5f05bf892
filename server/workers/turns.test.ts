import { expect, test } from 'vitest';
import { Turns, WorkLimitError } from './turns';

function keepBusy(milliseconds: number): void {
  for (const end = performance.now() + milliseconds; performance.now() < end; );
}

test('many requests of one account take turns with the one of another, and the event loop turns in between', async () => {
  const events: string[] = [];
  const request = (userId: string) =>
    Turns.run(userId, (turns) =>
      turns.map([1, 2], () => (item) => {
        events.push(userId);
        setImmediate(() => events.push('turn'));
        keepBusy(6);
        return item * 2;
      }),
    );
  const results = await Promise.all([request('eve'), request('eve'), request('eve'), request('ada')]);
  expect(results).toEqual(Array(4).fill([2, 4]));
  expect([events[1], events[3], events[5]]).toEqual(['turn', 'turn', 'turn']);
  // Who has used a moment less comes next, which may be the same one again.
  expect(events.slice(0, 12).filter((userId) => userId === 'ada')).toHaveLength(2);
});

test('an item that is held up once is done again from a fresh start; one that never ends fails the request', async () => {
  const run = (stuckStarts: number) => {
    let starts = 0;
    return Turns.run('eve', (turns) =>
      turns.map(['a', 'b', 'c'], () => {
        starts += 1;
        return (item) => {
          if (item === 'b' && starts <= stuckStarts) keepBusy(Number.POSITIVE_INFINITY);
          return item;
        };
      }),
    );
  };
  expect(await run(1)).toEqual(['a', 'b', 'c']);
  await expect(run(Number.POSITIVE_INFINITY)).rejects.toThrow(WorkLimitError);
});

test('the running requests of an account share one limit on their results', async () => {
  const large = [{ value: 'x'.repeat(140_000_000) }];
  const hold = (userId: string) => Turns.run(userId, async (turns) => turns.hold(large).length);
  await Turns.run('eve', async (turns) => {
    turns.hold(large);
    await expect(hold('eve')).rejects.toThrow('too much memory');
    expect(await hold('ada')).toBe(1);
  });
  expect(await hold('eve')).toBe(1);
});
