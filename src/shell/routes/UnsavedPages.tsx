import { TriangleAlert } from 'lucide-react';
import { retryUnsavedPages, useUnsavedPages } from '../../data/pages/openPages';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { extractTitle } from '../../shared/titles';
import { findPage } from '../pages/pageStore';
import { GonePage } from './GonePage';
import styles from './UnsavedPages.module.css';

/** A banner shown while pages that the user left, or that are gone, still have unsaved changes. */
export function UnsavedPages() {
  const unsaved = useUnsavedPages();
  const [first] = unsaved;
  if (!first) return null;
  const gone = unsaved.find(({ isGone }) => isGone);
  if (gone) {
    return (
      <div className={cx(styles.notice, styles.gone)} role="alert">
        <TriangleAlert aria-hidden />
        <GonePage key={gone.pageId} pageId={gone.pageId} />
      </div>
    );
  }
  const name = extractTitle(findPage(first.pageId));
  const subject = unsaved.length > 1 ? `${unsaved.length} pages` : name ? `"${name}"` : 'a page';
  return (
    <div className={styles.notice} role="alert" title={first.lastError}>
      <TriangleAlert aria-hidden />
      <span>Your last changes to {subject} are not saved yet. Keep this window open.</span>
      <Button variant="outline" size="sm" onClick={retryUnsavedPages}>
        Retry
      </Button>
    </div>
  );
}
