/*
 * Chooses the one notice to show about unsaved pages. An empty list leaves the place to
 * `WaitingChanges`, a gone page comes before the others, and the rest share one notice with a
 * retry.
 */
import { UnsavedNotice, WaitingChanges } from '../../core/notices/UnsavedNotice';
import { retryUnsavedPages, useUnsavedPages } from '../../data/pages/openPages';
import { Button } from '../../kit/Button';
import { extractTitle } from '../../shared/titles';
import { findPage } from '../pages/pageStore';
import { GonePage } from './GonePage';

/** Shown while pages that the user left, or that are gone, still have unsaved changes. */
export function UnsavedPages() {
  const unsaved = useUnsavedPages();
  const [first] = unsaved;
  if (!first) return <WaitingChanges />;
  // One gone page is offered at a time; the key gives the next one a saving state of its own.
  const gone = unsaved.find(({ isGone }) => isGone);
  if (gone) {
    return (
      <UnsavedNotice isGone>
        <GonePage key={gone.pageId} pageId={gone.pageId} />
      </UnsavedNotice>
    );
  }
  const name = extractTitle(findPage(first.pageId));
  // Three pages read "3 pages"; a single one goes by its title, or "a page" without one.
  const subject = unsaved.length > 1 ? `${unsaved.length} pages` : name ? `"${name}"` : 'a page';
  return (
    <UnsavedNotice title={first.lastError}>
      <span>Your last changes to {subject} are not saved yet. Keep this window open.</span>
      <Button variant="outline" size="sm" onClick={retryUnsavedPages}>
        Retry
      </Button>
    </UnsavedNotice>
  );
}
