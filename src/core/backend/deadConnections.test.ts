// @vitest-environment happy-dom
import type { RealtimeClient } from '@supabase/supabase-js';
import { expect, it, vi } from 'vitest';
import { apiFetch } from './apiRequest';
import { replaceDeadConnections } from './connections';
import { replaceDeadChannels } from './liveChannels';

it('replaces a connection that does not answer, one that outlived a sleep, and a long attempt to connect', async () => {
  vi.useFakeTimers();
  let isServerThere = true;
  vi.stubGlobal('fetch', async () => new Response(null, { status: isServerThere ? 200 : 503 }));
  let state = 'open';
  const closed: string[] = [];
  const open = (name: string) => ({ close: () => {}, onclose: () => closed.push(name) });
  const realtime = {
    conn: open('answering'),
    pendingHeartbeatRef: null as string | null,
    isConnected: () => state === 'open',
    isConnecting: () => state === 'connecting',
    sendHeartbeat: async () => {
      realtime.pendingHeartbeatRef = 'asked';
    },
  };
  // Only these members are used.
  const stop = replaceDeadChannels(realtime as unknown as RealtimeClient);

  window.dispatchEvent(new Event('online'));
  await vi.advanceTimersByTimeAsync(1000);
  realtime.pendingHeartbeatRef = null;
  await vi.advanceTimersByTimeAsync(10_000);
  expect(closed).toEqual([]);

  realtime.conn = open('silent');
  window.dispatchEvent(new Event('online'));
  await vi.advanceTimersByTimeAsync(5000);
  expect(closed).toEqual(['silent']);

  // A busy server answers nobody, and another connection would only cost it time.
  isServerThere = false;
  realtime.conn = open('busy');
  realtime.pendingHeartbeatRef = 'asked later';
  await vi.advanceTimersByTimeAsync(10_000);
  expect(closed).toEqual(['silent']);
  isServerThere = true;
  await vi.advanceTimersByTimeAsync(1000);
  expect(closed).toEqual(['silent', 'busy']);
  realtime.conn = open('new');
  await vi.advanceTimersByTimeAsync(10_000);
  expect(closed).toEqual(['silent', 'busy']);

  realtime.conn = open('asleep');
  vi.setSystemTime(Date.now() + 60_000);
  await vi.advanceTimersByTimeAsync(1000);
  expect(closed).toEqual(['silent', 'busy', 'asleep']);

  state = 'connecting';
  realtime.conn = open('attempt');
  await vi.advanceTimersByTimeAsync(4000);
  expect(closed).toHaveLength(3);
  await vi.advanceTimersByTimeAsync(2000);
  expect(closed[3]).toBe('attempt');
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('holds requests back while it replaces connections, but not those of a window that closes', async () => {
  vi.useFakeTimers({ now: Date.now() + 600_000 });
  const sent: string[] = [];
  vi.stubGlobal('fetch', async (url: URL | string, { method, signal }: RequestInit) => {
    if (method !== 'HEAD') sent.push(String(url).replace(/.*\//, ''));
    else await new Promise((_resolve, reject) => signal?.addEventListener('abort', reject));
    return new Response('{}');
  });
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((delay) => {
    const lost = new AbortController();
    setTimeout(() => lost.abort(), delay);
    return lost.signal;
  });
  void replaceDeadConnections();
  const waiting = apiFetch('/waiting', { method: 'PUT', accessToken: 'token' });
  await apiFetch('/closing', { method: 'PUT', accessToken: 'token', keepalive: true });
  expect(sent).toEqual(['closing']);
  await vi.advanceTimersByTimeAsync(1000);
  await waiting;
  expect(sent).toEqual(['closing', 'waiting']);
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});
