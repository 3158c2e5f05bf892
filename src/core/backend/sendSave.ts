import { holdFailedRequest } from '../../kit/failedRequests';
import { holdUnanswered } from './connections';

/** Nearly every save is answered by then. */
const PATIENCE_MS = 8000;
const GIVE_UP_MS = 30_000;
/** The server stops a transaction after half of that. */
const LONGEST_WORK_MS = 60_000;
/** The slowest upload that is given its time. */
const BYTES_PER_MS = 10;
const LONG_UPLOAD_MS = 10_000;

/**
 * Sends a small change. Together with a connection it can get lost, and then neither a reply nor an error ever comes. So
 * it fails when the server answers others meanwhile, and in the end anyway: whoever made the change sends it again. One
 * that `mayTakeLong` keeps its time while others are answered.
 */
export async function sendSave(
  send: (init: { signal: AbortSignal }) => Promise<Response>,
  body: unknown,
  signal?: AbortSignal | null,
  mayTakeLong = false,
): Promise<Response> {
  const lost = new AbortController();
  const onLost = () => lost.abort(new TypeError('Failed to fetch'));
  const uploadMs = typeof body === 'string' ? body.length / BYTES_PER_MS : 0;
  // On a slow network a long upload itself keeps other requests waiting, which does not mean that it is lost.
  const stopWaiting = uploadMs < LONG_UPLOAD_MS ? holdUnanswered(onLost) : () => {};
  let stopHolding = () => {};
  const onPatienceEnd = () => {
    if (!mayTakeLong) stopHolding = holdFailedRequest(onLost);
  };
  const patience = setTimeout(onPatienceEnd, PATIENCE_MS + uploadMs);
  const end = setTimeout(onLost, (mayTakeLong ? LONGEST_WORK_MS : GIVE_UP_MS) + uploadMs);
  try {
    return await send({ signal: signal ? AbortSignal.any([signal, lost.signal]) : lost.signal });
  } finally {
    clearTimeout(patience);
    clearTimeout(end);
    stopWaiting();
    stopHolding();
  }
}
