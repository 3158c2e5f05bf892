import type { RealtimeChannel, RealtimeClient } from '@supabase/supabase-js';
import { DEAD_AFTER_MS, doesServerAnswer, replaceDeadConnections } from './connections';

/*
 * The package has no options for what is mended here, so this reaches into its channels and its connection. The tests play
 * it with the package itself: they tell when an update works differently inside.
 */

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
/** How long an answer may take while the server answers others, and how long in any case. */
const PATIENCE_MS = 4000;
const LONG_PATIENCE_MS = 15_000;

/** Closes a connection, and tells the library at once: for a dead one, the browser does so half a minute later. */
function drop(realtime: RealtimeClient): void {
  const { conn } = realtime;
  if (!conn) return;
  // The next connection will not answer what was asked over this one.
  realtime.pendingHeartbeatRef = null;
  const { onclose } = conn;
  conn.onclose = null;
  conn.onerror = null;
  conn.close();
  onclose?.call(conn, new CloseEvent('close'));
}

/**
 * Replaces live connections that died without a word, as they do while a device sleeps or its network is away. The
 * library needs up to a minute to notice, and waits for the answer to an attempt to connect for as long as the browser
 * does. Gives the function that ends it.
 */
export function replaceDeadChannels(realtime: RealtimeClient): () => void {
  let lastTurn = Date.now();
  /** The attempt to connect or the heartbeat that has no answer yet. */
  let silence: { awaited: unknown; since: number } = { awaited: null, since: 0 };
  let isAsking = false;

  const findAwaited = () => (realtime.isConnecting() ? realtime.conn : realtime.pendingHeartbeatRef);

  const endSilence = async () => {
    const awaited = findAwaited();
    if (awaited !== silence.awaited) silence = { awaited, since: Date.now() };
    const { conn } = realtime;
    const silentFor = Date.now() - silence.since;
    if (!conn || awaited === null || silentFor < PATIENCE_MS || isAsking) return;
    isAsking = true;
    // While the server is busy or away, another connection would be no better.
    const isDead = silentFor > LONG_PATIENCE_MS || (await doesServerAnswer(DEAD_AFTER_MS));
    isAsking = false;
    if (isDead && realtime.conn === conn && findAwaited() === awaited) drop(realtime);
  };

  const sendHeartbeat = () => {
    if (realtime.isConnected() && realtime.pendingHeartbeatRef === null) void realtime.sendHeartbeat();
  };

  const timer = setInterval(() => {
    const pause = Date.now() - lastTurn;
    lastTurn = Date.now();
    if (document.hidden) return;
    if (pause > SLEEP_MS) {
      void replaceDeadConnections();
      drop(realtime);
    }
    void endSilence();
  }, TURN_MS);
  const onVisibility = () => {
    // The timers of hidden windows rest for up to a minute.
    lastTurn = Date.now();
    if (!document.hidden) sendHeartbeat();
  };
  window.addEventListener('online', sendHeartbeat);
  document.addEventListener('visibilitychange', onVisibility);
  return () => {
    clearInterval(timer);
    window.removeEventListener('online', sendHeartbeat);
    document.removeEventListener('visibilitychange', onVisibility);
  };
}
