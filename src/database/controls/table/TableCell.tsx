/*
 * Draws one table cell from the session's stores and hands every edit back to the session's
 * actions. Each `useStore` call picks out a small piece of state for this row and property, so a
 * change elsewhere in the table leaves the cell alone. The value, its save mark, the editing flag,
 * the comment count and the colours then meet in the markup, where a failed save also adds a
 * button to try again.
 */
import { RotateCw } from 'lucide-react';
import { memo, useCallback } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../../kit';
import { buildCellCommentBlockId } from '../../engine/cellState';
import { extractTextFromRichText } from '../../engine/text';
import { DatabaseTableCell } from '../../views';
import type { CellInputEvent } from '../../views/table/cellProps';
import { isCell } from '../session/editStore';
import { titlePropertyOf } from '../session/schemaStore';
import { useDatabaseSession } from '../session/session';
import { cellValue } from './cellValue';
import { RowGutter } from './RowGutter';
import styles from './table.module.css';
import { useColorRules } from './useColorRules';

interface TableCellProps {
  rowId: string;
  propertyId: string;
  isTitle?: boolean;
}

/** One cell: it is drawn anew when its own value, marks or editing change, whatever else happens in the table. */
export const TableCell = memo(function TableCell({ rowId, propertyId, isTitle = false }: TableCellProps) {
  const { rows, schema, edit, selection, comments, actions, databaseId, editInputRef } = useDatabaseSession();
  const property = useStore(schema, (state) => state.byId.get(propertyId));
  // The result is dropped on purpose: the subscription redraws the cell when its value changes,
  // while the row itself is read further down. Without it the cell would go on showing the old
  // value.
  useStore(rows, (state) => cellValue(state.rows.get(rowId), property));
  // Its labels and tooltips say which row it belongs to.
  const titleProperty = useStore(schema, (state) => titlePropertyOf(state.properties));
  useStore(rows, (state) => cellValue(state.rows.get(rowId), titleProperty));
  // Undefined when this cell has no save under way or failed. A mark for another property of the
  // same row does not redraw this cell.
  const mark = useStore(rows, (state) => state.edits.get(rowId)?.[propertyId]);
  const isEditing = useStore(edit, (state) => isCell(state.cell, rowId, propertyId));
  // A cell without an entry in `counts` has 0 comments, so the selector gives the same number
  // until its own count changes.
  const commentCount = useStore(
    comments,
    (state) => state.counts[buildCellCommentBlockId({ databaseId, rowId, propertyId })] ?? 0,
  );
  // Hundreds of buttons that nobody sees cost more than all the rest of a table.
  const isPointedAt = useStore(selection, (state) => isCell(state.hoveredCell, rowId, propertyId));
  const color = useColorRules(rowId, property);
  const type = useCallback(
    (event: CellInputEvent) => actions.typeInCell(event, rowId, propertyId),
    [actions, rowId, propertyId],
  );
  // A plain read, not a subscription. It and the early return stand after all the hooks, because
  // React needs the same hooks in the same order on each draw. A row or property that is gone
  // leaves an empty cell, so the columns beside it stay in line.
  const row = rows.getRow(rowId);
  if (!row || !property) return <td className="notion-db-cell" />;

  // The failed mark carries the message and the value that was not saved; the button reads that
  // value out, since the row may hold another one.
  const failure = mark?.state === 'failed' ? mark : null;
  return (
    <td
      data-property-id={propertyId}
      className={cx(
        'notion-db-cell',
        isTitle && 'notion-db-title-cell',
        color.className,
        mark?.state === 'pending' && 'is-pending-save',
        failure && 'is-save-failed',
      )}
      style={color.style}
      title={failure ? failure.message : mark && 'Saving...'}
      tabIndex={-1}
    >
      <div className={styles.cell}>
        {isTitle && <RowGutter rowId={rowId} />}
        <DatabaseTableCell
          row={row}
          property={property}
          isEditing={isEditing}
          editInputRef={editInputRef}
          databaseId={databaseId}
          onCellClick={actions.editCell}
          onCellChange={type}
          onCellBlur={actions.leaveCell}
          onCellKeyDown={actions.pressKeyInCell}
          onUpdateCell={actions.saveCell}
          onRowClick={actions.openRow}
          onPropertyConfigUpdate={actions.updatePropertyConfig}
          onCellEditComplete={actions.endEdit}
          commentCount={commentCount}
          onOpenCellComments={isPointedAt || commentCount > 0 ? actions.openCellComments : null}
        />
        {failure && (
          <button
            type="button"
            className={styles.retry}
            title={`Not saved: ${failure.message}. Try again`}
            aria-label={`Not saved: ${failure.message}. Save "${extractTextFromRichText(failure.value)}" again`}
            onClick={() => void actions.retryCell(rowId, propertyId)}
          >
            <RotateCw size={13} aria-hidden />
          </button>
        )}
      </div>
    </td>
  );
});
