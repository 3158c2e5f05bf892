/*
 * Draws the form for a new password in two variants, chosen by `accountEmail`. After a reset link
 * it asks only for the new password, twice; for a signed-in account it first asks for the current
 * one and offers a reset link instead. The note above the fields differs too, because the two ways
 * end different things. Values stay with the owner, and this form does not compare the two
 * entries.
 */
import { Button } from '../../kit/Button';
import { Field } from './Field';
import { Form } from './Form';
import styles from './forms.module.css';
import { MIN_PASSWORD_LENGTH } from './signInMessages';
import type { Fields } from './signInState';

interface NewPasswordFormProps {
  /**
   * Here `password` is the new password and `confirmation` its repetition; `currentPassword` has a
   * field only when `accountEmail` is set.
   */
  fields: Fields;
  /** Names the account that must prove itself with its current password; null after its own reset link. */
  accountEmail: string | null;
  isSubmitting: boolean;
  /**
   * Disables the submit button alone; the fields and "Forgot password?" stay usable.
   */
  isBusy: boolean;
  onFieldChange: (change: Partial<Fields>) => void;
  onSubmit: () => void;
  onForgotPassword: () => void;
}

/**
 * `accountEmail` is tested for truth, so an empty string draws the same variant as null.
 */
export function NewPasswordForm(props: NewPasswordFormProps) {
  const { fields, accountEmail, isSubmitting, isBusy, onFieldChange, onSubmit, onForgotPassword } = props;
  // Spread into both new fields so that their rules cannot drift apart. `Form` sets `noValidate`,
  // so the browser does not hold back a submit over `minLength` or `required`; that check has to
  // happen behind `onSubmit`.
  const newPassword = {
    type: 'password',
    autoComplete: 'new-password',
    minLength: MIN_PASSWORD_LENGTH,
    required: true,
  };

  return (
    <Form onSubmit={onSubmit}>
      {!accountEmail && (
        <p className={styles.note}>
          This signs you out everywhere else, and ends your API keys, keys for AI providers, and reminders on other
          devices.
        </p>
      )}
      {accountEmail && (
        <>
          <p className={styles.note}>
            You are signed in as <strong>{accountEmail}</strong>. Confirm your current password to change it. That signs
            you out everywhere else; API keys and reminders on other devices stay.
          </p>
          <Field
            id="login-current-password"
            label="Current password"
            type="password"
            autoComplete="current-password"
            required
            value={fields.currentPassword}
            onChange={(currentPassword) => onFieldChange({ currentPassword })}
          />
        </>
      )}
      <Field
        id="login-new-password"
        label="New password"
        {...newPassword}
        value={fields.password}
        onChange={(password) => onFieldChange({ password })}
      />
      <Field
        id="login-confirm-password"
        label="Confirm new password"
        {...newPassword}
        value={fields.confirmation}
        onChange={(confirmation) => onFieldChange({ confirmation })}
        hint={`Use at least ${MIN_PASSWORD_LENGTH} characters.`}
      />
      <Button type="submit" disabled={isBusy}>
        {isSubmitting ? 'Updating password...' : 'Update password'}
      </Button>
      {accountEmail && (
        <Button variant="link" className={styles.quiet} onClick={onForgotPassword}>
          Forgot password?
        </Button>
      )}
    </Form>
  );
}
