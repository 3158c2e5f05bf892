import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useState, useSyncExternalStore } from 'react';
import { ApiError } from '../../core/backend/apiRequest';
import { findDocument, findNewPage, subscribeToOpenPages } from '../../data/pages/openPages';
import { readStoredPage } from '../../data/pages/pageApi';
import { openDocument, type PageDocument } from '../../data/pages/pageDocument';
import { getPageDatabaseId } from '../../data/pages/pageFlags';
import { refreshTrashStateSoon } from '../../data/pages/trashState';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { loadRowSchema } from '../properties/useRowSchema';

type PageLoadState = 'loading' | 'ready' | 'refused' | 'failed';

interface OpenedPage {
  /** It is there as soon as the page is known, which can be before the load ends. */
  document: PageDocument | null;
  state: PageLoadState;
  retry: () => void;
}

interface OpenPageOptions {
  /** How the log line of a failed load begins. */
  failureLog: string;
  /** What the page list has of it. A database needs no more to be shown. */
  listedPage?: PageRecord | null;
  onLoaded?: (page: PageRecord) => void;
}

async function loadPage(pageId: string): Promise<PageRecord> {
  const page = await readStoredPage(pageId);
  const databaseId = getPageDatabaseId(page);
  if (databaseId) await loadRowSchema(databaseId);
  return page;
}

/** Opens a page for an editor: loads it, and again on retry or reconnect. */
export function useOpenPage(
  pageId: string,
  userId: string,
  { failureLog, listedPage, onLoaded }: OpenPageOptions,
): OpenedPage {
  const document = useSyncExternalStore(subscribeToOpenPages, () => findDocument(pageId));
  const [attempt, setAttempt] = useState(0);
  const [state, setState] = useState<PageLoadState>('loading');
  const retry = useCallback(() => setAttempt((count) => count + 1), []);

  const showKnown = useEffectEvent(() => {
    const known = findNewPage(pageId) ?? (listedPage?.type === 'database' ? listedPage : null);
    if (known && !findDocument(pageId)) openDocument(known, userId);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: done once for each page
  useLayoutEffect(() => showKnown(), [pageId]);

  const open = useEffectEvent((loaded: PageRecord) => {
    const { page } = openDocument(loaded, userId);
    onLoaded?.({ ...loaded, ...page });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads again
  useEffect(() => {
    let isCurrent = true;
    setState('loading');
    loadPage(pageId).then(
      (page) => {
        if (!isCurrent) return;
        open(page);
        setState('ready');
      },
      (error: unknown) => {
        if (!isCurrent) return;
        logger.warn(failureLog, pageId, error);
        const status = error instanceof ApiError ? error.status : 0;
        const known = findDocument(pageId);
        if (status === 404 && known && known.page.type !== 'database') {
          // Its text may be here alone. The page says that it is gone.
          refreshTrashStateSoon();
          setState('ready');
        } else setState([403, 404].includes(status) ? 'refused' : 'failed');
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [pageId, attempt]);

  useEffect(() => {
    if (state !== 'failed') return;
    window.addEventListener('online', retry);
    return () => window.removeEventListener('online', retry);
  }, [state, retry]);

  return { document, state, retry };
}
