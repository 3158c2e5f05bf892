// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { AuthSession, AuthUser, ListedAccount } from '../backend/types';
import { runLoginCallbackFlow } from './loginCallbackFlow';
import { readStoredPostAuthRedirect } from './postAuthRedirect';
import { SignInScreen } from './SignInScreen';
import { createSignInFlow, type SignInServices } from './signInFlow';
import {
  RESET_LINK_ELSEWHERE_MESSAGE,
  RESET_LINK_INVALID_MESSAGE,
  SECURE_SIGN_IN_FAILED_MESSAGE,
  SIGN_UP_CLOSED_MESSAGE,
} from './signInMessages';

/**
 * The id equals the email, so a test can compare either one, and the tokens differ from one
 * account to the next.
 */
const sessionOf = (email: string): AuthSession => ({
  access_token: `access-${email}`,
  refresh_token: `refresh-${email}`,
  user: { id: email, email },
});
const ada = sessionOf('ada@example.com');

/** A backend that knows nobody and says so; each test replaces what it is about. */
function fakeServices(search: string, changes: Partial<SignInServices>, auth: Partial<SignInServices['auth']>) {
  // Overrides for auth come as a separate argument because they are merged key by key over the
  // defaults below. Any other group in the changes, such as accounts, replaces the default group
  // whole.
  const done = async () => {};
  return {
    search: () => search,
    navigate: vi.fn(),
    rewriteAddress: vi.fn(),
    readWaysIn: async () => ({ isSignUpClosed: false, hasGoogle: true }),
    ensureMembershipForSession: vi.fn(done),
    hasSessionTokens: (session) => Boolean(session?.access_token),
    isRecoverySession: () => false,
    wasResetLinkUsedHere: () => false,
    isLogoutInProgress: () => false,
    clearLogoutInProgress: vi.fn(),
    isAuthBrowserOpen: () => false,
    wasAuthBrowserRecentlyFinished: () => false,
    isCodeExchangeInProgress: () => false,
    clearPendingAccountAuth: vi.fn(),
    clearLastAccountAuthAttempt: vi.fn(),
    consumeLastAuthBridgeError: () => null,
    fetchLaunchUrlOnce: done,
    waitForNativeAuthCallback: done,
    hasRecentNativeAuthCallback: () => false,
    stashPendingAndroidShare: () => {},
    accounts: {
      signIn: vi.fn(done),
      getRememberedAccounts: async () => [],
      switchToAccount: vi.fn(done),
      reauthenticateAccount: vi.fn(done),
      addAccount: vi.fn(done),
    },
    ...changes,
    auth: {
      getSession: async () => ({ data: { session: null }, error: null }),
      exchangeCodeForSession: vi.fn(async () => ({ data: null, error: { message: 'invalid code' } })),
      signUp: vi.fn(async () => ({ data: null, error: null })),
      resetPasswordForEmail: vi.fn(async () => ({ data: null, error: null })),
      updatePassword: vi.fn(async () => ({ data: null, error: null })),
      signInWithOAuth: vi.fn(async () => ({ data: null, error: null })),
      getPendingReauthentication: async () => ({ data: { pending: null }, error: null }),
      getPendingAddAccount: async () => ({ data: { pending: null }, error: null }),
      getLastAccountAuthAttempt: async () => ({ data: { attempt: null }, error: null }),
      ...auth,
    },
  } satisfies SignInServices;
}

/**
 * Renders the screen first and then runs the callback flow inside act, so React has applied the
 * flow's updates before a test looks at the page. The services are returned for checking calls,
 * the flow for reading its state.
 */
async function openLogin(
  search = '',
  changes: Partial<SignInServices> = {},
  auth: Partial<SignInServices['auth']> = {},
) {
  const services = fakeServices(search, changes, auth);
  const flow = createSignInFlow(services);
  render(<SignInScreen flow={flow} />);
  await act(() => runLoginCallbackFlow(flow));
  return { services, flow };
}

const press = (name: string) => userEvent.click(screen.getByRole('button', { name }));
const fill = (label: string, text: string) => userEvent.type(screen.getByLabelText(label), text);
const heading = () => screen.getByRole('heading').textContent;
/**
 * Gives undefined when no alert is shown; several tests compare with exactly that.
 */
