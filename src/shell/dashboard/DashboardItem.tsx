import { MoreHorizontal } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import { Button } from '../../kit/Button';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../kit/DropdownMenu';
import { leadsBackFromMenu } from '../../kit/hand/typedAhead';
import { useMinutes } from '../../kit/useMinutes';
import { buildPagePath } from '../../shared/pagePaths';
import lists from '../lists.module.css';
import styles from './DashboardPage.module.css';

interface DashboardItemProps {
  pageId: string;
  title: string;
  symbol: ReactNode;
  /** The line below the title: names a time, and is asked for again as that passes. */
  facts: () => ReactNode;
  /** The items of its menu. */
  children: ReactNode;
}

/** A page or a recording in a list of the dashboard. */
export function DashboardItem({ pageId, title, symbol, facts, children }: DashboardItemProps) {
  useMinutes();
  return (
    <li className={styles.item}>
      <Link to={buildPagePath(pageId)} className={styles.link}>
        {symbol}
        <span className={lists.text}>
          <strong>{title}</strong>
          <span className={styles.facts}>{facts()}</span>
        </span>
      </Link>
      <DropdownMenu>
        <DropdownMenuTrigger render={<Button variant="ghost" size="icon" />} aria-label={`More actions for ${title}`}>
          <MoreHorizontal aria-hidden />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" finalFocus={leadsBackFromMenu}>
          {children}
        </DropdownMenuContent>
      </DropdownMenu>
    </li>
  );
}
