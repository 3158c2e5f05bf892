import { localStore } from '../../safeStorage';
import { authCallbackKey } from './nativeUrls';

const KEY = 'talvomindra.auth.consumedAuthCallbacks';
const LIFETIME_MS = 1_800_000;

declare global {
  interface Window {
    /** When each sign-in callback was used up; a shell may add entries. */
    __talvoMindraConsumedAuthCallbackRoutes?: Record<string, number>;
  }
}

function readConsumed(): Record<string, number> {
  const stored = localStore.getJson(KEY);
  const entries = { ...window.__talvoMindraConsumedAuthCallbackRoutes, ...(typeof stored === 'object' ? stored : {}) };
  return Object.fromEntries(
    Object.entries(entries).filter(([, time]) => Number.isFinite(time) && Date.now() - Number(time) <= LIFETIME_MS),
  );
}

function writeConsumed(consumed: Record<string, number>): void {
  window.__talvoMindraConsumedAuthCallbackRoutes = consumed;
  if (Object.keys(consumed).length > 0) localStore.setJson(KEY, consumed);
  else localStore.remove(KEY);
}

/** Whether this sign-in callback has been used up: shells hand over the same address again after a reload. */
export function isConsumedAuthCallbackRoute(address: string): boolean {
  const key = authCallbackKey(address);
  if (!key) return false;
  const consumed = readConsumed();
  writeConsumed(consumed);
  return key in consumed;
}

/** Remembers a callback whose code gave a session. One that failed may be tried again, so it is not remembered. */
export function consumeAuthCallbackRoute(address: string): void {
  const key = authCallbackKey(address);
  if (key && !key.startsWith('error:')) writeConsumed({ ...readConsumed(), [key]: Date.now() });
}
