/*
 * Loads the preview of a linked page and keeps it current. It starts from what is already known,
 * asks PageService for the page, and then follows saves of that page. A request that fails because
 * the server is unreachable is held for repetition, while another failure replaces the preview
 * with an error.
 */
import { useEffect, useState } from 'react';
import { isUnreachable } from '../../data/autosave/reconnect';
import { onPageSaved } from '../../data/live/savedPages';
import { PageService } from '../../data/pages/PageService';
import { holdFailedRequest } from '../../kit/failedRequests';
import { logger } from '../../shared/logger';
import { type PageLinkPreview, previewOfPage } from './pageLinks';

interface LoadedPreview {
  /** The linked page as it is now, or as it was known before; null before anything is. */
  preview: PageLinkPreview | null;
  error: string | null;
}

export function usePageLinkPreview(pageId: string, known: PageLinkPreview | null): LoadedPreview {
  const [loaded, setLoaded] = useState<LoadedPreview>({ preview: known, error: null });
  useEffect(() => {
    // Turns false on cleanup, so a late answer for an earlier page, or after unmounting, changes
    // no state and holds no request.
    let isCurrent = true;
    let stopHolding = () => {};
    const load = () => {
      // Lets go of the earlier hold first, so that one link does not hold two requests.
      stopHolding();
      PageService.getPage(pageId).then(
        (page) => {
          if (isCurrent) setLoaded({ preview: previewOfPage(page), error: null });
        },
        (error: unknown) => {
          logger.error('Error loading page preview:', error);
          if (!isCurrent) return;
          const isLost = isUnreachable(error);
          // What was known stays until the server answers.
          setLoaded((before) =>
            isLost && before.preview ? before : { preview: null, error: 'Could not load page preview' },
          );
          if (isLost) stopHolding = holdFailedRequest(load);
        },
      );
    };
    load();
    const stopFollowing = onPageSaved((page) => {
      if (page.id !== pageId) return;
      // The new title and icon show at once, but the text stays as last loaded.
      setLoaded(({ preview }) => ({
        preview: { ...previewOfPage(page), contentPreview: preview?.contentPreview },
        error: null,
      }));
    }, load);
    return () => {
      isCurrent = false;
      stopFollowing();
      stopHolding();
    };
  }, [pageId]);
  return loaded;
}
