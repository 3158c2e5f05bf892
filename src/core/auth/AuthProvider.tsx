/*
 * Gives the tree below the signed-in state and the operations that change it, joined into one
 * context value. The state lives in a store that an effect starts and `useStore` reads; the
 * operations call the backend client and throw on failure, so callers catch instead of checking a
 * result. Of the operations, only signing out writes to that store directly. Reminders, the watch
 * and an opening window are told along the way, and trouble with them is never passed on to the
 * caller.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { withTimeout } from '../../shared/withTimeout';
import { navigateHistory } from '../app/historyNavigation';
import { BackendClient } from '../backend/BackendClient';
import { pauseLiveChanges } from '../backend/liveChanges';
import type { AuthUser, BackendResult } from '../backend/types';
import { type TextNotice, useNotification } from '../notices/NotificationProvider';
import { createAuthState } from './authState';
import {
  bootstrapNativeAuthStorage,
  isSigningOut,
  startSessionVisibilityRefresh,
  stopSessionVisibilityRefresh,
} from './sessionLayer';
import { AuthContext, type AuthValue } from './useAuth';

const SILENCE_TIMEOUT_MS = 2000;

/** The data of a backend call; its failure is thrown, and logged under a heading. */
async function orThrow<Data>(heading: string, call: Promise<BackendResult<Data>>): Promise<NonNullable<Data>> {
  // An answer with neither error nor data counts as a failure too, so a caller that gets past the
  // await has a value.
  const { data, error } = await call;
  if (!error && data) return data;
  console.error(heading, error);
  throw error ?? new Error('The backend gave no answer. Please try again.');
}

/** A window that another one opened for signing in hands the session back, within this origin. */
async function notifyOpener(): Promise<void> {
  const opener: Window | null = window.opener;
  if (!opener || opener.closed) return;
  // The session is read back from the client, so this has to run after a sign-in has succeeded;
  // without a session nothing is posted.
  const { data } = await BackendClient.auth.getSession();
  if (!data.session) return;
  const { access_token, refresh_token, user } = data.session;
  opener.postMessage({ type: 'AUTH_SUCCESS', session: { access_token, refresh_token, user } }, window.location.origin);
}

/** Whoever uses this device next must not be shown the reminders of somebody who has signed out. */
async function silenceReminders(): Promise<void> {
  // A failure or a timeout ends here as a warning, so that signing out goes on while the server is
  // silent.
  try {
    const { silenceNotificationDevice } = await import('../reminders/deviceRegistration');
    await withTimeout(silenceNotificationDevice(), SILENCE_TIMEOUT_MS, 'The server did not answer in time.');
  } catch (error) {
    console.warn('Reminders may still be shown on this device:', error);
  }
}

/** Somebody who could not sign out is still here. */
async function resumeReminders(): Promise<void> {
  // `signOut` starts this without awaiting it and then throws its own error, so a failure here
  // must not escape.
  try {
    const { registerThisDevice } = await import('../reminders/deviceRegistration');
    await registerThisDevice();
  } catch (error) {
    console.warn('Reminders may no longer be shown on this device:', error);
  }
}

/** It stays until it is closed or the account changes again: whoever works here may be looking elsewhere. */
const replacedNotice = (earlier: AuthUser, current: AuthUser, hasEnded: boolean): TextNotice => ({
  type: 'warning',
  message: `${hasEnded ? `Your session as ${earlier.email} has ended.` : 'The account was changed in another window.'} You are now signed in as ${current.email}.`,
  until: new Promise(() => {}),
  action: { label: 'Choose account', onClick: () => navigateHistory('/login?choose_account=1') },
});

export function AuthProvider({ children }: { children: ReactNode }) {
  const { showNotification } = useNotification();
  // Held as state and not with `useMemo`, whose values React may drop: a second store would start
  // without the current user.
  const [auth] = useState(() =>
    createAuthState({
      backend: BackendClient,
      bootstrapNativeAuthStorage,
      isSigningOut,
      // The notices of the earlier account are just being taken away.
      onAccountReplaced: (...change) => queueMicrotask(() => showNotification(replacedNotice(...change))),
    }),
  );
  // React takes what `start` returns as the effect's cleanup.
  useEffect(() => auth.start(), [auth]);
  const state = useStore(auth.store);

  // Reduced to a boolean so that a switch from one account straight to another, or a new user
  // object, does not restart the refresh.
  const isSignedIn = state.user !== null;
  useEffect(() => {
    if (!isSignedIn) return;
    startSessionVisibilityRefresh();
    return stopSessionVisibilityRefresh;
  }, [isSignedIn]);

  // These do not depend on the state, so they keep their identity when it changes. Effects such as
  // the one in `useRememberedAccounts` list them as dependencies and would otherwise load again at
  // each change.
  const operations = useMemo((): Omit<AuthValue, keyof typeof state> => {
    const backend = BackendClient.auth;
    return {
      async signIn(email, password) {
        const data = await orThrow('Error signing in:', backend.signInWithPassword({ email, password }));
        // Not awaited, and its failure is dropped: the sign-in has already succeeded here.
        notifyOpener().catch(() => {});
        return data;
      },
      async signOut() {
        // Live changes and reminders stop before the session ends. If the backend then refuses,
        // both are resumed and the user stays set.
        const resumeLiveChanges = pauseLiveChanges();
        await silenceReminders();
        try {
          await orThrow('Error signing out:', backend.signOut());
        } catch (error) {
          resumeLiveChanges();
          void resumeReminders();
          throw error;
        }
        // Reached only once the backend has confirmed. The watch is cleared afterwards without
        // waiting, as its failure cannot undo the sign-out.
        auth.setUser(null);
        import('../wearCompanion')
          .then(({ clearWearQuickTaskContext }) => clearWearQuickTaskContext())
          .catch((error: unknown) => console.warn('Could not clear the watch:', error));
      },
      async switchAccount() {
        await orThrow('Error switching accounts:', backend.switchAccount());
      },
      updatePassword: (change) => orThrow('Error changing the password:', backend.updatePassword(change)),
      async getRememberedAccounts() {
        // The list comes wrapped in an object, so an empty list still passes the check for data in
        // `orThrow`.
        return (await orThrow('Error listing accounts:', backend.getRememberedAccounts())).accounts;
      },
      async switchToAccount(...account) {
        await orThrow('Error switching accounts:', backend.switchToAccount(...account));
      },
      async reauthenticateAccount(...account) {
        await orThrow('Error reauthenticating account:', backend.reauthenticateAccount(...account));
      },
      async addAccount(options) {
        await orThrow('Error adding account:', backend.addAccount(options));
      },
    };
  }, [auth]);

  // Keeps the context value the same when only the parent renders, so that its consumers do not
  // render again.
  const value = useMemo(() => ({ ...state, ...operations }), [state, operations]);
  return <AuthContext value={value}>{children}</AuthContext>;
}