const alert = () => screen.queryByRole('alert')?.textContent;

// The destination is kept in sessionStorage, so without this a path stored by one test would still
// be there in the next.
beforeEach(() => sessionStorage.clear());
// Unmounts the screen, as queries such as getByRole('heading') throw when an earlier one is still
// on the page.
afterEach(cleanup);

describe('signing in with email', () => {
  it('sends the trimmed address, checks the membership and waits for the workspace', async () => {
    const { services } = await openLogin('?returnTo=%2Ffiles%2Feditor%2Fabc');
    expect(heading()).toBe('Sign In');
    await fill('Email', ' ada@example.com ');
    // Five characters are enough here, because signing in checks only that a password is there;
    // the minimum length applies to new ones.
    await fill('Password', 'short');
    await press('Sign in with Email');
    expect(services.accounts.signIn).toHaveBeenCalledWith('ada@example.com', 'short');
    expect(services.ensureMembershipForSession).toHaveBeenCalledOnce();
    expect(heading()).toBe('Opening your workspace');
    // Signing in leaves the destination in storage; it has been read here but not taken.
    expect(readStoredPostAuthRedirect()).toBe('/files/editor/abc');
  });

  it('stays on the form with the reason when it is refused', async () => {
    const { services } = await openLogin();
    await press('Sign in with Email');
    expect(alert()).toBe('Enter your email address.');
    // The same mock is called at each submit, so changing its answer after the screen has been
    // rendered takes effect on the next press.
    vi.mocked(services.accounts.signIn).mockRejectedValue(new Error('Invalid login credentials'));
    await fill('Email', 'ada@example.com');
    await fill('Password', 'wrong');
    await press('Sign in with Email');
    expect(alert()).toBe('Invalid login credentials');
    // The submit marked the flow as being about the form, so retrySignIn only changes the phase
    // and the error. That is why the email is still filled in and the provider is not called.
    await press('Try again');
    expect(heading()).toBe('Sign In');
    expect(screen.getByLabelText<HTMLInputElement>('Email').value).toBe('ada@example.com');
    expect(services.auth.signInWithOAuth).not.toHaveBeenCalled();
  });
});

it('puts the cursor into the empty email field when the form changes', async () => {
  await openLogin();
  for (const name of ['Forgot password?', 'Back to sign in']) {
    await press(name);
    expect(document.activeElement).toBe(screen.getByLabelText('Email'));
  }
});

describe('creating an account', () => {
  // One row for each branch of signUp: the backend's answer, then the heading and the text that
  // follow. The last two rows differ only in identities: one entry means a confirmation mail, an
  // empty list means that the address is taken.
  const answers: [string, { session: AuthSession | null; user: AuthUser | null }, string, RegExp][] = [
    ['a session', { session: ada, user: ada.user }, 'Opening your workspace', /Opening your workspace/],
    ['a mail to confirm', { session: null, user: { ...ada.user, identities: [{}] } }, 'Sign In', /Check your email/],
    ['a taken address', { session: null, user: { ...ada.user, identities: [] } }, 'Sign-In Needs Attention', /exists/],
  ];
  it.each(answers)('answers %s', async (_, data, title, text) => {
    // No button is pressed to get to the sign-up form: the returnTo of this address opens it.
    const { services } = await openLogin(
      '?returnTo=/signup',
      {},
      { signUp: vi.fn(async () => ({ data, error: null })) },
    );
    expect(heading()).toBe('Create Account');
    await fill('Email', 'ada@example.com');
    // Exactly 11 characters, one below the minimum of 12. Typing adds to what the field holds, so
    // the "+" further down makes it 12 and the form is sent.
    await fill('Password', '11 letters!');
    await press('Create Account');
    expect(alert()).toBe('Password must be at least 12 characters.');
    expect(services.auth.signUp).not.toHaveBeenCalled();
    await fill('Password', '+');
    await press('Create Account');
    expect(heading()).toBe(title);
    // The selector limits the search to paragraphs, because in the first row the heading carries
    // the same words.
    expect(screen.getByText(text, { selector: 'p' })).toBeTruthy();
  });
});

