import { Copy, Link, Maximize2 } from 'lucide-react';
import { PopoverItem } from '../../../kit';
import type { ViewType } from '../../../shared/databaseTypes';
import { useDatabaseSession } from '../../session/session';
import type { ViewRecord } from '../../session/stores/viewStore';
import { viewTypeIcon, viewTypeLabel } from '../../session/views/viewRules';
import { MenuSection } from './MenuSection';
import styles from './menu.module.css';

const LAYOUTS: ViewType[] = [
  'table',
  'board',
  'gallery',
  'list',
  'feed',
  'calendar',
  'timeline',
  'dashboard',
  'map',
  'form',
];

/** Links to the view and copies of it. Each entry closes the menu first. */
export function ViewEntries({ view }: { view: ViewRecord }) {
  const { views, viewList, actions } = useDatabaseSession();
  const closeAnd = (action: () => unknown) => () => {
    actions.closePanels();
    void action();
  };
  const duplicateAs = async (layout: ViewType) => {
    const copy = await viewList.duplicate(view.id, layout);
    if (copy) views.setState({ renamingViewId: copy.id });
  };
  return (
    <>
      <PopoverItem icon={<Link />} onClick={closeAnd(() => actions.copyViewLink(view.id))}>
        Copy link to view
      </PopoverItem>
      <PopoverItem icon={<Copy />} onClick={closeAnd(() => viewList.duplicate(view.id))}>
        Duplicate view
      </PopoverItem>
      <MenuSection title="Duplicate as">
        <div className={styles.layouts}>
          {LAYOUTS.filter((layout) => layout !== view.view_type).map((layout) => (
            <PopoverItem key={layout} icon={viewTypeIcon(layout)} onClick={closeAnd(() => duplicateAs(layout))}>
              {viewTypeLabel(layout)}
            </PopoverItem>
          ))}
        </div>
      </MenuSection>
      <PopoverItem icon={<Maximize2 />} onClick={closeAnd(() => actions.openAsFullPage(view.id))}>
        Open as full page
      </PopoverItem>
    </>
  );
}
