import type { Caller } from './database/database';
import type { Tokens } from './tokens';

export interface Sessions {
  /** The caller behind an access token; null when it is forged, has ended, or its session was signed out. */
  callerOf(accessToken: string): Caller | null;
  opened(sessionId: string): void;
  closed(sessionIds: Iterable<string>): void;
}

/** Knows the open sessions by heart, so that signing out everywhere takes effect at once and costs no query. */
export function createSessions(tokens: Tokens, open: Iterable<string>): Sessions {
  const sessions = new Set(open);
  return {
    callerOf(accessToken) {
      const claims = tokens.verify(accessToken);
      if (claims?.role !== 'authenticated' || typeof claims.sub !== 'string') return null;
      if (typeof claims.session_id !== 'string' || !sessions.has(claims.session_id)) return null;
      return { userId: claims.sub, email: typeof claims.email === 'string' ? claims.email : null, accessToken };
    },
    opened: (sessionId) => void sessions.add(sessionId),
    closed: (sessionIds) => {
      for (const id of sessionIds) sessions.delete(id);
    },
  };
}
