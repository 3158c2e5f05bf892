/*
 * Renders a wide and a phone top bar around one shared account menu. Theme choices in that menu go
 * straight to the theme provider, while its account actions pass through one helper that waits for
 * the work and then navigates or shows a notice. The wide bar draws its links from a constant
 * table. The phone bar keeps no state: its button reads the sidebar flag from the shell and writes
 * the opposite back.
 */
import { Menu } from 'lucide-react';
import { Link, useNavigate } from 'react-router';
import { useAuth } from '../../core/auth/useAuth';
import { errorText } from '../../core/errorText';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useTheme } from '../../core/theme/ThemeProvider';
import { THEME_NAMES, type ThemeName } from '../../core/theme/themeRules';
import { Button, buttonVariants } from '../../kit/Button';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../kit/DropdownMenu';
import { setSidebarOpen, useFrame } from '../../shell';
import styles from './Headers.module.css';

function AccountMenu() {
  const { user, addAccount, signOut, switchAccount } = useAuth();
  const { theme, setTheme, getThemeDisplayName } = useTheme();
  const { showNotification } = useNotification();
  const navigate = useNavigate();

  // Navigation waits for the work, so a rejected switch shows the notice and leaves the user on
  // the current page. Sign-out passes no `next` and therefore goes nowhere from here. The menu
  // items don't await the returned promise, so a failure has to be caught inside.
  const attempt = async (work: () => Promise<unknown>, next?: string) => {
    try {
      await work();
      if (next) navigate(next);
    } catch (error) {
      showNotification({ message: errorText(error, 'That did not work. Please try again.') });
    }
  };

  // The trigger's text uses `||`, so an empty name falls through to the email and an empty email
  // to 'Account'.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger render={<Button variant="ghost" className={styles.account} />}>
        {user?.user_metadata?.full_name || user?.email || 'Account'}
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuLabel>Theme</DropdownMenuLabel>
        <DropdownMenuRadioGroup value={theme} onValueChange={(next: ThemeName) => setTheme(next)}>
          {THEME_NAMES.map((themeName) => (
            <DropdownMenuRadioItem key={themeName} value={themeName}>
              {getThemeDisplayName(themeName)}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
        <DropdownMenuSeparator />
        <DropdownMenuItem onClick={() => attempt(switchAccount, '/login?choose_account=1')}>
          Switch account
        </DropdownMenuItem>
        <DropdownMenuItem onClick={() => attempt(addAccount, '/login?add_account=1')}>Add account</DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onClick={() => attempt(signOut)}>Sign out</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

/**
 * `as const` keeps each entry a fixed pair, which lets the header destructure label and path. The
 * path is also the React key and must stay unique.
 */
const LINKS = [
  ['Dashboard', '/dashboard'],
  ['TalvoDocs', '/talvodocs'],
  ['Trash', '/trash'],
] as const;

/** The top bar on wide screens. */
export function NavigationHeader() {
  return (
    <header className={styles.bar}>
      <nav aria-label="Workspace utilities">
        {LINKS.map(([label, path]) => (
          <Link
            key={path}
            to={path}
            className={buttonVariants({ variant: 'ghost', size: 'sm', className: styles.link })}
          >
            {label}
          </Link>
        ))}
      </nav>
      <AccountMenu />
    </header>
  );
}

/** The top bar on phones. */
export function MobileHeader() {
  const isOpen = useFrame((state) => state.isSidebarOpen);
  // The label names what the next press will do, not the present state: an open sidebar gives
  // 'Close sidebar'.
  const label = isOpen ? 'Close sidebar' : 'Open sidebar';
  return (
    <header className={styles.bar}>
      <Button variant="ghost" size="icon" aria-label={label} onClick={() => setSidebarOpen(!isOpen)}>
        <Menu aria-hidden />
      </Button>
      <AccountMenu />
    </header>
  );
}
