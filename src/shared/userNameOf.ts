/** What a user is called: the signed-in one by their email address, everybody else by a shortened id. */
export const userNameOf = (userId: string, email?: string | null): string =>
  email?.split('@')[0] || `${userId.slice(0, 8)}...`;
