import { readAfterGaps } from '../../core/backend/missedChanges';
import type { DatabaseRow, RowProperties, RowSyncEvent } from '../../shared/databaseTypes';

/** Sent on the window with a `RowSyncEvent` as its detail. */
export const DATABASE_ROW_SYNC_EVENT = 'talvodocs:database-row-sync';

/**
 * Calls back for each change of a database or its rows, here or elsewhere, until the returned function is called. After a
 * gap in which nobody told of them, `read` has to find out.
 */
export function followRowSync(onChange: (change: RowSyncEvent) => void, read: () => void): () => void {
  const onSync = (event: Event) => {
    if (event instanceof CustomEvent && event.detail) onChange(event.detail);
  };
  window.addEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
  const stopReading = readAfterGaps(read);
  return () => {
    window.removeEventListener(DATABASE_ROW_SYNC_EVENT, onSync);
    stopReading();
  };
}

export function dispatchDatabaseRowSync(detail: RowSyncEvent): void {
  if (typeof window === 'undefined' || !detail.databaseId) return;
  window.dispatchEvent(new CustomEvent(DATABASE_ROW_SYNC_EVENT, { detail }));
}

export function dispatchRowInserted(databaseId: string | null | undefined, row: DatabaseRow | null | undefined): void {
  if (databaseId && row?.id) dispatchDatabaseRowSync({ type: 'row-inserted', databaseId, row });
}

export function dispatchRowPropertiesUpdated(
  databaseId: string | null | undefined,
  rowId: string | null | undefined,
  properties: RowProperties | null | undefined,
  updatedAt?: string | null,
  position?: unknown,
): void {
  if (databaseId && rowId && properties) {
    dispatchDatabaseRowSync({
      type: 'row-properties-updated',
      databaseId,
      rowId,
      properties,
      ...(updatedAt && { updatedAt }),
      ...(typeof position === 'number' && { position }),
    });
  }
}
