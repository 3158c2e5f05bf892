/*
 * Tells by the answer which side ran: the local function adds "here" to its argument, the worker
 * answers "done".
 */
import { expect, test } from 'vitest';
import { runBounded } from './runBounded';
import type sample from './testing/sample.worker';

test('what is brief is done at once, and what would hold everybody up in a thread', async () => {
  const here = (behavior: Parameters<typeof sample>[0]) => `${behavior} here`;
  expect(await runBounded('ada', 'sample', here, 'answer')).toBe('answer here');
  const endless: typeof here = () => {
    for (;;);
  };
  expect(await runBounded('ada', 'sample', endless, 'answer')).toBe('done');
  // An ordinary error of the worker passes through unchanged.
  await expect(runBounded('ada', 'sample', endless, 'fail')).rejects.toThrow('No such page.');
});
