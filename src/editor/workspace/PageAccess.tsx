/*
 * Stands in for a page that the current account cannot open and tries to reach it with another
 * saved one. An effect lists the saved accounts, asks which of them has access, and then either
 * switches at once or opens a dialog with the candidates. If the page is still not open after
 * that, a message offers the other accounts as buttons. The automatic and the chosen switch share
 * one function, whose flag decides the wording of the notice and whether an expired session leads
 * to a new sign-in.
 */
import { useEffect, useRef, useState } from 'react';
import { AccountSummary } from '../../core/auth/AccountSwitcherCard';
import {
  type AccountEntry,
  buildAccountList,
  getAccountDisplayName,
  getAccountEmailLabel,
} from '../../core/auth/accountLabels';
import { SWITCHED_NOTICE } from '../../core/auth/useAccountSwitch';
import { useAuth } from '../../core/auth/useAuth';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../kit/Dialog';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import styles from './PageAccess.module.css';
import { resolvePageAccountAccess } from './pageAccounts';
import { WorkspaceMessage } from './WorkspaceMessage';

/** Whoever followed a link or went back did not ask for another account. */
const LONG_NOTICE_MS = 10_000;
const SWITCH_FAILED = 'Unable to switch accounts for this page.';

/** Accounts to continue with, one button each. */
function AccountButtons({
  accounts,
  verb,
  disabled,
  onChoose,
}: {
  accounts: readonly AccountEntry[];
  /**
   * Begins the label that is read out for each button: "Use" in the dialog, "Try" under the
   * message.
   */
  verb: string;
  disabled: boolean;
  onChoose: (account: AccountEntry) => void;
}) {
  return (
    <ul className={styles.accounts}>
      {accounts.map((account) => (
        <li key={account.accountId}>
          <button
            type="button"
            aria-label={`${verb} ${getAccountDisplayName(account)}, ${getAccountEmailLabel(account)}`}
            disabled={disabled}
            onClick={() => onChoose(account)}
          >
            <AccountSummary account={account} />
          </button>
        </li>
      ))}
    </ul>
  );
}

interface AccountChooserDialogProps {
  /** The dialog is closed without any. */
  accounts: readonly AccountEntry[];
  isSwitchingAccount: boolean;
  onChooseAccount: (account: AccountEntry) => void;
  onClose: () => void;
}

/**
 * The list alone decides whether the dialog shows, so onClose has to empty it; there is no
 * separate open flag.
 */
function AccountChooserDialog({ accounts, isSwitchingAccount, onChooseAccount, onClose }: AccountChooserDialogProps) {
  return (
    <Dialog open={accounts.length > 0} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent>
        <DialogTitle>Choose an account</DialogTitle>
        <DialogDescription>
          More than one saved account can open this page. Pick the account you want to use.
        </DialogDescription>
        <AccountButtons accounts={accounts} verb="Use" disabled={isSwitchingAccount} onChoose={onChooseAccount} />
      </DialogContent>
    </Dialog>
  );
}

/** Looks for a saved account that can open a page which the current one cannot. */
export function PageAccess({ pageId }: { pageId: string }) {
  const { user, getRememberedAccounts, switchToAccount, reauthenticateAccount } = useAuth();
  const { showNotification } = useNotification();
  // Every saved account except the current one, whether or not it can open the page.
  const [others, setOthers] = useState<readonly AccountEntry[]>([]);
  // Filled only when the check leaves the choice to the user; emptying it closes the dialog.
  const [choices, setChoices] = useState<readonly AccountEntry[]>([]);
  const [isChecking, setChecking] = useState(true);
  const [isSwitching, setSwitching] = useState(false);

  /** On success the application starts anew at this address, as the other account. */
  const switchTo = async ({ accountId, user: { email } }: AccountEntry, isChosen: boolean) => {
    setSwitching(true);
    try {
      await switchToAccount(accountId, email || undefined);
      const message = `This page belongs to ${email || 'another account'}. You are now signed in with that account.`;
      showNotification(isChosen ? SWITCHED_NOTICE : { type: 'info', message, duration: LONG_NOTICE_MS });
      setChoices([]);
    } catch (error) {
      const message = errorText(error, SWITCH_FAILED);
      // Only a chosen account leads on to a new sign-in, recognized by the words of the error.
      // After an automatic switch the same error is just shown, as nobody asked for that account.
      const isExpired = isChosen && message.toLowerCase().includes('session expired');
      if (!isExpired) showNotification({ message });
      else {
        await reauthenticateAccount(accountId, email || undefined).catch((failure: unknown) =>
          showNotification({ message: errorText(failure, SWITCH_FAILED) }),
        );
      }
    }
    // Reached after success and failure alike, since errors of the switch and of the new sign-in
    // are both caught above. Otherwise the buttons would stay disabled.
    setSwitching(false);
  };

  // The effect below depends on the page id alone and reads everything else from here, as of the
  // last render. switchTo is a new function on each render, so as a dependency it would restart
  // the search every time.
  const latest = useRef({ user, switchTo, getRememberedAccounts });
  latest.current = { user, switchTo, getRememberedAccounts };
  useEffect(() => {
    let isCurrent = true;
    const find = async () => {
      const { user: current, getRememberedAccounts: list } = latest.current;
      const saved = buildAccountList(current, await list()).filter((account) => !account.isCurrent);
      // Without another saved account there is nothing to ask, and the message appears with no
      // buttons.
      if (!isCurrent || saved.length === 0) return;
      setOthers(saved);
      const access = await resolvePageAccountAccess(pageId);
      if (!isCurrent) return;
      if (access.status === 'choose') setChoices(access.accounts);
      // Awaited, so that the loading message stays until the switch has succeeded or failed.
      if (access.status === 'switch') await latest.current.switchTo(access.account, false);
    };
    find()
      .catch((error: unknown) => logger.warn('[NotionWorkspace] The saved accounts could not be asked:', error))
      .finally(() => isCurrent && setChecking(false));
    // A search that is still waiting for an answer then drops it; a switch that has already begun
    // runs on.
    return () => {
      isCurrent = false;
    };
  }, [pageId]);

  if (isChecking) {
    return (
      <WorkspaceMessage
        state="loading"
        title="Checking account access..."
        text="Finding the saved account that can open this page."
      />
    );
  }
  const choose = (account: AccountEntry) => void switchTo(account, true);
  return (
    <>
      <WorkspaceMessage
        state="failed"
        className="page-access-denied-state"
        title="This page is not available in your saved accounts"
        text="Try switching to another account, or sign in with the account that owns this page."
      >
        <AccountButtons accounts={others} verb="Try" disabled={isSwitching} onChoose={choose} />
      </WorkspaceMessage>
      <AccountChooserDialog
        accounts={choices}
        isSwitchingAccount={isSwitching}
        onChooseAccount={choose}
        onClose={() => setChoices([])}
      />
    </>
  );
}
