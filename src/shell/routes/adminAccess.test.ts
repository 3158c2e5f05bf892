/*
 * Runs `resolveAdminAccess` on a table of sign-in states. Each row changes a few fields of a
 * signed-in user with an ordinary role and nothing left to load.
 */
import { expect, it } from 'vitest';
import type { AuthState } from '../../core/auth/useAuth';
import { type AdminAccess, resolveAdminAccess } from './adminAccess';

const user: AuthState['user'] = { id: 'u' };
const known: AuthState = { user, role: 'user', loading: false, roleLoading: false };

// Two rows pin the order of the decisions: an owner whose role is loading still waits, while a
// missing user goes to the login regardless.
it.each<[string, Partial<AuthState>, AdminAccess]>([
  ['an owner', { role: 'owner' }, 'allowed'],
  ['an administrator', { role: 'admin' }, 'allowed'],
  ['anybody else', {}, 'forbidden'],
  ['somebody whose role is still unknown', { role: 'owner', roleLoading: true }, 'loading'],
  ['nobody', { user: null, roleLoading: true }, 'login'],
  ['somebody who is still looked for', { user: null, loading: true }, 'loading'],
])('decides what %s may see of the administration', (_who, state, access) => {
  expect(resolveAdminAccess({ ...known, ...state })).toBe(access);
});
