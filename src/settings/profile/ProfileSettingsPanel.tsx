import { useQuery } from '@tanstack/react-query';
import { UserRound } from 'lucide-react';
import { type FormEvent, useId, useState } from 'react';
import { getAccountAvatarUrl } from '../../core/auth/accountLabels';
import { useAuth } from '../../core/auth/useAuth';
import { READ_ONCE } from '../../core/backend/queryOptions';
import type { AuthUser } from '../../core/backend/types';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Input } from '../../kit/Input';
import {
  SettingsActionButton,
  SettingsActions,
  SettingsField,
  SettingsPanel,
  SettingsSection,
} from '../../kit/SettingsPanel';
import { Spinner } from '../../kit/Spinner';
import { Textarea } from '../../kit/Textarea';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import shared from '../settings.module.css';
import { AvatarSection } from './AvatarSection';
import { LoadFailure } from './LoadFailure';
import styles from './profile.module.css';
import { avatarRefusal, USERNAME_TAKEN, type UserProfile } from './profileRules';
import { isUsernameTaken, readProfile, removeAvatar, saveProfile, uploadAvatar } from './profileStore';

const ACTIONS = {
  save: { done: 'Profile updated successfully', failed: 'Failed to save profile' },
  upload: { done: 'Avatar updated successfully!', failed: 'Failed to upload avatar. Please try again.' },
  remove: { done: 'Avatar removed successfully!', failed: 'Failed to remove avatar' },
};

function ProfileFields({ user, profile }: { user: AuthUser; profile: UserProfile | null }) {
  const id = useId();
  const { showNotification } = useNotification();
  const [displayName, setDisplayName] = useState(profile?.full_name || user.user_metadata?.full_name || '');
  const [username, setUsername] = useState(profile?.username ?? '');
  const [bio, setBio] = useState(profile?.bio ?? '');
  const [avatarUrl, setAvatarUrl] = useState(profile?.avatar_url || getAccountAvatarUrl(user));
  // One action at a time: each of them writes the picture's address.
  const [running, setRunning] = useState<keyof typeof ACTIONS | null>(null);

  const run = async (action: keyof typeof ACTIONS, work: () => Promise<void>) => {
    if (running) return;
    const { done, failed } = ACTIONS[action];
    setRunning(action);
    try {
      await work();
      showNotification({ type: 'success', message: done });
    } catch (error) {
      logger.error(failed, error);
      showNotification({ message: isUsernameTaken(error) ? USERNAME_TAKEN : errorText(error, failed) });
    } finally {
      setRunning(null);
    }
  };

  const saveProfileSettings = (event: FormEvent) => {
    event.preventDefault();
    const fields = { full_name: displayName.trim(), username: username.trim(), bio: bio.trim(), avatar_url: avatarUrl };
    void run('save', () => saveProfile(user.id, fields));
  };

  const handleFileChange = (file: File) => {
    const refusal = avatarRefusal(file);
    if (refusal) showNotification({ message: refusal });
    else void run('upload', async () => setAvatarUrl(await uploadAvatar(user.id, file, avatarUrl)));
  };

  return (
    <form className={shared.form} onSubmit={saveProfileSettings}>
      <AvatarSection
        address={avatarUrl}
        isUploading={running === 'upload'}
        disabled={running !== null}
        onChoose={handleFileChange}
        onRemove={() => run('remove', () => removeAvatar(user.id, avatarUrl).then(() => setAvatarUrl('')))}
      />
      <SettingsSection
        title="Personal Information"
        description="This information appears anywhere your profile is shown."
      >
        <div className={shared.fields}>
          <SettingsField label="Display Name" htmlFor={`${id}-name`}>
            <Input
              id={`${id}-name`}
              placeholder="Your name"
              value={displayName}
              onChange={(event) => setDisplayName(event.target.value)}
            />
          </SettingsField>
          <SettingsField label="Username" htmlFor={`${id}-username`}>
            <div className={styles.handle}>
              <span aria-hidden>@</span>
              <Input
                id={`${id}-username`}
                placeholder="username"
                autoCapitalize="none"
                value={username}
                onChange={(event) => setUsername(event.target.value)}
              />
            </div>
          </SettingsField>
        </div>
        <SettingsField label="Bio" htmlFor={`${id}-bio`} hint="A brief description of yourself shown on your profile.">
          <Textarea
            id={`${id}-bio`}
            rows={4}
            placeholder="Tell us a little about yourself..."
            value={bio}
            onChange={(event) => setBio(event.target.value)}
          />
        </SettingsField>
      </SettingsSection>
      <SettingsActions>
        <SettingsActionButton type="submit" tone="primary" disabled={running !== null}>
          {running === 'save' && <Spinner size="sm" />}
          {running === 'save' ? 'Saving' : 'Save Changes'}
        </SettingsActionButton>
      </SettingsActions>
    </form>
  );
}

export function ProfileSettingsPanel() {
  const { user } = useAuth();
  const profile = useQuery({
    queryKey: ['profile-settings', user?.id],
    queryFn: () => user && readProfile(user.id),
    ...READ_ONCE,
  });
  return (
    <SettingsPanel
      className="profile-settings-panel"
      icon={<UserRound />}
      title="Profile Settings"
      description="Keep your public profile clean, recognizable, and ready for shared workspaces."
      loading={profile.isFetching && 'Loading profile...'}
    >
      {profile.isSuccess && user ? (
        <ProfileFields user={user} profile={profile.data} />
      ) : (
        <LoadFailure
          message={`Failed to load profile: ${errorText(profile.error, 'Unknown error')}`}
          onRetry={() => void profile.refetch()}
        />
      )}
    </SettingsPanel>
  );
}