describe('a password-reset link', () => {
  const search = '?recovery=1&code=abc';
  // Somebody is signed in on this device. Together with the default exchange, which fails, this
  // stands for a link whose code no longer works while a session exists.
  const getSession = async () => ({ data: { session: ada }, error: null });

  // isRecoverySession holds for this user, so recoveryEmail becomes null. The form then asks for
  // no current password, and updatePassword gets the new password alone.
  it('sets a new password without the old one for the account it was mailed to', async () => {
    const { services } = await openLogin(
      search,
      // Signed out a moment ago in this tab: the link is meant all the same.
      { isRecoverySession: (id) => id === ada.user.id, isLogoutInProgress: () => true },
      { exchangeCodeForSession: async () => ({ data: { session: ada, user: ada.user }, error: null }) },
    );
    expect(heading()).toBe('Choose New Password');
    await fill('New password', 'correct horse');
    // Both texts are 13 characters long and differ in one letter, so the length check passes and
    // the comparison is what refuses them.
    await fill('Confirm new password', 'correct house');
    await press('Update password');
    expect(alert()).toBe('Passwords do not match.');
    await userEvent.clear(screen.getByLabelText('Confirm new password'));
    await fill('Confirm new password', 'correct horse');
    await press('Update password');
    expect(services.auth.updatePassword).toHaveBeenCalledWith({ password: 'correct horse' });
    expect(heading()).toBe('Opening your workspace');
  });

  // The three addresses carry a code that the backend refuses, an error, and neither of the two.
  // With no session to fall back on, each ends in askForNewLink, which takes the query out of the
  // address and shows the form for a new link.
  it.each([search, '?recovery=1&error=access_denied', '?recovery=1'])(
    'that has expired leads to a new one: %s',
    async (address) => {
      const { services } = await openLogin(address);
      expect(alert()).toBe(RESET_LINK_INVALID_MESSAGE);
      expect(services.rewriteAddress).toHaveBeenCalledWith('/login');
      expect(screen.getByRole('button', { name: 'Send reset link' })).toBeTruthy();
      await press('Try again');
      // The retry clears the message but keeps the form for requesting a link; it must not turn
      // into a sign-in with the provider.
      expect([heading(), alert()]).toEqual(['Reset Password', undefined]);
      expect(services.auth.signInWithOAuth).not.toHaveBeenCalled();
    },
  );

  // The exchange fails, but the session found afterwards counts as a recovery session. The form
  // therefore opens without an error, and the address is rewritten without its code, so a reload
  // does not try that code again.
  it('that was used a moment ago leads to the form again with each reload', async () => {
    const { services } = await openLogin(search, { isRecoverySession: () => true }, { getSession });
    expect([heading(), alert()]).toEqual(['Choose New Password', undefined]);
    expect(screen.queryByLabelText('Current password')).toBeNull();
    expect(services.rewriteAddress).toHaveBeenCalledWith('/login?recovery=1');
  });

  // Here the session is an ordinary one, so recoveryEmail is set to its address and the form asks
  // for the current password. The refused exchange also makes the link count as dead, which gives
  // the message.
  it('that gave no session cannot change the password of whoever is signed in here', async () => {
    const { services } = await openLogin(search, {}, { getSession });
    expect(screen.getByText('ada@example.com')).toBeTruthy();
    expect(alert()).toBe(RESET_LINK_INVALID_MESSAGE);
    await fill('New password', 'correct horse');
    await fill('Confirm new password', 'correct horse');
    await press('Update password');
    // The first press stops at validation, since the current password is still empty.
    expect(services.auth.updatePassword).not.toHaveBeenCalled();
    // Holds for one call only: the next update is refused, and later ones get the default answer
    // again.
    vi.mocked(services.auth.updatePassword).mockResolvedValueOnce({ data: null, error: { message: 'Not correct' } });
    await fill('Current password', 'old secrte');
    await press('Update password');
    // The new password and its confirmation survive the retry, so only the current password is
    // cleared and typed again below.
    await press('Try again');
    expect([heading(), alert()]).toEqual(['Choose New Password', undefined]);
    expect(services.auth.signInWithOAuth).not.toHaveBeenCalled();
    await userEvent.clear(screen.getByLabelText('Current password'));
    await fill('Current password', 'old secret');
    await press('Update password');
    // Looks at the last call, as the refused attempt before it has also reached updatePassword.
    expect(services.auth.updatePassword).toHaveBeenLastCalledWith({
      password: 'correct horse',
      currentPassword: 'old secret',
    });
  });

  // There is no code to exchange, so the existing session is entered, and the error in the address
  // alone marks the link as dead.
  it('that is dead leads to a new one also while an account is signed in', async () => {
    const { services } = await openLogin('?recovery=1&error=access_denied', {}, { getSession });
    expect(alert()).toBe(RESET_LINK_INVALID_MESSAGE);
    await press('Forgot password?');
    await press('Send reset link');
    // Nothing was typed: the email was filled in from the signed-in user when the recovery form
    // opened, and it is kept when the form changes.
    expect(services.auth.resetPasswordForEmail).toHaveBeenCalledWith('ada@example.com');
    await press('Back to your workspace');
    expect(services.navigate).toHaveBeenCalledWith('/dashboard');
  });

  // With neither a code nor an error in the address the link does not count as dead. The form
  // opens for the signed-in account, and the way back leads to the default destination, as no
  // other was stored.
  it('that was opened by mistake leads back to the workspace', async () => {
    const { services } = await openLogin('?recovery=1', {}, { getSession });
    await press('Back to your workspace');
    expect(services.navigate).toHaveBeenCalledWith('/dashboard');
  });
});

