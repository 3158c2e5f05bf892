/*
 * Shows the search, the quick actions given as children, and the workspace links inside the
 * sidebar.
 */
import { Settings } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import { WORKSPACE_LINKS } from '../../header';
import { closeSidebarOnPhone, openTemplateGallery } from '../frame/frameStore';
import { WorkspaceSearch } from '../frame/WorkspaceSearch';
import styles from './PhoneTools.module.css';

/**
 * The imports link is left out, and Settings is added at the end.
 */
const LINKS = [
  ...WORKSPACE_LINKS.filter(({ path }) => path !== '/imports'),
  { label: 'Settings', path: '/settings', Icon: Settings },
];

/** What the top bar holds on wide screens, around the quick actions. */
export function PhoneTools({ children }: { children: ReactNode }) {
  // A link whose path is null has no route: it becomes a button that opens the template gallery,
  // with its label as the key. The others navigate and close the sidebar on a phone, which would
  // otherwise still cover the new screen.
  return (
    <>
      <div className={styles.search}>
        <WorkspaceSearch />
      </div>
      {children}
      <nav className={styles.utilities} aria-label="Workspace utilities">
        {LINKS.map(({ label, path, Icon }) =>
          path === null ? (
            <button key={label} type="button" className={styles.utility} onClick={openTemplateGallery}>
              <Icon aria-hidden />
              {label}
            </button>
          ) : (
            <Link key={path} to={path} className={styles.utility} onClick={closeSidebarOnPhone}>
              <Icon aria-hidden />
              {label}
            </Link>
          ),
        )}
      </nav>
    </>
  );
}
