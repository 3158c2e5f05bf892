import { type FocusEvent, type KeyboardEvent, use, useLayoutEffect, useRef, useState } from 'react';
import { useTextDraft } from '../../data/autosave/useTextDraft';
import { DatabaseSessionContext } from '../session/session';
import type { CellProps } from './cellContext';
import { pressInField } from './restingFocus';
import { fieldHandlers, type ValueField } from './valueField';

/**
 * The text of a cell while it is typed. The field keeps it for as long as it has the focus; the table keeps it as a draft
 * and saves it when the field is left.
 */
export function useCellInput<Element extends ValueField>(
  { row, property, isEditing, editInputRef, onCellClick, onCellChange, onCellBlur, onCellKeyDown }: CellProps,
  text: string,
  /** Reads a typed text where the value is none. Half of one number and half of another make no third one. */
  toValue?: (text: string) => unknown,
) {
  const field = useRef<Element>(null);
  const rows = use(DatabaseSessionContext)?.rows;
  // What is typed in a new row replaces the values that a template still gives it.
  const [isFirst, setFirst] = useState(false);
  const draft = useTextDraft(text, field, {
    onMerge: (merged) => onCellChange?.({ target: { value: merged } }),
    isReplacing: toValue !== undefined || isFirst,
  });
  const rowId = row.id;
  const propertyId = property.property_id;

  useLayoutEffect(() => {
    const input = field.current;
    if (!isEditing || !input) return;
    if (editInputRef) editInputRef.current = input;
    // Coming from another cell, the first key replaces the text; a click has put the caret where it belongs.
    if (document.activeElement !== input) {
      input.focus({ preventScroll: true });
      input.select();
    }
    return () => {
      if (editInputRef?.current === input) editInputRef.current = null;
    };
  }, [isEditing, editInputRef]);

  const report = ({ target: { value } }: { target: ValueField }) => ({
    target: { value: toValue ? toValue(value) : value },
  });
  const inputProps = {
    ...fieldHandlers,
    ref: field,
    value: draft.text ?? text,
    // The focus alone begins no edit, or Tab could never get past a table.
    onFocus: () => {
      setFirst(rows?.isStored(rowId) === false);
      draft.open();
    },
    onClick: () => {
      if (!isEditing) onCellClick?.(rowId, propertyId);
    },
    onChange: (event: { target: ValueField }) => {
      draft.type(event.target.value);
      onCellChange?.(report(event));
    },
    onBlur: (event: FocusEvent<Element>) => {
      draft.close();
      onCellBlur?.(report(event), rowId, propertyId);
    },
    onKeyDown: (event: KeyboardEvent<Element>) => pressInField(event, () => onCellKeyDown?.(event, rowId, propertyId)),
  };
  return { inputProps, shownText: draft.text ?? text };
}
