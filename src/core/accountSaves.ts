import { withTimeout } from '../shared/withTimeout';

/** A save that the server refuses is tried again for much longer than somebody who signs out would wait. */
const PATIENCE_MS = 3000;

const flushes = new Set<() => Promise<unknown>>();
const underWay = new Set<Promise<unknown>>();

/** Registers what stores the newest edits of the signed-in user. */
export function registerAccountFlush(flush: () => Promise<unknown>): void {
  flushes.add(flush);
}

/** Names a save that needs the session until it is done. */
export function trackAccountSave<Result>(save: Promise<Result>): Promise<Result> {
  const tracked = save.finally(() => underWay.delete(tracked));
  underWay.add(tracked);
  return tracked;
}

/** Run by the session layer before it leaves an account, whose edits could not be stored any more after that. */
export async function finishAccountSaves(): Promise<void> {
  const finished = Promise.allSettled([...underWay, ...[...flushes].map((flush) => flush())]);
  await withTimeout(finished, PATIENCE_MS, 'Some edits are not saved yet.').catch(() => {});
}
