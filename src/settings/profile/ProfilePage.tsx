/*
 * Shows the profile as a locked form that can be opened for editing, saved or cancelled. The page
 * component reads the profile and mounts the form, which copies the data into its own state once.
 * From then on the form works with two sets of values, the typed ones and the last stored ones,
 * and a save sends the difference between them. Cancel and retry both read the profile again, and
 * this replaces the mounted form with a fresh one.
 */
import { useQuery } from '@tanstack/react-query';
import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { Link } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { useAuth } from '../../core/auth/useAuth';
import { READ_ONCE } from '../../core/backend/queryOptions';
import type { AuthUser } from '../../core/backend/types';
import { useNotification } from '../../core/notices/NotificationProvider';
import { differences, textsOf, useUnsavedForm } from '../../data/autosave/useUnsavedForm';
import { profilePictureAddress } from '../../data/users/profilePicture';
import { Avatar, AvatarFallback, AvatarImage } from '../../kit/Avatar';
import { cx } from '../../kit/cx';
import { Input } from '../../kit/Input';
import { ScreenHeader } from '../../kit/ScreenHeader';
import { SettingsActionButton, SettingsField, SettingsSection } from '../../kit/SettingsPanel';
import { StatePanel } from '../../kit/States';
import { UnsavedOffer } from '../../kit/UnsavedOffer';
import { errorText } from '../../shared/errorText';
import type { JsonRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import shared from '../settings.module.css';
import { LoadFailure } from './LoadFailure';
import styles from './profile.module.css';
import {
  displayNameOf,
  type FieldErrors,
  initialsOf,
  type ProfileForm,
  USERNAME_TAKEN,
  type UserProfile,
  validateProfileForm,
} from './profileRules';
import { isEmailRefused, isUsernameTaken, lastSaveEnded, loadProfile, saveForm, saveProfile } from './profileStore';

/**
 * Each name serves as the key into the form values and the errors and as the end of the input's
 * id. "as const" keeps the names literal, so the compiler checks that they are fields of the form.
 */
const FIELDS = [
  {
    name: 'username',
    type: 'text',
    label: 'Username',
    placeholder: 'Enter a unique username',
    hint: 'This will be displayed in database entries you create or edit',
  },
  {
    name: 'full_name',
    type: 'text',
    label: 'Full Name',
    placeholder: 'Enter your full name',
    hint: 'Your full name for display purposes',
  },
  {
    name: 'email',
    type: 'email',
    label: 'Email Address',
    placeholder: 'Enter your email address',
    hint: 'This email is used for account-related notifications',
  },
] as const;

/**
 * Returns null for a missing time, so each caller can put its own text in its place. The undefined
 * locale means that of the browser.
 */
const longDate = (time: string | null | undefined) =>
  time ? new Date(time).toLocaleDateString(undefined, { dateStyle: 'long' }) : null;

/**
 * Builds the first form values and also those after a save, so the two can be compared field by
 * field. The sign-in address is used only when the profile has none; an empty stored address stays
 * empty.
 */
const formOf = (user: AuthUser, profile: UserProfile | null): ProfileForm => ({
  username: profile?.username ?? '',
  full_name: profile?.full_name ?? '',
  email: profile?.email ?? user.email ?? '',
});

interface ProfileDetailsProps {
  user: AuthUser;
  profile: UserProfile | null;
  /** Drops the edits by reading the profile again. */
  onCancel: () => void;
  /** Shown again after "Cancel" or "Try again", whose button had the focus. */
  isReloaded: boolean;
}

function ProfileDetails({ user, profile, onCancel, isReloaded }: ProfileDetailsProps) {
  const id = useId();
  const { showNotification } = useNotification();
  // The profile is read only on mount. Later changes of the prop would not reach the form, which
  // is why the page unmounts it during each read.
  const [form, setForm] = useState(() => formOf(user, profile));
  const picture = profilePictureAddress(profile?.avatar_url);
  // The last stored values. They are what a save is compared with, what Cancel returns to, and
  // what decides whether the form counts as unsaved.
  const [saved, setSaved] = useState(form);
  const unsaved = useUnsavedForm('profile-page', form, saved);
  const [errors, setErrors] = useState<FieldErrors>({});
  const [mode, setMode] = useState<'viewing' | 'editing' | 'saving'>('viewing');

  // The button that starts or ends the editing goes away, so the focus is passed on.
  const isViewing = mode === 'viewing';
  // False on a first visit, so opening the page does not pull the focus to the button. It is a ref
  // because changing it needs no new render.
  const movesFocus = useRef(isReloaded);
  // The effect depends on isViewing and not on the mode, so a failed save, which goes from
  // "saving" back to "editing", leaves the focus where it was.
  useEffect(() => {
    if (!isViewing) movesFocus.current = true;
    if (movesFocus.current) document.getElementById(`${id}-${isViewing ? 'edit' : 'username'}`)?.focus();
  }, [id, isViewing]);

  // Validates, saves and then locks the form again. Validation errors stop it before the mode
  // changes, so the form stays open with the messages beside their fields.
  const saveProfileChanges = async (event: FormEvent) => {
    event.preventDefault();
    const found = validateProfileForm(form);
    setErrors(found);
    if (Object.keys(found).length > 0) return;
    setMode('saving');
    try {
      // The result of the save goes through formOf, so the form ends up with what was stored and
      // not with what was sent.
      const stored = formOf(user, await saveForm(user.id, () => saveProfile(user.id, differences(form, saved))));
      setSaved(stored);
      // The inputs stay enabled during a save. "form" is the text as submitted and "typed" the
      // text now: if the name was submitted as "Ada" and has become "Ada L" since, "Ada L" is kept
      // while untouched fields take the stored values.
      setForm((typed) => ({ ...stored, ...differences(typed, form) }));
      showNotification({ type: 'success', message: 'Profile updated successfully' });
      setMode('viewing');
    } catch (error) {
      // Comes before the errors are told apart, so the form is open again after every kind of
      // failure.
      setMode('editing');
      if (isUsernameTaken(error)) return setErrors({ username: USERNAME_TAKEN });
      // If the refused address is already the sign-in address, advising its use would not help, so
      // that case falls through to the general notice.
      if (isEmailRefused(error) && form.email !== user.email) {
        return setErrors({ email: `Use the address that you sign in with: ${user.email}` });
      }
      logger.error('Error saving profile:', error);
      showNotification({ title: 'Failed to save profile', message: errorText(error, 'Please try again.') });
    }
  };

  // The order matters: onCancel starts a read that unmounts the form. Without flushSync React
  // could handle both updates together, and the form would go while still holding the edits.
  const cancel = () => {
    // What the form holds when it goes is kept as unsaved.
    flushSync(() => setForm(saved));
    onCancel();
  };
  // Opens the form as well, since the inputs are disabled while viewing and the restored text
  // could not be changed or saved.
  const restore = (earlier: JsonRecord) => {
    setForm({ ...form, ...textsOf(earlier) });
    setMode('editing');
  };

  const actions = isViewing ? (
    <SettingsActionButton id={`${id}-edit`} onClick={() => setMode('editing')}>
      Edit Profile
    </SettingsActionButton>
  ) : (
    <>
      <SettingsActionButton busy={mode === 'saving'} onClick={cancel}>
        Cancel
      </SettingsActionButton>
      <SettingsActionButton type="submit" tone="primary" busy={mode === 'saving'}>
        {mode === 'saving' ? 'Saving...' : 'Save Changes'}
      </SettingsActionButton>
    </>
  );

  // noValidate turns off the browser's own checks, such as the one for the email type, so that
  // validateProfileForm decides and its messages are shown.
  return (
    <form className={shared.form} noValidate onSubmit={saveProfileChanges}>
      <UnsavedOffer form={unsaved} onRestore={restore} />
      <div className={styles.identity}>
        <Avatar style={{ width: 72, height: 72, fontSize: 26 }}>
          {picture && <AvatarImage src={picture} alt="Profile" />}
          <AvatarFallback>{initialsOf(form)}</AvatarFallback>
        </Avatar>
        <div>
          <h2 className={styles.name}>{displayNameOf(form)}</h2>
          <p className={shared.muted}>{form.email}</p>
          <Link to="/settings?tab=profile">Change picture</Link>
        </div>
      </div>
      <SettingsSection title="Personal Information" actions={actions}>
        <div className={styles.pairs}>
          {FIELDS.map(({ name, label, hint, ...input }) => (
            <SettingsField key={name} label={label} htmlFor={`${id}-${name}`} hint={hint}>
              <Input
                {...input}
                id={`${id}-${name}`}
                value={form[name]}
                disabled={isViewing}
                aria-invalid={errors[name] !== undefined}
                onChange={({ target }) => {
                  setForm({ ...form, [name]: target.value });
                  // Typing clears the message of this field alone; the others stay until the next
                  // submit. An undefined entry counts as no error.
                  setErrors({ ...errors, [name]: undefined });
                }}
              />
              {errors[name] && (
                <p className={styles.error} role="alert">
                  {errors[name]}
                </p>
              )}
            </SettingsField>
          ))}
        </div>
      </SettingsSection>
      <SettingsSection title="Account Information">
        <dl className={styles.facts}>
          <dt>User ID</dt>
          <dd>{user.id}</dd>
          <dt>Account Created</dt>
          <dd>{longDate(user.created_at) ?? '—'}</dd>
          <dt>Last Updated</dt>
          <dd>{longDate(profile?.updated_at) ?? 'Never'}</dd>
        </dl>
      </SettingsSection>
    </form>
  );
}

export function ProfilePage() {
  usePageMetadata({ title: 'Profile Settings' });
  const { user } = useAuth();
  const profile = useQuery({
    queryKey: ['profile', user?.id],
    // Waits for the user's last save before reading. Otherwise a read started during a save could
    // fill the form with the values from before it.
    queryFn: () => user && lastSaveEnded(user.id).then(() => loadProfile(user)),
    ...READ_ONCE,
  });
  const [isReloaded, setReloaded] = useState(false);
  const reload = () => {
    setReloaded(true);
    // The promise can be dropped because a failed read shows up in the query's state, which brings
    // up the failure panel.
    void profile.refetch();
  };
  // isFetching is tested first so that a repeated read also takes the form away, even though older
  // data is at hand. The form that follows then starts from the new data.
  return (
    <div className={cx('profile-page', shared.page, shared.narrow)}>
      <ScreenHeader title="Profile Settings" description="Manage your personal information and account settings" />
      {profile.isFetching ? (
        <StatePanel state="loading" className="profile-loading" text="Loading profile..." />
      ) : profile.isSuccess ? (
        user && <ProfileDetails user={user} profile={profile.data} onCancel={reload} isReloaded={isReloaded} />
      ) : (
        <LoadFailure error={profile.error} message="Failed to load profile" onRetry={reload} />
      )}
    </div>
  );
}
