import { type ReactNode, useState } from 'react';
import { useSettings } from '../core/settings/SettingsProvider';
import { LoadingSpinner } from '../kit/LoadingSpinner';
import { SettingsActionButton, SettingsActions, SettingsStatus } from '../kit/SettingsPanel';
import styles from './settings.module.css';

/** No form before the settings have been read: it would show the defaults, and save them over what is stored. */
export function StoredSettingsGate({ children }: { children: ReactNode }) {
  const { isLoaded, wasRead, loadSettings } = useSettings();
  const [isRetrying, setRetrying] = useState(false);
  if (wasRead) return children;
  if (!isLoaded) return <LoadingSpinner />;

  const retry = () => {
    setRetrying(true);
    void loadSettings().finally(() => setRetrying(false));
  };
  return (
    <div className={styles.form}>
      <SettingsStatus type="error">Your settings could not be read, so they cannot be edited yet.</SettingsStatus>
      <SettingsActions>
        <SettingsActionButton busy={isRetrying} onClick={retry}>
          Try again
        </SettingsActionButton>
      </SettingsActions>
    </div>
  );
}
