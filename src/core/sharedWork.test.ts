/*
 * Tests two ways for several callers to share asynchronous work: singleFlight, which shares it
 * while it runs, and createSharedRequest, which also keeps the result for a lifetime. Where the
 * order of replies matters, pendingWork leaves each promise open until the test resolves it.
 */
import { expect, it, vi } from 'vitest';
import { singleFlight } from '../shared/singleFlight';
import { createSharedRequest } from './sharedRequest';
import { signInAs } from './testing/signInAs';

/** Work whose results the test hands out. */
function pendingWork() {
  const finish: ((result: string) => void)[] = [];
  const work = vi.fn((_key: string) => new Promise<string>((resolve) => finish.push(resolve)));
  return { work, finish };
}

it('work runs once at a time for each key and anew after it ended', async () => {
  const { work, finish } = pendingWork();
  const load = singleFlight(work, (key) => key);
  const answers = [load('a'), load('a'), load('b')];
  finish[0]?.('A');
  finish[1]?.('B');
  expect(await Promise.all(answers)).toEqual(['A', 'A', 'B']);
  await load.settled();
  void load('a');
  expect(work.mock.calls).toEqual([['a'], ['b'], ['a']]);
});

it('server data is shared while fresh, and a late reply never replaces newer data', async () => {
  // Only Date is faked: promises settle as usual, while the test moves the expiry by hand.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { work, finish } = pendingWork();
  const pages = createSharedRequest({ load: work, lifetime: 1000 });
  const [first, second] = [pages.get('a'), pages.get('a')];
  pages.set('edited', 'a');
  finish[0]?.('old');
  // Those who asked before the edit still get the reply to their own request, but it must not
  // replace 'edited' in the cache.
  expect(await Promise.all([first, second])).toEqual(['old', 'old']);
  expect(await pages.get('a')).toBe('edited');
  vi.setSystemTime(Date.now() + 1001);
  expect(pages.peek('a')).toBeUndefined();

  const late = pages.get('a');
  // Signing in while the request is in flight clears the cache, and the reply must not fill it
  // again.
  signInAs();
  finish[1]?.('of the previous user');
  await late;
  expect(pages.peek('a')).toBeUndefined();
  vi.useRealTimers();
});

it('a request that failed is asked again', async () => {
  const load = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValue('page');
  const pages = createSharedRequest({ load, lifetime: 1000 });
  await expect(pages.get()).rejects.toThrow('offline');
  expect(await pages.get()).toBe('page');
});
