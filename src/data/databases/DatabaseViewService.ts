import { registerAccountCache } from '../../core/accountCaches';
import { type ApiRequestOptions, apiRequest } from '../../core/backend/apiRequest';
import type { NamedChange } from '../../core/backend/changeNames';
import { onMissedChanges } from '../../core/backend/missedChanges';
import { createSharedRequest, WHILE_IN_FLIGHT } from '../../core/sharedRequest';
import type { ViewType } from '../../database/engine/layouts/layouts';
import type { FilterRule, FilterTree, GroupEntry, SortEntry, ViewFormat } from '../../shared/databaseTypes';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import type { EditOrigin, JsonRecord } from '../../shared/records';
import { makeOnce } from '../autosave/reconnect';
import { onDatabaseSchemaChanged } from './schemaChanges';
import { addViewOverride, findViewOverride, mergeView, removeViewOverride } from './viewOverrides';

export interface ViewConfig extends JsonRecord {
  /** An emoji. */
  icon?: string;
  /** The sort order of views, in steps of 10. */
  view_order?: number;
  visible_properties?: string[];
}

export interface ViewQuery {
  filter: FilterTree | FilterRule[];
  sorts: SortEntry[];
  groups: GroupEntry[];
}

/** One view of a database. */
export interface ViewRecord {
  id: string;
  database_id: string;
  name: string;
  view_type: ViewType;
  config: ViewConfig;
  format: ViewFormat;
  query: ViewQuery;
  is_default?: boolean;
  /** A local-only view: its changes stay in memory. */
  is_local_only?: boolean;
  /** The same list as in `config`. */
  visible_properties?: string[];
}

export type ViewPatch = Partial<ViewRecord>;

/** What was changed of the settings in a patch. */
export interface SettingsChange {
  changed_keys?: readonly string[];
  /** What lists and records among them were changed from. */
  changed_from?: Readonly<Record<string, EditOrigin>>;
}

interface ViewReply {
  views?: ViewRecord[];
  view?: ViewRecord;
}

export const VIEW_PERMISSION_BACKOFF_MS = 30_000;

/** For each database whose views were forbidden, the time until which requests back off. */
const backoffUntil = new Map<string, number>();
registerAccountCache(() => backoffUntil.clear());

async function databaseViewRequest(path: string, options: ApiRequestOptions = {}): Promise<ViewReply> {
  const reply = await apiRequest<ViewReply | null>(`/database-views${path}`, {
    ...options,
    fallbackMessage: (status) => `Database view request failed with status ${status}`,
  });
  if (options.method) viewReads.clear();
  return reply ?? {};
}

/** A page can show one database several times. Whoever asks after a change gets a read of their own. */
const viewReads = createSharedRequest({
  lifetime: WHILE_IN_FLIGHT,
  load: (databaseId: string): Promise<ViewReply> => databaseViewRequest(`/${encodeURIComponent(databaseId)}`),
});
// Changes of views in other windows are announced this way too.
onDatabaseSchemaChanged(viewReads.forget);
// A request that waits for a dead connection is never answered.
onMissedChanges(viewReads.clear);

const viewPath = (viewId: string) => `/view/${encodeURIComponent(viewId)}`;

export function isViewPermissionError(error: unknown): boolean {
  const { status, response, code } = asRecord(error);
  const answered = status || asRecord(response).status;
  if (answered === 401 || answered === 403 || String(code ?? '').toUpperCase() === '42501') return true;
  const message = errorText(error, '').toLowerCase();
  return ['permission denied', 'not allowed', 'database_views'].some((text) => message.includes(text));
}

function isRefused(databaseId: string): boolean {
  const until = backoffUntil.get(databaseId);
  if (until === undefined) return false;
  if (until > Date.now()) return true;
  backoffUntil.delete(databaseId);
  return false;
}

export function createLocalDefaultView(databaseId: string): ViewRecord {
  return {
    id: `local-default-${databaseId}`,
    database_id: databaseId,
    name: 'Table',
    view_type: 'table',
    config: { icon: '📋' },
    format: {},
    query: { filter: [], sorts: [], groups: [] },
    is_default: true,
    is_local_only: true,
  };
}

