export interface NamedUser {
  username?: string | null;
  email?: string | null;
}

/** What a user is called: the signed-in one by the username, else by the email address, everybody else by a shortened id. */
export const userNameOf = (userId: string, user?: NamedUser | null): string =>
  user?.username || user?.email?.split('@')[0] || `${userId.slice(0, 8)}...`;
