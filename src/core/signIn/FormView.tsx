/*
 * Draws the form part of the sign-in screen from the flow's state, and turns what the person does
 * into calls on the flow. The mode chooses between `EmailForm` and `NewPasswordForm`, which share
 * one set of values and callbacks; messages and the ways to leave are placed around them. Edits
 * and changes of mode go through `flow.show` and return as a new `state` prop, because
 * `SignInScreen` subscribes to the store. A closed sign-up shows a message in place of the form.
 */
import { Button } from '../../kit/Button';
import { config } from '../config';
import { deployment } from '../deployment';
import { EmailForm } from './EmailForm';
import { submitEmailAuth } from './emailSignIn';
import styles from './forms.module.css';
import { NewPasswordForm } from './NewPasswordForm';
import { DEFAULT_DESTINATION } from './postAuthRedirect';
import { returnToSavedAccounts } from './savedAccounts';
import { retrySignIn, startOAuthSignIn } from './secureSignIn';
import type { SignInFlow } from './signInFlow';
import { SIGN_UP_CLOSED_MESSAGE } from './signInMessages';
import { alertOf, EMPTY_FIELDS, introOf, isBusy, type SignInState } from './signInState';

export interface ViewProps {
  flow: SignInFlow;
  /**
   * The store's content as of this render; a handler that needs the latest values reads the store
   * itself.
   */
  state: SignInState;
}

/** For a button that goes away when it is pressed: the address is what the next form needs first. */
function focusEmptyEmail() {
  // This is the id `EmailForm` gives its address field. The callers run this before they change
  // the mode, so it works only if that field is already on the page. From the new-password form
  // there is none, and nothing happens.
  const email = document.getElementById('login-email');
  if (email instanceof HTMLInputElement && !email.value) email.focus();
}

/** Everything a person can fill in, with the other ways to go on. */
export function FormView({ flow, state }: ViewProps) {
  const { mode, fields, submitting, addsAccount, success, recoveryEmail } = state;
  const alert = alertOf(state);
  const busy = isBusy(state);
  const form = {
    fields,
    isSubmitting: submitting,
    isBusy: busy,
    // Merges into the store's current fields and not those of this render. Otherwise, when a
    // password manager fills in address and password before the next render, the second change
    // would undo the first.
    onFieldChange: (change: Partial<typeof fields>) =>
      flow.show({ fields: { ...flow.store.getState().fields, ...change } }),
    onSubmit: () => submitEmailAuth(flow),
    onForgotPassword: () => {
      focusEmptyEmail();
      // The order of the spread matters: all fields are reset first, and then the address is put
      // back, so that it need not be typed again.
      flow.show({ mode: 'forgot', error: null, success: null, fields: { ...EMPTY_FIELDS, email: fields.email } });
    },
  };

  // Returns before the forms, so nothing can be submitted; `OtherWays` still leads back to signing
  // in.
  if (mode === 'signUp' && state.isSignUpClosed) {
    return (
      <>
        <p className={styles.intro} role="status">
          {SIGN_UP_CLOSED_MESSAGE}
        </p>
        <OtherWays flow={flow} state={state} />
      </>
    );
  }

  return (
    <>
      <p className={styles.intro}>{introOf(state)}</p>
      {mode === 'signUp' && <SignUpNotes />}
      {success && (
        <p className={styles.success} role="status">
          {success}
        </p>
      )}
      {alert && (
        <p className={styles.alert} role="alert">
          {alert}
        </p>
      )}
      {mode === 'recovery' ? (
        <NewPasswordForm {...form} accountEmail={recoveryEmail} />
      ) : (
        <EmailForm {...form} mode={mode} />
      )}
      {mode === 'forgot' && recoveryEmail === null && (
        <div className={styles.switch}>
          <Button
            variant="link"
            className={styles.quiet}
            onClick={() => {
              // The reset form and the sign-in form are the same `EmailForm` in the same place, so
              // React keeps the address field, and its focus, through the change of mode.
              focusEmptyEmail();
              flow.show({ mode: 'signIn', error: null, success: null });
            }}
          >
            Back to sign in
          </Button>
        </div>
      )}
      {(mode === 'recovery' || recoveryEmail !== null) && (
        <div className={styles.switch}>
          <Button
            variant="link"
            className={styles.quiet}
            disabled={busy}
            onClick={() => flow.services.navigate(DEFAULT_DESTINATION)}
          >
            Back to your workspace
          </Button>
        </div>
      )}
      {(mode === 'signIn' || mode === 'signUp') && <OtherWays flow={flow} state={state} />}
      {(addsAccount || alert) && (
        <div className={styles.further}>
          {addsAccount && (
            <Button
              variant="ghost"
              className={styles.alternative}
              disabled={busy}
              onClick={() => returnToSavedAccounts(flow)}
            >
              Back to saved accounts
            </Button>
          )}
          {alert && (
            <Button variant="ghost" className={styles.alternative} disabled={busy} onClick={() => retrySignIn(flow)}>
              Try again
            </Button>
          )}
        </div>
      )}
    </>
  );
}

function SignUpNotes() {
  // Gives both links the same attributes: `legal('terms')` leads to `/legal/terms` on the public
  // site. They open in a new tab, so a half-filled form is not lost.
  const legal = (page: string) => ({
    href: `${deployment.publicSiteUrl}/legal/${page}`,
    target: '_blank',
    rel: 'noopener noreferrer',
  });
  return (
    <div className={styles.note}>
      <p>If email confirmation is required, check your inbox before opening your dashboard.</p>
      {config.publicSiteUrl && (
        <p>
          By creating an account, you agree to the <a {...legal('terms')}>Terms of Service</a> and{' '}
          <a {...legal('privacy')}>Privacy Policy</a>.
        </p>
      )}
    </div>
  );
}

/**
 * Switches between signing in and signing up, and offers Google where the state has it. The switch
 * keeps the address but empties the password and its confirmation, clears both messages and
 * returns the phase to `form`, so that nothing from one mode is shown in the other.
 */
function OtherWays({ flow, state }: ViewProps) {
  const isSignUp = state.mode === 'signUp';
  const busy = isBusy(state);
  return (
    <>
      <p className={styles.switch}>
        {isSignUp ? 'Already have an account?' : "Don't have an account?"}
        <Button
          variant="link"
          className={styles.quiet}
          disabled={busy}
          onClick={() =>
            flow.show({
              mode: isSignUp ? 'signIn' : 'signUp',
              phase: 'form',
              error: null,
              success: null,
              fields: { ...state.fields, password: '', confirmation: '' },
            })
          }
        >
          {isSignUp ? 'Sign in' : 'Sign up'}
        </Button>
      </p>
      {state.hasGoogle && (
        <>
          <div className={styles.or}>or</div>
          <Button variant="outline" disabled={busy} onClick={() => startOAuthSignIn(flow)}>
            {state.phase === 'redirecting' ? 'Redirecting...' : 'Sign in with Google'}
          </Button>
        </>
      )}
    </>
  );
}
