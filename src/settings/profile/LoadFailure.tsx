import { SettingsActionButton, SettingsActions, SettingsStatus } from '../../kit/SettingsPanel';

/** Stands in place of a form that could not be filled: saving it empty would wipe the profile. */
export function LoadFailure({ message, onRetry }: { message: string; onRetry: () => void }) {
  return (
    <>
      <SettingsStatus type="error">{message}</SettingsStatus>
      <SettingsActions>
        <SettingsActionButton onClick={onRetry}>Try again</SettingsActionButton>
      </SettingsActions>
    </>
  );
}
