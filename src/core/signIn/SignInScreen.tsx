import { useStore } from 'zustand';
import { Button } from '../../kit/Button';
import { deployment } from '../deployment';
import { usePageMetadata } from '../pageMetadata';
import { AccountChooser } from './AccountChooser';
import { EmailForm } from './EmailForm';
import { submitForm } from './emailSignIn';
import styles from './forms.module.css';
import { NewPasswordForm } from './NewPasswordForm';
import { SignInFrame } from './SignInFrame';
import { StructuredData } from './StructuredData';
import { addAccount, chooseAccount, returnToSavedAccounts, signInAgain } from './savedAccounts';
import { retrySignIn, startOAuthSignIn } from './secureSignIn';
import type { SignInFlow } from './signInFlow';
import {
  alertOf,
  headingOf,
  introOf,
  isBusy,
  pageTitleOf,
  type SignInState,
  statusLineOf,
  viewOf,
} from './signInState';

/** Draws the state of a sign-in and hands on what the person does. */
export function SignInScreen({ flow }: { flow: SignInFlow }) {
  const state = useStore(flow.store);
  usePageMetadata({
    title: pageTitleOf(state),
    description: 'Sign in securely to TalvoMindra.',
    keywords: 'login, auth, TalvoMindra, secure sign-in',
    canonical: `${window.location.origin}${window.location.pathname}`,
  });

  return (
    <SignInFrame heading={headingOf(state)} isPending={state.phase === 'checking'}>
      <View flow={flow} state={state} />
      <StructuredData type="WebApplication" />
    </SignInFrame>
  );
}

interface ViewProps {
  flow: SignInFlow;
  state: SignInState;
}

function View({ flow, state }: ViewProps) {
  switch (viewOf(state)) {
    case 'accounts':
      return (
        <AccountChooser
          accounts={state.accounts}
          isLoading={state.loadingAccounts}
          isRedirecting={state.phase === 'redirecting'}
          alert={alertOf(state)}
          expiredAccountId={state.expiredAccountId}
          onChoose={(account) => chooseAccount(flow, account)}
          onSignInAgain={(account) => signInAgain(flow, account)}
          onAddAccount={() => addAccount(flow)}
        />
      );
    case 'signedOut':
      return (
        <>
          <p className={styles.intro}>{statusLineOf(state)}</p>
          <div className={styles.further}>
            <Button
              onClick={() => {
                flow.services.clearLogoutInProgress();
                flow.show({ phase: 'form' });
              }}
            >
              Continue to Sign In
            </Button>
          </div>
        </>
      );
    case 'status':
      return (
        <p className={styles.intro} role="status">
          {statusLineOf(state)}
        </p>
      );
    case 'form':
      return <FormView flow={flow} state={state} />;
  }
}

function FormView({ flow, state }: ViewProps) {
  const { mode, fields, submitting, addsAccount, success } = state;
  const alert = alertOf(state);
  const busy = isBusy(state);
  const form = {
    fields,
    isSubmitting: submitting,
    isBusy: busy,
    onFieldChange: (change: Partial<typeof fields>) =>
      flow.show({ fields: { ...flow.store.getState().fields, ...change } }),
    onSubmit: () => submitForm(flow),
  };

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
        <NewPasswordForm {...form} accountEmail={state.recoveryEmail} />
      ) : (
        <EmailForm
          {...form}
          mode={mode}
          onForgotPassword={() =>
            flow.show({ mode: 'forgot', error: null, success: null, fields: { ...fields, password: '' } })
          }
        />
      )}
      {mode === 'forgot' && (
        <div className={styles.switch}>
          <Button
            variant="link"
            className={styles.quiet}
            onClick={() => flow.show({ mode: 'signIn', error: null, success: null })}
          >
            Back to sign in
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
  const legal = (page: string) => ({
    href: `${deployment.publicSiteUrl}/legal/${page}`,
    target: '_blank',
    rel: 'noopener noreferrer',
  });
  return (
    <div className={styles.note}>
      <p>If email confirmation is required, check your inbox before opening your dashboard.</p>
      <p>
        By creating an account, you agree to the <a {...legal('terms')}>Terms of Service</a> and{' '}
        <a {...legal('privacy')}>Privacy Policy</a>.
      </p>
    </div>
  );
}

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
      <div className={styles.or}>or</div>
      <Button variant="outline" disabled={busy} onClick={() => startOAuthSignIn(flow)}>
        {state.phase === 'redirecting' ? 'Redirecting...' : 'Sign in with Google'}
      </Button>
    </>
  );
}
