import { RotateCw } from 'lucide-react';
import { memo, type ReactNode, useCallback } from 'react';
import { cx } from '../../../kit';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { DatabaseTableCell } from '../../cells';
import { extractTextFromRichText } from '../../engine/values/text';
import type { CellInputEvent } from '../../session/cells/cellProps';
import { useDatabaseSession } from '../../session/session';
import { type CellView, useCellView } from './useCellView';
import styles from './ViewCell.module.css';

/** The editor of one value, wired to the session, with a retry button when its save failed. */
export function CellContent({ rowId, cell }: { rowId: string; cell: CellView }) {
  const { rows, schema, actions, databaseId, editInputRef } = useDatabaseSession();
  const { property, mark, isEditing, isHovered, commentCount } = cell;
  const propertyId = property?.property_id ?? '';
  const type = useCallback(
    (event: CellInputEvent) => actions.typeInCell(event, rowId, propertyId),
    [actions, rowId, propertyId],
  );
  const row = rows.getRow(rowId);
  if (!row || !property) return null;
  return (
    <>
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
        // Hundreds of hidden comment buttons would cost more than the rest of the table.
        onOpenCellComments={isHovered || commentCount > 0 ? actions.openCellComments : null}
      />
      {mark?.state === 'failed' && (
        <button
          type="button"
          className={styles.retry}
          data-retry
          title={`Not saved: ${mark.message}. Try again`}
          aria-label={`Not saved: ${mark.message}. Save "${extractTextFromRichText(mark.value)}" again`}
          onClick={() => void actions.retryCell(rowId, propertyId)}
        >
          <RotateCw size={13} aria-hidden />
        </button>
      )}
    </>
  );
}

/** An editable value outside a table. */
export const ViewCell = memo(function ViewCell({ rowId, propertyId }: { rowId: string; propertyId: string }) {
  const cell = useCellView(rowId, propertyId);
  return (
    <div
      className={cx(styles.cell, cell.isEditing && styles.editing, cell.mark?.state === 'failed' && 'is-save-failed')}
      data-property-id={propertyId}
    >
      <CellContent rowId={rowId} cell={cell} />
    </div>
  );
});

export const renderCell = (row: DatabaseRow, property: SchemaProperty): ReactNode => (
  <ViewCell rowId={row.id} propertyId={property.property_id} />
);
