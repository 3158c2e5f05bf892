/*
 * Shows the toolbar button and, while the panels store names the ellipsis panel, the menu anchored
 * to it. The open state is not kept here: a click calls togglePanel, and cancelling the overlay
 * calls closePanels.
 */
import { Ellipsis } from 'lucide-react';
import { useRef } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { lazyComponent } from '../../../kit/lazyComponent';
import { OverlayPart } from '../../../kit/OverlayPart';
import { DATABASE_TOOLBAR_PANELS } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';
import styles from '../screen/screen.module.css';

/**
 * The import sits in a callback, so loading the toolbar does not load the menu's code with it. The
 * menu must stay a default export.
 */
export const DatabaseEllipsisMenu = lazyComponent(() => import('./DatabaseEllipsisMenu'));

/** The toolbar's "•••" button and its menu. */
export function DatabaseMenuButton() {
  const { panels, actions } = useDatabaseSession();
  // toolbarPanel holds a single value, so when another panel takes its place this menu closes.
  const isOpen = useStore(panels, (state) => state.toolbarPanel === DATABASE_TOOLBAR_PANELS.ELLIPSIS);
  const button = useRef<HTMLButtonElement>(null);
  return (
    <div className="notion-db-ellipsis-menu">
      <button
        ref={button}
        type="button"
        className={cx('notion-db-ellipsis-btn', styles.tool)}
        title="More options"
        aria-label="More options"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => actions.togglePanel(DATABASE_TOOLBAR_PANELS.ELLIPSIS)}
      >
        <Ellipsis size={16} aria-hidden />
      </button>
      {isOpen && (
        <OverlayPart onCancel={actions.closePanels}>
          <DatabaseEllipsisMenu anchor={button} />
        </OverlayPart>
      )}
    </div>
  );
}
