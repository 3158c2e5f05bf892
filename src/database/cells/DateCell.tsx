import { type RefObject, useEffect, useRef, useState } from 'react';
import type { DateValue } from '../../shared/databaseTypes';
import { ON_DEVICE } from '../engine/dates/calendar';
import { dateConfigOf, editedDateConfigOf, normalizeDateValue } from '../engine/dates/dates';
import { formatDateTitle } from '../engine/values/format';
import type { CellProps } from './cellContext';
import styles from './cells.module.css';
import { DatabaseDateEditor, withOptionalTime } from './dates';
import { RestingCell } from './RestingCell';
import { endByKey, passKeyOn, restHere } from './restingFocus';
import { ReminderMark, reminderTextOf } from './values/ReminderMark';
import { useShownDate } from './values/useShownDate';
import { EMPTY } from './values/valueTexts';

export function DateCell(props: CellProps) {
  const { value, property } = props;
  const config = dateConfigOf(property, value, ON_DEVICE);
  const wasPressed = useRef(false);
  const text = useShownDate(value, config);
  if (props.isEditing) return <DateField {...props} wasPressed={wasPressed} />;
  const reminder = reminderTextOf(value, config);
  const title = `${formatDateTitle(value, config) || EMPTY}${reminder && ` · Remind ${reminder.toLowerCase()}`}`;
  return (
    <RestingCell
      {...props}
      title={title}
      valueText={`${text || EMPTY}${reminder && `, ${reminder} reminder`}`}
      onPress={() => {
        wasPressed.current = true;
      }}
    >
      <span className={styles.line} data-quiet={text ? undefined : ''}>
        {text || EMPTY}
      </span>
      {reminder && ' '}
      <ReminderMark text={reminder} />
    </RestingCell>
  );
}

interface DateFieldProps extends CellProps {
  wasPressed: RefObject<boolean>;
}

/** Reports the edited date as a draft, and ends the edit on Enter or when the focus leaves the cell and its panel. */
function DateField({
  row,
  property,
  value,
  editInputRef,
  onCellChange,
  onCellBlur,
  onCellKeyDown,
  onCellEditComplete,
  onUpdateCell,
  wasPressed,
}: DateFieldProps) {
  const box = useRef<HTMLDivElement>(null);
  // Tab leads to all that an opened date offers, but on to the next cell from one that is typed on the way.
  const [isTypedAtOnce] = useState(() => !wasPressed.current);
  useEffect(() => {
    wasPressed.current = false;
  }, [wasPressed]);
  const [edited, setEdited] = useState<{ date: DateValue | '' } | null>(null);
  const { config, needsTime } = editedDateConfigOf(property);
  const rowId = row.id;
  const propertyId = property.property_id;
  const date = edited ? edited.date : (normalizeDateValue(value) ?? value ?? '');
  const toStored = (next: DateValue | '') => (needsTime ? next : withOptionalTime(next, config));

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are pressed in the editor inside
    <div
      ref={box}
      onKeyUp={({ key }) => {
        // Enter saves, also on a day in the calendar, which stays open for the rest. Escape would drop an unsaved day.
        if (key === 'Enter' && edited) void onUpdateCell?.(rowId, propertyId, toStored(edited.date));
      }}
    >
      <DatabaseDateEditor
        value={date}
        config={config}
        isTimeOptional={!needsTime}
        anchorRef={box}
        inputRef={editInputRef}
        focusOnMount
        isTabLeaving={isTypedAtOnce}
        onChange={(next) => {
          setEdited({ date: next });
          onCellChange?.({ target: { value: toStored(next) } });
        }}
        onBlur={() => onCellBlur?.({ target: { value: edited ? toStored(edited.date) : date } }, rowId, propertyId)}
        onKeyDown={(event) => {
          const opener = box.current?.querySelector('button');
          if (!opener) return;
          if (event.key === 'Enter') {
            event.preventDefault();
            endByKey(event.key, opener, () => onCellEditComplete?.(rowId, propertyId));
          } else if (event.key === 'Tab') {
            passKeyOn(event, opener, 'entered');
          } else if (event.key === 'Escape') {
            endByKey(event.key, opener, () => onCellKeyDown?.(event, rowId, propertyId));
            queueMicrotask(() => restHere('closed'));
          }
        }}
      />
    </div>
  );
}
