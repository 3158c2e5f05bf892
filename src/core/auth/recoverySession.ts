import { localStore, tabStore } from '../safeStorage';

const KEY = 'talvoMindra.auth.recoverySession';
const USED_AT_KEY = 'talvoMindra.auth.resetLinkUsedAt';
/** A reset link is good for an hour. */
const LINK_LIFETIME_MS = 3_600_000;

/** Notes that this tab's session of this user came from a password-reset link. */
export function markRecoverySession(userId: string): void {
  tabStore.setText(KEY, userId);
  localStore.setText(USED_AT_KEY, String(Date.now()));
}

/** Whether this browser has used a reset link that could still be good: no other browser has asked for it then. */
export const wasResetLinkUsedHere = (): boolean =>
  Date.now() - Number(localStore.getText(USED_AT_KEY)) < LINK_LIFETIME_MS;

/** Whether this user may set a new password without the old one: only right after their own reset link. */
export function isRecoverySession(userId: string | null | undefined): boolean {
  return Boolean(userId) && tabStore.getText(KEY) === userId;
}

export function clearRecoverySession(): void {
  tabStore.remove(KEY);
}
