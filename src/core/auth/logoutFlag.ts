import { tabStore } from '../safeStorage';

const KEY = 'talvoMindra.auth.logoutInProgress';
const LIFETIME_MS = 180_000;

/** Keeps late session events from undoing a sign-out; set until the next sign-in or for three minutes. */
export function markLogoutInProgress(): void {
  tabStore.setText(KEY, String(Date.now()));
}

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
