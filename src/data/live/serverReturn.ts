import { onMissedChanges } from '../../core/backend/missedChanges';
import { findUnansweredReads } from '../../core/backend/sendRead';
import { buildApiUrl } from '../../core/config';
import { hasFailedLoads, lastFailureAt, repeatFailedLoads } from '../../kit/failedLoads';
import { RECONNECT_INTERVAL_MS } from '../autosave/reconnect';

const PATIENCE_MS = 3000;
const LONGEST_WAIT_MS = 5 * 60_000;
/** The longer nothing new has failed, the more turns pass between two questions: one more after each such time. */
const SLOWDOWN_MS = 15_000;
const MOST_SKIPPED_TURNS = 4;

/** Asks for the smallest thing that needs the database and no session. */
const doesServerAnswer = (patienceMs = PATIENCE_MS): Promise<boolean> =>
  fetch(buildApiUrl('/prompts/presets'), {
    method: 'HEAD',
    cache: 'no-store',
    signal: AbortSignal.timeout(patienceMs),
  }).then(
    ({ status }) => status < 500,
    () => false,
  );

/** As many as a browser has to one server. */
const CONNECTIONS = 6;
const DEAD_AFTER_MS = 1000;

/**
 * Connections die together, and the browser would go on using those that nobody closed. One question over each finds
 * them and gives them up, and what was sent over them before is sent again.
 */
async function replaceDeadConnections(): Promise<void> {
  const reads = findUnansweredReads();
  const answers = await Promise.all(Array.from({ length: CONNECTIONS }, () => doesServerAnswer(DEAD_AFTER_MS)));
  if (answers.includes(false)) for (const resend of reads) resend();
}

/**
 * Repeats everything that could not be loaded as soon as the server answers, until the returned function is called. No
 * event tells reliably when that is. What fails although the server answers is repeated less and less often.
 */
export function repeatLoadsWhenServerReturns(): () => void {
  let isAsking = false;
  let wait = 0;
  let repeatedAt = 0;
  const check = async () => {
    if (isAsking || document.hidden || !hasFailedLoads()) return;
    isAsking = true;
    const isBack = await doesServerAnswer();
    isAsking = false;
    const rest = Date.now() - repeatedAt;
    if (!isBack || rest > 2 * LONGEST_WAIT_MS) wait = 0;
    if (!isBack || rest < wait) return;
    wait = Math.min(LONGEST_WAIT_MS, 2 * wait || RECONNECT_INTERVAL_MS);
    repeatedAt = Date.now();
    repeatFailedLoads();
  };
  let skippedTurns = 0;
  const timer = setInterval(() => {
    const failedFor = Date.now() - (lastFailureAt() ?? Date.now());
    skippedTurns += 1;
    if (skippedTurns <= Math.min(MOST_SKIPPED_TURNS, failedFor / SLOWDOWN_MS)) return;
    skippedTurns = 0;
    void check();
  }, RECONNECT_INTERVAL_MS);
  const checkNow = () => {
    // The connection may need another moment.
    skippedTurns = MOST_SKIPPED_TURNS;
    void check();
  };
  const onOnline = () => {
    wait = 0;
    checkNow();
  };
  const stopListening = onMissedChanges(() => void replaceDeadConnections());
  window.addEventListener('online', onOnline);
  window.addEventListener('focus', checkNow);
  return () => {
    clearInterval(timer);
    stopListening();
    window.removeEventListener('online', onOnline);
    window.removeEventListener('focus', checkNow);
  };
}
