/*
 * Builds the actions that change what the screen shows: search text, page and toolbar panels. They
 * write straight to the stores, while loading and retrying rows is handed on to `queries`
 * unchanged.
 */
import { toggleToolbarPanel } from '../engine/layouts/visibility';
import type { ScreenActions } from './actions';
import type { RowQueries } from './rows/rowQuery';
import type { EditStore } from './stores/editStore';
import type { PanelStore } from './stores/panelStore';
import type { ViewStore } from './stores/viewStore';

export const createScreenActions = ({
  views,
  edit,
  panels,
  queries,
}: {
  views: ViewStore;
  edit: EditStore;
  panels: PanelStore;
  queries: RowQueries;
}): ScreenActions => ({
  search: (text) => views.setState({ search: text }),
  showPage(pageIndex) {
    // The cell in edit is let go before the page changes, and the list of added ids starts empty
    // on the new page.
    edit.setState({ cell: null });
    views.setState({ pageIndex, addedIds: [] });
  },
  loadMoreRows: queries.loadMoreRows,
  retryRows: queries.retryRows,
  loadAllRows: queries.loadAllRows,
  refreshLoadedRows: queries.refreshLoadedRows,
  togglePanel: (panel) =>
    panels.setState(({ toolbarPanel }) => ({ toolbarPanel: toggleToolbarPanel(toolbarPanel, panel) })),
  closePanels: () => panels.setState({ toolbarPanel: null }),
});
