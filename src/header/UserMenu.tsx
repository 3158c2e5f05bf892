/*
 * Shows the avatar button of the signed-in user and the menu it opens, whose items are a part
 * loaded by a dynamic import. The open state and the account switch are held here and not in the
 * items, because the session listener and the sign-in callback have to close the menu from
 * outside. Logging out starts in the items, comes back through `askToLeave`, and either signs out
 * at once or opens the confirm dialog rendered beside the menu content.
 */
import { useEffect, useState } from 'react';
import { finishAccountSaves } from '../core/accountSaves';
import { createPart, usePreload } from '../core/app/AppPart';
import { loadsAhead, MenuPart } from '../core/app/MenuPart';
import { AccountAvatar } from '../core/auth/AccountAvatar';
import { getAccountEmailLabel } from '../core/auth/accountLabels';
import { AUTH_SESSION_UPDATED_EVENT, isRecoveredSession } from '../core/auth/sessionEvents';
import { SWITCHED_NOTICE, useAccountSwitch } from '../core/auth/useAccountSwitch';
import { useAuth } from '../core/auth/useAuth';
import { useNotification } from '../core/notices/NotificationProvider';
import { ConfirmDialog } from '../kit/ConfirmDialog';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../kit/DropdownMenu';
import { errorText } from '../shared/errorText';
import { logger } from '../shared/logger';
import styles from './UserMenu.module.css';

const menuItems = createPart(async () => (await import('./UserMenuItems')).UserMenuItems);
/**
 * Built once outside the component, so every render hands `usePreload` the same array.
 */
const PRELOADED = [menuItems];

/** Signs out, and asks first when changes would be left behind. */
function useSignOut(isPhone: boolean, onFailure?: () => void) {
  const { signOut } = useAuth();
  const { showNotification } = useNotification();
  const [unsaved, setUnsaved] = useState<readonly string[]>([]);
  const leave = async () => {
    // Closes the dialog before the wait begins, so a failed sign-out is reported with no question
    // left open.
    setUnsaved([]);
    // The promise is kept before it is awaited, because the phone's notice takes it as `until`.
    const leaving = signOut();
    if (isPhone) showNotification({ type: 'info', message: 'Signing out...', until: leaving });
    try {
      await leaving;
    } catch (error) {
      logger.error('Error signing out:', error);
      // The callback replaces the notice and is not given the error, which by then is only in the
      // log.
      if (onFailure) onFailure();
      else showNotification({ message: errorText(error, 'Could not sign out.') });
    }
  };
  const dialog = (
    <ConfirmDialog
      isOpen={unsaved.length > 0}
      onClose={() => setUnsaved([])}
      onConfirm={leave}
      title="Log out before everything is saved?"
      description={`Not saved yet: ${unsaved.join(', ')}. Your changes wait in the window where you made them until you sign in again. If you close it, they are lost.`}
      confirmButtonText="Log out"
      cancelButtonText="Stay signed in"
      tone="warning"
    />
  );
  const askToLeave = async () => {
    // An empty list means that nothing would be left behind, so no question is asked. With two
    // names the dialog opens, since its `isOpen` is just `unsaved.length > 0`, and `leave` then
    // runs only on confirmation.
    const names = await finishAccountSaves();
    if (names.length === 0) await leave();
    else setUnsaved(names);
  };
  return { dialog, askToLeave };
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
  const { user } = useAuth();
  const [isOpen, setOpen] = useState(false);
  const { showNotification } = useNotification();
  const accountSwitch = useAccountSwitch({ onSignInNeeded: () => setOpen(false) });
  const { dialog, askToLeave } = useSignOut(isFlat, onSignOutFailed);
  // A phone signs in again in a browser of its own, and the workspace stays open behind it.
  useEffect(() => {
    if (!isFlat) return;
    const onSession = ({ detail }: WindowEventMap[typeof AUTH_SESSION_UPDATED_EVENT]) => {
      if (isRecoveredSession(detail.source)) return;
      setOpen(false);
      // A session without a user closes the menu too, but there is no new account to announce.
      if (detail.session?.user) showNotification(SWITCHED_NOTICE);
    };
    window.addEventListener(AUTH_SESSION_UPDATED_EVENT, onSession);
    return () => window.removeEventListener(AUTH_SESSION_UPDATED_EVENT, onSession);
  }, [isFlat, showNotification]);
  usePreload(PRELOADED);
  // Has to stay below all the hooks: React needs the same hooks in the same order whether or not
  // somebody is signed in.
  if (!user) return null;
  // Takes what stands before the first @, or the whole label if it has none. For "mara" the
  // initials become "MA".
  const [name = ''] = getAccountEmailLabel(user).split('@');

  return (
    <DropdownMenu open={isOpen} onOpenChange={setOpen}>
      <DropdownMenuTrigger className={styles.trigger} aria-label={label} title={label} {...loadsAhead(menuItems)}>
        <AccountAvatar
          account={user}
          size={28}
          alt={`${name}'s profile picture`}
          initials={name.slice(0, 2).toUpperCase()}
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className={styles.menu}>
        <MenuPart part={menuItems} props={{ user, isFlat, accountSwitch, onLogOut: askToLeave }} />
      </DropdownMenuContent>
      {dialog}
    </DropdownMenu>
  );
}
