import { errorText } from '../../shared/errorText';
import type { AuthSession, BackendError } from '../backend/types';
import { resolvePostAuthRedirect, storePostAuthRedirect } from './postAuthRedirect';
import type { SignInFlow, Step } from './signInFlow';
import {
  refusalMessage,
  resetLinkMessage,
  SECURE_SIGN_IN_FAILED_MESSAGE,
  START_FAILED_MESSAGE,
} from './signInMessages';
import { readSignInQuery, type SignInQuery } from './signInQuery';
import { EMPTY_FIELDS } from './signInState';

/** Finds out what the address and the device ask for: runs when the screen appears and whenever the address changes. */
export function runLoginCallbackFlow(flow: SignInFlow): Promise<void> {
  return flow.run(async (step) => {
    const { services } = flow;
    flow.isAboutForm = false;
    services.stashPendingAndroidShare();
    void services.readWaysIn().then(flow.show);
    const bridgeError = services.consumeLastAuthBridgeError();
    if (bridgeError) flow.show({ error: bridgeError, phase: 'form' });

    const query = readSignInQuery(services.search());
    rememberDestination(query);
    flow.show({ choosesAccount: query.choosesAccount });

    if (query.choosesAccount) return listAccounts(flow, step);
    if (query.reauthenticates) return continueReauthentication(flow, step);
    flow.show({ accounts: [] });
    if (query.addsAccount) return flow.settle({ addsAccount: true, phase: 'form' });

    if (query.refusal !== null && !query.isRecovery && (await offerPasswordAfterFailure(flow, step, query.refusal)))
      return;

    // A reset link opened right after signing out must work, whatever flags the sign-out left.
    const opensResetLink = query.isRecovery && query.code !== null;
    if (services.isLogoutInProgress() && !opensResetLink) {
      flow.settle({ phase: 'signedOut', error: null });
      return flow.show({ accounts: await step(services.accounts.getRememberedAccounts().catch(() => [])) });
    }

    flow.awaitRedirect({ phase: query.isCallback ? 'redirecting' : 'checking' });
    await step(services.fetchLaunchUrlOnce());
    if (!query.isCallback) {
      if (await resumePendingAccount(flow, step)) return;
      await step(services.waitForNativeAuthCallback());
    }
    await finishSignIn(flow, step, query);
  });
}

function rememberDestination(query: SignInQuery) {
  if (query.returnTo !== null) storePostAuthRedirect(query.returnTo);
  else if (!query.isCallback && !query.choosesAccount && !query.reauthenticates) {
    storePostAuthRedirect(resolvePostAuthRedirect());
  }
}

async function listAccounts({ services, settle }: SignInFlow, step: Step) {
  settle({ phase: 'form', error: null, expiredAccountId: null, loadingAccounts: true });
  const [result] = await step(Promise.allSettled([services.accounts.getRememberedAccounts()]));
  settle({
    loadingAccounts: false,
    ...(result.status === 'fulfilled'
      ? { accounts: result.value }
      : { error: errorText(result.reason, 'Unable to load saved accounts.') }),
  });
}

async function continueReauthentication(flow: SignInFlow, step: Step) {
  const { auth } = flow.services;
  const reauthentication = await step(auth.getPendingReauthentication());
  const { pending } = reauthentication.data;
  if (pending?.accountId) return reauthenticate(flow, step, pending, null);
  const { data } = await step(auth.getPendingAddAccount());
  if (data.pending) return flow.settle({ addsAccount: true, phase: 'form', error: null });
  flow.fail(reauthentication.error, 'Choose the account again to finish switching.');
}

/**
 * An account that was being added or signed in again was refused by the provider, or its code could not be exchanged;
 * tells whether that is so. The earlier account's session comes back by itself, and opening its workspace would hide it.
 */
async function offerPasswordAfterFailure(flow: SignInFlow, step: Step, refusal = ''): Promise<boolean> {
  const { attempt } = (await step(flow.services.auth.getLastAccountAuthAttempt())).data;
  if (!attempt) return false;
  const expired = 'accountId' in attempt ? attempt : null;
  // Every expired account is sent to the provider, also one that only has a password.
  const needsPassword = expired && refusal === 'provider_disabled';
  flow.settle({
    addsAccount: true,
    phase: 'form',
    error: needsPassword ? 'Sign in again to finish switching accounts.' : refusalMessage(refusal),
    fields: { ...EMPTY_FIELDS, email: expired?.expectedEmail ?? '' },
  });
  return true;
}

/** An account switch that a sign-out interrupted goes on; tells whether there was one. */
async function resumePendingAccount(flow: SignInFlow, step: Step): Promise<boolean> {
  const { auth } = flow.services;
  const reauthentication = await step(auth.getPendingReauthentication());
  const { pending } = reauthentication.data;
  if (pending?.accountId) {
    await reauthenticate(flow, step, pending, reauthentication.error);
    return true;
  }
  const { data } = await step(auth.getPendingAddAccount());
  if (data.pending) flow.settle({ addsAccount: true, phase: 'form' });
  return data.pending !== null;
}

