import { onMissedChanges } from './missedChanges';

const TURN_MS = 10_000;
const MOST_TURNS = 12;
const LEAST_TURNS = 4;
/** The slowest network that is given its time. */
const BYTES_PER_MS = 10;

/**
 * Notices a connection that died without a word: `onSilent` is called when nothing has been heard for two minutes. It
 * counts turns, not time, because a device's sleep stops them, and a connection can outlive that.
 */
export function watchSilence(onSilent: () => void) {
  let turns = 0;
  let limit = MOST_TURNS;
  let extra = 0;
  const timer = setInterval(() => {
    turns += 1;
    if (turns >= limit + extra) onSilent();
  }, TURN_MS);
  // The network is back. A connection that outlived the loss goes on after at most as long a pause as the loss itself.
  const stopListening = onMissedChanges(() => {
    limit = Math.min(limit, 2 * turns + LEAST_TURNS);
  });
  return {
    /** Starts anew. Sending so many more bytes may take a while in which nothing is heard. */
    heard(unsentBytes = 0) {
      turns = 0;
      limit = MOST_TURNS;
      extra = unsentBytes / BYTES_PER_MS / TURN_MS;
    },
    stop() {
      clearInterval(timer);
      stopListening();
    },
  };
}
