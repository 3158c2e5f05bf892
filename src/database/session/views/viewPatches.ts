import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { SettingsChange, ViewPatch, ViewQuery, ViewRecord } from '../../../data/databases/DatabaseViewService';
import type { ViewFormat } from '../../../shared/databaseTypes';
import { isPlainRecord, type JsonRecord } from '../../../shared/json';
import { logger } from '../../../shared/logger';
import { changeView, type ViewStore } from '../stores/viewStore';
import { mergeViewPatch } from './viewRules';

/** Changed keys of a view's settings. */
interface ViewSettings {
  format?: ViewFormat;
  query?: Partial<ViewQuery>;
  visible_properties?: string[];
}

interface Waiting {
  settings: ViewSettings;
  result: Promise<ViewRecord | undefined>;
}

interface SettingsQueue {
  /** The view with what the server has confirmed. */
  confirmed: ViewRecord;
  running: ViewSettings | null;
  waiting: Waiting | null;
  last: Promise<unknown>;
}

export interface ViewPatches {
  /** Shows the change at once and saves it after the changes before it; gives the stored view, or nothing on failure. */
  change(viewId: string, settings: ViewSettings): Promise<ViewRecord | undefined>;
  /** Applies the changes that are still being saved to views that the server just sent. */
  applyPending(views: readonly ViewRecord[]): ViewRecord[];
  /** How many saves have ended. Views that were asked for before the last of them may lack its changes. */
  savedCount(): number;
}

const join = (one: ViewSettings | null, other: ViewSettings): ViewSettings => ({
  ...one,
  ...other,
  ...((one?.format || other.format) && { format: { ...one?.format, ...other.format } }),
  ...((one?.query || other.query) && { query: { ...one?.query, ...other.query } }),
});

function withSettings(view: ViewRecord, settings: ViewSettings | null): ViewRecord {
  if (!settings) return view;
  const { format, query, visible_properties } = settings;
  return {
    ...view,
    ...(format && { format: { ...view.format, ...format } }),
    ...(query && { query: { ...view.query, ...query } }),
    ...(visible_properties && { visible_properties, config: { ...view.config, visible_properties } }),
  };
}

/** What is sent: format and query are stored whole. */
function toPatch(view: ViewRecord, { format, query, visible_properties }: ViewSettings): ViewPatch {
  return {
    ...(format && { format: view.format }),
    ...(query && { query: view.query }),
    ...(visible_properties && { visible_properties }),
  };
}

const isJoined = (value: unknown): boolean =>
  isPlainRecord(value) || (Array.isArray(value) && value.every((entry) => typeof entry === 'string'));

function findChanges(
  { format, query, config }: ViewRecord,
  { visible_properties, ...settings }: ViewSettings,
): SettingsChange {
  const before: JsonRecord = { ...format, ...query, visible_properties: config.visible_properties };
  const changed_keys = Object.keys({ ...settings.format, ...settings.query });
  const changed = [...changed_keys, ...(visible_properties ? ['visible_properties'] : [])];
  const joined = changed.filter((key) => isJoined(before[key])).map((key) => [key, { from: before[key], sent: [] }]);
  return { changed_keys, changed_from: Object.fromEntries(joined) };
}

function failureText({ format, query }: ViewSettings): string {
  if (query) return 'Error updating view settings';
  if (format) return format.column_widths ? 'Failed to save column width' : 'Error updating layout settings';
  return 'Failed to update visible properties';
}

/**
 * Saves the settings of views one after another. What is shown already holds every change, so that the next one builds
 * on it; changes made during a save go out together after it.
 */
export function createViewPatches({
  store,
  updateView,
  notify,
}: {
  store: ViewStore;
  updateView: (viewId: string, patch: ViewPatch, changes: SettingsChange) => Promise<ViewPatch>;
  notify: Notifications['showNotification'];
}): ViewPatches {
  const queues = new Map<string, SettingsQueue>();
  let savedCount = 0;

  const shown = ({ confirmed, running, waiting }: SettingsQueue): ViewRecord =>
    withSettings(withSettings(confirmed, running), waiting?.settings ?? null);

  function show(viewId: string, queue: SettingsQueue): void {
    store.setState(({ views }) => ({
      // Its name, icon and place may have changed besides.
      views: changeView(views, viewId, (view) => {
        const { format, query, visible_properties, config } = shown(queue);
        const visible = visible_properties && { visible_properties: config.visible_properties };
        return { ...view, format, query, visible_properties, config: { ...view.config, ...visible } };
      }),
    }));
  }

  async function save(viewId: string, queue: SettingsQueue): Promise<ViewRecord | undefined> {
    const settings = queue.waiting?.settings ?? {};
    queue.waiting = null;
    queue.running = settings;
    const wanted = withSettings(queue.confirmed, settings);
    try {
      const changes = findChanges(queue.confirmed, settings);
      const answer = wanted.is_local_only ? null : await updateView(viewId, toPatch(wanted, settings), changes);
      // The answer also holds what another window has changed.
      queue.confirmed = withSettings(mergeViewPatch(wanted, {}, answer), settings);
      return queue.confirmed;
    } catch (error) {
      logger.error('[NotionDatabase] Failed to save view settings:', error);
      notify({ message: failureText(settings), type: 'error' });
      return undefined;
    } finally {
      queue.running = null;
      savedCount += 1;
      show(viewId, queue);
      if (!queue.waiting) queues.delete(viewId);
    }
  }

  return {
    change(viewId, settings) {
      const view = store.getState().views.find(({ id }) => id === viewId);
      if (!view) return Promise.resolve(undefined);
      let queue = queues.get(viewId);
      if (!queue) {
        queue = { confirmed: view, running: null, waiting: null, last: Promise.resolve() };
        queues.set(viewId, queue);
      }
      const own = queue;
      if (own.waiting) {
        own.waiting.settings = join(own.waiting.settings, settings);
      } else {
        const result = own.last.then(() => save(viewId, own));
        own.waiting = { settings, result };
        own.last = result;
      }
      const { result } = own.waiting;
      show(viewId, own);
      return result;
    },

    savedCount: () => savedCount,

    applyPending: (views) =>
      views.map((view) => {
        const queue = queues.get(view.id);
        if (!queue) return view;
        queue.confirmed = view;
        return shown(queue);
      }),
  };
}
