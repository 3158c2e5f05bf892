import { localStore } from '../../core/safeStorage';
import { sharedBytes } from '../../core/shares/sharedBytes';
import type { SharePayload } from '../../core/shares/shareTypes';
import { isPlainRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { buildShareFingerprint } from './shareFingerprint';

const KEY = 'talvomindra.waitingNativeShares';
/** Local storage is written at once, but is small. More than this goes to the browser's database. */
const LARGEST_INLINE_TEXT = 100_000;
/** Stands in local storage for shares that are in the database. */
const KEPT_APART = 'database';

const shares = new Map<string, SharePayload>();
let isRestored = false;

function store(): void {
  const warn = (error: unknown) => logger.warn('The waiting shares could not be stored:', error);
  const text = JSON.stringify([...shares.values()]);
  const isLarge = text.length > LARGEST_INLINE_TEXT;
  if (isLarge) sharedBytes.write(KEY, text).catch(warn);
  else if (localStore.getText(KEY) === KEPT_APART) sharedBytes.remove(KEY).catch(warn);
  if (shares.size > 0) localStore.setText(KEY, isLarge ? KEPT_APART : text);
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
    const inline = localStore.getText(KEY);
    const text = inline === KEPT_APART ? await sharedBytes.read(KEY) : inline;
    const stored: unknown = JSON.parse(String(text || '[]'));
    for (const share of Array.isArray(stored) ? stored.filter(isPlainRecord) : [])
      shares.set(buildShareFingerprint(share), share);
  },
};
