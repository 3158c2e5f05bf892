import type { PageRecord } from '../../shared/records';

/** Stamps count from the start of the document; a wall-clock time is far above this and counts as missing. */
const LATEST_STAMP = 10 ** 12;

const isStamp = (stamp: unknown): stamp is number =>
  typeof stamp === 'number' && Number.isFinite(stamp) && stamp > 0 && stamp < LATEST_STAMP;

/** Whether a change made here is as new as a request that started at the given time, or newer. */
export function isFreshLocalSyncTimestamp(stamp: unknown, requestStartedAt?: unknown): boolean {
  if (!isStamp(stamp)) return false;
  return typeof requestStartedAt !== 'number' || !Number.isFinite(requestStartedAt) || stamp >= requestStartedAt;
}

/** The page as it was changed here just now. */
export const withLocalSyncTimestamp = (page: PageRecord): PageRecord => ({
  ...page,
  _localSyncTimestamp: performance.now(),
});
