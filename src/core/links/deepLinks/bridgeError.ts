import { tabStore } from '../../safeStorage';

const KEY = 'talvomindra.auth.lastError';

export function storeAuthBridgeError(message: string): void {
  tabStore.setText(KEY, message);
}

/** Why a sign-in that ended outside the app failed; given once. */
export function consumeLastAuthBridgeError(): string | null {
  const message = tabStore.getText(KEY);
  tabStore.remove(KEY);
  return message;
}
