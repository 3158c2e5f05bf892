import { Check, ChevronDown, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../kit/DropdownMenu';
import { DropdownMenuSub, DropdownMenuSubButton } from '../../kit/DropdownMenuChoices';
import twoLines from '../../kit/twoLines.module.css';
import { errorText } from '../../shared/errorText';
import type { AuthUser, ListedAccount } from '../backend/types';
import type { TextNotice } from '../notices/NotificationProvider';
import { AccountAvatar } from './AccountAvatar';
import styles from './AccountSwitcherCard.module.css';
import {
  type Account,
  type AccountEntry,
  buildAccountList,
  getAccountDisplayName,
  getAccountEmailLabel,
} from './accountLabels';
import { AUTH_SESSION_UPDATED_EVENT } from './sessionEvents';
import { useAuth } from './useAuth';

/** The accounts of this device, kept current while `isShown`. `report` must keep its identity. */
export function useRememberedAccounts(
  isShown: boolean,
  report: (notice: TextNotice) => void,
  fallback = 'Could not load saved accounts.',
): readonly ListedAccount[] {
  const { user, getRememberedAccounts } = useAuth();
  const [accounts, setAccounts] = useState<readonly ListedAccount[]>([]);
  const userId = user?.id;
  useEffect(() => {
    if (!isShown || !userId) return;
    let isCurrent = true;
    const load = () =>
      getRememberedAccounts().then(
        (found) => isCurrent && setAccounts(found),
        (error: unknown) => isCurrent && report({ message: errorText(error, fallback), duration: 4000 }),
      );
    void load();
    window.addEventListener(AUTH_SESSION_UPDATED_EVENT, load);
    return () => {
      isCurrent = false;
      window.removeEventListener(AUTH_SESSION_UPDATED_EVENT, load);
    };
  }, [isShown, userId, getRememberedAccounts, report, fallback]);
  return accounts;
}

export function AccountSummary({ account, size }: { account: Account; size?: number }) {
  return (
    <>
      {/* The name stands beside it, and a menu may hold no image of its own. */}
      <span className={styles.picture} aria-hidden>
        <AccountAvatar account={account} size={size} />
      </span>
      <span className={twoLines.lines}>
        <strong>{getAccountDisplayName(account)}</strong> <span>{getAccountEmailLabel(account)}</span>
      </span>
    </>
  );
}

interface AccountChoices {
  disabled?: boolean;
  onSwitchAccount: (accountId: string, email: string | undefined) => unknown;
  onAddAccount?: () => unknown;
}

/** The items of a menu that switches accounts. */
function AccountItems({
  entries,
  onChosen,
  disabled,
  onSwitchAccount,
  onAddAccount,
}: AccountChoices & { entries: readonly AccountEntry[]; onChosen: () => void }) {
  return (
    <>
      {entries.map((entry) => (
        <DropdownMenuItem
          key={entry.accountId}
          disabled={entry.isCurrent || disabled}
          className={styles.account}
          // A menu around the card stays open, and shows how the switch goes.
          closeOnClick={false}
          onClick={() => {
            onChosen();
            onSwitchAccount(entry.accountId, entry.user.email || undefined);
          }}
        >
          <AccountSummary account={entry} />
          {entry.isCurrent && <Check aria-label="Current account" />}
        </DropdownMenuItem>
      ))}
      {onAddAccount && entries.some(({ isCurrent }) => isCurrent) && <DropdownMenuSeparator />}
      {onAddAccount && (
        <DropdownMenuItem disabled={disabled} onClick={() => onAddAccount()}>
          <Plus aria-hidden /> Add account
        </DropdownMenuItem>
      )}
    </>
  );
}

interface AccountSwitcherCardProps extends AccountChoices {
  user: AuthUser | null;
  accounts?: readonly ListedAccount[];
  isSwitchingAccount?: boolean;
  /** Inside a menu the button is one of its items, so that the arrow keys reach it. */
  isInMenu?: boolean;
  className?: string;
  triggerAriaLabelPrefix?: string;
}

/** The signed-in account, with a menu of the others that this device remembers. */
export function AccountSwitcherCard({
  user,
  accounts = [],
  isSwitchingAccount = false,
  isInMenu = false,
  className,
  triggerAriaLabelPrefix = 'Switch from',
  ...choices
}: AccountSwitcherCardProps) {
  /** The account for which the menu was opened: it closes when another one becomes current. */
  const [openFor, setOpenFor] = useState<string | null>(null);
  const entries = buildAccountList(user, accounts);
  const current = entries.find(({ isCurrent }) => isCurrent);
  if (!current) return null;
  const caption = isSwitchingAccount ? 'Switching…' : 'Account';
  const Menu = isInMenu ? DropdownMenuSub : DropdownMenu;
  const Trigger = isInMenu ? DropdownMenuSubButton : DropdownMenuTrigger;
  return (
    <div className={cx(styles.card, className)}>
      <AccountSummary account={current} size={40} />
      {(entries.length > 1 || choices.onAddAccount) && (
        <Menu
          open={openFor === current.accountId}
          onOpenChange={(isOpen) => setOpenFor(isOpen ? current.accountId : null)}
        >
          <Trigger
            render={<Button variant="outline" size="sm" />}
            disabled={choices.disabled}
            // Voice control finds a button by the word that it shows.
            aria-label={`${triggerAriaLabelPrefix} ${getAccountEmailLabel(current)}, ${caption}`}
          >
            {caption} <ChevronDown aria-hidden size={14} />
          </Trigger>
          <DropdownMenuContent side="bottom" align="end" className={styles.accounts}>
            <AccountItems entries={entries} onChosen={() => setOpenFor(null)} {...choices} />
          </DropdownMenuContent>
        </Menu>
      )}
    </div>
  );
}
