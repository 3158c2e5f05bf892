/*
 * Tells the reader that a page or database is in the trash or deleted, with at most one button to
 * act on it. The place prop selects both the sentence and the offer, and an offer bundles its
 * label, its work and the message for a failure. Pressing the button runs that work through
 * accept, which blocks further presses meanwhile and reports errors as a notification.
 */
import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { watchWaiting } from '../../core/app/historyNavigation';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { findDocument, useUnsavedPages } from '../../data/pages/openPages';
import { restoreFromTrash } from '../../data/pages/pageWrites';
import { createReplacementPage } from '../../data/pages/replacementPage';
import { refreshTrashState, type TrashPlace } from '../../data/pages/trashState';
import { Button } from '../../kit/Button';
import { errorText } from '../../shared/errorText';
import { buildPagePath } from '../../shared/pagePaths';
import styles from './TrashNotice.module.css';

interface TrashNoticeProps {
  pageId: string;
  isDatabase: boolean;
  /**
   * Either 'deleted' or an object whose trashedWith names the page that was put in the trash. That
   * id differs from pageId when this page went there along with the one that holds it.
   */
  place: TrashPlace;
}

/** Says that what is shown is in the trash or gone, and offers to bring it back, or to save its text as a new page. */
export function TrashNotice({ pageId, isDatabase, place }: TrashNoticeProps) {
  const what = isDatabase ? 'database' : 'page';
  const { showNotification } = useNotification();
  const [isBusy, setBusy] = useState(false);
  // A banner offers the same for a page with unsaved edits.
  const isOffered = useUnsavedPages().some((unsaved) => unsaved.isGone && unsaved.pageId === pageId);
  // Takes the trashedWith id, so restoring a nested page brings back its holder. The trash state
  // is refreshed after the restore has succeeded, and a failed restore skips it.
  const restore = async (trashedId: string) => {
    await restoreFromTrash(trashedId);
    await refreshTrashState();
  };
  const saveAsNewPage = async () => {
    const gone = findDocument(pageId);
    if (!gone) return;
    // Taken before the request, so that a person who has moved on by the time the new page exists
    // is not pulled over to it.
    const isWaiting = watchWaiting();
    const { id } = await createReplacementPage(gone);
    if (isWaiting()) navigateInApp(buildPagePath(id));
  };
  // Anything in the trash can be restored. A deleted page can be saved anew unless the banner
  // already offers that, and a deleted database gets no button.
  const offer =
    place !== 'deleted'
      ? { name: 'Restore', work: () => restore(place.trashedWith), failure: 'Failed to restore page' }
      : !isDatabase && !isOffered
        ? { name: 'Save as a new page', work: saveAsNewPage, failure: 'Failed to create page. Please try again.' }
        : null;
  const accept = async ({ work, failure }: NonNullable<typeof offer>) => {
    setBusy(true);
    // The catch turns a failure into a notice, so the next line runs either way and the button can
    // be pressed again.
    await work().catch((error) => showNotification({ type: 'error', message: errorText(error, failure) }));
    setBusy(false);
  };
  return (
    <div className={styles.notice} role="status">
      <Trash2 aria-hidden />
      <span>
        {place === 'deleted'
          ? `This ${what} no longer exists on the server.`
          : place.trashedWith === pageId
            ? `This ${what} is in the trash.`
            : `This ${what} is in the trash, with the page that holds it.`}
      </span>
      {offer && (
        <Button variant="outline" size="sm" disabled={isBusy} onClick={() => accept(offer)}>
          {offer.name}
        </Button>
      )}
    </div>
  );
}
