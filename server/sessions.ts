import type { Caller, Database } from './database/database';
import type { Tokens } from './tokens';

export type SignedInCaller = Caller & { sessionId: string };

export interface Sessions {
  /** The caller behind an access token; null when it is forged, has expired, or its session was signed out. */
  callerOf(accessToken: string): Promise<SignedInCaller | null>;
  /** Makes a sign-out hold in this process at once. Other processes notice it within a second. */
  closed(sessionIds: Iterable<string>): void;
}

/** How long a session lookup is cached. */
const CACHE_MS = 750;

export function createSessions(tokens: Tokens, database: Database): Sessions {
  const lookups = new Map<string, Promise<boolean>>();

  async function findOpen(sessionId: string, userId: string, refreshNumber: number): Promise<boolean> {
    const turn = `session ${userId}`;
    const [session] = await database.asService(
      (sql) => sql.query<{ used_number: number }>('select used_number from auth.sessions where id = $1', [sessionId]),
      turn,
    );
    if (session && session.used_number < refreshNumber) {
      // On a full disk this fails, and reading must go on. The next request tries again.
      const use = 'update auth.sessions set used_number = greatest(used_number, $2) where id = $1';
      await database.asService((sql) => sql.query(use, [sessionId, refreshNumber]), turn).catch(() => {});
    }
    return session !== undefined;
  }

  function isOpen(sessionId: string, userId: string, refreshNumber: number): Promise<boolean> {
    const cached = lookups.get(sessionId);
    if (cached) return cached;
    const lookup = findOpen(sessionId, userId, refreshNumber);
    lookups.set(sessionId, lookup);
    setTimeout(() => lookups.get(sessionId) === lookup && lookups.delete(sessionId), CACHE_MS).unref();
    return lookup;
  }

  return {
    async callerOf(accessToken) {
      const claims = await tokens.verify(accessToken);
      if (claims?.role !== 'authenticated' || typeof claims.sub !== 'string') return null;
      const { sub: userId, session_id: sessionId } = claims;
      if (typeof sessionId !== 'string') return null;
      if (!(await isOpen(sessionId, userId, Number(claims.refresh_number ?? 0)))) return null;
      return { userId, email: typeof claims.email === 'string' ? claims.email : null, accessToken, sessionId };
    },
    closed(sessionIds) {
      for (const id of sessionIds) lookups.delete(id);
    },
  };
}
