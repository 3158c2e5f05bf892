/*
 * Shows a date at rest as formatted text with its reminder mark, and swaps in a date editor while
 * the cell is being edited. The editor keeps a draft in local state and reports changes outward as
 * they happen. Enter, blur and Escape share one flag, so the first of them to end the edit shuts
 * out a later save.
 */
import { useRef, useState } from 'react';
import { DatabaseDateEditor } from '../../controls/dates';
import { normalizeDateValue } from '../../engine/dates';
import { formatDateForConfig } from '../../engine/format';
import type { DateValue } from '../../engine/types';
import { ReminderMark, reminderTextOf } from '../values/ReminderMark';
import { dateConfigOf, EMPTY } from '../values/valueTexts';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { RestingCell } from './RestingCell';

export function DateCell(props: CellProps) {
  const { value, property } = props;
  const config = dateConfigOf(property);
  if (props.isEditing) return <DateField {...props} />;
  const text = formatDateForConfig(value, config);
  const reminder = reminderTextOf(value, config);
  // The reminder has to be an empty string when there is none, since undefined would be printed
  // here as a word.
  const title = `${text || EMPTY}${reminder && ` · Remind ${reminder.toLowerCase()}`}`;
  return (
    <RestingCell {...props} title={title}>
      <span className={styles.line} data-quiet={text ? undefined : ''}>
        {text || EMPTY}
      </span>
      <ReminderMark text={reminder} />
    </RestingCell>
  );
}

/** The edited date is a draft until Enter, or until the focus leaves the cell and the editor's panel. */
function DateField({
  row,
  property,
  value,
  editInputRef,
  onCellChange,
  onCellBlur,
  onCellKeyDown,
  onUpdateCell,
  onCellEditComplete,
}: CellProps) {
  const box = useRef<HTMLDivElement>(null);
  // Null means untouched, while an object holding '' means the date was cleared. The wrapper keeps
  // a cleared date from falling back to the stored value.
  const [edited, setEdited] = useState<{ date: DateValue | '' } | null>(null);
  // A ref and not state, so that a blur right after Enter or Escape already sees it set.
  const isSettled = useRef(false);
  const rowId = row.id;
  const propertyId = property.property_id;
  const date = edited ? edited.date : (normalizeDateValue(value) ?? value ?? '');

  const settle = (save: () => void) => {
    if (isSettled.current) return;
    isSettled.current = true;
    save();
    onCellEditComplete?.(rowId, propertyId);
  };

  return (
    <div ref={box}>
      <DatabaseDateEditor
        value={date}
        config={dateConfigOf(property)}
        anchorRef={box}
        inputRef={editInputRef}
        focusOnMount
        onChange={(next) => {
          setEdited({ date: next });
          onCellChange?.({ target: { value: next } });
        }}
        onBlur={() => settle(() => onCellBlur?.({ target: { value: date } }, rowId, propertyId))}
        onKeyDown={(event) => {
          if (event.key === 'Enter') {
            event.preventDefault();
            // Enter on an untouched date saves nothing but still completes the edit.
            settle(() => edited && void onUpdateCell?.(rowId, propertyId, date));
          } else if (event.key === 'Escape' && event.target) {
            // Set without saving, so that a blur caused by closing the editor does not store the
            // draft.
            isSettled.current = true;
            onCellKeyDown?.(
              {
                key: event.key,
                target: event.target,
                preventDefault: () => event.preventDefault(),
                stopPropagation: () => event.stopPropagation(),
              },
              rowId,
              propertyId,
            );
          }
        }}
      />
    </div>
  );
}
