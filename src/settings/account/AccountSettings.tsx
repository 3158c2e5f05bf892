/*
 * Shows the account panel: account switching, the password form and, where they apply, a deletion
 * request and the app's version. The deletion section appears only when the config has an address
 * for it. Its link opens through openExternalUrl, so that a failure can be reported below the
 * button.
 */
import { useQuery } from '@tanstack/react-query';
import { ShieldCheck } from 'lucide-react';
import type { MouseEvent } from 'react';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { config } from '../../core/config';
import { openExternalUrl } from '../../core/links/openLink';
import { buttonVariants } from '../../kit/Button';
import { SettingsActions, SettingsPanel, SettingsSection } from '../../kit/SettingsPanel';
import { useOutcome } from '../../kit/useOutcome';
import { getAppVersion } from './appVersion';
import { PasswordForm } from './PasswordForm';
import { QuickSwitch } from './QuickSwitch';

function DeletionRequest({ address }: { address: string }) {
  const outcome = useOutcome();
  const open = (event: MouseEvent) => {
    // Stops the link's own navigation, which would otherwise open the page besides
    // openExternalUrl. The href still serves a middle click or copying the address.
    event.preventDefault();
    // Takes away the message of an earlier failed try before the new one starts.
    outcome.clear();
    // The pattern cuts the scheme and its slashes off the front, leaving the host and path for the
    // user to type.
    openExternalUrl(address).catch(() =>
      outcome.fail(`Could not open the request page. Visit ${address.replace(/^\w+:\/\//, '')} in your browser.`),
    );
  };
  return (
    <SettingsSection
      title="Delete your TalvoMindra account"
      description="Request deletion of your TalvoMindra account and associated data through support. Support will verify your identity and confirm the scope before deletion. Sending a request does not delete any data at once."
    >
      <SettingsActions>
        <a
          className={buttonVariants({ variant: 'outline', size: 'sm', className: 'settings-action-button danger' })}
          href={address}
          target="_blank"
          rel="noopener noreferrer"
          onClick={open}
        >
          Request account deletion
        </a>
      </SettingsActions>
      {outcome.line}
    </SettingsSection>
  );
}

export function AccountSettings() {
  // The version is undefined while the query runs and also when it fails. In both cases the App
  // section is left out, without an error message.
  const { data: version } = useQuery({ queryKey: ['app-version'], queryFn: getAppVersion, ...READ_ONCE });
  return (
    <SettingsPanel
      icon={<ShieldCheck />}
      title="Account Settings"
      description="Manage the sign-in details attached to your TalvoMindra account."
    >
      <QuickSwitch />
      <PasswordForm />
      {config.accountDeletionUrl && <DeletionRequest address={config.accountDeletionUrl} />}
      {version && (
        <SettingsSection title="App" description="Installed TalvoMindra build on this device.">
          <p>Version {version}</p>
        </SettingsSection>
      )}
    </SettingsPanel>
  );
}