describe('returning from a provider', () => {
  // The default exchange refuses the code and no account attempt is pending, so finishSignIn asks
  // for the current session and enters with that.
  it('completes a sign-in whose code another screen has used already', async () => {
    const getSession = async () => ({ data: { session: ada }, error: null });
    await openLogin('?code=abc&state=s', {}, { getSession });
    expect(heading()).toBe('Opening your workspace');
  });

  // The pending attempt is looked up before the session. It settles the screen on the form with an
  // error, so the earlier account's session, which exists here, is not entered.
  it('tells that an account could not be added, and does not open the earlier one', async () => {
    const getSession = async () => ({ data: { session: ada }, error: null });
    const attempt = { addAccount: true, createdAt: 1 } as const;
    const getLastAccountAuthAttempt = async () => ({ data: { attempt }, error: null });
    await openLogin('?code=abc&state=s', {}, { getSession, getLastAccountAuthAttempt });
    expect([heading(), alert()]).toEqual(['Sign-In Needs Attention', SECURE_SIGN_IN_FAILED_MESSAGE]);
  });

  it.each([
    ['access_denied', SECURE_SIGN_IN_FAILED_MESSAGE],
    ['provider_disabled', "Google sign-in isn't set up on this server."],
  ])('asks for attention when it ended there with %s', async (error, text) => {
    // The session lookup fails too, but the refusal in the address is handled first. The text
    // shown depends on the error code; neither the description in the address nor this message
    // appears.
    const getSession = async () => ({ data: { session: null }, error: { message: 'Auth session missing!' } });
    await openLogin(`?error=${error}&error_description=Call+555-0100`, {}, { getSession });
    expect(heading()).toBe('Sign-In Needs Attention');
    expect(alert()).toBe(text);
  });

  it('says so when the page never left', async () => {
    // With shouldAdvanceTime the fake clock also moves along with real time, so short waits during
    // the clicks still end without being advanced by hand.
    vi.useFakeTimers({ shouldAdvanceTime: true });
    try {
      const { services } = await openLogin();
      await press('Sign in with Google');
      expect(heading()).toBe('Signing In');
      // signInWithOAuth has answered without an error and the page is still here, so no failure
      // ends the wait; only the passing of time does.
      await act(() => vi.advanceTimersByTimeAsync(8000));
      expect(services.auth.signInWithOAuth).toHaveBeenCalledWith({ forceNew: true });
      expect(heading()).toBe('Sign-In Needs Attention');
      expect(screen.getByRole('button', { name: 'Try again' })).toBeTruthy();
    } finally {
      // In a finally block, so that a failed expectation does not leave the fake clock running for
      // the tests that follow.
      vi.useRealTimers();
    }
  });

  it('lets a later address replace one that is still being looked at', async () => {
    let answer: (value: Awaited<ReturnType<SignInServices['auth']['exchangeCodeForSession']>>) => void = () => {};
    // The search service reads this variable at each call, so assigning to it later acts as a
    // change of address.
    let search = '?code=slow';
    const services = fakeServices(
      '',
      { search: () => search },
      {
        exchangeCodeForSession: () =>
          new Promise((resolve) => {
            answer = resolve;
          }),
      },
    );
    const flow = createSignInFlow(services);
    const first = runLoginCallbackFlow(flow);
    // The code is noted just before the exchange is called, so from here on the first run is
    // waiting and answer holds its resolver.
    await vi.waitFor(() => expect(flow.lastExchangedCode).toBe('slow'));
    search = '?add_account=1';
    await runLoginCallbackFlow(flow);
    // The first exchange ends only after the second run has settled the screen. Its error must not
    // show up in the state, which still has to be that of the later address.
    answer({ data: null, error: { message: 'too late' } });
    await first;
    expect(flow.store.getState()).toMatchObject({ addsAccount: true, phase: 'form', error: null });
  });
});

