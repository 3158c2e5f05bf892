/*
 * Keeps the list of a database's views and the choice of the current one in step between the
 * store, the server and the page's address. Loads and refreshes bring the server's views in,
 * laying unsaved patches over them. Edits go through `send` and are then written into the store,
 * except for reordering, which shows first and is undone on failure. Because answers can arrive
 * late, the counters `loads` and `selections` are compared before and after waiting, and an
 * outdated answer is dropped. `load` must be the way to start a load, as `create` waits for the
 * promise it keeps.
 */
import { dequal } from 'dequal';
import { registerAccountCache } from '../../../core/accountCaches';
import { watchWaiting } from '../../../core/app/historyNavigation';
import type { Notifications } from '../../../core/notices/NotificationProvider';
import { createSharedRequest } from '../../../core/sharedRequest';
import type { ViewPatch, ViewRecord } from '../../../data/databases/DatabaseViewService';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { getDefaultViewFormat, type ViewType } from '../../engine/layouts/layouts';
import { firstView } from '../../engine/rows/newDatabase';
import { changeView, type ViewStore } from '../stores/viewStore';
import type { ViewPatches } from './viewPatches';
import {
  buildViewCopy,
  emptyViewQuery,
  isViewNameTaken,
  markDefaultView,
  mergeViewPatch,
  moveViewInOrder,
  nextViewOrder,
  renumberViewOrder,
  resolveActiveViewId,
  sortViewsByOrder,
  uniqueViewName,
  viewTypeIcon,
  viewTypeLabel,
} from './viewRules';

interface ViewService {
  getDatabaseViews(databaseId: string): Promise<ViewRecord[]>;
  createView(databaseId: string, view: ViewPatch, options?: { ifNone?: boolean }): Promise<ViewRecord>;
  updateView(viewId: string, patch: ViewPatch): Promise<ViewPatch>;
  deleteView(viewId: string): Promise<true>;
}

export interface ViewList {
  /** Loads the views and chooses the current one; also the retry after a failure. */
  load(): Promise<void>;
  /** Silently loads what other windows changed. */
  refresh(): Promise<void>;
  /** Follows the view that the page's address names, unless the user has just chosen another one. */
  follow(requestedViewId: string | null): void;
  setCurrentViewId(viewId: string): void;
  /**
   * Rejects when the view cannot be created, unlike the other changes, which resolve to a fallback
   * after their notice.
   */
  addView(layout: ViewType, name?: string): Promise<ViewRecord>;
  /** A copy in another layout asks for its name. */
  duplicateView(viewId: string, layout?: ViewType | null): Promise<ViewRecord | null>;
  /**
   * Resolves to `false` both when the last view is refused and when the deletion fails.
   */
  deleteView(viewId: string): Promise<boolean>;
  setDefaultView(viewId: string, options?: { notify?: boolean }): Promise<boolean>;
  /** Another layout with its default settings. */
  updateViewType(viewId: string, layout: ViewType): Promise<ViewRecord | null>;
  /**
   * Resolves to the order that holds afterwards, which is the old one after a failure.
   */
  reorderViews(sourceId: string, targetId: string): Promise<readonly ViewRecord[]>;
  handleRenameView(viewId: string, name: string): Promise<boolean>;
  handleChangeViewIcon(viewId: string, icon: string): Promise<void>;
}

/** The views that a database last showed, so that they appear at once when it is opened again. */
const viewListCache = new Map<string, { views: readonly ViewRecord[]; currentViewId: string | null }>();
registerAccountCache(() => viewListCache.clear());

/** A page can show one database several times, and each of them finds it without a view. Only one creates it. */
const firstViews = createSharedRequest({
  lifetime: 0,
  keyOf: (databaseId) => databaseId,
  load: (_databaseId: string, create: () => Promise<ViewRecord[]>) => create(),
});

export const lastShownViews = (databaseId: string) => viewListCache.get(databaseId);

/** Lets a database that is about to open show its views at once. */
export const expectViews = (databaseId: string, views: readonly ViewRecord[]): unknown =>
  viewListCache.set(databaseId, { views, currentViewId: views[0]?.id ?? null });

const LOAD_FAILURE = 'Your database views could not be loaded. Check your connection and retry.';

/** An answer without the settings, which may have been changed here since. */
const withoutSettings = ({ format: _format, query: _query, config: _config, ...others }: ViewPatch): ViewPatch =>
  others;

/** A view made on this device has no counterpart on the server. */
const isLocalOnly = (view: ViewRecord) => view.is_local_only === true && /^local-(default|view)-/.test(view.id);

