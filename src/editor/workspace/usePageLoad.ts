/*
 * Fetches a page together with the schema of its database, and exposes the progress as a state
 * plus a way to try again. Each change of page id or attempt starts a request and disowns the one
 * before. The result goes to the caller's callback first, then the state turns ready.
 */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { ApiError } from '../../core/backend/apiRequest';
import { PageService } from '../../data/pages/PageService';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { rowDatabaseId } from '../page/pageFlags';
import { loadRowSchema } from '../properties/useRowSchema';

export type PageLoadState = 'loading' | 'ready' | 'refused' | 'failed';

export interface PageLoad {
  state: PageLoadState;
  retry: () => void;
}

async function loadPage(pageId: string): Promise<PageRecord> {
  const page = await PageService.getPage(pageId);
  const databaseId = rowDatabaseId(page);
  // Awaited before the page is handed over, so a row is not ready without its schema; a schema
  // failure fails the whole load.
  if (databaseId) await loadRowSchema(databaseId);
  return page;
}

/** Loads a page, and again on retry or reconnect. Responses for a page no longer shown are ignored. */
export function usePageLoad(pageId: string, onLoaded: (page: PageRecord, requestStartedAt: number) => void): PageLoad {
  const [attempt, setAttempt] = useState(0);
  const [state, setState] = useState<PageLoadState>('loading');
  const retry = useCallback(() => setAttempt((count) => count + 1), []);
  // Held in a ref so that a new callback on each render does not start another request.
  const latest = useRef(onLoaded);
  useLayoutEffect(() => {
    latest.current = onLoaded;
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads again
  useEffect(() => {
    let isCurrent = true;
    // Taken before the request, on the page's monotonic clock, so the receiver can tell edits made
    // while it was under way.
    const requestStartedAt = performance.now();
    setState('loading');
    loadPage(pageId).then(
      (page) => {
        if (!isCurrent) return;
        latest.current(page, requestStartedAt);
        setState('ready');
      },
      (error: unknown) => {
        if (!isCurrent) return;
        logger.warn('[NotionWorkspace] A page could not be loaded:', pageId, error);
        // A refusal waits for a manual retry; other failures are also retried when the connection
        // returns.
        setState(error instanceof ApiError && [403, 404].includes(error.status) ? 'refused' : 'failed');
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

  return { state, retry };
}
