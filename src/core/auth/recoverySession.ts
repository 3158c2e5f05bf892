import { tabStore } from '../safeStorage';

const KEY = 'talvoMindra.auth.recoverySession';

/** Notes that this tab's session of this user came from a password-reset link. */
export function markRecoverySession(userId: string): void {
  tabStore.setText(KEY, userId);
}

/** Whether this user may set a new password without the old one: only right after their own reset link. */
export function isRecoverySession(userId: string | null | undefined): boolean {
  return Boolean(userId) && tabStore.getText(KEY) === userId;
}

export function clearRecoverySession(): void {
  tabStore.remove(KEY);
}
