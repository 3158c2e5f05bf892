import { type ReactNode, useState } from 'react';
import { useSettings } from '../core/settings/SettingsProvider';
import { LoadingSpinner } from '../kit/LoadingSpinner';
import { StatePanel } from '../kit/States';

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
    <StatePanel
      state="failed"
      text="Your settings could not be read, so they cannot be edited yet."
      isRetrying={isRetrying}
      onRetry={retry}
    />
  );
}