it('offers to sign in again as a remembered account whose session is over', async () => {
  const account: ListedAccount = {
    accountId: 'a',
    savedAt: 1,
    isCurrent: false,
    user: { id: 'a', sub: null, email: 'grace@example.com', name: '', full_name: '' },
  };
  // Passing accounts replaces the whole group, so the default one is spread in first and only two
  // methods are changed.
  const { services } = await openLogin('?choose_account=1', {
    accounts: {
      ...fakeServices('', {}, {}).accounts,
      getRememberedAccounts: async () => [account],
      // chooseAccount recognises an expired session by the words "session expired" in the message,
      // in any case; without them the account would not be marked as expired.
      switchToAccount: async () => Promise.reject(new Error('Session expired. Sign in again.')),
    },
  });
  await userEvent.click(screen.getByRole('button', { name: /grace@example.com/ }));
  // The name on the button is the part of the email before the at sign.
  await press('Sign in again as grace');
  expect(services.accounts.reauthenticateAccount).toHaveBeenCalledWith('a', 'grace@example.com');
});

// No other account is remembered by default, so going on clears the sign-out and shows the form;
// with others, it would lead to the list of accounts instead.
it('rests on a notice after a sign-out until the person goes on', async () => {
  const { services } = await openLogin('', { isLogoutInProgress: () => true });
  expect(heading()).toBe('Signed Out');
  await press('Continue to Sign In');
  expect(services.clearLogoutInProgress).toHaveBeenCalled();
  expect(heading()).toBe('Sign In');
});

it('says that sign-up is closed in place of its form, and leads back to signing in', async () => {
  // The flow does not wait for readWaysIn; its answer goes into the store whenever it arrives.
  await openLogin('?signup', { readWaysIn: async () => ({ isSignUpClosed: true, hasGoogle: false }) });
  expect(screen.getByRole('status').textContent).toBe(SIGN_UP_CLOSED_MESSAGE);
  expect(screen.queryByLabelText('Email')).toBeNull();
  await press('Sign in');
  expect(screen.queryByLabelText('Email')).not.toBeNull();
  expect(screen.queryByRole('button', { name: 'Sign in with Google' })).toBeNull();
});

// Both addresses get the same error from the exchange. Only wasResetLinkUsedHere tells them apart:
// "good" was not used here, so the link belongs to another browser, while "used" was, so it is
// reported as no longer valid.
it.each(['pkce_code_verifier_not_found', 'bad_code_verifier'])(
  'does not call a reset link expired that another browser asked for (%s)',
  async (code) => {
    const exchangeCodeForSession = async () => ({ data: null, error: { message: 'code verifier', code } });
    await openLogin('?recovery=1&code=good', {}, { exchangeCodeForSession });
    expect(alert()).toBe(RESET_LINK_ELSEWHERE_MESSAGE);
    // The second screen opens within the same test, where the afterEach hook has not run yet; with
    // both on the page, the query for the alert would find two.
    cleanup();
    await openLogin(
      '?recovery=1&code=used',
      { wasResetLinkUsedHere: (used) => used === 'used' },
      { exchangeCodeForSession },
    );
    expect(alert()).toBe(RESET_LINK_INVALID_MESSAGE);
  },
);
