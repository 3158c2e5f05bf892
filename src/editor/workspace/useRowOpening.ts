import { useCallback, useMemo, useRef } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { canOpenFullPage } from '../../database/engine/values/rowPages';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../../shared/pagePaths';
import type { OpenedRow, RowOpener } from '../page/EditorContext';
import { PEEK_MODES, readRowPeek, withRowPeek } from './rowPeekAddress';

/** Whether the event came from the user, not from a script. */
function isTrusted(event: unknown): boolean {
  const { isTrusted: own, nativeEvent } = asRecord(event);
  return own === true || asRecord(nativeEvent).isTrusted === true;
}

/**
 * Opens database rows beside the page, over it, or as pages. Each has an address: a row beside the page is closed by
 * going back, and is there again after a reload.
 */
export function useRowOpening(opensAsPages: boolean) {
  const navigate = useNavigate();
  const location = useLocation();
  const peek = useMemo(() => readRowPeek(location.search), [location.search]);
  const latest = useRef({ location, peek, opensAsPages });
  latest.current = { location, peek, opensAsPages };
  /** What the view knows of the row that was opened last: its name stands there before the page is loaded. */
  const openedRow = useRef<OpenedRow | null>(null);

  const openRowFullPage = useCallback(
    (row: OpenedRow) => {
      if (!row.id) return;
      openedRow.current = row;
      void navigate(buildPagePath(row.id));
    },
    [navigate],
  );

  const handleDatabaseRowOpen = useCallback<RowOpener>(
    (event, row, { openMode } = {}) => {
      if (!row.id) return;
      const { location: here, peek: shown, opensAsPages: isSmall } = latest.current;
      const wanted = isSmall ? 'full_page' : openMode;
      if (canOpenFullPage({ openMode: wanted, event: { isTrusted: isTrusted(event) } })) {
        openRowFullPage(row);
        return;
      }
      if (wanted === 'full_page') {
        logger.warn('[NotionWorkspace] Blocked untrusted full-page row open; using side peek instead.', row.id);
      }
      const mode = PEEK_MODES.find((known) => known === wanted) ?? 'side_peek';
      openedRow.current = row;
      // Rows looked at one after the other take each other's place: going back leads to the page alone.
      const state = shown ? here.state : { isPeek: true };
      void navigate({ search: withRowPeek(here.search, { rowId: row.id, mode }) }, { replace: shown !== null, state });
    },
    [navigate, openRowFullPage],
  );

  const closePeek = useCallback(() => {
    const { location: here, peek: shown } = latest.current;
    if (!shown) return;
    if (asRecord(here.state).isPeek) void navigate(-1);
    else void navigate({ search: withRowPeek(here.search, null) }, { replace: true });
  }, [navigate]);

  return { peek, openedRow, handleDatabaseRowOpen, openRowFullPage, closePeek };
}
