import { localStore } from '../../core/safeStorage';
import { removeReplacedFiles, toStoredShare } from '../../core/shares/pendingShare';
import type { SharePayload } from '../../core/shares/shareTypes';
import { isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { buildShareFingerprint } from './shareFingerprint';

const KEY = 'talvomindra.waitingNativeShares';

/** By fingerprint; it starts with those that an earlier run of the app left. */
const shares = new Map(readStored().map((share) => [buildShareFingerprint(share), share]));

function readStored(): SharePayload[] {
  const stored = localStore.getJson(KEY);
  return Array.isArray(stored) ? stored.filter(isPlainRecord) : [];
}

function store(): void {
  const list = [...shares.values()].map((share) => toStoredShare(share).stored);
  if (list.length === 0) localStore.remove(KEY);
  else if (!localStore.setJson(KEY, list)) logger.warn('The waiting shares could not be stored.');
}

/** Shares that arrived during a save, oldest first. They outlive an account switch, a sign-in and a restart. */
export const waitingShares = {
  has: (fingerprint: string): boolean => shares.has(fingerprint),
  first: (): SharePayload | undefined => [...shares.values()][0],

  add(share: SharePayload): void {
    const fingerprint = buildShareFingerprint(share);
    if (shares.has(fingerprint)) return;
    shares.set(fingerprint, share);
    store();
  },

  /** The share is shown now, and takes its stored files along. */
  remove(shown: SharePayload): void {
    const fingerprint = buildShareFingerprint(shown);
    const waiting = shares.get(fingerprint);
    if (!waiting) return;
    shares.delete(fingerprint);
    removeReplacedFiles(waiting, shown);
    store();
  },
};
