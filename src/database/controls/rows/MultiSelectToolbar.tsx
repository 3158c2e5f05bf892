/*
 * Tells how many rows are selected and offers to delete them or to open a menu with more actions.
 * The status for screen readers and the visible bar read the same `selection` store, so their
 * counts agree. Deleting goes through `deleteByPress`, which also settles where the focus goes
 * after a key press. The bar does not draw the menu: it writes a position to `panels`, and the
 * menu appears from there.
 */
import { Ellipsis, Trash2 } from 'lucide-react';
import { useStore } from 'zustand';
import { cx, Spinner, VisuallyHidden } from '../../../kit';
import { useDatabaseSession } from '../../session/session';
import { deleteByPress } from './deleteByPress';
import styles from './rows.module.css';

/** Always there, as screen readers read out what changes in it, and not what comes with it. */
export function SelectionStatus() {
  // Picks the number and not the set, so a change that keeps the size causes no new render.
  const count = useStore(useDatabaseSession().selection, (state) => state.selectedIds.size);
  return (
    <VisuallyHidden>
      <span role="status">{count > 0 && `${count} selected`}</span>
    </VisuallyHidden>
  );
}

/** There while rows are selected. */
export function MultiSelectToolbar() {
  const { panels, selection, actions } = useDatabaseSession();
  const selectedIds = useStore(selection, (state) => state.selectedIds);
  const isBusy = useStore(selection, (state) => state.isBusy);
  const count = selectedIds.size;
  // Stands after the hooks, which must run in the same order on every render.
  if (count === 0) return null;
  const noun = count === 1 ? 'page' : 'pages';
  return (
    <div
      className={cx('multi-select-toolbar', styles.toolbar)}
      role="toolbar"
      aria-label={`${count} selected database ${noun}`}
    >
      <span className={styles.count}>{count} selected</span>
      {isBusy && <Spinner size="sm" role="status" aria-label="In progress" />}
      <button
        type="button"
        className={styles.tool}
        aria-disabled={isBusy}
        title={`Delete ${count} selected ${noun}`}
        aria-label={`Delete ${count} selected ${noun}`}
        onClick={(event) => void deleteByPress(event, [...selectedIds], actions.deleteSelectedRows)}
      >
        <Trash2 size={16} aria-hidden />
      </button>
      <button
        type="button"
        className={cx('toolbar-menu', styles.tool)}
        title={`More actions for ${count} selected ${noun}`}
        aria-label={`More actions for ${count} selected ${noun}`}
        aria-haspopup="menu"
        onClick={(event) => {
          event.stopPropagation();
          // A button at left 500 and top 700 puts the menu at x 500 and y 696.
          const { left, top } = event.currentTarget.getBoundingClientRect();
          // The bar stands at the window's lower edge, so the menu opens above this point.
          panels.setState({ bulkMenu: { x: left, y: top - 4 } });
        }}
      >
        <Ellipsis size={16} aria-hidden />
      </button>
    </div>
  );
}
