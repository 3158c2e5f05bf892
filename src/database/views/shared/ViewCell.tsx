/*
 * Connects a value's editor to the database session, so that layouts need to pass only a row id
 * and a property id. ViewCell gets the cell's state from useCellView and draws the frame;
 * CellContent looks up the row and hands it to EditableCell with the session's actions.
 */
import { memo } from 'react';
import { cx } from '../../../kit';
import { EditableCell } from '../../cells';
import { useDatabaseSession } from '../../session/session';
import { type CellView, useCellView } from './useCellView';
import styles from './ViewCell.module.css';

/** The editor of one value, wired to the session. */
export function CellContent({ rowId, cell }: { rowId: string; cell: CellView }) {
  const { rows, schema, actions, databaseId, editInputRef } = useDatabaseSession();
  const { property, mark, isEditing, isHovered, commentCount } = cell;
  // The row is looked up by id at each render. If it or the property is gone, nothing is drawn
  // here, though ViewCell's frame remains.
  const row = rows.getRow(rowId);
  if (!row || !property) return null;
  return (
    <EditableCell
      row={row}
      property={property}
      actions={actions}
      mark={mark}
      isEditing={isEditing}
      editInputRef={editInputRef}
      databaseId={databaseId}
      expectsComputedValues
      schema={() => schema.getState().properties}
      onRowClick={actions.openRow}
      onPropertyConfigUpdate={actions.updatePropertyConfig}
      onEditProperty={actions.openPropertyDialog}
      commentCount={commentCount}
      // Hundreds of hidden comment buttons would cost more than the rest of the table.
      onOpenCellComments={isHovered || commentCount > 0 ? actions.openCellComments : null}
    />
  );
}

/** An editable value outside a table. */
export const ViewCell = memo(function ViewCell({ rowId, propertyId }: { rowId: string; propertyId: string }) {
  // Both props are strings, so memo skips a parent's re-render while the ids are equal; changes to
  // the cell arrive through this hook.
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
