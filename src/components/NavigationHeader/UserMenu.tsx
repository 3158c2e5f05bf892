/*
 * Builds the account menu in two layouts from the same parts: submenus by default, or one flat
 * list. The open state lives here because it is also passed to the hook that supplies the
 * remembered accounts, whose result is merged with the signed-in user into the list of entries.
 * Account switching comes from a hook whose busy flag changes the captions and, outside the flat
 * layout, disables the entries. Signing out is a separate item that reports failure either to the
 * caller or as a notice.
 */
import { LogOut, Palette, Users } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { AccountAvatar } from '../../core/auth/AccountAvatar';
import { AccountItems, AccountSummary, useRememberedAccounts } from '../../core/auth/AccountSwitcherCard';
import { buildAccountList, getAccountEmailLabel } from '../../core/auth/accountLabels';
import { useAccountSwitch } from '../../core/auth/useAccountSwitch';
import { useAuth } from '../../core/auth/useAuth';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useTheme } from '../../core/theme/ThemeProvider';
import { THEME_NAMES, type ThemeName } from '../../core/theme/themeRules';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuGroup,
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
import { logger } from '../../shared/logger';
import { DescribedItem, OperatorItems, PersonalItems, SupportItems } from './ScreenItems';
import styles from './UserMenu.module.css';

/**
 * `closeOnClick={false}` keeps the menu open after a choice, so several themes can be tried in a
 * row. The items only capitalise the first letter of the theme's name, while the captions in the
 * menu use the provider's display name.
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

/**
 * `trigger` is a node rather than a string because both callers pass an icon together with text.
 */
function SubMenu({ trigger, children }: { trigger: ReactNode; children: ReactNode }) {
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>{trigger}</DropdownMenuSubTrigger>
      <DropdownMenuSubContent className={styles.sub}>{children}</DropdownMenuSubContent>
    </DropdownMenuSub>
  );
}

/**
 * `onFailure` replaces the notice and doesn't add to it; the error is logged in both cases.
 */
function SignOutItem({ isPhone, onFailure }: { isPhone: boolean; onFailure?: () => void }) {
  const { signOut } = useAuth();
  const { showNotification } = useNotification();
  // On phones the notice goes up before the sign-out starts, so the tap is answered while the
  // request runs. Failures are caught here, so a rejected sign-out doesn't escape from the click
  // handler.
  const leave = async () => {
    if (isPhone) showNotification({ type: 'info', message: 'Signing out...', duration: 3000 });
    try {
      await signOut();
    } catch (error) {
      logger.error('Error signing out:', error);
      if (onFailure) onFailure();
      else showNotification({ message: errorText(error, 'Could not sign out.') });
    }
  };
  return <DescribedItem Icon={LogOut} label="Log out" description="End this session" onClick={leave} />;
}

interface UserMenuProps {
  /** The accessible name of the avatar button. */
  label: string;
  /** Phones have no room for submenus, so everything is in one list. */
  isFlat?: boolean;
  /** Without it, a failed sign-out is shown as a notice. */
  onSignOutFailed?: () => void;
}

/** The account menu. */
export function UserMenu({ label, isFlat = false, onSignOutFailed }: UserMenuProps) {
  // All hooks stay above the `!user` return below, because React needs the same hooks in the same
  // order on each render. The account list is therefore also built while there is no user.
  const { user } = useAuth();
  const { theme, getThemeDisplayName } = useTheme();
  const [isOpen, setOpen] = useState(false);
  const { showNotification } = useNotification();
  const entries = buildAccountList(user, useRememberedAccounts(isOpen, showNotification));
  // During a switch the submenu's entries are disabled, but the flat list's stay tappable: `true
  // && !true` gives false there.
  const { isSwitching, switchAccount, addAccount } = useAccountSwitch();
  // On a phone a second tap is answered with a notice.
  const choices = { disabled: isSwitching && !isFlat, onSwitchAccount: switchAccount, onAddAccount: addAccount };
  if (!user) return null;
  // Takes the part of the label before the at sign, or the whole label if it has none. A name of
  // 'sample' gives the initials 'SA', and a one-letter name gives a single initial.
  const [name = ''] = getAccountEmailLabel(user).split('@');

  // The flat list leaves out the current account, which the card at the top already shows; the
  // submenu keeps it. Both layouts hand the same `choices` to the same item components, so a
  // change to those reaches both. `isFlat` is passed on as `isPhone`, which makes it decide the
  // sign-out notice as well as the layout.
  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger className={styles.trigger} aria-label={label} title={label}>
        <AccountAvatar
          account={user}
          size={28}
          alt={`${name}'s profile picture`}
          initials={name.slice(0, 2).toUpperCase()}
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className={styles.menu}>
        <div className={styles.card}>
          <AccountSummary account={user} size={40} />
        </div>
        {isFlat ? (
          <DropdownMenuGroup>
            {isSwitching && <DropdownMenuLabel className={styles.caption}>Switching…</DropdownMenuLabel>}
            <AccountItems entries={entries.filter(({ isCurrent }) => !isCurrent)} {...choices} />
          </DropdownMenuGroup>
        ) : (
          <SubMenu
            trigger={
              <>
                <Users aria-hidden /> {isSwitching ? 'Switching…' : 'Account'}
              </>
            }
          >
            <AccountItems entries={entries} {...choices} />
          </SubMenu>
        )}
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
        <SupportItems isPhone={isFlat} />
        <OperatorItems isPhone={isFlat} />
        <DropdownMenuSeparator />
        <p className={styles.note}>Your workspace is protected</p>
        <SignOutItem isPhone={isFlat} onFailure={onSignOutFailed} />
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
