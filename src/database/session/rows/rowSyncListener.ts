import { dequal } from 'dequal';
import type { Notifications } from '../../../core/notices/NotificationProvider';
import { followRowSync } from '../../../data/live/rowSyncEvents';
import { leaveFocusTo, makeFocusable } from '../../../kit/hand/focusHandover';
import type { RowSyncEvent } from '../../../shared/databaseTypes';
import { asRecord } from '../../../shared/json';
import { logger } from '../../../shared/logger';
import { filteredPropertyIds } from '../../engine/query/filter';
import { normalizeDatabaseAccessConfig } from '../../engine/rows/access';
import { applyRowSyncEvent, applySchemaSyncEvent } from '../../engine/rows/rowSync';
import { databaseAccessOf } from '../databaseBlock';
import { receiveDatabaseSettings } from '../databaseSetup';
import type { HostStore } from '../stores/hostStore';
import type { RowStore } from '../stores/rowStore';
import type { SchemaStore } from '../stores/schemaStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';
import { mergedFilter } from './rowQuery';
import type { RowsInUse } from './rowsInUse';

/** The server filters and sorts the rows; it is asked again this long after the last change that matters to the view. */
const REQUERY_DELAY_MS = 300;

/** Types whose value can change with any other value of the row. */
const DERIVED_TYPES = new Set<unknown>(['last_edited_time', 'last_edited_by', 'formula']);

/** Rows that are announced closer together than this count as one import. */
const BURST_MS = 400;

/** The focus that rests in a row which is about to go stays in its view, where the next key changes nothing. */
function leaveRow(rowId: string): void {
  const row = document.activeElement?.closest<HTMLElement>('[data-row-id]');
  const view = row?.dataset.rowId === rowId && row.closest('section');
  if (view) leaveFocusTo(() => makeFocusable(view));
}

/** Applies what other screens of this window change in a database, until the returned function is called. */
export function listenToRowSync({
  databaseId,
  host,
  rows,
  schema,
  views,
  inUse,
  notify,
  refreshRows,
  reloadSettings,
  showProperty,
  readAgain,
}: {
  databaseId: string;
  host: HostStore;
  rows: RowStore;
  schema: SchemaStore;
  views: ViewStore;
  inUse: RowsInUse;
  notify: Notifications['showNotification'];
  refreshRows: () => Promise<void>;
  reloadSettings: () => void;
  showProperty: (propertyId: string) => Promise<void>;
  /** Reads all of the database after a gap. */
  readAgain: () => void;
}): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let burstTimer: ReturnType<typeof setTimeout> | undefined;
  const trashedIds = new Set<string>();
  const refresh = () => refreshRows().catch((error: unknown) => logger.error('Error refreshing database rows:', error));

  /** Whether a change can have moved its row within the view, into it or out of it. */
  function isMoved({
    rowId,
    properties: values,
    position,
  }: Extract<RowSyncEvent, { rowId: string; properties: object }>) {
    const { byId } = schema.getState();
    const sorts = currentViewOf(views.getState())?.query.sorts ?? [];
    const held = rows.getState().rows.get(rowId);
    const ids = [...sorts.map(({ property_id }) => property_id), ...filteredPropertyIds(mergedFilter(host, views))];
    const isWatched = ids.some((id = '') => id in values || DERIVED_TYPES.has(byId.get(id)?.property_type));
    if (isWatched || views.getState().search) return true;
    return sorts.length === 0 && held !== undefined && position !== undefined && position !== held.position;
  }

  function applyToRows(detail: RowSyncEvent): void {
    const held = rows.getState().rows;
    for (const row of applyRowSyncEvent([...held.values()], detail, databaseId)) {
      if (!held.has(row.id)) rows.add([row]);
      else if (held.get(row.id) !== row) rows.change([row.id], () => row);
    }
  }

  /** A single new row shows at once. An import announces thousands: those wait for one refresh after the last. */
  function onRowInserted(detail: Extract<RowSyncEvent, { type: 'row-inserted' }>): void {
    if (asRecord(detail.row.properties?.metadata).is_template === true) return;
    // A row that could not be loaded has no date. It shows as far as it is known, until the server answers.
    if (!detail.row.updated_at) rows.add([detail.row]);
    const isBurst = burstTimer !== undefined;
    clearTimeout(burstTimer);
    burstTimer = setTimeout(() => {
      burstTimer = undefined;
      if (isBurst) void refresh();
    }, BURST_MS);
    if (isBurst) return;
    void refresh();
  }

  function onRowTrashed(rowId: string): void {
    if (trashedIds.has(rowId) || !rows.getState().rows.has(rowId)) return;
    trashedIds.add(rowId);
    if (inUse.findWrittenId() === rowId) {
      const message = 'The row you are editing was moved to the trash. What you type is saved with it there.';
      notify({ type: 'warning', message });
    }
    inUse.whenLeft(rowId, () => {
      trashedIds.delete(rowId);
      leaveRow(rowId);
      rows.remove([rowId]);
    });
  }

  function onRowSync(detail: RowSyncEvent): void {
    if (detail.databaseId !== databaseId) return;
    const properties = [...schema.getState().properties];
    const changed = applySchemaSyncEvent(properties, detail, databaseId);
    if (changed !== properties) schema.setProperties(changed);
    if (detail.type === 'schema-property-added') void showProperty(detail.property.property_id);
    if (detail.type === 'row-inserted') onRowInserted(detail);
    else if (detail.type === 'row-trashed') onRowTrashed(detail.rowId);
    else applyToRows(detail);
    if (detail.type === 'database-updated') {
      const { title, description, metadata } = detail.properties;
      const access = normalizeDatabaseAccessConfig(asRecord(metadata).database_access, properties);
      if (metadata !== undefined && !dequal(access, databaseAccessOf(host.getState(), properties))) void refresh();
      host.setState(({ saved }) => ({ saved: { ...saved, title, description } }));
      receiveDatabaseSettings(databaseId, metadata);
    }
    if (detail.type === 'settings-changed') reloadSettings();
    if (detail.type === 'row-properties-updated' && detail.updatedAt && isMoved(detail)) {
      clearTimeout(timer);
      timer = setTimeout(refresh, REQUERY_DELAY_MS);
    }
  }

  const stopFollowing = followRowSync(onRowSync, readAgain);
  return () => {
    clearTimeout(burstTimer);
    clearTimeout(timer);
    stopFollowing();
  };
}
