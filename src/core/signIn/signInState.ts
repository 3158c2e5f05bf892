import type { ListedAccount } from '../backend/types';
import { SECURE_SIGN_IN_FAILED_MESSAGE, sanitizeAuthError } from './signInMessages';
import type { SignInQuery } from './signInQuery';

/** Which form is shown. */
export type FormMode = 'signIn' | 'signUp' | 'forgot' | 'recovery';

/**
 * Where the sign-in stands: looking at the address, handing over to secure sign-in, waiting too long for it, asking
 * the person, done and waiting for the workspace, or signed out a moment ago.
 */
export type Phase = 'checking' | 'redirecting' | 'stalled' | 'form' | 'signedIn' | 'signedOut';

export interface Fields {
  email: string;
  password: string;
  confirmation: string;
  currentPassword: string;
}

export const EMPTY_FIELDS: Fields = { email: '', password: '', confirmation: '', currentPassword: '' };

export interface SignInState {
  phase: Phase;
  mode: FormMode;
  choosesAccount: boolean;
  addsAccount: boolean;
  isSignUpClosed: boolean;
  /** Unknown at first: a way in that leads nowhere is worse than one that comes a moment later. */
  hasGoogle: boolean;
  error: string | null;
  success: string | null;
  submitting: boolean;
  fields: Fields;
  accounts: readonly ListedAccount[];
  loadingAccounts: boolean;
  /** The account whose remembered session turned out to be over. */
  expiredAccountId: string | null;
  /** Set when the new password is for a session that no reset link gave: its account must prove itself. */
  recoveryEmail: string | null;
}

export function initialState(query: SignInQuery, signedOut: boolean): SignInState {
  return {
    phase: signedOut ? 'signedOut' : 'checking',
    mode: query.isRecovery ? 'recovery' : query.isSignUp ? 'signUp' : 'signIn',
    choosesAccount: query.choosesAccount,
    addsAccount: false,
    isSignUpClosed: false,
    hasGoogle: false,
    error: null,
    success: null,
    submitting: false,
    fields: EMPTY_FIELDS,
    accounts: [],
    loadingAccounts: query.choosesAccount,
    expiredAccountId: null,
    recoveryEmail: null,
  };
}

export type SignInView = 'accounts' | 'signedOut' | 'form' | 'status';

export function viewOf({ choosesAccount, phase, error }: SignInState): SignInView {
  if (choosesAccount) return 'accounts';
  if (phase === 'signedOut') return 'signedOut';
  return error || phase === 'form' || phase === 'stalled' ? 'form' : 'status';
}

export function isBusy({ phase, submitting }: SignInState): boolean {
  return submitting || phase === 'redirecting';
}

const FORM_HEADINGS: Record<FormMode, string> = {
  signIn: 'Sign In',
  signUp: 'Create Account',
  forgot: 'Reset Password',
  recovery: 'Choose New Password',
};

export function headingOf({ choosesAccount, phase, error, addsAccount, mode }: SignInState): string {
  if (choosesAccount) return 'Choose Account';
  if (phase === 'signedOut') return 'Signed Out';
  if (error || phase === 'stalled') return 'Sign-In Needs Attention';
  if (phase === 'signedIn') return 'Opening your workspace';
  if (phase === 'redirecting') return 'Signing In';
  return addsAccount ? 'Add Account' : FORM_HEADINGS[mode];
}

const WELCOME = 'Sign in to access your voice memories and organizing tools.';
const addAccountLine = ({ hasGoogle }: SignInState) =>
  `Sign in with another account using email${hasGoogle ? ' or Google' : ''}.`;

/** The one line shown while there is nothing to fill in. */
export function statusLineOf(state: SignInState): string {
  const { phase, addsAccount, accounts } = state;
  if (phase === 'signedOut' && accounts.length > 0) {
    return 'You are signed out of this account. Other accounts are still saved on this device.';
  }
  if (phase === 'signedOut') return 'You are signed out of this device. Continue when you are ready to sign in.';
  if (phase === 'signedIn') return 'You are signed in. Opening your workspace...';
  if (phase === 'redirecting') return 'Redirecting to secure sign-in...';
  return addsAccount ? addAccountLine(state) : WELCOME;
}

const INTRO: Record<FormMode, string> = {
  signIn: WELCOME,
  signUp: 'Create your account to start capturing voice memories and organizing ideas.',
  forgot: 'Enter your email and we will send a secure password-reset link.',
  recovery: 'Choose a new password for your TalvoMindra account.',
};

export function introOf(state: SignInState): string {
  return state.addsAccount ? addAccountLine(state) : INTRO[state.mode];
}

/** The alert above a form. */
export function alertOf({ error, phase }: SignInState): string | null {
  if (error) return sanitizeAuthError(error);
  return phase === 'stalled' ? SECURE_SIGN_IN_FAILED_MESSAGE : null;
}

const PAGE_TITLES: Record<FormMode, string> = {
  signIn: 'Sign In',
  signUp: 'Create Account',
  forgot: 'Reset password',
  recovery: 'Set a new password',
};

export function pageTitleOf({ mode }: SignInState): string {
  return PAGE_TITLES[mode];
}
