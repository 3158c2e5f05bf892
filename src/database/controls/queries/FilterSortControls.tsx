/*
 * Draws the toolbar buttons for filters, sorts and groups, each with a count and a panel that
 * hangs under it. The current view, the schema and the open panel are read from the session's
 * stores, and changes go back through the session's actions. The view's layout decides whether the
 * sort and group buttons appear. A panel's content is built only while its button is open.
 */
import { ArrowDownUp, ListFilter, Rows3 } from 'lucide-react';
import { type ComponentProps, type ReactNode, useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { layoutOf, shownGroups } from '../../engine/layouts/layouts';
import { DATABASE_TOOLBAR_PANELS, type DatabaseToolbarPanel } from '../../engine/layouts/visibility';
import { countFilterRules, FilterPopover } from '../../filters';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { GroupPopover } from './GroupPopover';
import styles from './queries.module.css';
import { SortPopover } from './SortPopover';
import { useAccessibleRows } from './useAccessibleRows';

interface QueryButtonProps {
  panel: DatabaseToolbarPanel;
  label: string;
  /**
   * Purely decorative, as the label beside it names the button.
   */
  icon: ReactNode;
  /** How many entries the view has. */
  count: number;
  /** The panel, which hangs under the button. */
  children: (anchor: () => HTMLElement | null) => ReactNode;
}

/**
 * Whether the panel is open lives in the session and not here. The store holds a single
 * toolbarPanel value, so opening one panel closes another.
 */
function QueryButton({ panel, label, icon, count, children }: QueryButtonProps) {
  const { panels, actions } = useDatabaseSession();
  const isOpen = useStore(panels, (state) => state.toolbarPanel === panel);
  // Handed to the panel as a function, so that the element is looked up when needed and not during
  // render, when the ref may still be empty.
  const button = useRef<HTMLButtonElement>(null);
  // Used in the tooltip: a filter count of 0 gives "Add filter", 1 gives "1 filter applied" and 3
  // gives "3 filters applied".
  const noun = label.toLowerCase();
  return (
    <>
      <button
        ref={button}
        type="button"
        className={cx(styles.button, count > 0 && 'active')}
        title={count > 0 ? `${count} ${noun}${count > 1 ? 's' : ''} applied` : `Add ${noun}`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => actions.togglePanel(panel)}
      >
        {icon}
        <span>{label}</span>
        {count > 0 && <span className={styles.count}>{count}</span>}
      </button>
      {isOpen && children(() => button.current)}
    </>
  );
}

/** Its own component, so that the rows are only followed while the panel is open. */
function ViewFilterPopover(props: Omit<ComponentProps<typeof FilterPopover>, 'rows'>) {
  return <FilterPopover {...props} rows={useAccessibleRows()} />;
}

/** The buttons for what filters, orders and groups the rows of a view. */
export function FilterSortControls() {
  const { views, schema, actions } = useDatabaseSession();
  const properties = useStore(schema, (state) => state.properties);
  // Takes the fields apart outside the selector. A selector that built a new object on each call
  // would never compare as equal and would cause needless renders. Without a current view both are
  // undefined.
  const { filter, sorts } = useStore(views, (state) => currentViewOf(state)?.query) ?? {};
  const groups = useStore(views, (state) => shownGroups(currentViewOf(state)));
  // May be undefined. The sort button is then still shown, because undefined is not 'none', while
  // the group button is hidden.
  const layout = useStore(views, (state) => layoutOf(currentViewOf(state)));
  // Every panel gets the same schema properties and closes through the same action.
  const shared = { properties, onClose: actions.closePanels };
  return (
    <div className={cx('filter-sort-controls', styles.controls)}>
      <QueryButton
        panel={DATABASE_TOOLBAR_PANELS.FILTER}
        label="Filter"
        icon={<ListFilter aria-hidden />}
        count={countFilterRules(filter)}
      >
        {(anchor) => (
          <ViewFilterPopover {...shared} anchor={anchor} filter={filter} onFiltersChange={actions.changeFilters} />
        )}
      </QueryButton>
      {layout?.reads !== 'none' && (
        <QueryButton
          panel={DATABASE_TOOLBAR_PANELS.SORT}
          label="Sort"
          icon={<ArrowDownUp aria-hidden />}
          count={sorts?.length ?? 0}
        >
          {(anchor) => (
            <SortPopover {...shared} anchor={anchor} sorts={sorts ?? []} onSortsChange={actions.changeSorts} />
          )}
        </QueryButton>
      )}
      {layout?.showsGroups && (
        <QueryButton
          panel={DATABASE_TOOLBAR_PANELS.GROUP}
          label="Group"
          icon={<Rows3 aria-hidden />}
          count={groups.length}
        >
          {(anchor) => (
            <GroupPopover {...shared} anchor={anchor} groups={groups} onGroupsChange={actions.changeGroups} />
          )}
        </QueryButton>
      )}
    </div>
  );
}
