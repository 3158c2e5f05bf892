import { createStore } from 'zustand/vanilla';
import type { AuthSession } from '../backend/types';
import { isLogoutOfThisVisit } from './logoutFlag';

/** The session that this window works with. It alone says who is signed in: all others ask it, or follow it. */
export const activeSession = createStore<AuthSession | null>(() => null);

export const getActiveSession = activeSession.getState;

/** After a log-out, storage and late answers still hold the old session. Whoever signs in clears the log-out's mark first. */
export function setActiveSession(session: AuthSession | null): void {
  if (session && !getActiveSession() && isLogoutOfThisVisit()) return;
  activeSession.setState(session, true);
}
