import { BackendClient } from '../../core/backend/BackendClient';

/**
 * A token of the account that made a recording. Another one may have been chosen since, here or in another window, and
 * must neither get the recording nor be asked to store it.
 */
export async function getOwnerToken(userId: string): Promise<string> {
  const { auth } = BackendClient;
  const { session } = (await auth.getSession({ refreshIfNeeded: true })).data;
  if (session?.user.id === userId) return session.access_token;
  const { accounts } = (await auth.getRememberedAccounts({ includeTokens: true, refreshTokens: true })).data;
  const token = accounts.find(({ user }) => user.id === userId)?.token?.access_token;
  if (!token) throw new Error('It is kept here until the account that it was made in is signed in again.');
  return token;
}
