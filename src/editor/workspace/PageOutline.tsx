import { cx } from '../../kit/cx';
import type { PageIcon } from '../../shared/records';
import { PageIconView } from './PageIconView';
import styles from './PageOutline.module.css';

interface PageOutlineProps {
  title: string;
  icon?: PageIcon | null;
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
          <PageIconView icon={icon} />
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
