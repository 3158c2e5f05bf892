import { createContext, use } from 'react';
import type { AuthUser, BackendAuth, ListedAccount } from '../backend/types';

export type AuthRole = 'owner' | 'admin' | 'user';

export interface AuthState {
  user: AuthUser | null;
  /** The role in this app; "user" until another one is known. */
  role: AuthRole;
  /** Whether the session is still being looked for. */
  loading: boolean;
  roleLoading: boolean;
}

type Operation<Name extends keyof BackendAuth, Result = void> = (
  ...args: Parameters<BackendAuth[Name]>
) => Promise<Result>;

type DataOf<Name extends keyof BackendAuth> =
  ReturnType<BackendAuth[Name]> extends Promise<{ data: infer Data }> ? NonNullable<Data> : never;

/** Every operation throws its failure, whose message is meant for the user. */
export interface AuthValue extends AuthState {
  signIn: (email: string, password: string) => Promise<DataOf<'signInWithPassword'>>;
  signOut: () => Promise<void>;
  switchAccount: Operation<'switchAccount'>;
  updatePassword: Operation<'updatePassword', DataOf<'updatePassword'>>;
  getRememberedAccounts: () => Promise<ListedAccount[]>;
  switchToAccount: Operation<'switchToAccount'>;
  reauthenticateAccount: Operation<'reauthenticateAccount'>;
  addAccount: Operation<'addAccount'>;
}

const outsideProvider = () => Promise.reject(new Error('Signing in is not available here.'));
const nothing = async () => {};

export const AuthContext = createContext<AuthValue>({
  user: null,
  role: 'user',
  loading: true,
  roleLoading: true,
  signIn: outsideProvider,
  signOut: nothing,
  switchAccount: nothing,
  updatePassword: outsideProvider,
  getRememberedAccounts: async () => [],
  switchToAccount: nothing,
  reauthenticateAccount: nothing,
  addAccount: nothing,
});

/** Who is signed in, with which role, and what can be done about it. */
export function useAuth(): AuthValue {
  return use(AuthContext);
}
