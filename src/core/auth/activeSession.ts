import { createStore } from 'zustand/vanilla';
import type { AuthSession } from '../backend/types';
import { isLogoutOfThisVisit } from './logoutFlag';

/** The session that this window works with. It alone says who is signed in: all others ask it, or follow it. */
export const activeSession = createStore<AuthSession | null>(() => null);

export const getActiveSession = activeSession.getState;

let choices = 0;

/** Runs what signs somebody in, or changes the account, from this window: whoever did it need not be told. */
export async function chooseAccount<Result>(work: () => Promise<Result>): Promise<Result> {
  choices += 1;
  try {
    return await work();
  } finally {
    choices -= 1;
  }
}

export const isAccountChosenHere = (): boolean => choices > 0;

/** After a log-out, storage and late answers still hold the old session. Whoever signs in clears the log-out's mark first. */
export function setActiveSession(session: AuthSession | null): void {
  if (session && !getActiveSession() && isLogoutOfThisVisit()) return;
  activeSession.setState(session, true);
}
