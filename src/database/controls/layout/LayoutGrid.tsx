/*
 * Renders a button for each entry of TARGET_LAYOUTS and marks the one whose type equals the
 * current view's view_type, by class and by aria-pressed. A click just calls the session's
 * switchLayout; the mark moves when the views store holds the new type.
 */
import { useStore } from 'zustand';
import { PageIcon } from '../../../comments/PageIcon';
import { cx } from '../../../kit';
import { TARGET_LAYOUTS } from '../../engine/layouts/layouts';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import tiles from '../viewTabs/viewTabs.module.css';
import styles from './layout.module.css';

/** Switches the current view to another layout. Buttons, not radios: a switch resets the layout's settings. */
export function LayoutGrid() {
  const { views, actions } = useDatabaseSession();
  // Selecting view_type alone spares the grid a render when other parts of the view change.
  const current = useStore(views, (state) => currentViewOf(state)?.view_type);
  return (
    <div className={cx('notion-layout-grid', tiles.layouts, styles.grid)}>
      {TARGET_LAYOUTS.map(({ type, name, icon, description }) => (
        <button
          key={type}
          type="button"
          className={cx(tiles.layout, type === current && 'active')}
          title={description}
          aria-pressed={type === current}
          onClick={() => void actions.switchLayout(type)}
        >
          <PageIcon icon={icon} />
          {name}
        </button>
      ))}
    </div>
  );
}
