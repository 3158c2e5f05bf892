// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from 'vitest';
import { fetchPart } from './appFiles';
import { loadWhenOnline } from './lazyComponent';

/**
 * The wording has to match `DOWNLOAD_FAILURE`, else `loadWhenOnline` throws at once, as in the
 * case with `x is undefined`.
 */
const LOST = 'Failed to fetch dynamically imported module: https://app.example/assets/part-1.js';
const ALWAYS = Number.POSITIVE_INFINITY;

// Puts back the real clock and `fetch`, so that no case hands its stubs on to the next.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// The import fails `failures` times; the file answers with `status` meanwhile, and the page itself always answers.
it.each([
  { name: 'a proxy loses many requests', failures: 9, status: 502, outcome: 'loaded', asks: false },
  { name: 'one request was lost', failures: 1, status: 200, outcome: 'loaded', asks: false },
  { name: 'the browser remembers the failure', failures: ALWAYS, status: 200, outcome: 'failed', asks: true },
  { name: 'the file is gone', failures: ALWAYS, status: 404, outcome: 'failed', asks: true },
  { name: 'a reload has not helped', failures: ALWAYS, status: 404, mayReload: false, outcome: 'failed', asks: true },
  { name: 'the script throws', failures: 1, status: 200, message: 'x is undefined', outcome: 'failed', asks: false },
])('$name: $outcome', async ({ failures, status, message = LOST, mayReload = true, outcome, asks }) => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', async (address: string) =>
    address === '/' ? { status: 200 } : { status, ok: status === 200, headers: new Headers(), blob: () => null },
  );
  // Preventing the default makes `dispatchEvent` return false, which `askForReload` takes as the
  // promise of a reload; the failure is then thrown only after `RELOAD_MS`. With `mayReload` false
  // it is thrown without that wait.
  const guard = vi.fn((event: Event) => mayReload && event.preventDefault());
  window.addEventListener('error', guard);
  let attempts = 0;
  let seen = 'waiting';
  loadWhenOnline(async () => {
    attempts += 1;
    // With `failures: 1` the first attempt throws and a second would succeed. The script that
    // throws an error of its own never gets that second attempt.
    if (attempts <= failures) throw new TypeError(message);
  }).then(
    () => (seen = 'loaded'),
    () => (seen = 'failed'),
  );
  // Runs through the pauses between attempts and the 5 seconds granted to a reload. The async form
  // also lets promises settle between the timers, which the loop needs in order to go on.
  await vi.advanceTimersByTimeAsync(60_000);
  window.removeEventListener('error', guard);
  expect([seen, guard.mock.calls.length > 0]).toEqual([outcome, asks]);
});

it('gives up a request for a script that is never answered, so that another one can be sent', async () => {
  vi.useFakeTimers();
  // This request settles only by its signal, so the test passes only if `fetchPart` aborts it.
  vi.stubGlobal('fetch', (_: string, { signal }: RequestInit) => {
    return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)));
  });
  await vi.advanceTimersByTimeAsync(10_000);
  // The expectation is attached before the clock moves on, so that the rejection already has a
  // handler when it comes.
  const part = expect(fetchPart(['assets/part-1.js'])).rejects.toThrow('Failed to fetch dynamically imported module');
  await vi.advanceTimersByTimeAsync(10_000);
  await part;
});
