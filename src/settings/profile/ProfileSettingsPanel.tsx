/*
 * Lets users edit their name, username, bio and picture in a settings panel. The panel reads the
 * profile and mounts the fields, which keep the typed text, the last stored text and the picture
 * address as separate state. Text is stored on submit, while a picture is uploaded or removed at
 * once. All three actions pass through one runner, which lets a single action run at a time and
 * reports how it ended.
 */
import { useQuery } from '@tanstack/react-query';
import { UserRound } from 'lucide-react';
import { type FormEvent, useId, useState } from 'react';
import { useAuth } from '../../core/auth/useAuth';
import { READ_ONCE } from '../../core/backend/queryOptions';
import type { AuthUser } from '../../core/backend/types';
import { useNotification } from '../../core/notices/NotificationProvider';
import { differences, textsOf, useUnsavedForm } from '../../data/autosave/useUnsavedForm';
import { profilePictureAddress } from '../../data/users/profilePicture';
import { Input } from '../../kit/Input';
import { LoadingSpinner } from '../../kit/LoadingSpinner';
import {
  SettingsActionButton,
  SettingsActions,
  SettingsField,
  SettingsPanel,
  SettingsSection,
} from '../../kit/SettingsPanel';
import { Spinner } from '../../kit/Spinner';
import { Textarea } from '../../kit/Textarea';
import { UnsavedOffer } from '../../kit/UnsavedOffer';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import shared from '../settings.module.css';
import { AvatarSection } from './AvatarSection';
import { LoadFailure } from './LoadFailure';
import styles from './profile.module.css';
import { avatarRefusal, USERNAME_TAKEN, type UserProfile } from './profileRules';
import {
  isUsernameTaken,
  lastSaveEnded,
  readProfile,
  removeAvatar,
  saveForm,
  saveProfile,
  uploadAvatar,
} from './profileStore';

/**
 * The keys are the action names that "running" can hold, so a new action needs an entry here.
 * "done" and "failed" are shown to the user; "log" goes to the logger.
 */
const ACTIONS = {
  save: { done: 'Profile updated successfully', failed: 'Failed to save profile', log: 'Error saving profile:' },
  upload: {
    done: 'Avatar updated successfully!',
    failed: 'Failed to upload avatar. Please try again.',
    log: 'Error in handleFileChange:',
  },
  remove: { done: 'Avatar removed successfully!', failed: 'Failed to remove avatar', log: 'Error removing avatar:' },
};

/**
 * The name uses "||", so an empty stored name also gives way to the one from the account. The
 * other two use "??" and stay empty if stored so.
 */
const formOf = (user: AuthUser, profile: UserProfile | null) => ({
  full_name: profile?.full_name || user.user_metadata?.full_name || '',
  username: profile?.username ?? '',
  bio: profile?.bio ?? '',
});

