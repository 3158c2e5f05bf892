import type { EditActions } from '../actions';
import { type EditStore, isCell } from '../stores/editStore';
import { type SchemaStore, titlePropertyOf } from '../stores/schemaStore';
import type { CellSaves } from './cellSave';

/** The edit of one cell, from the first key to the saving. */
export function createEditActions({
  edit,
  schema,
  saveCell,
}: {
  edit: EditStore;
  schema: SchemaStore;
  saveCell: CellSaves['saveCell'];
}): EditActions {
  /** Views name the title "title" whatever its id is. */
  const idOf = (propertyId: string): string => {
    const { byId, properties } = schema.getState();
    const isAlias = propertyId === 'title' && !byId.has(propertyId);
    return (isAlias && titlePropertyOf(properties)?.property_id) || propertyId;
  };

  const endEdit = (rowId: string, propertyId: string) => {
    const { cell, draft } = edit.getState();
    const isEdited = isCell(cell, rowId, propertyId);
    const isDrafted = isCell(draft, rowId, propertyId);
    if (isEdited || isDrafted) edit.setState({ cell: isEdited ? null : cell, draft: isDrafted ? null : draft });
  };

  /** Saves what was typed, if anything was. */
  const settle = (rowId: string, propertyId: string, value: unknown) => {
    if (isCell(edit.getState().draft, rowId, propertyId)) void saveCell(rowId, propertyId, value);
    endEdit(rowId, propertyId);
  };

  const blur = (target: EventTarget | null) => {
    if (target instanceof HTMLElement) target.blur();
  };

  return {
    endEdit,
    editCell: (rowId, propertyId) => edit.setState({ cell: { rowId, propertyId: idOf(propertyId) }, isPassing: false }),
    typeInCell: ({ target }, rowId, propertyId) => edit.setState({ draft: { rowId, propertyId, value: target.value } }),
    leaveCell: ({ target }, rowId, propertyId) => settle(rowId, propertyId, target.value),

    pressKeyInCell(event, rowId, propertyId) {
      if (event.key === 'Enter') {
        // With Shift it begins a new line.
        if (event.shiftKey) return;
        event.preventDefault();
        settle(rowId, propertyId, edit.getState().draft?.value);
        blur(event.target);
      } else if (event.key === 'Escape') {
        event.preventDefault();
        event.stopPropagation();
        endEdit(rowId, propertyId);
        blur(event.target);
      }
    },

    moveTo(cell) {
      // An input saves when it is left; one that is taken away never is.
      blur(document.activeElement);
      edit.setState({ cell: cell && { ...cell, propertyId: idOf(cell.propertyId) }, isPassing: true });
    },
  };
}
