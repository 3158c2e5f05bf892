/*
 * Draws the profile picture with the buttons to choose and remove one. It stores nothing itself: a
 * chosen file and a removal are handed to the parent, which comes back with a new address and the
 * two progress flags. The only state kept here is the last address that failed to load, and that
 * decides between the picture and the placeholder icon.
 */
import { UserRound } from 'lucide-react';
import { useState } from 'react';
import { FileButton } from '../../kit/FileButton';
import { SettingsActionButton, SettingsActions, SettingsSection } from '../../kit/SettingsPanel';
import { Spinner } from '../../kit/Spinner';
import shared from '../settings.module.css';
import styles from './profile.module.css';
import { AVATAR_TYPES } from './profileRules';

interface AvatarSectionProps {
  address: string;
  isUploading: boolean;
  isBusy: boolean;
  /**
   * The file arrives here unchecked. The accept list only guides the file dialog, so the receiver
   * has to test type and size itself.
   */
  onChoose: (file: File) => void;
  onRemove: () => void;
}

export function AvatarSection({ address, isUploading, isBusy, onChoose, onRemove }: AvatarSectionProps) {
  // Keeping the failed address instead of a flag means that nothing has to be reset. If "/a.png"
  // fails, the icon is shown; once the address becomes "/b.png" the two differ and the new picture
  // gets its try.
  const [brokenAddress, setBrokenAddress] = useState('');
  // The buttons follow this too: without a picture that can be shown, the first one reads "Upload"
  // and "Remove" is left out.
  const hasPreview = address !== '' && address !== brokenAddress;

  return (
    <SettingsSection title="Profile Picture" description="Recommended size: 200x200px. Max 5MB.">
      <div className={styles.identity}>
        <div className={styles.picture}>
          {hasPreview ? (
            <img src={address} alt="Profile" referrerPolicy="no-referrer" onError={() => setBrokenAddress(address)} />
          ) : (
            <UserRound aria-hidden size={32} />
          )}
          {isUploading && (
            <span className={styles.veil}>
              <Spinner />
            </span>
          )}
        </div>
        <div className={styles.beside}>
          <SettingsActions>
            <FileButton
              className="settings-action-button"
              accept={AVATAR_TYPES.join()}
              inputLabel="Picture file"
              busy={isBusy}
              onFile={onChoose}
            >
              {isUploading && <Spinner size="sm" />}
              {isUploading ? 'Uploading' : hasPreview ? 'Change' : 'Upload'}
            </FileButton>
            {hasPreview && (
              <SettingsActionButton tone="danger" busy={isBusy} onClick={onRemove}>
                Remove
              </SettingsActionButton>
            )}
          </SettingsActions>
          <p className={shared.muted}>
            Use a clear square image so your profile stays sharp in compact workspace views.
          </p>
          <ul className={styles.formats} aria-label="Accepted profile image formats">
            <li>JPG</li>
            <li>PNG</li>
            <li>WebP</li>
          </ul>
        </div>
      </div>
    </SettingsSection>
  );
}
