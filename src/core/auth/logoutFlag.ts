import { tabStore } from '../safeStorage';

const KEY = 'talvoMindra.auth.logoutInProgress';
const LIFETIME_MS = 180_000;

let wasMarkedHere = false;

/** Keeps late session events from undoing a sign-out; set until the next sign-in or for three minutes. */
export function markLogoutInProgress(): void {
  tabStore.setText(KEY, String(Date.now()));
  wasMarkedHere = true;
}

/** Whether the sign-out happened since the app was loaded. After a load, the address is a link that somebody opened. */
export const isLogoutOfThisVisit = (): boolean => wasMarkedHere && isLogoutInProgress();

export function isLogoutInProgress(): boolean {
  const stored = tabStore.getText(KEY);
  if (stored === null) return false;
  const since = Number(stored);
  if (Number.isFinite(since) && since !== 0 && Date.now() - since <= LIFETIME_MS) return true;
  tabStore.remove(KEY);
  return false;
}

export function clearLogoutInProgress(): void {
  tabStore.remove(KEY);
}
