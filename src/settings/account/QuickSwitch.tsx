/*
 * Shows the remembered accounts and lets the user switch to one of them or add another. Loading
 * the list and switching report into the same notice, so a later message replaces an earlier one.
 */
import { useEffect, useState } from 'react';
import { AccountSwitcherCard, useRememberedAccounts } from '../../core/auth/AccountSwitcherCard';
import { AUTH_SESSION_UPDATED_EVENT } from '../../core/auth/sessionEvents';
import { useAccountSwitch } from '../../core/auth/useAccountSwitch';
import { useAuth } from '../../core/auth/useAuth';
import type { TextNotice } from '../../core/notices/NotificationProvider';
import { SettingsInfoCard, SettingsSection, SettingsStatus } from '../../kit/SettingsPanel';

const FALLBACKS = {
  switching: 'Unable to switch accounts. Please try again.',
  signingIn: 'Unable to start sign-in. Please try again.',
};

const TRACES = {
  requested: 'AccountSettings switch requested',
  succeeded: 'AccountSettings switchToAccount resolved',
  failed: 'AccountSettings switch failed',
};

export function QuickSwitch() {
  const { user } = useAuth();
  const [notice, setNotice] = useState<TextNotice | null>(null);
  const accounts = useRememberedAccounts(true, setNotice, 'Unable to load saved accounts.');
  const { isSwitching, switchAccount, addAccount } = useAccountSwitch({
    report: setNotice,
    fallbacks: FALLBACKS,
    traces: TRACES,
    overridesStaleLock: true,
  });

  // A message about an earlier attempt no longer applies once the session has been updated. The
  // same function object is passed to add and remove, which the browser needs to find the listener
  // again.
  useEffect(() => {
    const clear = () => setNotice(null);
    window.addEventListener(AUTH_SESSION_UPDATED_EVENT, clear);
    return () => window.removeEventListener(AUTH_SESSION_UPDATED_EVENT, clear);
  }, []);

  // Clears the old message before the attempt, so that whatever shows afterwards belongs to this
  // switch.
  const switchSavedAccount = (accountId: string, email: string | undefined) => {
    setNotice(null);
    return switchAccount(accountId, email);
  };

  // The notice's type picks its place: 'info' goes into a card, and a notice without a type counts
  // as an error.
  return (
    <SettingsSection
      title="Quick switch"
      description="Choose another account without fully logging out of the identity provider."
    >
      <AccountSwitcherCard
        user={user}
        accounts={accounts}
        isSwitchingAccount={isSwitching}
        onSwitchAccount={switchSavedAccount}
        onAddAccount={addAccount}
      />
      {notice?.type === 'info' && <SettingsInfoCard role="alert">{notice.message}</SettingsInfoCard>}
      {notice && !notice.type && <SettingsStatus type="error">{notice.message}</SettingsStatus>}
    </SettingsSection>
  );
}
