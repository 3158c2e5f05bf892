import type { SignInFlow } from './signInFlow';
import { START_FAILED_MESSAGE } from './signInMessages';
import { pauseBeforeOAuth } from './signInWaits';

/** Sends the person to the provider's page. */
export async function startOAuthSignIn(flow: SignInFlow): Promise<void> {
  const { services } = flow;
  flow.stop();
  services.clearLogoutInProgress();
  flow.oauthStarted = true;
  flow.isAboutForm = false;
  flow.awaitRedirect({ error: null });
  await pauseBeforeOAuth();
  try {
    const { error } = await services.auth.signInWithOAuth({ forceNew: true });
    if (error) throw error;
  } catch (error) {
    flow.oauthStarted = false;
    flow.fail(error, START_FAILED_MESSAGE);
  }
}

/**
 * "Try again": after a refused form or a dead reset link, the form can be filled in. Otherwise goes on with the account that was being signed
 * in, else starts over with the provider.
 */
export async function retrySignIn(flow: SignInFlow): Promise<void> {
  if (flow.isAboutForm) return flow.settle({ phase: 'form', error: null });
  const { auth, accounts, clearLogoutInProgress, fetchLaunchUrlOnce } = flow.services;
  flow.stop();
  clearLogoutInProgress();
  flow.oauthStarted = false;
  flow.awaitRedirect({ error: null });
  try {
    await fetchLaunchUrlOnce();
    const { pending } = (await auth.getPendingReauthentication()).data;
    if (pending?.accountId) {
      const options = { afterCentralLogout: true, forceNew: true };
      await accounts.reauthenticateAccount(pending.accountId, pending.expectedEmail || undefined, options);
      return;
    }
    const addsAccount = (await auth.getPendingAddAccount()).data.pending !== null;
    const attempt = addsAccount ? null : (await auth.getLastAccountAuthAttempt()).data.attempt;
    if (addsAccount || attempt?.addAccount) {
      flow.settle({ addsAccount: true, phase: 'form' });
    } else if (attempt?.accountId) {
      await accounts.reauthenticateAccount(attempt.accountId, attempt.expectedEmail || undefined, { forceNew: true });
    } else {
      await startOAuthSignIn(flow);
    }
  } catch (error) {
    flow.fail(error, START_FAILED_MESSAGE);
  }
}
