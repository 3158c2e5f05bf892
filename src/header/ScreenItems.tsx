/*
 * Supplies groups of menu entries for personal screens, support and administration. Each group
 * decides for itself what to show: support looks at the configuration, administration at the
 * user's role, and the phone flag changes wording and separators. Entries either render as router
 * links or run a handler, and the support chat's code is fetched only when its entry is clicked.
 */
import { Activity, CircleHelp, Flag, type LucideIcon, Settings, Shield, TrendingUp, UserRound } from 'lucide-react';
import { Link } from 'react-router';
import { isOwnerOrAdminRole } from '../core/auth/roles';
import { useAuth } from '../core/auth/useAuth';
import { config, isSupportChatConfigured } from '../core/config';
import { openExternalUrl } from '../core/links/openLink';
import { useNotification } from '../core/notices/NotificationProvider';
import {
  DropdownMenuItem,
  type DropdownMenuItemProps,
  DropdownMenuLabel,
  DropdownMenuSeparator,
} from '../kit/DropdownMenu';
import { loadWhenOnline, PART_NOT_LOADED } from '../kit/lazyComponent';
import twoLines from '../kit/twoLines.module.css';
import { logger } from '../shared/logger';
import styles from './UserMenu.module.css';

const ADMIN_NAV_LINKS = [
  { label: 'Admin', path: '/admin', Icon: Shield },
  { label: 'Growth', path: '/admin/growth', Icon: TrendingUp },
  { label: 'Health', path: '/admin/health', Icon: Activity },
] as const;

/**
 * Other roles get an empty list, which makes the administration group vanish. This decides what
 * the menu offers, not who may open the paths.
 */
const getAdminNavLinks = (role: string) => (isOwnerOrAdminRole(role) ? ADMIN_NAV_LINKS : []);

type DescribedItemProps = DropdownMenuItemProps & { Icon: LucideIcon; label: string; description: string };

/**
 * The label stays among the spread props, so it reaches the menu item as well as the visible first
 * line.
 */
export function DescribedItem({ Icon, description, ...item }: DescribedItemProps) {
  return (
    <DropdownMenuItem {...item}>
      <Icon aria-hidden />
      <span className={twoLines.lines}>
        {item.label} <span>{description}</span>
      </span>
    </DropdownMenuItem>
  );
}

export function PersonalItems({ isPhone }: { isPhone: boolean }) {
  return (
    <>
      <DescribedItem
        Icon={UserRound}
        label="Profile"
        description="Personal details and avatar"
        render={<Link to="/profile" />}
      />
      <DescribedItem
        Icon={Settings}
        label="Settings"
        description={isPhone ? 'Quick Task, models, and keys' : 'Models, theme, and keys'}
        render={<Link to="/settings" />}
      />
    </>
  );
}

/** Each is offered only where the deployment has given it an address. */
export function SupportItems({ isPhone }: { isPhone: boolean }) {
  const { showNotification } = useNotification();
  const hasChat = isSupportChatConfigured();
  // Catches its own loading errors and turns them into a log line and a notice, so the click
  // handler can drop the promise.
  const report = async () => {
    try {
      const { openReportAiContent } = await loadWhenOnline(() => import('../core/support/supportChat'));
      // Not awaited, so the catch below does not cover a later rejection of this call.
      void openReportAiContent(showNotification);
    } catch (error) {
      logger.error('The support chat could not be loaded:', error);
      showNotification({ message: PART_NOT_LOADED, type: 'error' });
    }
  };
  // On phones a separator comes first, but only if at least one of the two entries follows it.
  return (
    <>
      {isPhone && (config.helpCenterUrl || hasChat) && <DropdownMenuSeparator />}
      {config.helpCenterUrl && (
        <DescribedItem
          Icon={CircleHelp}
          label="Help & Support"
          description="Guides and support center"
          onClick={() => void openExternalUrl(config.helpCenterUrl)}
        />
      )}
      {hasChat && (
        <DescribedItem
          Icon={Flag}
          label="Report AI content"
          description="Send a concern to support in the app"
          onClick={() => void report()}
        />
      )}
    </>
  );
}

export function OperatorItems({ isPhone }: { isPhone: boolean }) {
  const links = getAdminNavLinks(useAuth().role);
  // Returns before the separator and caption, which would otherwise stand above nothing.
  if (links.length === 0) return null;
  return (
    <>
      <DropdownMenuSeparator />
      <DropdownMenuLabel className={styles.caption}>{isPhone ? 'Admin' : 'System Administration'}</DropdownMenuLabel>
      {links.map(({ label, path, Icon }) => (
        <DropdownMenuItem key={path} render={<Link to={path} />}>
          <Icon aria-hidden /> {label}
        </DropdownMenuItem>
      ))}
    </>
  );
}
