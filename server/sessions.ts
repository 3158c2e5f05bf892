import type { Caller, Database } from './database/database';
import type { Tokens } from './tokens';

export interface Sessions {
  /** The caller behind an access token; null when it is forged, has expired, or its session was signed out. */
  callerOf(accessToken: string): Promise<Caller | null>;
  /** Makes a sign-out hold in this process at once. Other processes notice it within a second. */
  closed(sessionIds: Iterable<string>): void;
}

/** How long a session lookup is cached. */
const CACHE_MS = 750;

export function createSessions(tokens: Tokens, database: Database): Sessions {
  const lookups = new Map<string, Promise<boolean>>();

  function isOpen(sessionId: string, userId: string): Promise<boolean> {
    const cached = lookups.get(sessionId);
    if (cached) return cached;
    const lookup = database
      .asService((sql) => sql.query('select 1 from auth.sessions where id = $1', [sessionId]), `session ${userId}`)
      .then((rows) => rows.length > 0);
    lookups.set(sessionId, lookup);
    setTimeout(() => lookups.get(sessionId) === lookup && lookups.delete(sessionId), CACHE_MS).unref();
    return lookup;
  }

  return {
    async callerOf(accessToken) {
      const claims = await tokens.verify(accessToken);
      if (claims?.role !== 'authenticated' || typeof claims.sub !== 'string') return null;
      if (typeof claims.session_id !== 'string' || !(await isOpen(claims.session_id, claims.sub))) return null;
      return { userId: claims.sub, email: typeof claims.email === 'string' ? claims.email : null, accessToken };
    },
    closed(sessionIds) {
      for (const id of sessionIds) lookups.delete(id);
    },
  };
}
