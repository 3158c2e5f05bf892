import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useMemo, useState } from 'react';
import { ApiError } from '../../core/backend/apiRequest';
import { editOpenPage, holdOpenPage, receiveLoadedPage, useOpenPageRecord } from '../../data/pages/openPages';
import { PageService } from '../../data/pages/PageService';
import { toRichText } from '../../database/engine/values/text';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import type { EditorPageContext } from '../page/notionPageProps';
import { getPageDatabaseId } from '../page/pageFlags';
import { loadRowSchema } from '../properties/useRowSchema';

type PageLoadState = 'loading' | 'ready' | 'refused' | 'failed';

interface OpenedPage {
  /** Its `page` is there as soon as a copy is known, which can be before the load ends. */
  context: EditorPageContext;
  state: PageLoadState;
  retry: () => void;
}

interface OpenPageOptions extends Partial<Pick<EditorPageContext, 'registerEditorCommands'>> {
  /** How the log line of a failed load begins. */
  failureLog: string;
  onLoaded?: (page: PageRecord) => void;
}

const ignoreCommands = () => () => {};

const withTitle = (page: PageRecord, title: string): PageRecord => ({
  ...page,
  title,
  properties: { ...page.properties, title: page.type === 'database_row' ? toRichText(title) : title },
});

async function loadPage(pageId: string): Promise<PageRecord> {
  const page = await PageService.getPage(pageId);
  const databaseId = getPageDatabaseId(page);
  if (databaseId) await loadRowSchema(databaseId);
  return page;
}

/** Opens a page for an editor: loads it, and again on retry or reconnect. */
export function useOpenPage(
  pageId: string,
  { failureLog, onLoaded, registerEditorCommands = ignoreCommands }: OpenPageOptions,
): OpenedPage {
  useLayoutEffect(() => holdOpenPage(pageId), [pageId]);
  const page = useOpenPageRecord(pageId);
  const [attempt, setAttempt] = useState(0);
  const [state, setState] = useState<PageLoadState>('loading');
  const retry = useCallback(() => setAttempt((count) => count + 1), []);
  const announce = useEffectEvent((loaded: PageRecord) => onLoaded?.(loaded));

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads again
  useEffect(() => {
    let isCurrent = true;
    const requestStartedAt = performance.now();
    setState('loading');
    loadPage(pageId).then(
      (page) => {
        if (!isCurrent) return;
        announce(receiveLoadedPage(page, requestStartedAt));
        setState('ready');
      },
      (error: unknown) => {
        if (!isCurrent) return;
        logger.warn(failureLog, pageId, error);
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

  const context = useMemo<EditorPageContext>(() => {
    const setPage: EditorPageContext['setPage'] = (change) =>
      editOpenPage(pageId, typeof change === 'function' ? change : () => change);
    return {
      page,
      setPage,
      onTitleChange: (title) => editOpenPage(pageId, (held) => withTitle(held, title)),
      registerEditorCommands,
    };
  }, [page, pageId, registerEditorCommands]);
  return { context, state, retry };
}
