import { doesServerAnswer, replaceDeadConnections } from '../../core/backend/connections';
import { onMissedChanges } from '../../core/backend/missedChanges';
import { hasFailedRequests, lastFailureAt, repeatFailedRequests } from '../../kit/failedRequests';
import { RECONNECT_INTERVAL_MS } from '../autosave/reconnect';

const LONGEST_WAIT_MS = 5 * 60_000;
/** The longer nothing new has failed, the more turns pass between two questions: one more after each such time. */
const SLOWDOWN_MS = 15_000;
const MOST_SKIPPED_TURNS = 4;

/**
 * Repeats everything that could not be loaded as soon as the server answers, until the returned function is called. No
 * event tells reliably when that is. What fails although the server answers is repeated less and less often.
 */
export function repeatLoadsWhenServerReturns(): () => void {
  let isAsking = false;
  let wasBack = true;
  let wait = 0;
  let repeatedAt = 0;
  const check = async () => {
    if (isAsking || document.hidden || !hasFailedRequests()) return;
    isAsking = true;
    const isBack = await doesServerAnswer();
    isAsking = false;
    // The question itself may have got lost with a connection.
    if (!isBack && wasBack) void replaceDeadConnections();
    wasBack = isBack;
    const rest = Date.now() - repeatedAt;
    if (!isBack || rest > 2 * LONGEST_WAIT_MS) wait = 0;
    if (!isBack || rest < wait) return;
    wait = Math.min(LONGEST_WAIT_MS, 2 * wait || RECONNECT_INTERVAL_MS);
    repeatedAt = Date.now();
    repeatFailedRequests();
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
