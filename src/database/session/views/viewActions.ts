/*
 * Carries out what a user changes on the view being shown. Each change looks up the current view
 * when it is called and does nothing if there is none. Query and format changes go to `patches` as
 * partial updates, while switching the layout, selecting and reloading are left to `list`.
 */
import type { Notifications } from '../../../core/notices/NotificationProvider';
import type { ViewQuery } from '../../../data/databases/DatabaseViewService';
import { generateUuid } from '../../../shared/ids';
import { isRecord } from '../../../shared/objects';
import { setPrimarySort } from '../../engine/layouts/visibility';
import type { ViewActions } from '../actions';
import type { PanelStore } from '../stores/panelStore';
import { currentViewOf, type ViewStore } from '../stores/viewStore';
import type { ViewList } from './viewList';
import type { ViewPatches } from './viewPatches';

export function createViewActions({
  views,
  panels,
  patches,
  list,
  notify,
}: {
  views: ViewStore;
  panels: PanelStore;
  patches: ViewPatches;
  list: ViewList;
  notify: Notifications['showNotification'];
}): ViewActions {
  const currentView = () => currentViewOf(views.getState());

  async function updateViewQuery(query: Partial<ViewQuery>): Promise<void> {
    const view = currentView();
    if (view) await patches.change(view.id, { query });
  }

  // Held in a constant because the sort and calculation actions call other actions through it.
  const actions: ViewActions = {
    async queueViewFormatUpdate(format) {
      const view = currentView();
      return view && patches.change(view.id, { format });
    },

    changeFilters: (filter) => updateViewQuery({ filter }),
    changeSorts: (sorts) => updateViewQuery({ sorts }),

    async changeGroups(groups) {
      const view = currentView();
      if (!view) return;
      const collapsed = view.format.collapsed_group_keys;
      // The format joins the patch only when there are closed groups to forget; otherwise the
      // query is sent alone.
      const hasCollapsed = Array.isArray(collapsed) && collapsed.length > 0;
      // The groups that were closed are gone with the old grouping.
      await patches.change(view.id, {
        query: { groups },
        ...(hasCollapsed && { format: { collapsed_group_keys: [] } }),
      });
    },

    sortByColumn: async ({ property_id }, direction) => {
      if (!property_id) return;
      await actions.changeSorts(setPrimarySort(currentView()?.query.sorts, property_id, direction, generateUuid));
    },

    async setColumnCalculation(propertyId, calculationId) {
      panels.setState({ calculationMenuId: null });
      const stored = currentView()?.format.table_calculations;
      // Takes the column's entry out and keeps the rest. With `{ a: 'sum', b: 'count' }`, choosing
      // 'none' for `a` leaves `{ b: 'count' }`; another choice puts `a` back with the new value.
      const { [propertyId]: _before, ...others } = isRecord(stored) ? stored : {};
      const table_calculations = calculationId === 'none' ? others : { ...others, [propertyId]: calculationId };
      await actions.queueViewFormatUpdate({ table_calculations });
    },

    async switchLayout(layout) {
      const view = currentView();
      if (!view || view.view_type === layout) return;
      // A failed update gives `null` and has already shown its own notice, so success is announced
      // only for a returned view.
      if (await list.updateViewType(view.id, layout)) {
        notify({ message: `Switched to ${layout} layout`, type: 'success' });
      }
    },

    selectView: list.setCurrentViewId,
    retryViews: () => void list.load(),
  };
  return actions;
}
