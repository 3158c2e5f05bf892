import type { SessionStores } from '../session';

/**
 * Keeps the row that is being edited on screen: when the edit moves to a row on another page, or a refresh pushes the
 * row there, that page is shown.
 */
export function followEditedRow({
  edit,
  display,
  views,
}: Pick<SessionStores, 'edit' | 'display' | 'views'>): () => void {
  function showItsPage(): void {
    const { accessibleIds, paging } = display.getState();
    const { cell } = edit.getState();
    const index = cell && paging.enabled ? accessibleIds.indexOf(cell.rowId) : -1;
    if (index < 0 || (index >= paging.start && index < paging.end)) return;
    views.setState({ pageIndex: Math.floor(index / paging.pageSize), addedIds: [] });
  }

  const stops = [
    edit.subscribe((state, before) => state.cell !== before.cell && showItsPage()),
    display.subscribe((state, before) => state.accessibleIds !== before.accessibleIds && showItsPage()),
  ];
  return () => {
    for (const stop of stops) stop();
  };
}
