/*
 * Fills the account menu: the account card, personal items, the theme choice, support and operator
 * items, and the log-out item. One flag, `isFlat`, decides between a single list and a submenu for
 * the themes, and is handed on to the item groups as `isPhone`. Switching accounts and logging out
 * are only triggered here; the state and the work behind them come in as props.
 */
import { LogOut, Palette } from 'lucide-react';
import { AccountSwitcherCard, useRememberedAccounts } from '../core/auth/AccountSwitcherCard';
import type { AccountSwitch } from '../core/auth/useAccountSwitch';
import type { AuthUser } from '../core/backend/types';
import { useNotification } from '../core/notices/NotificationProvider';
import { useTheme } from '../core/theme/ThemeProvider';
import { THEME_NAMES, type ThemeName } from '../core/theme/themeRules';
import { DropdownMenuLabel, DropdownMenuSeparator } from '../kit/DropdownMenu';
import {
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../kit/DropdownMenuChoices';
import { DescribedItem, OperatorItems, PersonalItems, SupportItems } from './ScreenItems';
import styles from './UserMenu.module.css';

/**
 * Used by both layouts, directly in the list or inside the submenu. `closeOnClick={false}` keeps
 * the menu open, so several themes can be tried in a row. The label is the theme's name with its
 * first letter in upper case.
 */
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

interface UserMenuItemsProps {
  user: AuthUser;
  isFlat: boolean;
  /**
   * Created in `UserMenu`, whose sign-in callback closes the menu.
   */
  accountSwitch: AccountSwitch;
  /**
   * Typed as returning nothing: `UserMenu` passes an async function, and nobody here waits for it.
   */
  onLogOut: () => void;
}

export function UserMenuItems({ user, isFlat, accountSwitch, onLogOut }: UserMenuItemsProps) {
  // Read here as well as in `ThemeItems`, so the name beside "Appearance" follows a choice while
  // the menu is still open.
  const { theme, getThemeDisplayName } = useTheme();
  const accounts = useRememberedAccounts(true, useNotification().showNotification);
  const { isSwitching, switchAccount, addAccount } = accountSwitch;
  return (
    <>
      <AccountSwitcherCard
        isInMenu
        className={styles.card}
        user={user}
        accounts={accounts}
        isSwitchingAccount={isSwitching}
        // On a phone a second tap is answered with a notice.
        disabled={isSwitching && !isFlat}
        onSwitchAccount={switchAccount}
        onAddAccount={addAccount}
      />
      <DropdownMenuSeparator />
      <PersonalItems isPhone={isFlat} />
      {isFlat ? (
        <>
          <DropdownMenuLabel className={styles.caption}>
            Appearance <span>{getThemeDisplayName(theme)}</span>
          </DropdownMenuLabel>
          <ThemeItems />
        </>
      ) : (
        <DropdownMenuSub>
          <DropdownMenuSubTrigger>
            <Palette aria-hidden /> Appearance <span className={styles.value}>{getThemeDisplayName(theme)}</span>
          </DropdownMenuSubTrigger>
          <DropdownMenuSubContent>
            <ThemeItems />
          </DropdownMenuSubContent>
        </DropdownMenuSub>
      )}
      <SupportItems isPhone={isFlat} />
      <OperatorItems isPhone={isFlat} />
      <DropdownMenuSeparator />
      <p className={styles.note}>Your workspace is protected</p>
      <DescribedItem Icon={LogOut} label="Log out" description="End this session" onClick={onLogOut} />
    </>
  );
}
