import type { RealtimeChannel, RealtimeClient } from '@supabase/supabase-js';

/** How long to wait before an attempt to connect; a server that restarts is back within a minute. */
export const reconnectDelayMs = (attempt: number): number => (attempt <= 20 ? Math.min(attempt, 3) * 1000 : 10_000);

/**
 * Takes over a channel's next attempts to join. The library would start another one while the server still owes an answer,
 * which closes the channel for good, and does not hear the answer when the one before was lost with its connection.
 */
export function keepJoining(channel: RealtimeChannel): RealtimeChannel {
  const { joinPush, rejoinTimer } = channel;
  const join = rejoinTimer.callback;
  rejoinTimer.callback = () => {
    joinPush.destroy();
    join();
    // Every failure sets the timer anew, and a new connection needs none.
    clearTimeout(rejoinTimer.timer);
  };
  return channel;
}

/** Lets the channels join as soon as there is a new connection; their own timers may run for seconds more. */
export function joinOnConnection(realtime: RealtimeClient): void {
  realtime.stateChangeCallbacks.open.push(async () => {
    // An answer that was lost with the last connection would make the library close this one, too.
    realtime.pendingHeartbeatRef = null;
    await realtime.setAuth().catch(() => {});
    for (const { state, rejoinTimer } of realtime.getChannels()) {
      if (state === 'errored') rejoinTimer.callback();
    }
  });
}

const TURN_MS = 1000;
/** A device that sleeps stops its timers. */
const SLEEP_MS = 10_000;
/** How long an answer may take. Every third attempt to connect waits longer, for slow networks. */
const PATIENCE_MS = 4000;
const LONG_PATIENCE_MS = 15_000;

/** Closes a connection, and tells the library at once: for a dead one, the browser does so half a minute later. */
function drop(conn: NonNullable<RealtimeClient['conn']>): void {
  const { onclose } = conn;
  conn.onclose = null;
  conn.onerror = null;
  conn.close();
  onclose?.call(conn, new CloseEvent('close'));
}

/**
 * Replaces connections that died without a word, as they do while a device sleeps or its network is away. The library
 * needs up to a minute to notice, and waits for the answer to an attempt to connect for as long as the browser does.
 * Gives the function that ends it.
 */
export function replaceDeadConnections(realtime: RealtimeClient): () => void {
  let lastTurn = Date.now();
  let attempt = { conn: realtime.conn, since: 0, count: 0 };

  const test = async () => {
    const { conn } = realtime;
    if (!conn || !realtime.isConnected()) return;
    if (realtime.pendingHeartbeatRef === null) await realtime.sendHeartbeat();
    const asked = realtime.pendingHeartbeatRef;
    setTimeout(() => {
      if (asked !== null && realtime.pendingHeartbeatRef === asked && realtime.conn === conn) drop(conn);
    }, PATIENCE_MS);
  };

  const giveUpLongAttempt = () => {
    const { conn } = realtime;
    if (!conn || !realtime.isConnecting()) {
      if (realtime.isConnected()) attempt.count = 0;
      return;
    }
    if (attempt.conn !== conn) attempt = { conn, since: Date.now(), count: attempt.count + 1 };
    const patience = attempt.count % 3 === 0 ? LONG_PATIENCE_MS : PATIENCE_MS;
    if (Date.now() - attempt.since > patience) drop(conn);
  };

  const timer = setInterval(() => {
    const pause = Date.now() - lastTurn;
    lastTurn = Date.now();
    if (document.hidden) return;
    giveUpLongAttempt();
    if (pause > SLEEP_MS && realtime.conn) drop(realtime.conn);
  }, TURN_MS);
  const onVisibility = () => {
    // The timers of hidden windows rest for up to a minute.
    lastTurn = Date.now();
    if (!document.hidden) void test();
  };
  window.addEventListener('online', test);
  document.addEventListener('visibilitychange', onVisibility);
  return () => {
    clearInterval(timer);
    window.removeEventListener('online', test);
    document.removeEventListener('visibilitychange', onVisibility);
  };
}