async function reauthenticate(
  flow: SignInFlow,
  step: Step,
  pending: { accountId: string; expectedEmail: string },
  readError: BackendError | null,
) {
  flow.awaitRedirect({ error: null });
  const { accountId, expectedEmail } = pending;
  const work = flow.services.accounts.reauthenticateAccount(accountId, expectedEmail || undefined, {
    afterCentralLogout: true,
  });
  const [result] = await step(Promise.allSettled([work]));
  if (result.status === 'rejected') flow.fail(result.reason, errorText(readError, START_FAILED_MESSAGE));
}

interface Exchange {
  attempted: boolean;
  session: AuthSession | null;
  error: BackendError | null;
}

async function exchangeCode(flow: SignInFlow, code: string | null): Promise<Exchange> {
  if (!code || code === flow.lastExchangedCode) return { attempted: false, session: null, error: null };
  flow.lastExchangedCode = code;
  const { data, error } = await flow.services.auth.exchangeCodeForSession(code);
  return { attempted: true, session: data?.session ?? null, error };
}

/** Completes a sign-in that ends at this address, or finds the session that another part of the app completed. */
async function finishSignIn(flow: SignInFlow, step: Step, query: SignInQuery) {
  const { services } = flow;
  const now = readSignInQuery(services.search());
  const recentNative = services.hasRecentNativeAuthCallback();
  const exchange = await step(exchangeCode(flow, now.code));

  const enter = ({ user }: AuthSession) => {
    if (!query.isRecovery) return flow.completeSignIn();
    const recoveryEmail = services.isRecoverySession(user.id) ? null : (user.email ?? 'this account');
    const isDeadLink = recoveryEmail !== null && (exchange.error !== null || now.refusal !== null);
    flow.isAboutForm = isDeadLink;
    const error = isDeadLink ? resetLinkMessage(exchange.error, services.wasResetLinkUsedHere(now.code)) : null;
    const fields = { ...EMPTY_FIELDS, email: user.email ?? '' };
    flow.settle({ mode: 'recovery', phase: 'form', error, success: null, recoveryEmail, fields });
  };

  const askForNewLink = () => {
    services.rewriteAddress('/login');
    flow.isAboutForm = true;
    const fields = { ...flow.store.getState().fields, password: '', confirmation: '' };
    flow.settle({
      mode: 'forgot',
      phase: 'form',
      error: resetLinkMessage(exchange.error, services.wasResetLinkUsedHere(now.code)),
      fields,
    });
  };

  if (exchange.error) {
    if (!query.isRecovery && (await offerPasswordAfterFailure(flow, step))) return;
    // The same code may have been exchanged by another screen of this app a moment ago.
    const { session } = (await step(services.auth.getSession())).data;
    if (session && services.hasSessionTokens(session)) {
      // Without its used code, the address leads back to the form however often the page is reloaded.
      if (query.isRecovery) {
        services.rewriteAddress(services.isRecoverySession(session.user.id) ? '/login?recovery=1' : '/login');
      }
      return enter(session);
    }
    return query.isRecovery ? askForNewLink() : flow.fail(exchange.error, SECURE_SIGN_IN_FAILED_MESSAGE);
  }
  if (exchange.session && services.hasSessionTokens(exchange.session)) return enter(exchange.session);

  const isReturning = query.isCallback || now.isCallback || recentNative;
  const current = await step(services.auth.getSession({ forceRefresh: isReturning }));
  const { session } = current.data;
  if (session && services.hasSessionTokens(session)) return enter(session);

  const giveUp = (message = SECURE_SIGN_IN_FAILED_MESSAGE) =>
    query.isRecovery ? askForNewLink() : flow.fail(null, message);
  if (now.refusal !== null) return giveUp(refusalMessage(now.refusal));
  if (current.error) return flow.fail(current.error, SECURE_SIGN_IN_FAILED_MESSAGE);

  // No session yet. Where one may still arrive, the screen goes on waiting until the hand-over stalls.
  const isUnderWay = services.isAuthBrowserOpen() || services.isCodeExchangeInProgress();
  if (isReturning) {
    const nativeStillBusy = recentNative && !now.isCallback && !exchange.attempted;
    if (!isUnderWay && !nativeStillBusy) giveUp();
  } else if (services.wasAuthBrowserRecentlyFinished()) {
    giveUp();
  } else if (!flow.oauthStarted && !isUnderWay) {
    // A new password needs a session to go with it.
    if (query.isRecovery) askForNewLink();
    else flow.settle({ phase: 'form' });
  }
}
