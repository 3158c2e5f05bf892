/*
 * Builds the session layer once, when it is first imported, and passes on the functions that the
 * rest of the program uses. The mirror comes first, because the store and the hosted client are
 * built on it. Sessions, accounts and sign-in follow, each taking those before it.
 */
import { createAccountStore } from './accountStore';
import { createAccounts } from './accounts';
import { createHostedAuth, createTemporaryAuth } from './hostedAuth';
import { createAuthMirror } from './mirror';
import { createSessions } from './sessions';
import { createSignIn } from './signIn';

/** Joins the parts of the session layer: each is given the others and imports none of them. */
const mirror = createAuthMirror();
const store = createAccountStore(mirror);

export const hostedAuth = createHostedAuth(mirror.storage);

export const sessions = createSessions({
  client: hostedAuth,
  mirror,
  accounts: store,
  // Accounts is declared further down, so it may be read only when this function runs; reading it
  // while sessions are being built would throw.
  recover: () => accounts.recoverRememberedSessionOnce(),
});

export const accounts = createAccounts({
  client: hostedAuth,
  passingClient: createTemporaryAuth,
  sessions,
  store,
  startOAuth: (options) => signIn.signInWithOAuthRedirect(options),
});

export const signIn = createSignIn({
  client: hostedAuth,
  passingClient: createTemporaryAuth,
  sessions,
  accounts,
  store,
  mirror,
});

export const { bootstrap: bootstrapNativeAuthStorage, writesSettled: nativeAuthWritesSettled } = mirror;
export const {
  startVisibilityRefresh: startSessionVisibilityRefresh,
  stopVisibilityRefresh: stopSessionVisibilityRefresh,
} = sessions;
export const { isCodeExchangeInProgress, isSigningOut } = signIn;
export const {
  clearPendingAccountAuth,
  clearLastAccountAuthAttempt,
  readPendingAddAccount,
  readPendingReauthentication,
  readLastAccountAuthAttempt,
} = store;