export function createViewList({
  databaseId,
  store,
  service,
  patches,
  databaseExists,
  schema,
  loadedSchema,
  notify,
}: {
  databaseId: string;
  store: ViewStore;
  service: ViewService;
  patches: ViewPatches;
  databaseExists: () => Promise<boolean>;
  schema: () => readonly SchemaProperty[];
  /** The properties once they have been loaded. */
  loadedSchema: () => Promise<readonly SchemaProperty[]>;
  notify: Notifications['showNotification'];
}): ViewList {
  // The number of the newest load; a load that finds another number here has been superseded.
  let loads = 0;
  // Already resolved at the start, so a view can be created before any load has begun.
  let loading = Promise.resolve();
  /** Raised by every choice of the user: a load that began before it is out of date. */
  let selections = 0;
  // The view last named by the address. It is remembered even while that view is not in the list,
  // so that a load can still choose it.
  let requestedId: string | null = null;
  // The address already acted on. Following it again would pull the user back from a view chosen
  // since.
  let handledRequest: string | null = null;
  // The user's choice that the address has not caught up with yet.
  let pendingChoice: string | null = null;

  const views = () => store.getState().views;
  const setViews = (next: readonly ViewRecord[]) => store.setState({ views: next });

  // The changes call this inside `withErrorNotice`, so an unknown id ends as their error notice
  // and fallback.
  function find(viewId: string): ViewRecord {
    const view = views().find(({ id }) => id === viewId);
    if (!view) throw new Error('View not found');
    return view;
  }

  /** Runs a change; a failure is logged, shown as a notice, and returns the fallback. */
  async function withErrorNotice<Result, Fallback>(
    work: () => Promise<Result>,
    failure: { log: string; message: string; result: Fallback },
  ): Promise<Result | Fallback> {
    try {
      return await work();
    } catch (error) {
      logger.error(failure.log, error);
      notify({ message: failure.message, type: 'error' });
      return failure.result;
    }
  }

  // For a local view the patch itself serves as the answer, so callers merge the result in the
  // same way without a request.
  const send = async (view: ViewRecord, patch: ViewPatch): Promise<ViewPatch> =>
    isLocalOnly(view) ? patch : service.updateView(view.id, patch);

  // Raising `selections` also makes a running load drop its answer, which could otherwise replace
  // this choice.
  function setCurrentViewId(viewId: string): void {
    selections += 1;
    pendingChoice = viewId;
    store.setState({ currentViewId: viewId });
  }

  /** Shows the new view, unless somebody has gone on in another one meanwhile. */
  async function create(describe: () => ViewPatch, { isRenamed = false } = {}): Promise<ViewRecord> {
    // The watch and the count start before the first wait, so whatever the user does during the
    // load or the request is noticed.
    const isWaiting = watchWaiting();
    const selection = selections;
    // A database without a view is being given its first one, which would not be made beside this one.
    await loading;
    // Read only after the load, since a load may set the current view without raising
    // `selections`.
    const { currentViewId } = store.getState();
    // `describe` is called this late so that a name and position it works out take the freshly
    // loaded views into account.
    const created = await service.createView(databaseId, describe());
    // The server may have told of it already.
    setViews(sortViewsByOrder([...views().filter(({ id }) => id !== created.id), created]));
    // The last comparison catches a view change through `follow`, which does not raise
    // `selections`.
    if (isWaiting() && selection === selections && store.getState().currentViewId === currentViewId) {
      setCurrentViewId(created.id);
      if (isRenamed) store.setState({ renamingViewId: created.id });
    }
    notify({ message: `${created.name} view created successfully`, type: 'success' });
    return created;
  }

  async function createFirst(): Promise<ViewRecord[]> {
    // Waits for the properties because the first view is built from them. `ifNone` asks for a view
    // only if the database still has none.
    const first = await service.createView(databaseId, firstView(await loadedSchema()), { ifNone: true });
    return renumberViewOrder([first]);
  }

  // Checks after each wait whether a newer load or a choice has overtaken it, and then leaves the
  // store's views alone. It handles its own failures, so waiting for it does not reject.
  async function loadViews(): Promise<void> {
    loads += 1;
    const load = loads;
    const selection = selections;
    handledRequest = null;
    pendingChoice = null;
    store.setState({ isLoading: true, error: null });
    const isSuperseded = () => load !== loads;
    try {
      const [exists, answer] = await Promise.all([databaseExists(), service.getDatabaseViews(databaseId)]);
      if (!exists) throw new Error('Database is not available');
      let loaded = answer;
      // Leaving here still runs `finally`, so a load dropped because of a choice ends the loading
      // state, while a superseded one leaves that to its successor.
      if (isSuperseded() || selection !== selections) return;
      if (loaded.length === 0) loaded = await firstViews.get(databaseId, createFirst);
      if (isSuperseded() || selection !== selections) return;
      // The view named by the address comes before the one in the store.
      const currentViewId = resolveActiveViewId(loaded, requestedId ?? store.getState().currentViewId);
      // Changes not yet saved are laid over the answer, which does not know of them.
      const next = patches.applyPending(sortViewsByOrder(loaded));
      store.setState({ views: next, currentViewId });
      viewListCache.set(databaseId, { views: next, currentViewId });
    } catch (error) {
      // The newer load reports its own outcome, so a superseded one fails without a notice.
      if (isSuperseded()) return;
      logger.error('Error loading database views:', error);
      // The views already shown stay in the store; only the error is added.
      store.setState({ error: LOAD_FAILURE });
      notify({ message: 'Error loading database views', type: 'error' });
    } finally {
      if (!isSuperseded()) store.setState({ isLoading: false });
    }
  }

  const list: ViewList = {
    setCurrentViewId,

    load() {
      // Kept so that `create` can wait for the load under way.
      loading = loadViews();
      return loading;
    },

    async refresh() {
      // A snapshot of both counters, compared by value after the request; a load or choice in
      // between makes the answer outdated.
      const before = [loads, selections];
      const savedCount = patches.savedCount();
      try {
        const loaded = await service.getDatabaseViews(databaseId);
        // A save finished while the list was on its way, so the answer may be older than it. The
        // list is asked for again until no save falls in between.
        if (savedCount !== patches.savedCount()) {
          await list.refresh();
          return;
        }
        // A server that refuses to list the views is answered for by a local one, which must not replace those shown.
        if (loaded.length === 0 || loaded.some(isLocalOnly) || !dequal(before, [loads, selections])) return;
        const next = patches.applyPending(sortViewsByOrder(loaded));
        // An equal list is not written, which spares the store's subscribers a change without
        // content.
        if (dequal(next, views())) return;
        // Unlike a load, this starts from the current view and not from the address, so a refresh
        // in the background does not move the user.
        store.setState({ views: next, currentViewId: resolveActiveViewId(next, store.getState().currentViewId) });
      } catch (error) {
        logger.error('Error refreshing database views:', error);
      }
    },

    follow(requested) {
      requestedId = requested;
      const { currentViewId } = store.getState();
      if (!requested) {
        handledRequest = null;
        return;
      }
      if (pendingChoice !== null) {
        // The address still names the view before; it follows in a moment.
        if (requested !== pendingChoice && currentViewId === pendingChoice) return;
        // Reached when the address has caught up or another view is shown by now. If the user
        // picks B while the address names A, A is ignored until B has been named; after that, A
        // counts as a new request.
        pendingChoice = null;
      }
      if (requested === currentViewId || requested === handledRequest) return;
      // An unlisted view is not marked as handled, so the same request can succeed once the view
      // is there.
      if (!views().some(({ id }) => id === requested)) return;
      handledRequest = requested;
      store.setState({ currentViewId: requested });
    },

    async addView(layout, name) {
      try {
        return await create(() => ({
          name: uniqueViewName(name || viewTypeLabel(layout), views()),
          view_type: layout,
          config: { icon: viewTypeIcon(layout), view_order: nextViewOrder(views()) },
          format: getDefaultViewFormat(layout, schema()),
          query: emptyViewQuery(),
          is_default: false,
        }));
      } catch (error) {
        logger.error('Error adding view:', error);
        notify({ message: 'Error creating view', type: 'error' });
        throw error;
      }
    },

    duplicateView: (viewId, layout = null) =>
      withErrorNotice(
        async () => {
          const source = find(viewId);
          const target = layout ?? source.view_type;
          // Copying "Board" in its own layout starts from "Board copy", and as a gallery from
          // "Board Gallery"; `uniqueViewName` then settles clashes.
          const ending = target === source.view_type ? 'copy' : viewTypeLabel(target);
          const copy = buildViewCopy(source, uniqueViewName(`${source.name} ${ending}`, views()), target, schema());
          const config = { ...copy.config, view_order: nextViewOrder(views()) };
          return create(() => ({ ...copy, config }), { isRenamed: layout !== null });
        },
        { log: 'Error duplicating view:', message: 'Error duplicating view', result: null },
      ),

    setDefaultView: (viewId, { notify: shouldNotify = true } = {}) =>
      withErrorNotice(
        async () => {
          const view = find(viewId);
          if (view.is_default) return true;
          // `views()` is evaluated only when the call's arguments are read, and the answer goes in
          // without its settings so that newer local ones survive.
          setViews(markDefaultView(views(), viewId, withoutSettings(await send(view, { is_default: true }))));
          if (shouldNotify) notify({ message: `${view.name} is now the default view`, type: 'success' });
          return true;
        },
        { log: 'Error setting default view:', message: 'Error setting default view', result: false },
      ),

    deleteView: (viewId) =>
      withErrorNotice(
        async () => {
          const view = find(viewId);
          const others = views().filter(({ id }) => id !== viewId);
          const [next] = others;
          // A database keeps at least one view. `next`, the first of the others, takes over the
          // default and the selection where the deleted view held them.
          if (!next) {
            notify({ message: 'Cannot delete the last view', type: 'error' });
            return false;
          }
          // Done before the deletion, and without its own notice, so that the user reads only
          // about the deletion.
          if (view.is_default) await list.setDefaultView(next.id, { notify: false });
          if (!isLocalOnly(view)) await service.deleteView(viewId);
          // The list is read again, as it may have changed during the requests.
          setViews(views().filter(({ id }) => id !== viewId));
          if (store.getState().currentViewId === viewId) setCurrentViewId(next.id);
          notify({ message: `${view.name} view deleted`, type: 'success' });
          return true;
        },
        { log: 'Error deleting view:', message: 'Error deleting view', result: false },
      ),

    updateViewType: (viewId, layout) =>
      withErrorNotice(
        async () => {
          const view = find(viewId);
          const patch: ViewPatch = { view_type: layout, format: getDefaultViewFormat(layout, schema()) };
          // An icon that nobody chose follows the layout.
          if (view.config?.icon === viewTypeIcon(view.view_type)) {
            patch.config = { icon: viewTypeIcon(layout) };
          }
          const answer = await send(view, patch);
          // The settings of the layout before mean nothing in this one.
          setViews(changeView(views(), viewId, (held) => mergeViewPatch({ ...held, format: {} }, patch, answer)));
          return find(viewId);
        },
        { log: 'Error updating view type:', message: 'Error updating view layout', result: null },
      ),

    async reorderViews(sourceId, targetId) {
      const before = views();
      const moved = moveViewInOrder(before, sourceId, targetId);
      // Dropping a view where it already was sends nothing.
      if (moved.every((view, index) => view.id === before[index]?.id)) return moved;
      setViews(moved);
      return withErrorNotice(
        async () => {
          // Each view gets its new position, not just the moved one, because a move can shift its
          // neighbours.
          await Promise.all(moved.map((view) => send(view, { config: { view_order: view.config.view_order } })));
          return moved;
        },
        { log: 'Error reordering views:', message: 'Error reordering views', result: before },
      ).then((result) => {
        // The fallback is the very array `before`, so identity tells a failure apart. An unchanged
        // order has already returned above, so `moved` cannot be mistaken for it.
        if (result === before) setViews(before);
        return result;
      });
    },

    async handleRenameView(viewId, name) {
      const wanted = name.trim();
      const refuse = (message: string) => {
        notify({ message, type: 'error' });
        return false;
      };
      if (!wanted) return refuse('View name cannot be empty');
      // Passing the view's own id leaves it out of the comparison, so only the case of its name
      // can be changed.
      if (isViewNameTaken(wanted, views(), viewId)) return refuse('A view with this name already exists');
      return withErrorNotice(
        async () => {
          const answer = await send(find(viewId), { name: wanted });
          // The wanted name comes last and wins over both the held view and the answer.
          setViews(changeView(views(), viewId, (view) => ({ ...view, ...withoutSettings(answer), name: wanted })));
          notify({ message: 'View renamed successfully', type: 'success' });
          return true;
        },
        { log: 'Error renaming view:', message: 'Error renaming view', result: false },
      );
    },

    handleChangeViewIcon: (viewId, icon) =>
      withErrorNotice(
        async () => {
          // Only the icon is sent; in the store it is spread over the held `config`, which keeps
          // the view's position and other entries.
          const answer = await send(find(viewId), { config: { icon } });
          setViews(
            changeView(views(), viewId, (held) => ({
              ...held,
              ...withoutSettings(answer),
              config: { ...held.config, icon },
            })),
          );
        },
        { log: 'Error changing view icon:', message: 'Error changing view icon', result: undefined },
      ),
  };
  return list;
}
