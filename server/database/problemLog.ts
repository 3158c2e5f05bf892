import type { Log } from '../log';

const REPEAT_AFTER_MS = 60_000;

/** An error's message and those of its causes. A refused connection to several addresses has only a code. */
export function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const own = error.message || String(Reflect.get(error, 'code') ?? error.name);
  return error.cause === undefined ? own : `${own} (${reasonOf(error.cause)})`;
}

/**
 * Logs each problem of the database as one line, once a minute. During an outage every request and poll reports one,
 * and the driver's errors carry the whole connection along.
 */
export function createProblemLog(log: Log, now: () => Date): (error: unknown) => void {
  const loggedAt = new Map<string, number>();
  return (error) => {
    // A fault in our own code needs its stack.
    if (error instanceof TypeError) return log.error('The database reports a problem', error);
    const time = now().getTime();
    for (const [reason, at] of loggedAt) if (time - at >= REPEAT_AFTER_MS) loggedAt.delete(reason);
    const reason = reasonOf(error);
    if (loggedAt.has(reason)) return;
    loggedAt.set(reason, time);
    log.error(`The database reports a problem: ${reason}`);
  };
}
