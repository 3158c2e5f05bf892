/*
 * Draws the narrow strip at the start of a row: a placeholder while the row is idle, otherwise a
 * checkbox and sometimes a drag handle. Hover and selection come from the shared selection store,
 * so a change made in one row decides what the others show. Clicks stop here and don't reach the
 * handlers of the elements around.
 */
import { GripVertical } from 'lucide-react';
import { useStore } from 'zustand';
import { getPropertyValue } from '../../engine/values/values';
import { useDatabaseSession } from '../../session/session';
import { titlePropertyOf } from '../../session/stores/schemaStore';
import { useCanReorderRows } from '../dragging/canReorderRows';
import styles from './table.module.css';
import { useRowHandle } from './tableDrag';

function DragHandle({ rowId }: { rowId: string }) {
  const handle = useRowHandle(rowId);
  return (
    <button
      ref={handle}
      type="button"
      className={styles.grip}
      title="Reorder row"
      aria-label="Reorder row"
      onClick={(event) => event.stopPropagation()}
    >
      <GripVertical size={14} aria-hidden />
    </button>
  );
}

/** What stands before a row's name while the pointer is over the row: its handle and its checkbox. */
export function RowGutter({ rowId }: { rowId: string }) {
  const { rows, schema, selection, actions } = useDatabaseSession();
  const canReorder = useCanReorderRows();
  const isSelected = useStore(selection, (state) => state.selectedIds.has(rowId));
  const isHovered = useStore(selection, (state) => state.hoveredRowId === rowId);
  // Selected as a boolean, so a row renders again when the selection becomes empty or stops being
  // so, not at each further row.
  const hasSelection = useStore(selection, (state) => state.selectedIds.size > 0);
  if (!isHovered && !isSelected && !hasSelection) return <span className={styles.gutter} />;
  // Looked up after the early return, so a row that shows only the placeholder does no work for
  // its label.
  const title = String(getPropertyValue(rows.getRow(rowId), titlePropertyOf(schema.getState().properties)) ?? '');
  return (
    <span className={styles.gutter}>
      {canReorder && isHovered && <DragHandle rowId={rowId} />}
      <input
        type="checkbox"
        className="notion-row-checkbox"
        aria-label={`Select ${title || 'Untitled'}`}
        checked={isSelected}
        onClick={(event) => event.stopPropagation()}
        onChange={({ target, nativeEvent }) => {
          // React fires a checkbox's change from the native click, which is why the shift key can
          // be read here.
          const isRange = nativeEvent instanceof MouseEvent && nativeEvent.shiftKey;
          actions.toggleRow(rowId, target.checked, { isRange });
        }}
      />
    </span>
  );
}
