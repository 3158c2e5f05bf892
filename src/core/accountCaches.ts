type Reset = (userId?: string, earlierId?: string) => void;

const resets = new Set<Reset>();
const emails = new Map<string, string>();
let signedInId: string | undefined;

/** Registers what must be forgotten when another user, or nobody, is signed in. Returns its remover. */
export function registerAccountCache(reset: Reset): () => void {
  resets.add(reset);
  return () => resets.delete(reset);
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

export const signedInUser = (): string | undefined => signedInId;
export const isSignedIn = (userId: string): boolean => userId === signedInId;

/** The address of somebody who is, or was, signed in here. */
export const emailOf = (userId: string): string => emails.get(userId) ?? 'another account';

/** Run by the session layer whenever the id of the signed-in user changes. */
export function resetAccountCaches(userId?: string, email?: string): void {
  const earlierId = signedInId;
  signedInId = userId;
  if (userId && email) emails.set(userId, email);
  for (const reset of resets) reset(userId, earlierId);
}
