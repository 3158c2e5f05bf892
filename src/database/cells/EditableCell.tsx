import { RotateCw } from 'lucide-react';
import { useEffect } from 'react';
import type { PropertyValue } from '../../shared/databaseTypes';
import { formatPreviewValue } from '../engine/layouts/cards';
import { getPropertyValue } from '../engine/values/values';
import type { EditActions } from '../session/actions';
import type { DatabaseTableCellProps } from '../session/cells/cellProps';
import type { CellSaves } from '../session/cells/cellSave';
import type { CellEdit } from '../session/stores/rowStore';
import styles from './cells.module.css';
import { DatabaseTableCell } from './DatabaseTableCell';

interface EditableCellProps extends Omit<DatabaseTableCellProps, `onCell${string}` | 'onUpdateCell'> {
  actions: EditActions & CellSaves;
  /** Set while the cell's newest value is not saved. */
  mark: CellEdit | undefined;
}

/** The editor of one value, wired to the edit and save actions, with a retry button when its save failed. */
export function EditableCell({ actions, mark, ...props }: EditableCellProps) {
  const { row, property, isEditing } = props;
  const rowId = row.id;
  const propertyId = property.property_id;
  // An input that is unmounted reports no blur.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a property that gets another type has another input
  useEffect(() => {
    if (isEditing) return () => actions.saveDraft(rowId, propertyId);
  }, [isEditing, actions, rowId, propertyId, property.property_type]);

  const unsavedText = (value: PropertyValue) => {
    const unsaved = { ...row, properties: { ...row.properties, [propertyId]: value } };
    return formatPreviewValue(getPropertyValue(unsaved, property), property);
  };
  return (
    <>
      <DatabaseTableCell
        {...props}
        onCellClick={actions.editCell}
        onCellChange={(event) => actions.typeInCell(event, rowId, propertyId)}
        onCellBlur={() => actions.endEdit(rowId, propertyId)}
        onCellKeyDown={actions.pressKeyInCell}
        onCellEditComplete={actions.endEdit}
        onUpdateCell={actions.saveCell}
      />
      {mark?.state === 'failed' && (
        <button
          type="button"
          className={styles.retry}
          data-retry
          data-hands-over-focus
          title={`Not saved: ${mark.message}. Try again`}
          aria-label={`Not saved: ${mark.message}. Save "${unsavedText(mark.value)}" again`}
          onClick={() => void actions.retryCell(rowId, propertyId)}
        >
          <RotateCw size={13} aria-hidden />
        </button>
      )}
    </>
  );
}
