/*
 * Renders the two top bars, one with workspace links and search, the other with a sidebar toggle
 * and the workspace's name. Both end in the same user menu. Neither bar keeps state: the route and
 * the account come from hooks, and everything else is passed in and reported back through
 * callbacks.
 */
import { Menu } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link, useLocation } from 'react-router';
import { getAccountEmailLabel } from '../core/auth/accountLabels';
import { useAuth } from '../core/auth/useAuth';
import styles from './Headers.module.css';
import { UserMenu } from './UserMenu';
import { WORKSPACE_LINKS } from './workspaceLinks';

interface NavigationHeaderProps {
  search: ReactNode;
  /**
   * Called by the entries of the link list whose path is null; those are buttons, as they lead to
   * no address.
   */
  onOpenTemplates: () => void;
  onSignOutFailed: () => void;
}

/** The top bar on wide screens. */
export function NavigationHeader({ search, onOpenTemplates, onSignOutFailed }: NavigationHeaderProps) {
  // Compared with each link exactly, so a screen below a link's path does not mark that link as
  // current.
  const { pathname } = useLocation();
  return (
    <header className={styles.bar}>
      <nav className={styles.utilities} aria-label="Workspace utilities">
        {WORKSPACE_LINKS.map(({ label, path, Icon }) =>
          path === null ? (
            <button key={label} type="button" className={styles.utility} onClick={onOpenTemplates}>
              <Icon aria-hidden />
              <span>{label}</span>
            </button>
          ) : (
            <Link key={path} to={path} className={styles.utility} aria-current={pathname === path ? 'page' : undefined}>
              <Icon aria-hidden />
              <span>{label}</span>
            </Link>
          ),
        )}
      </nav>
      <div className={styles.search}>{search}</div>
      <UserMenu label="User menu" onSignOutFailed={onSignOutFailed} />
    </header>
  );
}

interface MobileHeaderProps {
  /**
   * The parent owns this value; the button only asks for its opposite.
   */
  isSidebarOpen: boolean;
  onSidebarOpenChange: (isOpen: boolean) => void;
}

/** The top bar on phones. */
export function MobileHeader({ isSidebarOpen, onSidebarOpenChange }: MobileHeaderProps) {
  // The part of the account label before "@" names the workspace: "ana@..." gives "ana's
  // Workspace". A label without "@" is used whole, and without a user the name stays empty.
  const { user } = useAuth();
  const label = isSidebarOpen ? 'Close sidebar' : 'Open sidebar';
  return (
    <header className={styles.bar}>
      <button
        type="button"
        className={styles.toggle}
        aria-label={label}
        aria-expanded={isSidebarOpen}
        onClick={() => onSidebarOpenChange(!isSidebarOpen)}
      >
        <Menu aria-hidden />
      </button>
      <img src="/logo.svg" alt="TalvoMindra logo" width={24} height={24} />
      <span className={styles.workspace}>{user && `${getAccountEmailLabel(user).split('@')[0]}'s Workspace`}</span>
      <UserMenu label="Open profile menu" isFlat />
    </header>
  );
}
