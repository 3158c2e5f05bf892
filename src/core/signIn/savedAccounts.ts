import { errorText } from '../../shared/errorText';
import type { ListedAccount } from '../backend/types';
import type { SignInFlow } from './signInFlow';
import { START_FAILED_MESSAGE } from './signInMessages';
import { EMPTY_FIELDS } from './signInState';

/** The part of the address before the at sign, else the user's name. */
export function accountName({ user }: ListedAccount): string | null {
  return user.email.split('@')[0] || user.name || user.full_name || null;
}

export async function chooseAccount(flow: SignInFlow, account: ListedAccount): Promise<void> {
  flow.stop();
  flow.show({ phase: 'redirecting', error: null, expiredAccountId: null });
  try {
    await flow.services.accounts.switchToAccount(account.accountId, account.user.email || undefined);
    flow.completeSignIn();
  } catch (error) {
    const isExpired = /session expired/i.test(errorText(error, ''));
    flow.show({ expiredAccountId: isExpired ? account.accountId : null });
    flow.fail(error, 'Unable to switch accounts.');
  }
}

/** For an account whose remembered session is over. */
export async function signInAgain(flow: SignInFlow, account: ListedAccount): Promise<void> {
  flow.awaitRedirect({ error: null });
  try {
    await flow.services.accounts.reauthenticateAccount(account.accountId, account.user.email || undefined);
  } catch (error) {
    flow.fail(error, START_FAILED_MESSAGE);
  }
}

export async function addAccount(flow: SignInFlow): Promise<void> {
  flow.awaitRedirect({ error: null, expiredAccountId: null });
  try {
    await flow.services.accounts.addAccount();
    flow.settle({ addsAccount: true, phase: 'form' });
    flow.services.navigate('/login?add_account=1');
  } catch (error) {
    flow.fail(error, START_FAILED_MESSAGE);
  }
}

export function returnToSavedAccounts(flow: SignInFlow): void {
  const { clearPendingAccountAuth, clearLastAccountAuthAttempt, navigate } = flow.services;
  clearPendingAccountAuth();
  clearLastAccountAuthAttempt();
  flow.show({ addsAccount: false, mode: 'signIn', fields: EMPTY_FIELDS, success: null });
  navigate('/login?choose_account=1');
}

/** After a sign-out. The other accounts of this device are still signed in, so they are offered before the form. */
export async function continueToSignIn(flow: SignInFlow): Promise<void> {
  const { accounts, clearLogoutInProgress, navigate } = flow.services;
  const others = await accounts.getRememberedAccounts().catch(() => []);
  // While somebody chooses, the sign-out stays in force: otherwise the next page would open as one of the others.
  if (others.length > 0) return navigate('/login?choose_account=1');
  clearLogoutInProgress();
  flow.show({ phase: 'form' });
}
