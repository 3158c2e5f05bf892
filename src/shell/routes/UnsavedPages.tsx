import { TriangleAlert } from 'lucide-react';
import { retryUnsavedPages, useUnsavedPages } from '../../data/autosave/useAutosaveQueue';
import { Button } from '../../kit/Button';
import { extractTitle } from '../../shared/titles';
import { findPage } from '../pages/pageStore';
import styles from './UnsavedPages.module.css';

/** A banner shown while pages that the user left still have unsaved changes. */
export function UnsavedPages() {
  const unsaved = useUnsavedPages();
  const [first] = unsaved;
  if (!first) return null;
  const name = extractTitle(findPage(first.pageId));
  const subject = unsaved.length > 1 ? `${unsaved.length} pages` : name ? `"${name}"` : 'a page';
  return (
    <div className={styles.notice} role="alert" title={first.lastError}>
      <TriangleAlert aria-hidden />
      <span>Your last changes to {subject} are not saved yet. They are kept here.</span>
      <Button variant="outline" size="sm" onClick={retryUnsavedPages}>
        Retry
      </Button>
    </div>
  );
}
