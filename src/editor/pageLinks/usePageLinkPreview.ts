import { useEffect, useState } from 'react';
import { PageService } from '../../data/pages/PageService';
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
    let isCurrent = true;
    const fail = () => isCurrent && setLoaded({ preview: null, error: 'Could not load page preview' });
    PageService.getPage(pageId).then(
      (page) => {
        // A page in the trash is gone for whoever follows a link.
        if (page.in_trash) fail();
        else if (isCurrent) setLoaded({ preview: previewOfPage(page), error: null });
      },
      (error: unknown) => {
        logger.error('Error loading page preview:', error);
        fail();
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [pageId]);
  return loaded;
}
