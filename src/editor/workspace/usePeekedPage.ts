/*
 * Holds the page of a peeked row and gives an editor the context to change it. Loads, edits and
 * saves meet in one ref, which is written before the React state, so each step builds on the
 * newest copy. Edits and saves are also passed to the caller; a load is not.
 */
import { useMemo, useRef, useState } from 'react';
import { stampLocalEdit, withLocalSyncTimestamp } from '../../data/pages/localStamps';
import { toRichText } from '../../database/engine/values/text';
import type { PageRecord } from '../../shared/records';
import type { EditorPageContext } from '../page/notionPageProps';
import { hydrateRoutePage } from './routePages';
import { type PageLoad, usePageLoad } from './usePageLoad';

interface PeekedPage {
  load: PageLoad;
  context: EditorPageContext;
  onSaveSuccess: (page: PageRecord) => void;
}

/** The page of a row that is open beside another page. Nobody else holds it, so its edits are kept here. */
export function usePeekedPage(rowId: string, onPageUpdate: (page: PageRecord) => void): PeekedPage {
  const [page, setPage] = useState<PageRecord | null>(null);
  const latest = useRef(page);
  const update = useMemo(
    () => (next: PageRecord) => {
      // Set at once, so a second change before the next render starts from the first one's result.
      latest.current = next;
      setPage(next);
      onPageUpdate(next);
    },
    [onPageUpdate],
  );

  const load = usePageLoad(rowId, (loaded, requestStartedAt) => {
    latest.current = hydrateRoutePage(latest.current, loaded, Date.now(), requestStartedAt);
    setPage(latest.current);
  });

  const context = useMemo<EditorPageContext>(
    () => ({
      page,
      setPage: (change) => {
        const next = typeof change === 'function' ? change(latest.current) : change;
        // Drops null and a change meant for another row, which could arrive after the peek has
        // moved on.
        if (next?.id === rowId) update(stampLocalEdit(next));
      },
      onTitleChange: (title) => {
        const { current } = latest;
        if (!current) return;
        // The title is kept twice, as plain text and as a rich text property, so both change
        // together.
        const properties = { ...current.properties, title: toRichText(title) };
        update(stampLocalEdit({ ...current, title, properties }));
      },
      registerEditorCommands: () => () => {},
    }),
    [page, rowId, update],
  );
  return { load, context, onSaveSuccess: (saved) => update(withLocalSyncTimestamp(saved)) };
}
