/*
 * Offers a button that saves the text of a page gone from the server as a new page. A click finds
 * the open document by its id, has a replacement created from it, passes the result to
 * `handleNewPage`, and opens it only if the check begun before the request still holds. A failure
 * ends in a notice.
 */
import { useState } from 'react';
import { watchWaiting } from '../../core/app/historyNavigation';
import { findDocument } from '../../data/pages/openPages';
import { createReplacementPage } from '../../data/pages/replacementPage';
import { Button } from '../../kit/Button';
import { errorText } from '../../shared/errorText';
import { handleNewPage, openPage } from '../pages/pageActions';
import { notify } from '../pages/workspaceNotices';

/** Says that an edited page is no longer on the server, and offers its text a new page. */
export function GonePage({ pageId }: { pageId: string }) {
  const [isSaving, setSaving] = useState(false);
  const save = async () => {
    setSaving(true);
    // Has to start before the first `await`, so that the check further down covers the whole time
    // that the creation takes.
    const isWaiting = watchWaiting();
    try {
      const open = findDocument(pageId);
      if (!open) return;
      const page = await createReplacementPage(open);
      handleNewPage(page);
      if (isWaiting()) openPage(page.id);
    } catch (error) {
      notify(errorText(error, 'Failed to create page. Please try again.'));
    }
    setSaving(false);
  };
  return (
    <>
      <span>
        A page that you edited no longer exists on the server: it was deleted, or an older backup was restored. Its text
        is kept only in this window.
      </span>
      <Button size="sm" disabled={isSaving} onClick={save}>
        Save as a new page
      </Button>
    </>
  );
}
