/*
 * Shows the weekdays as a row of toggle buttons and reports the whole new selection, in weekday
 * order, on each press.
 */
import { cx } from '../../../kit';
import { WEEKDAYS } from '../../engine/dates/dateNames';
import styles from './dates.module.css';

interface WeekdayTogglesProps {
  /** Names the group. */
  label: string;
  /** 0 is Sunday. */
  days: readonly number[];
  onChange: (days: number[]) => void;
}

export function WeekdayToggles({ label, days, onChange }: WeekdayTogglesProps) {
  const toggle = (day: number) => {
    const next = days.includes(day) ? days.filter((entry) => entry !== day) : [...days, day];
    // Sorting in place is fine, as both branches made a new array and the prop stays untouched.
    // Pressing 2 with [5] selected gives [2, 5].
    onChange(next.sort((one, other) => one - other));
  };
  return (
    <fieldset className={styles.weekdays} aria-label={label}>
      {WEEKDAYS.map((name, day) => (
        <button
          key={name}
          type="button"
          aria-pressed={days.includes(day)}
          className={cx(styles.weekday, days.includes(day) && 'is-selected')}
          onClick={() => toggle(day)}
        >
          {name}
        </button>
      ))}
    </fieldset>
  );
}
