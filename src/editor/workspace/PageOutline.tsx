import { cx } from '../../kit/cx';
import styles from './PageOutline.module.css';

/** A page that is on its way: its title where it will stand, and lines for its text when that takes a while. */
export function PageOutline({ title, isFullWidth = false }: { title: string; isFullWidth?: boolean }) {
  return (
    <div
      className={cx('notion-page-wrapper', isFullWidth && 'editor-width-full', styles.outline)}
      role="status"
      aria-label={title ? `Loading ${title}...` : 'Loading page...'}
    >
      <div className={styles.title}>{title}</div>
      <div className={styles.lines} aria-hidden>
        <span />
        <span />
        <span />
      </div>
    </div>
  );
}
