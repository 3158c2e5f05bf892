/*
 * Checks when a failed creation keeps its id: on a prompt retry by the same account, but not a day
 * later or for another account.
 */
import { expect, it, vi } from 'vitest';
import { signInAs } from '../core/testing/signInAs';
import { createWithId } from './createWithId';

it('takes the same values for another attempt when no answer comes, and for another record later', async () => {
  vi.useFakeTimers();
  const ids: string[] = [];
  const create = async (id: string) => {
    ids.push(id);
    throw new TypeError('Failed to fetch');
  };
  const attemptAndWait = async (milliseconds: number) => {
    // The expectation is attached before the clock moves, so the rejection never goes unhandled.
    const failed = expect(createWithId('task', { text: 'Water the plants' }, create)).rejects.toThrow();
    await vi.advanceTimersByTimeAsync(milliseconds);
    await failed;
  };
  await attemptAndWait(60_000);
  await attemptAndWait(24 * 3_600_000);
  const [id] = ids;
  // Each attempt calls `create` twice, and the second starts a minute after the first, within the
  // ten minutes allowed.
  expect(ids).toEqual([id, id, id, id]);
  await attemptAndWait(60_000);
  expect(ids.at(-1)).not.toBe(id);
  vi.useRealTimers();
});

it('makes a record of its own for each account that gives the same values', async () => {
  const create = vi.fn(async (_id: string) => Promise.reject(new Error('Refused')));
  for (const account of ['ann', 'bob', 'ann']) {
    signInAs(account);
    await expect(createWithId('page', { template: 'planner' }, create)).rejects.toThrow();
  }
  signInAs();
  const [first, other, again] = create.mock.calls.flat();
  expect(again).toBe(first);
  expect(other).not.toBe(first);
});
