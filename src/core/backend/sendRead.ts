import { holdFailedRequest } from '../../kit/failedRequests';
import { holdUnanswered } from './connections';

/** Nearly every read is answered by then. */
const PATIENCE_MS = 8000;
const GIVE_UP_MS = 30_000;

/**
 * Sends a request that only reads. Together with a connection a request can get lost, and then neither a reply nor an
 * error ever comes. So one that takes long is sent again when the server answers others, and the first reply counts.
 * When the server answers nobody, it fails in the end: lost requests would hold all connections that the browser has.
 */
export function sendRead(
  send: (init: Pick<RequestInit, 'signal' | 'cache'>) => Promise<Response>,
  signal?: AbortSignal | null,
): Promise<Response> {
  return new Promise((resolve, reject) => {
    const running = new Set<AbortController>();
    let isRepeated = false;
    let stopHolding = () => {};
    const settle = (answered?: AbortController) => {
      clearTimeout(patience);
      clearTimeout(end);
      stopHolding();
      stopWaiting();
      for (const attempt of running) if (attempt !== answered) attempt.abort();
    };
    const start = () => {
      const attempt = new AbortController();
      running.add(attempt);
      send({
        signal: signal ? AbortSignal.any([signal, attempt.signal]) : attempt.signal,
        // The browser's cache lets a second request for the same address wait for the first one.
        ...(isRepeated && { cache: 'no-store' }),
      }).then(
        (reply) => {
          settle(attempt);
          resolve(reply);
        },
        (error: unknown) => {
          running.delete(attempt);
          if (running.size > 0) return;
          settle();
          reject(error);
        },
      );
    };
    const repeat = () => {
      stopHolding();
      isRepeated = true;
      start();
    };
    const resend = () => {
      const lost = [...running];
      repeat();
      for (const attempt of lost) attempt.abort();
    };
    const stopWaiting = holdUnanswered(resend);
    const patience = setTimeout(() => {
      stopHolding = holdFailedRequest(repeat);
    }, PATIENCE_MS);
    const end = setTimeout(() => {
      if (isRepeated) return;
      settle();
      reject(new TypeError('Failed to fetch'));
    }, GIVE_UP_MS);
    start();
  });
}
