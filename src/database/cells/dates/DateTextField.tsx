import { CalendarDays } from 'lucide-react';
import { type Ref, useState } from 'react';
import type { DateConfig } from '../../../shared/databaseTypes';
import { toDateInputValue } from '../../engine/values/format';
import { readTypedDate } from './dateDraft';
import styles from './dates.module.css';

interface DateTextFieldProps {
  id: string;
  date: Date | null;
  config: DateConfig;
  onChange: (date: Date | null) => void;
  describedBy?: string;
  ref?: Ref<HTMLInputElement>;
}

/** The date as text. A half-typed one stays while the field has the focus; then the chosen date shows again. */
export function DateTextField({ id, date, config, onChange, describedBy, ref }: DateTextFieldProps) {
  const shown = toDateInputValue(date, config);
  /** What was typed, as long as the date is still the one that it gave. */
  const [entry, setEntry] = useState<{ text: string; gave: string } | null>(null);

  const type = (text: string) => {
    const typed = readTypedDate(text, config);
    if (!typed) return;
    const isCleared = typed.text === '';
    const next = isCleared ? null : typed.date;
    setEntry({ text: typed.text, gave: isCleared || next ? toDateInputValue(next, config) : shown });
    if (isCleared || next) onChange(next);
  };

  const finish = () => {
    const done = entry && entry.gave === shown ? readTypedDate(entry.text, config, true)?.date : null;
    if (done && toDateInputValue(done, config) !== shown) onChange(done);
    setEntry(null);
  };

  return (
    <label className={styles.textField}>
      <CalendarDays aria-hidden />
      <input
        ref={ref}
        id={id}
        type="text"
        autoComplete="off"
        aria-label={config.include_time ? 'Date and time' : 'Date'}
        aria-describedby={describedBy}
        placeholder={config.include_time ? 'YYYY-MM-DDTHH:mm' : 'YYYY-MM-DD'}
        value={entry && entry.gave === shown ? entry.text : shown}
        onChange={(event) => type(event.target.value)}
        onBlur={finish}
        onKeyDown={(event) => {
          if (event.key === 'Enter' || event.key === 'Tab') finish();
        }}
      />
    </label>
  );
}
