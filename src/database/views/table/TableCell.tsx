import { RotateCw } from 'lucide-react';
import { memo, useCallback } from 'react';
import { cx } from '../../../kit';
import { DatabaseTableCell } from '../../cells';
import { extractTextFromRichText } from '../../engine/values/text';
import type { CellInputEvent } from '../../session/cells/cellProps';
import { useDatabaseSession } from '../../session/session';
import { RowGutter } from './RowGutter';
import styles from './table.module.css';
import { useCellView } from './useCellView';

interface TableCellProps {
  rowId: string;
  propertyId: string;
  isTitle?: boolean;
}

/** One cell: it is drawn anew when its own value, marks or editing change, whatever else happens in the table. */
export const TableCell = memo(function TableCell({ rowId, propertyId, isTitle = false }: TableCellProps) {
  const { rows, schema, actions, databaseId, editInputRef } = useDatabaseSession();
  const { property, mark, isEditing, isPointedAt, commentCount, color } = useCellView(rowId, propertyId);
  const type = useCallback(
    (event: CellInputEvent) => actions.typeInCell(event, rowId, propertyId),
    [actions, rowId, propertyId],
  );
  const row = rows.getRow(rowId);
  if (!row || !property) return <td className="notion-db-cell" />;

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
        <DatabaseTableCell
          row={row}
          property={property}
          isEditing={isEditing}
          editInputRef={editInputRef}
          databaseId={databaseId}
          schema={() => schema.getState().properties}
          onCellClick={actions.editCell}
          onCellChange={type}
          onCellBlur={actions.leaveCell}
          onCellKeyDown={actions.pressKeyInCell}
          onUpdateCell={actions.saveCell}
          onRowClick={actions.openRow}
          onPropertyConfigUpdate={actions.updatePropertyConfig}
          onCellEditComplete={actions.endEdit}
          commentCount={commentCount}
          // Hundreds of buttons that nobody sees would cost more than all the rest of a table.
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
