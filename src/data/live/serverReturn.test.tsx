// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { reportMissedChanges } from '../../core/backend/missedChanges';
import { sendRead } from '../../core/backend/sendRead';
import { StatePanel } from '../../kit/States';
import { repeatLoadsWhenServerReturns } from './serverReturn';

/** The status that the server answers with; null while it cannot be reached. */
let status: number | null;
/**
 * Counts the requests that reach the stubbed fetch, which shows how often the server is asked.
 */
let questions: number;
let stop: () => void;

// The fake clock has to be in place before the repeating starts, or its interval would run on real
// time and never advance with the tests.
beforeEach(() => {
  vi.useFakeTimers();
  questions = 0;
  vi.stubGlobal('fetch', async () => {
    questions += 1;
    if (status === null) throw new TypeError('Failed to fetch');
    return new Response(null, { status });
  });
  stop = repeatLoadsWhenServerReturns();
});
// The interval belongs to the fake clock, so it is stopped before the real timers come back.
afterEach(() => {
  stop();
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

// A rejected fetch and a 503 reply must both count as an outage, so that nothing is repeated until
// the status becomes 200.
it.each([null, 503])('repeats failed loads within seconds of the end of an outage (%s)', async (outage) => {
  status = outage;
  const loads = [vi.fn(), vi.fn()];
  render(
    <>
      <StatePanel state="failed" onRetry={loads[0]} />
      <StatePanel state="failed" onRetry={loads[1]} />
    </>,
  );
  await vi.advanceTimersByTimeAsync(20_000);
  expect(loads[0]).not.toHaveBeenCalled();
  status = 200;
  await vi.advanceTimersByTimeAsync(6000);
  for (const load of loads) expect(load).toHaveBeenCalledOnce();
});

// After ten minutes without a new failure, several turns are skipped between two questions. Plain
// waiting may therefore take up to 15 seconds, while the two window events have to cause a
// question without any time passing.
it.each([
  ['within 15 seconds', () => vi.advanceTimersByTimeAsync(15_000)],
  ['at once when the browser is online again', () => window.dispatchEvent(new Event('online'))],
  ['at once when the window gets the focus', () => window.dispatchEvent(new Event('focus'))],
])('asks a server that stays away less often, and repeats failed loads %s', async (_name, notice) => {
  status = null;
  const load = vi.fn();
  render(<StatePanel state="failed" onRetry={load} />);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(questions).toBeLessThan(50);
  status = 200;
  await notice();
  // Advancing by zero passes no time but lets the pending promises settle, so that the answer can
  // lead to the repeat.
  await vi.advanceTimersByTimeAsync(0);
  expect(load).toHaveBeenCalledOnce();
});

// Here every question is answered, so only the growing pause between repeats holds them back. It
// doubles from one repeat to the next up to five minutes, which leaves more than 5 but fewer than
// 16 calls in ten minutes.
it('repeats a load that fails although the server answers less and less often, and at once when asked to', async () => {
  status = 200;
  const load = vi.fn();
  render(<StatePanel state="failed" onRetry={load} />);
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(load.mock.calls.length).toBeGreaterThan(5);
  expect(load.mock.calls.length).toBeLessThan(16);
  // Cleared so that the count below holds the click alone.
  load.mockClear();
  screen.getByRole('button', { name: 'Try again' }).click();
  expect(load).toHaveBeenCalledOnce();
});

it.each([
  { connections: 'dead', sent: 2 },
  { connections: 'alive', sent: 1 },
])(
  'after a lost connection, sends reads again within seconds if others are $connections',
  async ({ connections, sent }) => {
    // In the dead case the first six requests hang for a second and then fail, and later ones
    // succeed. With 0, each request is answered at once.
    let dead = connections === 'dead' ? 6 : 0;
    vi.stubGlobal('fetch', () =>
      dead-- <= 0 ? Promise.resolve(new Response()) : new Promise((_resolve, reject) => setTimeout(reject, 1000)),
    );
    // Outages that follow each other this closely count as one.
    vi.setSystemTime(Date.now() + 60_000);
    // The first request gets lost.
    const send = vi.fn(() => new Promise<Response>(() => {}));
    // This request never settles by itself, so a second call can only come from the connections
    // being found dead.
    void sendRead(send);
    reportMissedChanges();
    await vi.advanceTimersByTimeAsync(2000);
    expect(send).toHaveBeenCalledTimes(sent);
  },
);
