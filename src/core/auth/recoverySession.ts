import { localStore, tabStore } from '../safeStorage';

const KEY = 'talvoMindra.auth.recoverySession';
const USED_CODE_KEY = 'talvoMindra.auth.usedResetCode';

/** Notes that this tab's session of this user came from the password-reset link with this code, good for one use. */
export function markRecoverySession(userId: string, code: string): void {
  tabStore.setText(KEY, userId);
  localStore.setText(USED_CODE_KEY, code);
}

/** Whether this browser used the reset link with this code last. */
export const wasResetLinkUsedHere = (code: string | null): boolean =>
  code !== null && localStore.getText(USED_CODE_KEY) === code;

/** Whether this user may set a new password without the old one: only right after their own reset link. */
export function isRecoverySession(userId: string | null | undefined): boolean {
  return Boolean(userId) && tabStore.getText(KEY) === userId;
}

export function clearRecoverySession(): void {
  tabStore.remove(KEY);
}
