import { setLeaveGuard } from '../../../data/autosave/leaveGuard';
import type { PropertyValue } from '../../../shared/databaseTypes';
import { TEXTS } from '../../engine/values/joinedValues';
import { extractTextFromRichText } from '../../engine/values/text';
import { getPropertyValue, propertyStub } from '../../engine/values/values';
import type { EditActions } from '../actions';
import { type CellId, type EditStore, isCell, isSameCell } from '../stores/editStore';
import type { RowStore } from '../stores/rowStore';
import { type SchemaStore, titlePropertyOf } from '../stores/schemaStore';
import type { CellSaves } from './cellSave';

function blur(target: EventTarget | null): void {
  if (target instanceof HTMLElement) target.blur();
}

/** What the edited cell held before its draft was saved with the cell still open, and what was saved last. */
interface SavedDraft extends CellId {
  value: PropertyValue;
  saved: PropertyValue;
}

/**
 * The edit of one cell. One rule ends it: whenever the edited cell changes, for whatever reason, its draft is saved.
 * Only Escape discards a draft.
 */
export function createEditActions({
  edit,
  rows,
  schema,
  saveCell,
}: {
  edit: EditStore;
  rows: RowStore;
  schema: SchemaStore;
  saveCell: CellSaves['saveCell'];
}): EditActions {
  let before: SavedDraft | null = null;

  const heldValueOf = ({ rowId, propertyId }: CellId): PropertyValue =>
    getPropertyValue(rows.getRow(rowId), schema.getState().byId.get(propertyId) ?? propertyStub(propertyId));

  /** Whether others have written in a text since it was saved with its cell open. */
  function isChangedElsewhere({ saved, ...cell }: SavedDraft): boolean {
    const [shown, typed] = [heldValueOf(cell), saved].map((value) => extractTextFromRichText(value).trim());
    return TEXTS.has(schema.getState().byId.get(cell.propertyId)?.property_type ?? '') && shown !== typed;
  }

  function saveOpenDraft(): void {
    const { draft } = edit.getState();
    if (!draft) return;
    const { rowId, propertyId, value } = draft;
    const earlier = before && !isChangedElsewhere(before) ? before.value : heldValueOf(draft);
    before = { rowId, propertyId, value: earlier, saved: value };
    void saveCell(rowId, propertyId, value, { isQuiet: true });
  }

  edit.subscribe(() => {
    const { cell, draft } = edit.getState();
    // A date that is being typed is read by then.
    setLeaveGuard(edit, draft !== null, () => queueMicrotask(saveOpenDraft));
    if (!isSameCell(cell, before)) before = null;
    if (!draft || isSameCell(cell, draft)) return;
    edit.setState({ draft: null });
    void saveCell(draft.rowId, draft.propertyId, draft.value);
  });

  /** Views name the title "title" whatever its id is. */
  const idOf = (propertyId: string): string => {
    const { byId, properties } = schema.getState();
    const isAlias = propertyId === 'title' && !byId.has(propertyId);
    return (isAlias && titlePropertyOf(properties)?.property_id) || propertyId;
  };

  function goTo({ rowId, propertyId }: CellId, isPassing: boolean): void {
    edit.setState({
      cell: { rowId, propertyId: idOf(propertyId) },
      rowBefore: rows.getRow(rowId) ?? null,
      isPassing,
    });
  }

  function editCell(rowId: string, propertyId: string): void {
    // The first letter in a cell that was reached before begins no other edit.
    if (isCell(edit.getState().cell, rowId, idOf(propertyId))) edit.setState({ isPassing: false });
    else goTo({ rowId, propertyId }, false);
  }

  function endEdit(rowId: string, propertyId: string): void {
    if (isCell(edit.getState().cell, rowId, propertyId)) edit.setState({ cell: null });
  }

  return {
    editCell,
    endEdit,

    typeInCell({ target: { value } }, rowId, propertyId) {
      const { cell, isPassing } = edit.getState();
      if (isPassing || !isCell(cell, rowId, propertyId)) editCell(rowId, propertyId);
      edit.setState({ draft: value === undefined ? null : { rowId, propertyId, value } });
    },

    pressKeyInCell(event, rowId, propertyId) {
      if (event.key !== 'Escape' && event.key !== 'Enter') return;
      event.preventDefault();
      if (event.key === 'Escape') {
        event.stopPropagation();
        if (isCell(edit.getState().draft, rowId, propertyId)) edit.setState({ draft: null });
        if (before && isCell(before, rowId, propertyId) && !isChangedElsewhere(before))
          void saveCell(rowId, propertyId, before.value);
      }
      endEdit(rowId, propertyId);
      blur(event.target);
    },

    moveTo(cell) {
      blur(document.activeElement);
      if (cell) goTo(cell, true);
      else edit.setState({ cell, isPassing: true });
    },

    saveDraft(rowId, propertyId) {
      if (isCell(edit.getState().draft, rowId, propertyId)) endEdit(rowId, propertyId);
    },
  };
}
