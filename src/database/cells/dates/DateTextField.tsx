import { CalendarDays } from 'lucide-react';
import { useState } from 'react';
import { useBeforeUnloadGuard } from '../../../data/autosave/useBeforeUnloadGuard';
import type { DateConfig } from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { toDateInputValue } from '../../engine/values/format';
import { readTypedDate } from './dateDraft';
import styles from './dates.module.css';

interface DateTextFieldProps {
  id: string;
  date: Date | null;
  config: DateConfig;
  onChange: (date: Date | null) => void;
  describedBy?: string;
  inputRef: (input: HTMLInputElement | null) => void;
}

interface Entry {
  text: string;
  /** The date that this left behind, as it is shown. A later one was picked in the calendar, or comes from elsewhere. */
  gave: string;
  before: Date | null;
  isRefused?: boolean;
}

const NOT_A_DATE = 'Enter a valid date, or clear the field.';

/** On a phone, the end of the panel lies below its edge. */
const showWhole = (message: HTMLElement | null) => message?.scrollIntoView({ block: 'nearest' });

/** The date as text. What is typed is read when it is finished, and stays with a message when it is no date. */
export function DateTextField({ id, date, config, onChange, describedBy, inputRef }: DateTextFieldProps) {
  const shown = toDateInputValue(date, config, ON_DEVICE);
  const [latest, setEntry] = useState<Entry | null>(null);
  const isOthers = latest !== null && latest.gave !== shown;
  // A text that is still typed in stays.
  const entry = isOthers && latest.isRefused ? null : latest;
  const finished = entry?.text.trim() ? readTypedDate(entry.text, config, true) : undefined;

  const type = (text: string) => {
    const isCleared = text.trim() === '';
    const next = isCleared ? null : readTypedDate(text, config);
    const isChange = isCleared || next !== null;
    setEntry({
      text,
      gave: isChange ? toDateInputValue(next, config, ON_DEVICE) : shown,
      before: entry && !isOthers ? entry.before : date,
    });
    if (isChange) onChange(next);
  };

  const finish = () => {
    if (!entry || finished !== null) {
      const text = finished ? toDateInputValue(finished, config, ON_DEVICE) : shown;
      if (finished && text !== shown && text !== entry?.gave) onChange(finished);
      return setEntry(null);
    }
    // A date that the text passed through on the way was never meant.
    const gave = isOthers ? shown : toDateInputValue(entry.before, config, ON_DEVICE);
    setEntry({ ...entry, gave, isRefused: true });
    if (gave !== shown) onChange(entry.before);
  };
  useBeforeUnloadGuard(entry !== null && !entry.isRefused, finish);

  return (
    <>
      <label className={styles.textField}>
        <CalendarDays aria-hidden />
        <input
          ref={(input) => {
            // Keeps a form from being sent without the date.
            input?.setCustomValidity(finished === null ? NOT_A_DATE : '');
            inputRef(input);
          }}
          id={id}
          type="text"
          autoComplete="off"
          aria-label={config.include_time ? 'Date and time' : 'Date'}
          aria-describedby={describedBy}
          aria-invalid={entry?.isRefused}
          placeholder={config.include_time ? 'YYYY-MM-DDTHH:mm' : 'YYYY-MM-DD'}
          value={entry ? entry.text : shown}
          onChange={(event) => type(event.target.value)}
          onBlur={finish}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' && event.key !== 'Tab') return;
            finish();
            if (event.key === 'Enter' && finished === null) {
              event.preventDefault();
              event.stopPropagation();
            }
          }}
        />
      </label>
      {entry?.isRefused && (
        <p ref={showWhole} role="alert" className={styles.problem}>
          {NOT_A_DATE}
        </p>
      )}
    </>
  );
}
