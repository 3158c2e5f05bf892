import { ArrowDownUp, ListFilter, Rows3, SlidersHorizontal, Zap } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { type Anchor, anchorElement, cx, Popover, PopoverItem, PopoverSeparator } from '../../../kit';
import { DATABASE_TOOLBAR_PANELS as PANELS } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { DatabaseAutomationBuilder } from '../automations/DatabaseAutomationBuilder';
import { AccessSection } from './AccessSection';
import { LayoutSections } from './LayoutSections';
import { Expander } from './MenuSection';
import styles from './menu.module.css';
import { TransferSection } from './TransferSection';
import { ViewEntries } from './ViewEntries';
import { ViewIdentity } from './ViewIdentity';

const PLACE = { margin: 10, gap: 4, align: 'end', maxHeight: 400, enough: 400 } as const;

/** The settings of the current view and of its database. */
export default function DatabaseEllipsisMenu({ anchor }: { anchor: Anchor }) {
  const { databaseId, views, schema, actions } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const allViews = useStore(views, (state) => state.views);
  const properties = useStore(schema, (state) => state.properties);
  const [showsAutomations, setShowsAutomations] = useState(false);

  // Most entries close the menu from outside, which would leave the focus nowhere.
  useEffect(() => {
    const button = anchorElement(anchor);
    return () => {
      requestAnimationFrame(() => {
        if (document.activeElement === document.body && button instanceof HTMLElement)
          button.focus({ preventScroll: true });
      });
    };
  }, [anchor]);

  return (
    <Popover
      label="Database menu"
      anchor={anchor}
      placement={PLACE}
      width="min(360px, 100vw - 20px)"
      className={cx('notion-db-view-dropdown notion-db-ellipsis-dropdown', styles.menu)}
      backdrop="Close database menu"
      onClose={actions.closePanels}
    >
      {view && <ViewIdentity key={view.id} view={view} />}
      {view && <LayoutSections view={view} />}
      <PopoverSeparator />
      <PopoverItem icon={<SlidersHorizontal />} onClick={() => actions.togglePanel(PANELS.PROPERTIES)}>
        Properties
      </PopoverItem>
      <Expander icon={<Zap />} isExpanded={showsAutomations} onToggle={() => setShowsAutomations(!showsAutomations)}>
        Automations
      </Expander>
      {showsAutomations && (
        <DatabaseAutomationBuilder databaseId={databaseId} properties={properties} views={allViews} />
      )}
      <PopoverSeparator />
      <PopoverItem icon={<ListFilter />} onClick={() => actions.togglePanel(PANELS.FILTER)}>
        Filter
      </PopoverItem>
      <PopoverItem icon={<ArrowDownUp />} onClick={() => actions.togglePanel(PANELS.SORT)}>
        Sort
      </PopoverItem>
      <PopoverItem icon={<Rows3 />} onClick={() => actions.togglePanel(PANELS.GROUP)}>
        Group
      </PopoverItem>
      <PopoverSeparator />
      <AccessSection />
      <PopoverSeparator />
      <TransferSection />
      <PopoverSeparator />
      {view && <ViewEntries view={view} />}
    </Popover>
  );
}
