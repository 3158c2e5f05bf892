// @vitest-environment happy-dom
import { createClient } from '@supabase/supabase-js';
import { expect, it, vi } from 'vitest';
import { apiFetch } from './apiRequest';
import { replaceDeadConnections } from './connections';
import { replaceDeadChannels } from './liveChannels';

it('replaces a connection that does not answer, one that outlived a sleep, and a long attempt to connect', async () => {
  vi.useFakeTimers();
  let isServerThere = true;
  vi.stubGlobal('fetch', async () => new Response(null, { status: isServerThere ? 200 : 503 }));
  let opened = 0;
  let isAnswered = true;
  let isReached = true;
  /** The browser tells half a minute later that a dead one is closed. */
  class Connection {
    readyState: number = WebSocket.CONNECTING;
    onopen?: () => void;
    onmessage?: (event: { data: string }) => void;
    constructor() {
      opened += 1;
      if (isReached) setTimeout(() => this.open());
    }
    open() {
      this.readyState = WebSocket.OPEN;
      this.onopen?.();
    }
    send(message: string) {
      const [joinRef, ref, topic] = JSON.parse(message);
      const answer = JSON.stringify([joinRef, ref, topic, 'phx_reply', { status: 'ok', response: {} }]);
      if (isAnswered) setTimeout(() => this.onmessage?.({ data: answer }));
    }
    close() {
      // Does not call `onclose`, so a new connection is opened only if `drop` calls the handler
      // itself.
      this.readyState = WebSocket.CLOSING;
    }
  }
  // The package itself, as this relies on how it works inside.
  const { realtime } = createClient('http://localhost', 'key', {
    accessToken: async () => 'token',
    realtime: { transport: Connection as never, reconnectAfterMs: () => 100 },
  });
  const stop = replaceDeadChannels(realtime);
  realtime.connect();
  // `replaceDeadChannels` answers this event with a heartbeat, which starts a silence if no reply
  // comes.
  const ask = () => window.dispatchEvent(new Event('online'));
  const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

  await pass(1);
  ask();
  await pass(10);
  expect(opened).toBe(1);

  isAnswered = false;
  ask();
  // The next turn, up to a second later, notes the heartbeat. After 4 seconds of silence the
  // server is asked and the connection dropped, and the library reconnects 100 ms later.
  await pass(5.5);
  expect(opened).toBe(2);

  // A busy server answers nobody, and another connection would only cost it time.
  isServerThere = false;
  ask();
  await pass(10);
  expect(opened).toBe(2);
  isServerThere = true;
  // The heartbeat is still unanswered, so the next turn asks again, now gets a 200 and drops the
  // connection.
  await pass(1.5);
  expect(opened).toBe(3);
  await pass(10);
  // Nothing was asked over the third connection, and quiet alone does not count as dead.
  expect(opened).toBe(3);

  // Moves the clock but not the timers, as a sleep does: the next turn sees a pause of over 10
  // seconds and drops the connection at once.
  vi.setSystemTime(Date.now() + 60_000);
  isReached = false;
  await pass(1.5);
  expect(opened).toBe(4);
  await pass(3);
  // The attempt to connect is itself what is awaited now, and it has not yet used up its 4
  // seconds.
  expect(opened).toBe(4);
  await pass(2);
  expect(opened).toBe(5);
  stop();
  realtime.disconnect();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('holds requests back while it replaces connections, but not those of a window that closes', async () => {
  // `replacedAt` outlives the test before, and within 3 seconds of it no new replacement would
  // start. Ten minutes ahead is clear of that.
  vi.useFakeTimers({ now: Date.now() + 600_000 });
  const sent: string[] = [];
  vi.stubGlobal('fetch', async (url: URL | string, { method, signal }: RequestInit) => {
    // The questions hang until they are aborted, as over dead connections.
    if (method !== 'HEAD') sent.push(String(url).replace(/.*\//, ''));
    else await new Promise((_resolve, reject) => signal?.addEventListener('abort', reject));
    return new Response('{}');
  });
  // The fake clock does not drive the built-in version, so this one is made from `setTimeout`.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((delay) => {
    const lost = new AbortController();
    setTimeout(() => lost.abort(), delay);
    return lost.signal;
  });
  void replaceDeadConnections();
  const waiting = apiFetch('/waiting', { method: 'PUT', accessToken: 'token' });
  await apiFetch('/closing', { method: 'PUT', accessToken: 'token', keepalive: true });
  expect(sent).toEqual(['closing']);
  // After `DEAD_AFTER_MS` all the questions have failed, which releases the request that waited.
  await vi.advanceTimersByTimeAsync(1000);
  await waiting;
  expect(sent).toEqual(['closing', 'waiting']);
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
