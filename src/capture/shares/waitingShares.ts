import { localStore } from '../../core/safeStorage';
import { sharedBytes } from '../../core/shares/sharedBytes';
import type { SharePayload } from '../../core/shares/shareTypes';
import { isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { buildShareFingerprint } from './shareFingerprint';

/** Names the shares in the browser's database, and a mark in local storage, so that an ordinary start need not look. */
const KEY = 'talvomindra.waitingNativeShares';

const shares = new Map<string, SharePayload>();
let isRestored = false;

function store(): void {
  const written =
    shares.size > 0 ? sharedBytes.write(KEY, JSON.stringify([...shares.values()])) : sharedBytes.remove(KEY);
  written.catch((error: unknown) => logger.warn('The waiting shares could not be stored:', error));
  if (shares.size > 0) localStore.setText(KEY, 'yes');
  else localStore.remove(KEY);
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

  remove(fingerprint: string): void {
    if (shares.delete(fingerprint)) store();
  },

  /** Takes in the shares that an earlier run of the app left. */
  async restore(): Promise<void> {
    if (isRestored) return;
    isRestored = true;
    if (!localStore.getText(KEY)) return;
    const stored: unknown = JSON.parse(String((await sharedBytes.read(KEY)) ?? '[]'));
    for (const share of Array.isArray(stored) ? stored.filter(isPlainRecord) : [])
      shares.set(buildShareFingerprint(share), share);
  },
};
