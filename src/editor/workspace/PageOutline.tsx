import { FileText } from 'lucide-react';
import { PageIcon } from '../../comments/PageIcon';
import { cx } from '../../kit/cx';
import type { PageRecord } from '../../shared/records';
import styles from './PageOutline.module.css';

interface PageOutlineProps {
  title: string;
  icon?: PageRecord['icon'];
  isFullWidth?: boolean;
}

/** A page that is on its way: its icon and title where they will stand, and lines for its text when that takes a while. */
export function PageOutline({ title, icon, isFullWidth = false }: PageOutlineProps) {
  return (
    <div
      className={cx('notion-page-wrapper', isFullWidth && 'editor-width-full', styles.outline)}
      role="status"
      aria-label={title ? `Loading ${title}...` : 'Loading page...'}
    >
      {icon && (
        <div className={styles.icon}>
          <PageIcon icon={icon} size="page" fallback={<FileText />} />
        </div>
      )}
      <div className={styles.title}>{title}</div>
      <div className={styles.lines} aria-hidden>
        <span />
        <span />
        <span />
      </div>
    </div>
  );
}
