/*
 * Runs `Turns` against the real clock with busy loops as work, and reads fairness, restarts and
 * waits for memory off the recorded events. The figures lean on the limits in `turns.ts`, such as
 * 5 ms for a turn and four stops in a row.
 */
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
        // Longer than the 5 ms of a turn, so each item ends its turn and a request needs two.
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
          // The first stop comes after `a` got through, so it does not count, and the next start
          // resumes at `b`. If that never ends, four more stops without progress fail the request.
          if (item === 'b' && starts <= stuckStarts) keepBusy(Number.POSITIVE_INFINITY);
          return item;
        };
      }),
    );
  };
  expect(await run(1)).toEqual(['a', 'b', 'c']);
  await expect(run(Number.POSITIVE_INFINITY)).rejects.toThrow(WorkLimitError);
});

test('requests that have no room in memory beside others of their account wait for them, and hold nothing meanwhile', async () => {
  const events: string[] = [];
  const request = (userId: string, name: string, megabytes: number) =>
    Turns.run(userId, async (turns) => {
      for (let held = 0; held < megabytes; held += 20) {
        // Held in steps with a turn between them, so the requests of one account grow side by side
        // and crowd each other.
        turns.hold(name, 20_000_000);
        await turns.map([name], () => () => keepBusy(1));
      }
      events.push(name);
    });
  const own = ['one', 'two', 'three', 'four'].map((name) => request('eve', name, 140));
  await Promise.all([...own, request('ada', 'other', 40)]);
  expect(events[0]).toBe('other');
  expect(events.toSorted()).toEqual(['four', 'one', 'other', 'three', 'two']);
  const little = request('eve', 'little', 20);
  // Fails although `little` is running: waiting for that would not make enough room.
  await expect(request('eve', 'large', 400)).rejects.toThrow('not enough memory free');
  await little;
});
