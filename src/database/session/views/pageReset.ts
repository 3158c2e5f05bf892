import { currentViewOf, type ViewState, type ViewStore } from '../stores/viewStore';

/** Goes back to the first page of rows whenever the view, its query or the search changes. */
export function resetPageOnQueryChange(views: ViewStore): () => void {
  const queryOf = (state: ViewState) =>
    JSON.stringify([state.search, state.currentViewId, currentViewOf(state)?.query]);
  let shownQuery = queryOf(views.getState());
  return views.subscribe((state) => {
    const query = queryOf(state);
    if (query === shownQuery) return;
    shownQuery = query;
    if (state.pageIndex !== 0 || state.addedIds.length > 0) views.setState({ pageIndex: 0, addedIds: [] });
  });
}
