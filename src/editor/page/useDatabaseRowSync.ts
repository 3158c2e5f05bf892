import { useEffect } from 'react';
import { isFieldUnsaved } from '../../data/autosave/openSaves';
import { DATABASE_ROW_SYNC_EVENT } from '../../data/live/rowSyncEvents';
import { mergeIntoOpenPage } from '../../data/pages/openPages';
import { PageService } from '../../data/pages/PageService';
import type { RowSyncEvent } from '../../shared/databaseTypes';
import { asRecord } from '../../shared/json';
import { logger } from '../../shared/logger';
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

/** By then, the save of a field has mostly been answered. */
const SAVED_MS = 3000;

/** Keeps an open row in step with the database views that show it. */
export function useDatabaseRowSync(page: PageRecord): void {
  const databaseId = getPageDatabaseId(page);
  const rowId = page.id;
  useEffect(() => {
    if (!databaseId) return;
    /** The fields that were unsaved when a value came for them. */
    const heldBack = new Set<string>();
    let timer: ReturnType<typeof setTimeout> | undefined;

    const receive = (properties: JsonRecord, updatedAt?: string) => {
      const received = Object.entries(properties).filter(([key]) => {
        const isUnsaved = isFieldUnsaved(rowId, key);
        // Mostly, the value is an earlier text of this very field, which would take the later letters out of sight.
        if (isUnsaved) heldBack.add(key);
        else heldBack.delete(key);
        return !isUnsaved;
      });
      mergeIntoOpenPage(rowId, (current) => withRowValues(current, Object.fromEntries(received), updatedAt));
      clearTimeout(timer);
      if (heldBack.size > 0) timer = setTimeout(readHeldBack, SAVED_MS);
    };
    // The value that comes with the last save ends the wait. Where that one came before the answer, none follows.
    const readHeldBack = async () => {
      if ([...heldBack].some((key) => isFieldUnsaved(rowId, key))) {
        timer = setTimeout(readHeldBack, SAVED_MS);
        return;
      }
      try {
        const { properties, updated_at } = await PageService.getPage(rowId);
        const stored = asRecord(properties);
        // A value that was taken away is missing there.
        if (timer) receive(Object.fromEntries([...heldBack].map((key) => [key, stored[key]])), updated_at);
      } catch (error) {
        logger.warn('[useDatabaseRowSync] Could not read a row again:', rowId, error);
      }
    };
    const onSync = (event: Event) => {
      const detail: RowSyncEvent | null = event instanceof CustomEvent ? event.detail : null;
      if (detail?.type !== 'row-properties-updated' || detail.databaseId !== databaseId || detail.rowId !== rowId)
        return;
      receive(detail.properties, detail.updatedAt);
    };
    window.addEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
    return () => {
      clearTimeout(timer);
      timer = undefined;
      window.removeEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
    };
  }, [databaseId, rowId]);
}
