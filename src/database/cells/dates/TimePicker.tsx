/*
 * Lets a time of day be picked from three scrolling columns: hour, minute and half of the day.
 * Each column finds the selected value in its list, scrolls it to the middle and reports a click
 * or an arrow key through `onSelect`. The picker merges that one part into the current time and
 * passes the whole on; the columns follow once the new time comes back as a prop.
 */
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { cx } from '../../../kit';
import { twoDigits } from '../../engine/dates/calendar';
import type { ClockTime } from './dateDraft';
import styles from './dates.module.css';

interface DateTimeColumnProps<Value extends string | number> {
  /** May be empty. */
  label: string;
  values: readonly Value[];
  selected: Value;
  onSelect: (value: Value) => void;
  formatValue?: (value: Value) => string;
}

/** One scrolling part of the time of day, with the chosen value in the middle. */
export function DateTimeColumn<Value extends string | number>({
  label,
  values,
  selected,
  onSelect,
  formatValue = String,
}: DateTimeColumnProps<Value>) {
  const list = useRef<HTMLDivElement>(null);
  // Compared as text, raw and formatted, so a selected "05" also finds the number 5 in a column
  // that pads its values.
  const isSelected = (value: Value) => String(value) === String(selected) || formatValue(value) === String(selected);
  const index = values.findIndex(isSelected);

  // Runs before the browser paints, so the column does not visibly jump. With no match the index
  // is -1, no child is found and the scroll position stays.
  useLayoutEffect(() => {
    const chosen = list.current?.children[index];
    if (!list.current || !(chosen instanceof HTMLElement)) return;
    // An option of height 40 at offset 300 in a list of height 200 gives 300 - (200 - 40) / 2 =
    // 220. This counts on the list being the offset parent of its options.
    list.current.scrollTop = chosen.offsetTop - (list.current.clientHeight - chosen.offsetHeight) / 2;
  }, [index]);

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    // Otherwise the arrow would also scroll the list, and handlers further out would see the key
    // as theirs.
    event.preventDefault();
    event.stopPropagation();
    // Wraps at both ends: ArrowUp on the first of 12 values gives (0 - 1 + 12) % 12 = 11, the
    // last.
    const next = (index + step + values.length) % values.length;
    const value = values[next];
    if (value === undefined) return;
    onSelect(value);
    const option = list.current?.children[next];
    // Focus follows the selection, since just one option is in the tab order. Scrolling is left to
    // the effect above.
    if (option instanceof HTMLElement) option.focus({ preventScroll: true });
  };

  return (
    <div className={styles.timeColumn}>
      <span className={styles.timeLabel}>{label}</span>
      <div ref={list} role="listbox" aria-label={label || 'Period'} className={styles.timeList} onKeyDown={onKeyDown}>
        {values.map((value, place) => (
          <button
            key={value}
            type="button"
            role="option"
            aria-selected={place === index}
            tabIndex={place === Math.max(index, 0) ? 0 : -1}
            className={cx('database-date-time-option', styles.timeOption, place === index && 'is-selected')}
            onClick={() => onSelect(value)}
          >
            {formatValue(value)}
          </button>
        ))}
      </div>
    </div>
  );
}

const HOURS = Array.from({ length: 12 }, (_, index) => index + 1);
const MINUTES = Array.from({ length: 60 }, (_, minute) => minute);
const PERIODS = ['AM', 'PM'] as const;

/**
 * Columns do not carry over: going from minute 59 to 0 leaves the hour, and from 12 to 1 leaves
 * the period.
 */
export function TimePicker({ time, onChange }: { time: ClockTime; onChange: (time: ClockTime) => void }) {
  return (
    <div className={styles.time}>
      <DateTimeColumn
        label="Hour"
        values={HOURS}
        selected={time.hour}
        onSelect={(hour) => onChange({ ...time, hour })}
      />
      <DateTimeColumn
        label="Min"
        values={MINUTES}
        selected={time.minute}
        onSelect={(minute) => onChange({ ...time, minute })}
        formatValue={twoDigits}
      />
      <DateTimeColumn
        label=""
        values={PERIODS}
        selected={time.period}
        onSelect={(period) => onChange({ ...time, period })}
      />
    </div>
  );
}
