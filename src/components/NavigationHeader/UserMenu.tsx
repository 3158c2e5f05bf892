import { Check, LogOut, Palette, Plus, Users } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { useNavigate } from 'react-router';
import { AccountAvatar } from '../../core/auth/AccountAvatar';
import {
  type Account,
  buildAccountList,
  getAccountDisplayName,
  getAccountEmailLabel,
} from '../../core/auth/accountLabels';
import { type AccountSwitch, useAccountSwitch } from '../../core/auth/useAccountSwitch';
import { useAuth } from '../../core/auth/useAuth';
import type { ListedAccount } from '../../core/backend/types';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useTheme } from '../../core/theme/ThemeProvider';
import { THEME_NAMES, type ThemeName } from '../../core/theme/themeRules';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuGroup,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from '../../kit/DropdownMenu';
import { errorText } from '../../shared/errorText';
import styles from './UserMenu.module.css';

function AccountSummary({ account }: { account: Account }) {
  return (
    <span className={styles.lines}>
      <strong>{getAccountDisplayName(account)}</strong>
      <span>{getAccountEmailLabel(account)}</span>
    </span>
  );
}

/** The accounts of this device while the menu that lists them is open. */
function useRememberedAccounts(isOpen: boolean): readonly ListedAccount[] {
  const { user, getRememberedAccounts } = useAuth();
  const { showNotification } = useNotification();
  const [accounts, setAccounts] = useState<readonly ListedAccount[]>([]);
  const userId = user?.id;
  useEffect(() => {
    if (!isOpen || !userId) return;
    let isCurrent = true;
    getRememberedAccounts().then(
      (found) => isCurrent && setAccounts(found),
      (error: unknown) => {
        const message = errorText(error, 'Could not load saved accounts.');
        if (isCurrent) showNotification({ message, duration: 4000 });
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [isOpen, userId, getRememberedAccounts, showNotification]);
  return accounts;
}

interface AccountItemsProps extends AccountSwitch {
  accounts: readonly ListedAccount[];
  /** Whether the signed-in account is already shown directly above. */
  othersOnly?: boolean;
}

function AccountItems({ accounts, othersOnly, isSwitching, switchAccount }: AccountItemsProps) {
  const { user, addAccount } = useAuth();
  const { showNotification } = useNotification();
  const navigate = useNavigate();
  const add = async () => {
    try {
      await addAccount();
      navigate('/login?add_account=1');
    } catch (error) {
      showNotification({ message: errorText(error, 'Could not start sign-in.') });
    }
  };
  const listed = buildAccountList(user, accounts).filter((account) => !othersOnly || !account.isCurrent);
  return (
    <>
      {listed.map((account) => (
        <DropdownMenuItem
          key={account.accountId}
          disabled={account.isCurrent || isSwitching}
          className={styles.account}
          onClick={() => switchAccount(account.accountId, account.user.email || undefined)}
        >
          <AccountAvatar account={account} />
          <AccountSummary account={account} />
          {account.isCurrent && <Check aria-label="Current account" />}
        </DropdownMenuItem>
      ))}
      {!othersOnly && <DropdownMenuSeparator />}
      <DropdownMenuItem disabled={isSwitching} onClick={add}>
        <Plus aria-hidden /> Add account
      </DropdownMenuItem>
    </>
  );
}

function ThemeItems() {
  const { theme, setTheme } = useTheme();
  return (
    <DropdownMenuRadioGroup value={theme} onValueChange={(next: ThemeName) => setTheme(next)}>
      {THEME_NAMES.map((name) => (
        <DropdownMenuRadioItem key={name} value={name} closeOnClick={false}>
          {name.slice(0, 1).toUpperCase() + name.slice(1)}
        </DropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  );
}

function SubMenu({ trigger, children }: { trigger: ReactNode; children: ReactNode }) {
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>{trigger}</DropdownMenuSubTrigger>
      <DropdownMenuSubContent className={styles.sub}>{children}</DropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

function SignOutItem() {
  const { signOut } = useAuth();
  const { showNotification } = useNotification();
  const leave = async () => {
    showNotification({ type: 'info', message: 'Signing out...', duration: 3000 });
    try {
      await signOut();
    } catch (error) {
      showNotification({ message: errorText(error, 'Could not sign out.') });
    }
  };
  return (
    <DropdownMenuItem onClick={leave} className={styles.two}>
      <LogOut aria-hidden />
      <span className={styles.lines}>
        Log out
        <span>End this session</span>
      </span>
    </DropdownMenuItem>
  );
}

interface UserMenuProps {
  /** The accessible name of the avatar button. */
  label: string;
  /** Phones have no room for submenus, so everything is in one list. */
  isFlat?: boolean;
}

/** The account menu. */
export function UserMenu({ label, isFlat = false }: UserMenuProps) {
  const { user } = useAuth();
  const { theme, getThemeDisplayName } = useTheme();
  const [isOpen, setOpen] = useState(false);
  const accounts = useRememberedAccounts(isOpen);
  const switching = useAccountSwitch();
  if (!user) return null;

  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger className={styles.trigger} aria-label={label} title={label}>
        <AccountAvatar account={user} size={28} />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className={styles.menu}>
        <div className={styles.card}>
          <AccountAvatar account={user} size={40} />
          <AccountSummary account={user} />
        </div>
        {isFlat ? (
          <DropdownMenuGroup>
            <AccountItems accounts={accounts} othersOnly {...switching} />
          </DropdownMenuGroup>
        ) : (
          <SubMenu
            trigger={
              <>
                <Users aria-hidden /> {switching.isSwitching ? 'Switching…' : 'Account'}
              </>
            }
          >
            <AccountItems accounts={accounts} {...switching} />
          </SubMenu>
        )}
        <DropdownMenuSeparator />
        {isFlat ? (
          <>
            <DropdownMenuLabel className={styles.caption}>
              Appearance <span>{getThemeDisplayName(theme)}</span>
            </DropdownMenuLabel>
            <ThemeItems />
          </>
        ) : (
          <SubMenu
            trigger={
              <>
                <Palette aria-hidden /> Appearance <span className={styles.value}>{getThemeDisplayName(theme)}</span>
              </>
            }
          >
            <ThemeItems />
          </SubMenu>
        )}
        <DropdownMenuSeparator />
        <p className={styles.note}>Your workspace is protected</p>
        <SignOutItem />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
