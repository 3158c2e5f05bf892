import type { AuthSession } from '../backend/types';
import { authTrace } from './authTrace';

/** The window event that brings a new session to every screen. */
export const AUTH_SESSION_UPDATED_EVENT = 'talvoMindraAuthSessionUpdated';
export const AUTH_BROWSER_FINISHED_EVENT = 'talvoMindraAuthBrowserFinished';

declare global {
  interface WindowEventMap {
    talvoMindraAuthSessionUpdated: CustomEvent<{ session: AuthSession | null; source: string }>;
    talvoMindraAuthBrowserFinished: Event;
  }
}

export function dispatchAuthSessionUpdated(session: AuthSession | null, source = 'unknown'): void {
  if (typeof window === 'undefined') return;
  authTrace('Auth session update event dispatching', {
    source,
    path: window.location.pathname,
    email: session?.user.email,
    userId: session?.user.id,
    signedIn: Boolean(session?.access_token),
  });
  window.dispatchEvent(new CustomEvent(AUTH_SESSION_UPDATED_EVENT, { detail: { session, source } }));
}

/** Whether an event of this source brings back the same account's session, and so tells of no switch. */
export const isRecoveredSession = (source: string): boolean => source.endsWith('recoverRememberedSession');
