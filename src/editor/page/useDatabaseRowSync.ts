import { useEffect } from 'react';
import { isFieldUnsaved } from '../../data/autosave/openSaves';
import { DATABASE_ROW_SYNC_EVENT } from '../../data/live/rowSyncEvents';
import { mergeIntoOpenPage } from '../../data/pages/openPages';
import type { RowSyncEvent } from '../../shared/databaseTypes';
import { asRecord } from '../../shared/json';
import type { JsonRecord, PageRecord } from '../../shared/records';
import { getPageDatabaseId } from './pageFlags';

/** Merges values changed in a database view into the open row. */
function withRowValues(page: PageRecord, values: JsonRecord, updatedAt = page.updated_at): PageRecord {
  if (Date.parse(updatedAt) < Date.parse(page.updated_at)) return page;
  const metadata = asRecord(page.metadata);
  const known = Object.entries(values).filter(([key]) => key in metadata);
  return {
    ...page,
    updated_at: updatedAt,
    properties: { ...asRecord(page.properties), ...values },
    metadata: { ...metadata, ...Object.fromEntries(known) },
  };
}

/** Keeps an open row in step with the database views that show it. */
export function useDatabaseRowSync(page: PageRecord): void {
  const databaseId = getPageDatabaseId(page);
  const rowId = page.id;
  useEffect(() => {
    if (!databaseId) return;
    const onSync = (event: Event) => {
      const detail: RowSyncEvent | null = event instanceof CustomEvent ? event.detail : null;
      if (detail?.type !== 'row-properties-updated' || detail.databaseId !== databaseId || detail.rowId !== rowId)
        return;
      // The stored value is older than what was typed here and is not saved yet.
      const received = Object.entries(detail.properties).filter(([key]) => !isFieldUnsaved(rowId, key));
      mergeIntoOpenPage(rowId, (current) => withRowValues(current, Object.fromEntries(received), detail.updatedAt));
    };
    window.addEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
    return () => window.removeEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
  }, [databaseId, rowId]);
}
