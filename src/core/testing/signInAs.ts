import { forgetAccount } from '../accountCaches';
import { activeSession } from '../auth/activeSession';

/** Signs somebody in, or nobody. What was kept for the one before is forgotten, also when that is the same person. */
export function signInAs(userId?: string): void {
  for (const id of ['somebody else', userId]) {
    activeSession.setState(id ? { access_token: id, refresh_token: id, user: { id } } : null, true);
  }
  if (!userId) forgetAccount();
}
