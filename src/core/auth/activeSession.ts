import { createStore } from 'zustand/vanilla';
import type { AuthSession } from '../backend/types';

/** The session that this window works with. It alone says who is signed in: all others ask it, or follow it. */
export const activeSession = createStore<AuthSession | null>(() => null);

export const getActiveSession = activeSession.getState;
export const setActiveSession = (session: AuthSession | null): void => activeSession.setState(session, true);
