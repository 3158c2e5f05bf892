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
    await realtime.setAuth().catch(() => {});
    for (const { state, rejoinTimer } of realtime.getChannels()) {
      if (state === 'errored') rejoinTimer.callback();
    }
  });
}
