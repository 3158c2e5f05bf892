/*
 * Runs the problem log on a hand-set clock and checks exactly what reaches `error`.
 */
import { expect, test, vi } from 'vitest';
import { silentLog } from '../log';
import { createProblemLog } from './problemLog';

test('an outage is one line a minute, without the connection that its error carries', () => {
  const error = vi.fn();
  let time = 0;
  const report = createProblemLog({ ...silentLog, error }, () => new Date(time));
  // The loop sets the clock itself: 0 logs, 1000 and 59,000 are swallowed, 60,000 logs again
  // because the minute's end counts as over.
  for (time of [0, 1000, 59_000, 60_000]) report(Object.assign(new Error('refused'), { client: { user: 'owner' } }));
  expect(error.mock.calls).toEqual(Array(2).fill(['The database reports a problem: refused']));
});
