import { activeSession } from './auth/activeSession';

type Reset = (userId?: string, earlierId?: string) => void;

/** Registers what must be forgotten when another user, or nobody, is signed in. Returns its remover. */
export function registerAccountCache(reset: Reset): () => void {
  return activeSession.subscribe((session, earlier) => {
    const [userId, earlierId] = [session?.user.id, earlier?.user.id];
    if (userId !== earlierId) reset(userId, earlierId);
  });
}

/**
 * Registers what somebody has begun to write. Another window may change the account at any time: the text then waits
 * for its writer, and nobody else sees it.
 */
export function registerAccountDraft<Draft>(read: () => Draft, show: (draft: Draft | undefined) => void): void {
  const waiting = new Map<string, Draft>();
  registerAccountCache((userId, earlierId) => {
    if (earlierId) waiting.set(earlierId, read());
    show(userId ? waiting.get(userId) : undefined);
  });
}

export const signedInUser = (): string | undefined => activeSession.getState()?.user.id;
export const isSignedIn = (userId: string): boolean => userId === signedInUser();

let lastUser: string | undefined;
const emails = new Map<string, string>();
activeSession.subscribe((session, earlier) => {
  const user = (session ?? earlier)?.user;
  lastUser = user?.id;
  if (user?.email) emails.set(user.id, user.email);
});

/** Whose it is what somebody writes in this window. When a session has ended, the rest is still of its account. */
export const writerHere = (): string | undefined => signedInUser() ?? lastUser;

/** The address of somebody who is, or was, signed in here. */
export const emailOf = (userId: string): string => emails.get(userId) ?? 'another account';