export function createLocalView(databaseId: string, view: ViewPatch): ViewRecord {
  return withVisibleProperties({
    ...createLocalDefaultView(databaseId),
    ...view,
    id: view.id || `local-view-${databaseId}-${Date.now()}`,
    database_id: databaseId,
    is_local_only: true,
  });
}

/** Callers read the list of shown properties beside `config` as well. */
function withVisibleProperties<View extends ViewPatch>(view: View): View {
  const listed = view.config?.visible_properties;
  return { ...view, config: view.config ?? {}, ...(Array.isArray(listed) && { visible_properties: [...listed] }) };
}

/** The server's view with this device's overrides applied. */
export function normalizeViewRecord<View extends ViewPatch & { id: string }>(view: View): View {
  const override = findViewOverride(view.id);
  return withVisibleProperties(override ? mergeView(view, override) : view);
}

/** The request body: visible properties go into `config`, and local-only fields are dropped. */
function toStored({ visible_properties, is_local_only: _, ...view }: ViewPatch): ViewPatch {
  return visible_properties ? { ...view, config: { ...view.config, visible_properties } } : view;
}

/** Calls the server; after a permission error, returns the local result and backs off. */
async function withLocalFallback<Result>(
  databaseId: string,
  ask: () => Promise<Result>,
  local: () => Result,
): Promise<Result> {
  if (isRefused(databaseId)) return local();
  try {
    const result = await ask();
    backoffUntil.delete(databaseId);
    return result;
  } catch (error) {
    if (!isViewPermissionError(error)) throw error;
    backoffUntil.set(databaseId, Date.now() + VIEW_PERMISSION_BACKOFF_MS);
    return local();
  }
}

function storedView({ view }: ViewReply): ViewRecord {
  if (!view) throw new Error('The stored view was not returned');
  return normalizeViewRecord(view);
}

function getDatabaseViews(databaseId: string): Promise<ViewRecord[]> {
  return withLocalFallback(
    databaseId,
    async () => {
      const { views = [] } = await viewReads.get(databaseId);
      return views.map((view) => normalizeViewRecord(view));
    },
    () => [createLocalDefaultView(databaseId)],
  );
}

/** With `ifNone`, a database that has a view by now gives that one: several windows may open a new database at once. */
function createView(databaseId: string, view: ViewPatch, { ifNone = false } = {}): Promise<ViewRecord> {
  return withLocalFallback(
    databaseId,
    async () => {
      const path = `/${encodeURIComponent(databaseId)}`;
      const body = { ...toStored(view), ...(ifNone && { if_none: true }) };
      const send = (change: NamedChange) =>
        databaseViewRequest(path, { method: 'POST', body: { id: change.name, ...body }, change });
      return storedView(await makeOnce(send));
    },
    () => createLocalView(databaseId, view),
  );
}

/**
 * Returns the fields to merge into the caller's copy of the view. Format and query are sent whole; the server keeps what
 * another window has stored under their other keys when it is told which ones have changed.
 */
async function updateView(viewId: string, patch: ViewPatch, changes: SettingsChange = {}): Promise<ViewPatch> {
  const stored = toStored(patch);
  try {
    const body = { ...stored, ...changes };
    const reply = await makeOnce((change) => databaseViewRequest(viewPath(viewId), { method: 'PUT', body, change }));
    removeViewOverride(viewId);
    return storedView(reply);
  } catch (error) {
    if (!errorText(error, '').toLowerCase().includes('record "new" has no field "updated_at"')) throw error;
    addViewOverride(viewId, stored);
    return normalizeViewRecord({ ...stored, id: viewId, is_local_only: true });
  }
}

async function deleteView(viewId: string): Promise<true> {
  await makeOnce((change) => databaseViewRequest(viewPath(viewId), { method: 'DELETE', change }));
  return true;
}

/** The views of databases, kept by the server and shared by everyone who may see the database. */
export const DatabaseViewService = { getDatabaseViews, createView, updateView, deleteView };
