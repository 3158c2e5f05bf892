/*
 * Draws one form for signing in, signing up and asking for a reset link; the mode decides the
 * fields, the labels and what a password manager is told. The form holds no values itself: each
 * edit goes up as a partial change and comes back in `fields`. Submitting therefore passes no
 * data.
 */
import { Button } from '../../kit/Button';
import { Field } from './Field';
import { Form } from './Form';
import styles from './forms.module.css';
import { MIN_PASSWORD_LENGTH } from './signInMessages';
import type { Fields, FormMode } from './signInState';

interface EmailFormProps {
  /**
   * Recovery is drawn by `NewPasswordForm`; leaving it out here means that `SUBMIT` has a pair for
   * each mode that can arrive.
   */
  mode: Exclude<FormMode, 'recovery'>;
  fields: Fields;
  isSubmitting: boolean;
  /**
   * Disables the submit button, whereas `isSubmitting` only changes its label.
   */
  isBusy: boolean;
  onFieldChange: (change: Partial<Fields>) => void;
  onSubmit: () => void;
  onForgotPassword: () => void;
}

/**
 * The idle label comes first and the busy one second; the component takes them apart by position.
 */
const SUBMIT = {
  signIn: ['Sign in with Email', 'Signing in...'],
  signUp: ['Create Account', 'Creating account...'],
  forgot: ['Send reset link', 'Sending reset link...'],
} as const;

/** Signs in, creates an account or asks for a reset link. */
export function EmailForm(props: EmailFormProps) {
  const { mode, fields, isSubmitting, isBusy, onFieldChange, onSubmit, onForgotPassword } = props;
  // Only a new password gets the minimum length and its hint, so an existing shorter one is not
  // marked as invalid when signing in.
  const isSignUp = mode === 'signUp';
  const [label, busyLabel] = SUBMIT[mode];

  return (
    <Form onSubmit={onSubmit}>
      <Field
        id="login-email"
        label="Email"
        type="email"
        autoComplete="email"
        required
        value={fields.email}
        onChange={(email) => onFieldChange({ email })}
      />
      {mode !== 'forgot' && (
        <Field
          id="login-password"
          label="Password"
          type="password"
          autoComplete={isSignUp ? 'new-password' : 'current-password'}
          minLength={isSignUp ? MIN_PASSWORD_LENGTH : undefined}
          required
          value={fields.password}
          onChange={(password) => onFieldChange({ password })}
          hint={isSignUp && `Use at least ${MIN_PASSWORD_LENGTH} characters.`}
        />
      )}
      <Button type="submit" disabled={isBusy}>
        {isSubmitting ? busyLabel : label}
      </Button>
      {mode === 'signIn' && (
        <Button variant="link" className={styles.quiet} onClick={onForgotPassword}>
          Forgot password?
        </Button>
      )}
    </Form>
  );
}
