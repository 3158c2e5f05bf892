/** After this long without an answer, a hand-over to secure sign-in counts as stalled. */
export const SIGN_IN_FALLBACK_MS = 8000;
const PAUSE_BEFORE_OAUTH_MS = 250;

/** Lets the screen show that it is leaving before the provider's page takes over. */
export function pauseBeforeOAuth(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, PAUSE_BEFORE_OAUTH_MS));
}

export function scheduleSignInFallback(onStalled: () => void): ReturnType<typeof setTimeout> {
  return setTimeout(onStalled, SIGN_IN_FALLBACK_MS);
}
