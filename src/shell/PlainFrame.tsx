/*
 * Draws a header with an account menu above a small set of routes for a signed-in user. The name
 * comes from the auth state and is shared by the menu's button and the welcome heading. The menu
 * changes the theme directly, but sends account actions through one helper that reports failures
 * and navigates after success. On `/login`, the user is sent on to a stored destination or the
 * default one; paths without a route of their own show the welcome text.
 */
import { useState } from 'react';
import { Navigate, Route, Routes, useNavigate } from 'react-router';
import { useAuth } from '../core/auth/useAuth';
import { errorText } from '../core/errorText';
import { useNotification } from '../core/notices/NotificationProvider';
import { DEFAULT_DESTINATION, takeStoredPostAuthRedirect } from '../core/signIn/postAuthRedirect';
import { useTheme } from '../core/theme/ThemeProvider';
import { THEME_NAMES, type ThemeName } from '../core/theme/themeRules';
import { Button } from '../kit/Button';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../kit/DropdownMenu';
import styles from './PlainFrame.module.css';

function AccountMenu({ name }: { name: string }) {
  const { addAccount, signOut, switchAccount } = useAuth();
  const { theme, setTheme, getThemeDisplayName } = useTheme();
  const { showNotification } = useNotification();
  const navigate = useNavigate();

  // Navigation waits for the work, so a failed switch leaves the user on the same page with a
  // notice. The rejection ends here, which lets the click handlers drop the promise. Signing out
  // passes no `next` and so does not navigate from here.
  const attempt = async (work: () => Promise<unknown>, next?: string) => {
    try {
      await work();
      if (next) navigate(next);
    } catch (error) {
      showNotification({ message: errorText(error, 'That did not work. Please try again.') });
    }
  };

  return (
    <DropdownMenu>
      <DropdownMenuTrigger render={<Button variant="ghost" />}>{name}</DropdownMenuTrigger>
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

/** Leads from the sign-in screen to where the user was going: once, so that the next user does not follow. */
function Destination() {
  // The initializer runs on mount and not on later renders, so the destination stays the same
  // while this is shown. Called directly in the body, the take would run again with each render
  // and could fall through to the default.
  const [path] = useState(() => takeStoredPostAuthRedirect() ?? DEFAULT_DESTINATION);
  // `replace` puts the destination in place of the sign-in entry in the history, so that Back does
  // not return to it.
  return <Navigate to={path} replace />;
}

/** The signed-in frame while the workspace itself is being built: who is signed in, and what they can do about it. */
export function PlainFrame() {
  const { user } = useAuth();
  // `||` also passes over an empty full name, which `??` would keep, leaving the menu button
  // without a label.
  const name = user?.user_metadata?.full_name || user?.email || 'Account';
  return (
    <>
      <header className={styles.bar}>
        <span className={styles.product}>TalvoMindra</span>
        <AccountMenu name={name} />
      </header>
      <main className={styles.main}>
        <Routes>
          <Route path="/login" element={<Destination />} />
          <Route path="/signup" element={<Navigate to="/dashboard" replace />} />
          <Route path="/" element={<Navigate to="/dashboard" replace />} />
          <Route
            path="*"
            element={
              <>
                <h1 className={styles.heading}>Welcome, {name}</h1>
                <p className={styles.hint}>Your workspace will open here.</p>
              </>
            }
          />
        </Routes>
      </main>
    </>
  );
}
