import { DATABASE_ROW_SYNC_EVENT } from '../../../data/live/rowSyncEvents';
import type { RowSyncEvent } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { applyRowSyncEvent, applySchemaSyncEvent } from '../../engine/rows/rowSync';
import type { RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';

/** Applies what other screens of this window change in a database, until the returned function is called. */
export function listenToRowSync({
  databaseId,
  rows,
  schema,
  refreshRows,
  reloadSettings,
}: {
  databaseId: string;
  rows: RowStore;
  schema: SchemaStore;
  refreshRows: () => Promise<void>;
  reloadSettings: () => void;
}): () => void {
  function applyToRows(detail: RowSyncEvent): void {
    const held = rows.getState().rows;
    for (const row of applyRowSyncEvent([...held.values()], detail, databaseId)) {
      if (!held.has(row.id)) rows.add([row]);
      else if (held.get(row.id) !== row) rows.change([row.id], () => row);
    }
  }

  function onRowSync(event: Event): void {
    if (!(event instanceof CustomEvent)) return;
    const detail: RowSyncEvent | null = event.detail;
    if (detail?.databaseId !== databaseId) return;
    const properties = [...schema.getState().properties];
    const changed = applySchemaSyncEvent(properties, detail, databaseId);
    if (changed !== properties) schema.setProperties(changed);
    applyToRows(detail);
    if (detail.type === 'settings-changed') reloadSettings();
    if (detail.type === 'row-inserted') {
      refreshRows().catch((error: unknown) => logger.error('Error refreshing database rows:', error));
    }
  }

  window.addEventListener(DATABASE_ROW_SYNC_EVENT, onRowSync);
  return () => window.removeEventListener(DATABASE_ROW_SYNC_EVENT, onRowSync);
}
