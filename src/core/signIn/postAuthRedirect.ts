import { tabStore } from '../safeStorage';

const STORAGE_KEY = 'talvoMindra.postAuthRedirect';
export const DEFAULT_DESTINATION = '/dashboard';

/** Stands in for the app's own origin: a path that resolves to another one leaves the app. */
const OWN_ORIGIN = 'https://app.invalid';

function decode(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Browsers read "/\host" and a slash, a tab and a slash as another site, so the resolved address counts as well. */
function staysInApp(path: string): boolean {
  if (!path.startsWith('/') || !URL.canParse(path, OWN_ORIGIN)) return false;
  const { origin, pathname } = new URL(path, OWN_ORIGIN);
  return origin === OWN_ORIGIN && !pathname.startsWith('//') && !pathname.startsWith('/login');
}

/** The path to open after signing in, or null when it is unsafe or would lead back to the sign-in screen. */
export function sanitizePostAuthRedirect(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  // A path that is one already keeps its encoding: decoding "?text=Tom%20%26%20Jerry" would cut the text.
  const path = value.startsWith('/') ? value : decode(value);
  return staysInApp(path) && staysInApp(decode(path)) ? path : null;
}

/** Remembers a safe path for this tab; any other leaves the stored one as it was. */
export function storePostAuthRedirect(candidate: unknown): void {
  const path = sanitizePostAuthRedirect(candidate);
  if (path) tabStore.setText(STORAGE_KEY, path);
}

export function readStoredPostAuthRedirect(): string | null {
  return sanitizePostAuthRedirect(tabStore.getText(STORAGE_KEY));
}

export function takeStoredPostAuthRedirect(): string | null {
  const path = readStoredPostAuthRedirect();
  tabStore.remove(STORAGE_KEY);
  return path;
}

/** The safe candidate, else the stored path, which stays stored, else the dashboard. */
export function resolvePostAuthRedirect(candidate?: unknown): string {
  return sanitizePostAuthRedirect(candidate) ?? readStoredPostAuthRedirect() ?? DEFAULT_DESTINATION;
}
