import { expect, it, vi } from 'vitest';
import { createWithId } from './createWithId';

it('takes the same values for another attempt soon after a failure, and for another record later', async () => {
  vi.useFakeTimers();
  const ids: string[] = [];
  const create = async (id: string) => {
    ids.push(id);
    throw new TypeError('Failed to fetch');
  };
  const attempt = () => expect(createWithId('task', { text: 'Water the plants' }, create)).rejects.toThrow();
  await attempt();
  vi.advanceTimersByTime(60_000);
  await attempt();
  expect(ids[1]).toBe(ids[0]);
  vi.advanceTimersByTime(24 * 3_600_000);
  await attempt();
  expect(ids[2]).not.toBe(ids[0]);
  vi.useRealTimers();
});
