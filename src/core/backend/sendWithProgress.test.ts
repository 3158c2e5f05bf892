// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { BackendClient } from './BackendClient';
import { reportMissedChanges } from './missedChanges';
import { sendWithProgress } from './sendWithProgress';

/**
 * Once all is taken, this size allows 1,000,000 / 10 / 10,000 = 10 extra turns of silence: 22
 * turns, or 3 minutes and 40 seconds. The cases with 3 and 4 minutes lie on either side of that.
 */
const TOTAL = 1_000_000;
const MINUTE_MS = 60_000;

/** A request whose network does what the test says. */
class FakeRequest {
  /**
   * The code under test creates the request itself, so this is how a test reaches it.
   */
  static last: FakeRequest;
  upload: { onprogress?: (event: object) => void; onload?: (event: object) => void } = {};
  onabort = () => {};
  onloadend = () => {};
  constructor() {
    FakeRequest.last = this;
  }
  open() {}
  setRequestHeader() {}
  send() {}
  abort() {
    this.onabort();
    this.onloadend();
  }
  /**
   * As in a browser, `onload` of the upload follows only when the last byte is taken.
   */
  take(loaded: number) {
    this.upload.onprogress?.({ loaded, total: TOTAL });
    if (loaded === TOTAL) this.upload.onload?.({ loaded, total: TOTAL });
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('XMLHttpRequest', FakeRequest);
});
afterEach(() => void vi.useRealTimers().unstubAllGlobals());

/**
 * Each pause is 9 turns of 10 seconds, below the 12 that count as silence. The last pause is not
 * reset, so half a minute more completes the 12.
 */
const takeSlowly = async () => {
  for (let part = 1; part < 10; part++) {
    FakeRequest.last.take(part * 1000);
    await vi.advanceTimersByTimeAsync(1.5 * MINUTE_MS);
  }
};
const takeAll = async () => FakeRequest.last.take(TOTAL);
/**
 * Moves the clock without running any timers, as a sleep does. With no turns counted yet, the
 * report lowers the limit to 4 turns, or 40 seconds: 0.4 minutes is within it, 0.7 beyond.
 */
const sleepAndReturn = async () => {
  vi.setSystemTime(Date.now() + 60 * MINUTE_MS);
  reportMissedChanges();
};

// The number is the minutes that pass after the event; null means that the upload is still pending
// then.
it.each([
  ['lives on while a slow network takes a little now and then', takeSlowly, false, 0, null],
  ['fails when the network takes nothing more', takeSlowly, false, 0.5, 'Failed to fetch'],
  ['waits a moment for its connection after a sleep', sleepAndReturn, false, 0.4, null],
  ['fails soon when its connection did not outlive a sleep', sleepAndReturn, false, 0.7, 'Failed to fetch'],
  ['waits for what the server does with a file that cannot be sent twice', takeAll, false, 60, null],
  ['gives a file that the device still holds its time', takeAll, true, 3, null],
  ['fails when no answer comes to a file that can be sent again', takeAll, true, 4, 'Failed to fetch'],
])('an upload %s', async (_name, happen, isRepeatable, minutes, expected) => {
  let failure: string | null = null;
  const request = { headers: {}, body: 'x', isRepeatable };
  sendWithProgress(new URL('http://localhost/api'), request).catch((error: Error) => {
    failure = error.message;
  });
  await happen();
  await vi.advanceTimersByTimeAsync(minutes * MINUTE_MS);
  expect(failure).toBe(expected);
});

// Nothing is ever heard here, so the 12 turns end after exactly 2 minutes. The failure arrives as
// a value in `error`, not as a rejection.
it('tells of a stored file whose connection has died', async () => {
  const upload = BackendClient.storage.from('media').upload('ada/plan.txt', new File(['x'], 'plan.txt'));
  await vi.advanceTimersByTimeAsync(2 * MINUTE_MS);
  expect((await upload).error?.message).toBe('Failed to fetch');
});
