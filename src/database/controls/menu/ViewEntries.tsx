/*
 * Offers entries that copy a link to a view, duplicate it as it is or in another layout, and open
 * it as a full page. Every entry runs through one wrapper, which lets askBefore decide first, then
 * closes the panels and then acts. The layout list leaves out the view's present type, which the
 * plain duplicate entry already covers.
 */
import { Copy, Link, Maximize2 } from 'lucide-react';
import { PageIcon } from '../../../comments/PageIcon';
import { PopoverItem } from '../../../kit';
import { TARGET_LAYOUTS } from '../../engine/layouts/layouts';
import { useDatabaseSession } from '../../session/session';
import type { ViewRecord } from '../../session/stores/viewStore';
import { MenuSection } from './MenuSection';
import styles from './menu.module.css';

interface ViewEntriesProps {
  view: ViewRecord;
  /** Lets the user keep what closing the menu would discard. */
  askBefore: (action: () => void) => () => void;
}

/** Links to the view and copies of it. Each entry closes the menu first. */
export function ViewEntries({ view, askBefore }: ViewEntriesProps) {
  const { viewList, actions } = useDatabaseSession();
  // The whole sequence is handed to askBefore, which returns the click handler, so the panels stay
  // open until it lets the sequence run. The action's result is dropped, so a returned promise is
  // not awaited.
  const closeAnd = (action: () => unknown) =>
    askBefore(() => {
      actions.closePanels();
      void action();
    });
  return (
    <>
      <PopoverItem icon={<Link />} onClick={closeAnd(() => actions.copyViewLink(view.id))}>
        Copy link to view
      </PopoverItem>
      <PopoverItem icon={<Copy />} onClick={closeAnd(() => viewList.duplicateView(view.id))}>
        Duplicate view
      </PopoverItem>
      <MenuSection title="Duplicate as">
        <div className={styles.layouts}>
          {TARGET_LAYOUTS.filter(({ type }) => type !== view.view_type).map(({ type, name, icon }) => (
            <PopoverItem
              key={type}
              icon={<PageIcon icon={icon} />}
              onClick={closeAnd(() => viewList.duplicateView(view.id, type))}
            >
              {name}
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
