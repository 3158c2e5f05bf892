/*
 * Subscribes to the flow's store and draws the view that `viewOf` picks: saved accounts, the
 * signed-out page, a status line or the form. Heading, page title and status line are derived from
 * the same state, so nothing is stored here. Presses call functions that receive the flow, and
 * what these change in the store comes back through the subscription as a new render.
 */
import { useStore } from 'zustand';
import { Button } from '../../kit/Button';
import { usePageMetadata } from '../app/pageMetadata';
import { AccountChooser } from './AccountChooser';
import { FormView, type ViewProps } from './FormView';
import styles from './forms.module.css';
import { SignInFrame } from './SignInFrame';
import { StructuredData } from './StructuredData';
import { addAccount, chooseAccount, continueToSignIn, signInAgain } from './savedAccounts';
import type { SignInFlow } from './signInFlow';
import { alertOf, headingOf, pageTitleOf, statusLineOf, viewOf } from './signInState';

/** Draws the state of a sign-in and hands on what the person does. */
export function SignInScreen({ flow }: { flow: SignInFlow }) {
  // Without a selector, each new state draws the screen again, edits in the fields included.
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

/**
 * There is no default branch: a view without a case would return undefined, so a new result of
 * `viewOf` needs its own case here.
 */
function View({ flow, state }: ViewProps) {
  switch (viewOf(state)) {
    // The flow is bound into the callbacks here, so that the chooser needs to know only accounts.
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
    // Unlike `status`, which offers nothing to press, this view stays until the person chooses to
    // go on.
    case 'signedOut':
      return (
        <>
          <p className={styles.intro}>{statusLineOf(state)}</p>
          <div className={styles.further}>
            <Button onClick={() => continueToSignIn(flow)}>Continue to Sign In</Button>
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
