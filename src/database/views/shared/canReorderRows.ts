import { useStore } from 'zustand';
import { normalizeFilterTree } from '../../engine/query/filter';
import { isViewQueryEmpty } from '../../session/rows/rowOrder';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf, type ViewState } from '../../session/stores/viewStore';

/** Rows can be arranged by hand only while a view shows them in their own order. */
export function canReorderRows(state: ViewState): boolean {
  const query = currentViewOf(state)?.query;
  return isViewQueryEmpty({
    filters: normalizeFilterTree(query?.filter).filters,
    sorts: query?.sorts,
    groups: query?.groups,
    searchQuery: state.search,
  });
}

export const useCanReorderRows = (): boolean => useStore(useDatabaseSession().views, canReorderRows);
