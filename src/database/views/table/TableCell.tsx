/*
 * Draws one table cell from what useCellView reports about its value, save mark, editing and
 * color. The content is left to CellContent, while the frame here shows the state of saving
 * through classes and a tooltip. The title cell also holds the row's gutter.
 */
import { memo } from 'react';
import { cx } from '../../../kit';
import { useCellView } from '../shared/useCellView';
import { CellContent } from '../shared/ViewCell';
import { RowGutter } from './RowGutter';
import styles from './table.module.css';

interface TableCellProps {
  rowId: string;
  propertyId: string;
  isTitle?: boolean;
}

/** One cell: it re-renders when its own value, marks or editing change, whatever else happens in the table. */
export const TableCell = memo(function TableCell({ rowId, propertyId, isTitle = false }: TableCellProps) {
  const cell = useCellView(rowId, propertyId);
  const { property, mark, isEditing, color } = cell;
  // An empty cell still takes its place, so the cells after it stay under their own headers.
  if (!property) return <td className="notion-db-cell" />;

  // Any other mark counts as a save under way and gets the waiting tooltip.
  const failure = mark?.state === 'failed' ? mark : null;
  return (
    <td
      data-property-id={propertyId}
      className={cx(
        'notion-db-cell',
        isTitle && 'notion-db-title-cell',
        color.className,
        isEditing && 'is-editing',
        mark?.state === 'pending' && 'is-pending-save',
        failure && 'is-save-failed',
      )}
      style={color.style}
      title={failure ? failure.message : mark && 'Saving...'}
      tabIndex={-1}
    >
      <div className={styles.cell}>
        {isTitle && <RowGutter rowId={rowId} />}
        <CellContent rowId={rowId} cell={cell} />
      </div>
    </td>
  );
});
