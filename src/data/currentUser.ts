import { BackendClient } from '../core/backend/BackendClient';

/** The signed-in user's id; throws "User not authenticated" when there is none. */
export async function requireUserId(): Promise<string> {
  const { data, error } = await BackendClient.auth.ensureFreshSession();
  const id = data.session?.user.id;
  if (error || !id) throw new Error('User not authenticated');
  return id;
}

/** An `or` filter for the rows that a user sees: their own, and those that belong to nobody. */
export const buildVisibilityFilter = (userId?: string | null): string =>
  userId ? `created_by.eq.${userId},created_by.is.null` : 'created_by.is.null';
