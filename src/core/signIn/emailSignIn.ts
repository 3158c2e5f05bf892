/*
 * Validates the form for the current mode and hands it to the one backend call that fits that
 * mode. submitEmailAuth reads the store once, shows the outcome of the check, and marks the flow
 * as submitting while the chosen handler runs. Each handler turns its own failure into a message
 * in the store, so nothing is returned to the caller.
 */
import { errorText } from '../../shared/errorText';
import type { SignInFlow } from './signInFlow';
import { ACCOUNT_EXISTS_MESSAGE, MIN_PASSWORD_LENGTH, mapSignUpError, passwordLengthMessage } from './signInMessages';
import { EMPTY_FIELDS, type Fields } from './signInState';

/** Sends the form that is shown. */
export async function submitEmailAuth(flow: SignInFlow): Promise<void> {
  const { mode, recoveryEmail, fields, submitting } = flow.store.getState();
  // A second press while a request is pending is dropped, so one form is not sent twice.
  if (submitting) return;
  const form = { forgot: requestPasswordReset, recovery: submitNewPassword, signUp, signIn }[mode];
  const mistake = validateForm(mode, fields, recoveryEmail !== null);
  flow.stop();
  // Set before the check, so that retrySignIn leads back to the form after a mistake instead of
  // starting over with the provider.
  flow.isAboutForm = true;
  flow.show({ phase: 'form', error: mistake, success: null });
  if (mistake) return;
  flow.show({ submitting: true });
  try {
    // Only the email is trimmed; passwords go out as typed, since a space may belong to them.
    await form(flow, { ...fields, email: fields.email.trim() });
  } finally {
    flow.show({ submitting: false });
  }
}

/** The validation error to show before anything is sent, if any. */
function validateForm(mode: string, fields: Fields, asksCurrentPassword: boolean): string | null {
  const { email, password, confirmation, currentPassword } = fields;
  if (mode === 'recovery') {
    if (asksCurrentPassword && !currentPassword) return 'Enter your current password.';
    if (password.length < MIN_PASSWORD_LENGTH) return passwordLengthMessage();
    return password === confirmation ? null : 'Passwords do not match.';
  }
  if (!email.trim()) return 'Enter your email address.';
  if (mode === 'forgot') return null;
  if (!password) return 'Enter your password.';
  // Length counts only for a new password: an existing shorter one must still be able to sign in.
  return mode === 'signUp' && password.length < MIN_PASSWORD_LENGTH ? passwordLengthMessage() : null;
}

async function signIn(flow: SignInFlow, { email, password }: Fields) {
  try {
    await flow.services.accounts.signIn(email, password);
    // Needs the session that the line above creates. If it throws, completeSignIn is skipped and
    // the error is shown.
    await flow.services.ensureMembershipForSession();
    flow.completeSignIn();
  } catch (error) {
    flow.fail(error, 'Unable to sign in. Please try again.');
  }
}

async function signUp(flow: SignInFlow, { email, password }: Fields) {
  const { services } = flow;
  // Taken from the store, so the email stays as typed when the form changes to sign-in, while the
  // password is emptied.
  const fields = { ...flow.store.getState().fields, password: '' };
  try {
    const { data, error } = await services.auth.signUp({ email, password });
    if (error) throw error;
    if (data?.session && services.hasSessionTokens(data.session)) {
      await services.ensureMembershipForSession();
      flow.completeSignIn();
    } else if (data?.user?.identities?.length === 0) {
      // The backend does not say that an email is taken; it returns a user without identities.
      flow.show({ mode: 'signIn', fields, error: ACCOUNT_EXISTS_MESSAGE });
    } else {
      flow.show({ mode: 'signIn', fields, success: 'Check your email for a confirmation link, then sign in.' });
    }
  } catch (error) {
    flow.show({ error: mapSignUpError(error) });
  }
}

async function requestPasswordReset(flow: SignInFlow, { email }: Fields) {
  try {
    const { error } = await flow.services.auth.resetPasswordForEmail(email);
    if (error) throw error;
    flow.show({ success: 'If an account exists for that email, a password-reset link is on the way.' });
  } catch {
    // The backend's own text could tell who has an account.
    flow.show({ error: 'Unable to send a password-reset link. Please try again later.' });
  }
}

async function submitNewPassword(flow: SignInFlow, { password, currentPassword }: Fields) {
  try {
    // Without a recoveryEmail the key is left out altogether, not sent empty.
    const proof = flow.store.getState().recoveryEmail === null ? {} : { currentPassword };
    const { error } = await flow.services.auth.updatePassword({ password, ...proof });
    if (error) throw error;
    flow.show({ fields: EMPTY_FIELDS });
    flow.completeSignIn();
  } catch (error) {
    flow.show({ error: errorText(error, 'Unable to update your password. Request a new reset link and try again.') });
  }
}
