import { registerAccountCache, signedInUser } from '../../core/accountCaches';
import { BackendClient } from '../../core/backend/BackendClient';
import type { AuthUser } from '../../core/backend/types';
import { logger } from '../../shared/logger';
import { singleFlight } from '../../shared/singleFlight';
import { type NamedUser, userNameOf } from '../../shared/userNameOf';

export interface UserInfo {
  displayName: string;
  email: string;
}

const userCache = new Map<string, UserInfo>();
registerAccountCache(() => userCache.clear());
const listeners = new Set<() => void>();

const shortened = (userId: string): UserInfo => ({ displayName: userNameOf(userId), email: '' });

type SignedInUser = Pick<AuthUser, 'id' | 'user_metadata'> & NamedUser;

function describe(userId: string, user: SignedInUser | null): UserInfo {
  if (user?.id !== userId) return shortened(userId);
  const { username, email, user_metadata } = user;
  const displayName = username || email ? userNameOf(userId, user) : (user_metadata?.full_name ?? '');
  return { displayName, email: email ?? '' };
}

/** Every card of a board asks at the same moment. */
const loadSignedInUser = singleFlight(async (): Promise<SignedInUser | null> => {
  try {
    const { user } = (await BackendClient.auth.getUser()).data;
    if (!user) return null;
    const profiles = BackendClient.from<NamedUser>('profiles');
    const { data, error } = await profiles.select('username').eq('id', user.id).maybeSingle();
    // Without it, the start of the email address names the person.
    if (error) logger.warn('The username could not be read:', error);
    return { ...user, username: data?.username };
  } catch (error) {
    logger.error('Error in getBatchUserInfo:', error);
    return null;
  }
}, signedInUser);

/** Names of the authors of rows. Only the signed-in user has one; everybody else is shown by a shortened id. */
async function getBatchUserInfo(userIds: readonly string[]): Promise<Map<string, UserInfo>> {
  const result = new Map<string, UserInfo>();
  const missing = userIds.filter((id) => !userCache.has(id));
  if (missing.length > 0) {
    const user = await loadSignedInUser();
    // A failed lookup is not cached, or the person would see an id for their name until the next reload.
    if (user) {
      for (const id of missing) userCache.set(id, describe(id, user));
      for (const listener of listeners) listener();
    }
  }
  for (const id of userIds) result.set(id, userCache.get(id) ?? shortened(id));
  return result;
}

async function getUserInfo(userId: string | null | undefined): Promise<UserInfo> {
  if (!userId) return { displayName: 'Unknown User', email: '' };
  return (await getBatchUserInfo([userId])).get(userId) ?? shortened(userId);
}

export const UserInfoService = {
  getUserInfo,
  getBatchUserInfo,
  /** What is known already, so that the first render need not wait. */
  peek: (userId: string): UserInfo | undefined => userCache.get(userId),
  /** A name for plain text, which cannot wait for the lookup that it starts. */
  nameOf(userId: string): string {
    const known = userCache.get(userId);
    if (!known) void getBatchUserInfo([userId]);
    return (known ?? shortened(userId)).displayName;
  },
  /** The same for texts that can wait, and are not written again later. */
  async loadNames(): Promise<(userId: string) => string> {
    const user = await loadSignedInUser();
    return (userId) => describe(userId, user).displayName;
  },
  /** Calls back when more names are known. */
  subscribe(listener: () => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
  countKnown: () => userCache.size,
  clearCache: () => userCache.clear(),
};