function ProfileFields({ user, profile }: { user: AuthUser; profile: UserProfile | null }) {
  const id = useId();
  const { showNotification } = useNotification();
  const [form, setForm] = useState(() => formOf(user, profile));
  // Kept out of the form because picture changes are stored straight away: they must not count as
  // unsaved text or be undone by restoring an earlier draft.
  const [picture, setPicture] = useState(() => profilePictureAddress(profile?.avatar_url) ?? '');
  const [saved, setSaved] = useState(form);
  const unsaved = useUnsavedForm('profile', form, saved);
  // Gives an input its value and change handler in one spread, which ties it to one field of the
  // form.
  const bind = (field: keyof typeof form) => ({
    value: form[field],
    onChange: ({ target }: { target: { value: string } }) => setForm({ ...form, [field]: target.value }),
  });
  // One action at a time, so that two pictures cannot replace each other.
  const [running, setRunning] = useState<keyof typeof ACTIONS | null>(null);

  // Runs one action from start to notice. It catches what the work throws, so callers need not
  // handle a rejection, and "finally" frees the buttons after success and failure alike.
  const run = async (action: keyof typeof ACTIONS, work: () => Promise<void>) => {
    if (running) return;
    const { done, failed, log } = ACTIONS[action];
    setRunning(action);
    try {
      // Pictures go through saveForm under the same user id as text does, the id that the panel
      // passes to lastSaveEnded before it reads.
      await saveForm(user.id, work);
      showNotification({ type: 'success', message: done });
    } catch (error) {
      logger.error(log, error);
      // A taken username has its own text. For other errors the action's "failed" text is the
      // fallback given to errorText.
      showNotification({ message: isUsernameTaken(error) ? USERNAME_TAKEN : errorText(error, failed) });
    } finally {
      setRunning(null);
    }
  };

  const saveProfileSettings = (event: FormEvent) => {
    event.preventDefault();
    // Trimmed before the comparison, so that "Ada " against a stored "Ada" is no change.
    const edits = { full_name: form.full_name.trim(), username: form.username.trim(), bio: form.bio.trim() };
    void run('save', async () => {
      // If the save throws, neither state below is set: the typed text stays and still counts as
      // unsaved.
      const stored = formOf(user, await saveProfile(user.id, differences(edits, saved)));
      setSaved(stored);
      // Compares with the text as submitted, before trimming. A submitted "Ada " is therefore
      // replaced by the stored "Ada", while anything typed during the save is kept.
      setForm((typed) => ({ ...stored, ...differences(typed, form) }));
    });
  };

  // A refused file never reaches run, so the buttons do not turn busy. The address is replaced
  // only after the upload has succeeded; until then, and after a failure, the old picture stays.
  const handleFileChange = (file: File) => {
    const refusal = avatarRefusal(file);
    if (refusal) showNotification({ message: refusal });
    else void run('upload', async () => setPicture(await uploadAvatar(user.id, file, picture)));
  };

  return (
    <form className={shared.form} onSubmit={saveProfileSettings}>
      <UnsavedOffer form={unsaved} onRestore={(earlier) => setForm({ ...form, ...textsOf(earlier) })} />
      <AvatarSection
        address={picture}
        isUploading={running === 'upload'}
        isBusy={running !== null}
        onChoose={handleFileChange}
        onRemove={() => run('remove', () => removeAvatar(user.id, picture).then(() => setPicture('')))}
      />
      <SettingsSection
        title="Personal Information"
        description="This information appears anywhere your profile is shown."
      >
        <div className={shared.fields}>
          <SettingsField label="Display Name" htmlFor={`${id}-name`}>
            <Input id={`${id}-name`} placeholder="Your name" {...bind('full_name')} />
          </SettingsField>
          <SettingsField label="Username" htmlFor={`${id}-username`}>
            <div className={styles.handle}>
              <span aria-hidden>@</span>
              <Input id={`${id}-username`} placeholder="username" autoCapitalize="none" {...bind('username')} />
            </div>
          </SettingsField>
        </div>
        <SettingsField label="Bio" htmlFor={`${id}-bio`} hint="A brief description of yourself shown on your profile.">
          <Textarea id={`${id}-bio`} rows={4} placeholder="Tell us a little about yourself..." {...bind('bio')} />
        </SettingsField>
      </SettingsSection>
      <SettingsActions>
        <SettingsActionButton type="submit" tone="primary" busy={running !== null}>
          {running === 'save' && <Spinner size="sm" />}
          {running === 'save' ? 'Saving' : 'Save Changes'}
        </SettingsActionButton>
      </SettingsActions>
    </form>
  );
}

export function ProfileSettingsPanel() {
  const { user } = useAuth();
  // The key differs from the one on the profile page because the two read through different
  // functions, and their results must not share a cache entry.
  const profile = useQuery({
    queryKey: ['profile-settings', user?.id],
    queryFn: () => user && lastSaveEnded(user.id).then(() => readProfile(user.id)),
    ...READ_ONCE,
  });
  // Also true when the read is repeated, so the fields are mounted anew afterwards. They copy the
  // profile into state only on mount and would miss the new data otherwise.
  if (profile.isFetching) {
    return (
      <div className="settings-panel settings-loading">
        <LoadingSpinner />
      </div>
    );
  }
  return (
    <SettingsPanel
      className="profile-settings-panel"
      icon={<UserRound />}
      title="Profile Settings"
      description="Keep your public profile clean, recognizable, and ready for shared workspaces."
    >
      {profile.isSuccess ? (
        user && <ProfileFields user={user} profile={profile.data} />
      ) : (
        <LoadFailure
          error={profile.error}
          message={`Failed to load profile: ${errorText(profile.error, 'Unknown error')}`}
          onRetry={() => void profile.refetch()}
        />
      )}
    </SettingsPanel>
  );
}
