import { useEffect, useRef } from 'react';
import { asRecord, isPlainRecord } from '../../shared/json';
import type { JsonRecord, PageRecord } from '../../shared/records';
import type { EditorPageContext } from './notionPageProps';
import { rowDatabaseId } from './pageFlags';

const ROW_SYNC_EVENT = 'talvodocs:database-row-sync';

/** Merges values changed in a database view into the open row. */
function withRowValues(page: PageRecord, values: JsonRecord): PageRecord {
  const metadata = asRecord(page.metadata);
  const known = Object.entries(values).filter(([key]) => key in metadata);
  return {
    ...page,
    properties: { ...asRecord(page.properties), ...values },
    metadata: { ...metadata, ...Object.fromEntries(known) },
  };
}

/** Keeps an open row in step with the database views that show it. */
export function useDatabaseRowSync(page: PageRecord, setPage: EditorPageContext['setPage'] | undefined): void {
  const latest = useRef(setPage);
  useEffect(() => {
    latest.current = setPage;
  });
  const databaseId = rowDatabaseId(page);
  const rowId = page.id;
  useEffect(() => {
    if (!databaseId) return;
    const onSync = (event: Event) => {
      const detail: unknown = event instanceof CustomEvent ? event.detail : null;
      if (!isPlainRecord(detail) || detail.type !== 'row-properties-updated') return;
      const { properties } = detail;
      if (detail.databaseId !== databaseId || detail.rowId !== rowId || !isPlainRecord(properties)) return;
      latest.current?.((current) => (current?.id === rowId ? withRowValues(current, properties) : current));
    };
    window.addEventListener(ROW_SYNC_EVENT, onSync);
    return () => window.removeEventListener(ROW_SYNC_EVENT, onSync);
  }, [databaseId, rowId]);
}
