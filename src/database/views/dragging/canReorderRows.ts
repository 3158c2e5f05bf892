import { useStore } from 'zustand';
import { shownGroups } from '../../engine/layouts/layouts';
import { normalizeFilterTree } from '../../engine/query/filter';
import { isViewQueryEmpty } from '../../session/rows/rowOrder';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf, type ViewState } from '../../session/stores/viewStore';

/** Rows can be arranged by hand only while a view shows them in their own order. */
export function canReorderRows(state: ViewState): boolean {
  const view = currentViewOf(state);
  return isViewQueryEmpty({
    filters: normalizeFilterTree(view?.query?.filter).filters,
    sorts: view?.query?.sorts,
    groups: shownGroups(view),
    searchQuery: state.search,
  });
}

export const useCanReorderRows = (): boolean => useStore(useDatabaseSession().views, canReorderRows);
