/*
 * Lets the user set or replace the account password, and afterwards lists what still has access to
 * the account. A submit passes the local checks first, then goes to updatePassword, and only after
 * that succeeds are the entries for the card under the result line fetched. The email field takes
 * no part in saving: typing in it can only bring up a hint.
 */
import { type FormEvent, useId, useState } from 'react';
import { useAuth } from '../../core/auth/useAuth';
import { MIN_PASSWORD_LENGTH, passwordLengthMessage } from '../../core/signIn/signInMessages';
import { Input } from '../../kit/Input';
import {
  SettingsActionButton,
  SettingsActions,
  SettingsField,
  SettingsInfoCard,
  SettingsSection,
} from '../../kit/SettingsPanel';
import { useOutcome } from '../../kit/useOutcome';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import styles from '../settings.module.css';
import { listOpenAccess } from './openAccess';

const EMPTY = { current: '', next: '', confirmation: '' };
/**
 * Shared by the two fields for the new password. The form is noValidate, so minLength does not
 * stop a submit, and savePassword has to check the length itself.
 */
const NEW_PASSWORD = { autoComplete: 'new-password', minLength: MIN_PASSWORD_LENGTH };
const LENGTH_HINT = `Use at least ${MIN_PASSWORD_LENGTH} characters.`;

/**
 * Takes the place of the list when it cannot be loaded, so the card still names the kinds of
 * access to look at. By then the password is already changed, so this error must not reach the
 * catch in savePassword, which would report the saving as failed.
 */
const listFailed = (error: unknown) => {
  logger.warn('Could not list what a new password leaves open:', error);
  return ['API keys, keys for AI providers, and reminders in other browsers'];
};

/** A new password ends all other sessions. Whoever changes it because of a stranger must know what it does not end. */
function OpenAccess({ entries }: { entries: string[] }) {
  return (
    <SettingsInfoCard role="status">
      <strong>You are signed out everywhere else. Still open:</strong>
      <ul>
        {entries.map((entry) => (
          <li key={entry}>{entry}</li>
        ))}
      </ul>
      Is one of them not yours? Sign out and choose “Forgot password?”. A password that is set by email ends them all.
    </SettingsInfoCard>
  );
}

export function PasswordForm() {
  const id = useId();
  const { user, updatePassword } = useAuth();
  const [passwords, setPasswords] = useState(EMPTY);
  // Null means untouched, and the field then shows the user's own address. An emptied field holds
  // '' and stays empty, because ?? passes over only null and undefined.
  const [typedEmail, setTypedEmail] = useState<string | null>(null);
  const [isSaving, setSaving] = useState(false);
  const outcome = useOutcome();
  const [openAccess, setOpenAccess] = useState<string[]>([]);

  const savePassword = async (event: FormEvent) => {
    event.preventDefault();
    const { current, next, confirmation } = passwords;
    // The checks run from broad to narrow, and the first that applies ends the submit without a
    // request. A blank current password passes them, since an account that has only used Google
    // sign-in has none to give.
    if (!current && !next && !confirmation) return outcome.succeed('No password changes to save.');
    if (next.length < MIN_PASSWORD_LENGTH) return outcome.fail(passwordLengthMessage());
    if (next !== confirmation) return outcome.fail('New password and confirmation do not match.');
    outcome.clear();
    // The card of an earlier change goes away first, so it cannot stand beside the error of a
    // later attempt.
    setOpenAccess([]);
    setSaving(true);
    try {
      const { hadPassword } = await updatePassword({ password: next, currentPassword: current });
      // The fields are emptied only after success. When the request fails, everything typed stays
      // for another try.
      setPasswords(EMPTY);
      outcome.succeed(
        hadPassword
          ? 'Password updated. Use the new password the next time you sign in.'
          : 'Password added. You can now sign in with Google or email/password for this same account.',
      );
      // The success message is set before this wait, so a slow list does not hold it back. The
      // button stays busy until the list or its substitute has arrived.
      setOpenAccess(await listOpenAccess().catch(listFailed));
    } catch (error) {
      logger.error('Error updating password:', error);
      outcome.fail(errorText(error, 'Unable to save password.'));
    } finally {
      setSaving(false);
    }
  };

  // A plain function and not a component: a component defined in here would be a new type on each
  // render, and its input would be mounted again and lose focus while typing. The name serves as
  // both the key into passwords and the end of the element id.
  const field = (name: keyof typeof EMPTY, label: string, hint: string) => (
    <SettingsField label={label} htmlFor={`${id}-${name}`} hint={hint}>
      <Input
        id={`${id}-${name}`}
        type="password"
        {...(name === 'current' ? { autoComplete: 'current-password' } : NEW_PASSWORD)}
        value={passwords[name]}
        onChange={({ target }) => setPasswords((typed) => ({ ...typed, [name]: target.value }))}
      />
    </SettingsField>
  );

  return (
    <form className={styles.form} noValidate onSubmit={savePassword}>
      <SettingsSection title="Email" description="This address is used to recover your account.">
        <SettingsField
          label="Email Address"
          htmlFor={`${id}-email`}
          hint={typedEmail !== null && typedEmail !== user?.email && 'Your address cannot be changed here.'}
        >
          <Input
            id={`${id}-email`}
            type="email"
            autoComplete="username"
            value={typedEmail ?? user?.email ?? ''}
            onChange={({ target }) => setTypedEmail(target.value)}
          />
        </SettingsField>
      </SettingsSection>
      <SettingsSection title="Password" description="Choose a password that is unique to this account.">
        {field('current', 'Current Password', 'Leave blank if this account has only used Google sign-in so far.')}
        <div className={styles.fields}>
          {field('next', 'New Password', LENGTH_HINT)}
          {field('confirmation', 'Confirm New Password', LENGTH_HINT)}
        </div>
        {outcome.line}
        {openAccess.length > 0 && <OpenAccess entries={openAccess} />}
      </SettingsSection>
      <SettingsActions>
        <SettingsActionButton type="submit" tone="primary" busy={isSaving}>
          {isSaving ? 'Saving...' : 'Save Changes'}
        </SettingsActionButton>
      </SettingsActions>
    </form>
  );
}
