/*
 * Shows one month as a table of day buttons, and reports the day pressed and the month asked for.
 * The parent owns the month and the selected day; kept here is the day that the keys have reached.
 * From these comes the one day in the tab order, and after a key has moved it, a layout effect
 * focuses its button. Days are plain numbers, and data-day carries them so that the button can be
 * found.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { cx } from '../../../kit';
import { WEEKDAYS } from '../../engine/dates/dateNames';
import { addMonths, dayAfterKey, firstOfMonth, monthTitle, weeksOfMonth } from './calendarMonth';
import styles from './dates.module.css';

interface MonthCalendarProps {
  /** Any day of the month to show. */
  month: number;
  onMonthChange: (month: number) => void;
  selectedDay: number | null;
  today: number;
  onSelect: (day: number) => void;
}

/** One month of days. One of them takes part in the tab order; the arrow keys move from there, also into other months. */
export function MonthCalendar({ month, onMonthChange, selectedDay, today, onSelect }: MonthCalendarProps) {
  // Paging with the month buttons does not clear it: a day outside the month on view is just
  // passed over when the stop is chosen.
  const [focusedDay, setFocusedDay] = useState<number | null>(null);
  const grid = useRef<HTMLTableElement>(null);
  // Set by a key and used up by the effect, so that a stop changed by paging or by a newly typed
  // date does not pull the focus out of the text field.
  const movesFocus = useRef(false);
  const isShown = (day: number | null) => day !== null && firstOfMonth(day) === firstOfMonth(month);
  // The first of the three that lies in the month on view wins. With March on view, 20 February
  // focused and 5 March selected, it is 5 March; with none of them in the month, it is the 1st, so
  // the grid can still be reached by Tab.
  const stop = [focusedDay, selectedDay, today].find(isShown) ?? firstOfMonth(month);

  useLayoutEffect(() => {
    if (!movesFocus.current) return;
    movesFocus.current = false;
    grid.current?.querySelector<HTMLElement>(`[data-day="${stop}"]`)?.focus({ preventScroll: true });
  }, [stop]);

  const onKeyDown = (event: KeyboardEvent) => {
    // The move starts from the stop. A key that gives no day goes on to the button untouched.
    const next = dayAfterKey(stop, event.key);
    if (next === null) return;
    event.preventDefault();
    event.stopPropagation();
    movesFocus.current = true;
    setFocusedDay(next);
    // Asked for in the same event as the new focused day, so that React can render both together.
    // If the month came later, the stop would first fall back to another day, and the effect would
    // spend its flag on that one.
    if (!isShown(next)) onMonthChange(next);
  };

  const title = monthTitle(month);
  return (
    <div className={styles.calendar}>
      <div className={styles.monthBar}>
        <button
          type="button"
          className={styles.button}
          aria-label="Previous month"
          onClick={() => onMonthChange(addMonths(month, -1))}
        >
          <ChevronLeft aria-hidden />
        </button>
        <span className={styles.monthTitle} aria-live="polite">
          {title}
        </span>
        <button
          type="button"
          className={styles.button}
          aria-label="Next month"
          onClick={() => onMonthChange(addMonths(month, 1))}
        >
          <ChevronRight aria-hidden />
        </button>
      </div>
      <table ref={grid} className={styles.days} aria-label={title}>
        <thead>
          <tr>
            {WEEKDAYS.map((name) => (
              <th key={name} scope="col">
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {weeksOfMonth(month).map((week) => (
            <tr key={week[0]?.key}>
              {week.map((day) => (
                <td key={day.key}>
                  <button
                    type="button"
                    data-day={day.wallDay}
                    tabIndex={day.wallDay === stop ? 0 : -1}
                    disabled={day.isOutside}
                    aria-pressed={day.wallDay === selectedDay}
                    aria-current={day.wallDay === today ? 'date' : undefined}
                    className={cx(
                      styles.day,
                      day.isOutside && 'is-outside',
                      day.wallDay === selectedDay && 'is-selected',
                      day.wallDay === today && 'is-today',
                    )}
                    onClick={() => onSelect(day.wallDay)}
                    onKeyDown={onKeyDown}
                  >
                    {day.date}
                  </button>
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
