/*
 * Lays out the controls of a database in one bar, the view tabs first and then the tools. Nothing
 * is handed down as props: the parts written here take the stores and actions from the session in
 * the context, so the bar must stand inside a session's provider. The search text lives in the
 * view store, but whether the field or the properties panel is open lives in the panels store,
 * which lets a keyboard shortcut open the search as well as the button.
 */
import { Search, SlidersHorizontal, X } from 'lucide-react';
import { useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { leaveFocusTo } from '../../../kit/hand/focusHandover';
import { getChoosableIds, getShownIds } from '../../engine/layouts/shownProperties';
import { DATABASE_TOOLBAR_PANELS } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { NewPageButton } from '../../views/NewPageButton';
import { DatabaseMenuButton } from '../menu/DatabaseMenuButton';
import { PropertiesPanel } from '../properties/PropertiesPanel';
import { FilterSortControls } from '../queries/FilterSortControls';
import { ViewTabs } from '../viewTabs/ViewTabs';
import styles from './screen.module.css';
import { searchSummary } from './searchSummary';

/**
 * A button that turns into a field. The store owns the text: each change goes out through
 * actions.search and comes back as the field's value.
 */
function RowSearch() {
  const { views, panels, paging, display, actions } = useDatabaseSession();
  const isOpen = useStore(panels, (state) => state.isSearchOpen);
  const search = useStore(views, (state) => state.search);
  const { totalCount, hasMore, isOutdated } = useStore(paging);
  // Counts the accessible rows, not all that have arrived, so the summary leaves out loaded rows
  // that the user may not see.
  const loaded = useStore(display, (state) => state.accessibleIds.length);
  const opener = useRef<HTMLButtonElement>(null);
  // Text alone keeps the field in place. With the search "plan" and isSearchOpen false the field
  // is still drawn, so a search that narrows the rows can be seen and cleared.
  if (!isOpen && search === '') {
    return (
      <button
        ref={opener}
        type="button"
        className={styles.tool}
        title="Search"
        aria-label="Search database"
        onClick={() => panels.setState({ isSearchOpen: true })}
      >
        <Search size={16} aria-hidden />
      </button>
    );
  }
  const close = () => {
    // The opener is handed over as a function because its ref is null while the field is shown.
    // The button mounts, and fills the ref, only after both changes below have taken effect.
    leaveFocusTo(() => opener.current);
    // Both changes are needed: if the text stayed or isSearchOpen stayed true, the condition above
    // would keep drawing the field.
    actions.search('');
    panels.setState({ isSearchOpen: false });
  };
  return (
    <div className={styles.search}>
      <Search size={14} aria-hidden />
      <input
        // biome-ignore lint/a11y/noAutofocus: it takes the place of the button that was just pressed
        autoFocus
        data-row-search
        placeholder="Search"
        aria-label="Search database rows"
        value={search}
        onChange={(event) => actions.search(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Escape') close();
        }}
      />
      {search !== '' && (
        <span className={cx(styles.summary, isOutdated && styles.outdated)} role="status">
          {searchSummary({ totalCount, loaded, hasMore })}
        </span>
      )}
      <button type="button" title="Clear search" aria-label="Clear search" onClick={close}>
        <X size={14} aria-hidden />
      </button>
    </div>
  );
}

/**
 * One store value names the open toolbar panel, so this panel closes when another takes its place.
 * Deleting from it only notes the property in propertyToDelete; nothing is removed here.
 */
function PropertiesButton() {
  const { panels, schema, views, actions } = useDatabaseSession();
  const isOpen = useStore(panels, (state) => state.toolbarPanel === DATABASE_TOOLBAR_PANELS.PROPERTIES);
  const button = useRef<HTMLButtonElement>(null);
  const properties = useStore(schema, (state) => state.properties);
  const view = useStore(views, currentViewOf);
  // The panel closes for the dialog, which gives the focus back to where it found it. A menu moves it until its click ends.
  const openDialog: typeof actions.openPropertyDialog = (property) =>
    queueMicrotask(() => {
      button.current?.focus();
      actions.openPropertyDialog(property);
    });
  return (
    <>
      <button
        ref={button}
        type="button"
        className={cx('notion-db-properties-trigger', styles.tool)}
        title="Show or hide properties"
        aria-label="Show or hide database properties"
        aria-expanded={isOpen}
        onClick={() => actions.togglePanel(DATABASE_TOOLBAR_PANELS.PROPERTIES)}
      >
        <SlidersHorizontal size={16} aria-hidden />
      </button>
      {isOpen && (
        <PropertiesPanel
          isOpen
          anchor={() => button.current}
          properties={properties}
          choosablePropertyIds={getChoosableIds(properties, view)}
          visiblePropertyIds={getShownIds(properties, view)}
          onClose={actions.closePanels}
          onToggleProperty={actions.toggleProperty}
          onEditProperty={openDialog}
          onAddProperty={() => openDialog(null)}
          onDuplicateProperty={actions.duplicateProperty}
          onDeleteProperty={(property) => panels.setState({ propertyToDelete: property })}
          onMoveProperty={actions.moveProperty}
          onReorderProperty={actions.reorderSchemaProperties}
          onShowAllProperties={actions.showAllProperties}
          onHideAllProperties={actions.hideAllProperties}
        />
      )}
    </>
  );
}

export function DatabaseToolbar() {
  return (
    <div className={styles.toolbar}>
      <ViewTabs />
      <div className={styles.tools}>
        <FilterSortControls />
        <PropertiesButton />
        <RowSearch />
        <DatabaseMenuButton />
        <NewPageButton />
      </div>
    </div>
  );
}
