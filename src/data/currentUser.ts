import { BackendClient } from '../core/backend/BackendClient';

/** The signed-in user's id; throws "User not authenticated" when there is none. */
export async function requireUserId(): Promise<string> {
  const { data, error } = await BackendClient.auth.ensureFreshSession();
  const id = data.session?.user.id;
  if (error || !id) throw new Error('User not authenticated');
  return id;
}
