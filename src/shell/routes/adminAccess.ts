/*
 * Reduces the sign-in state to one verdict on access to the administration.
 */
import { isOwnerOrAdminRole } from '../../core/auth/roles';
import type { AuthState } from '../../core/auth/useAuth';

export type AdminAccess = 'loading' | 'login' | 'forbidden' | 'allowed';

export function resolveAdminAccess({ loading, roleLoading, user, role }: AuthState): AdminAccess {
  if (loading) return 'loading';
  if (!user) return 'login';
  // A role that is already set does not count until its loading ends.
  if (roleLoading) return 'loading';
  return isOwnerOrAdminRole(role) ? 'allowed' : 'forbidden';
}
