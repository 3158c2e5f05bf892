/*
 * Shows a date's reminders as cards and turns each edit into a call on the list helper built from
 * `schedules` and `onChange`. The list itself stays with the parent: a change goes out through
 * `onChange`, and the cards follow when new `schedules` come in. For display, each reminder is
 * copied with the time that applies to it, while edits go to the stored entries. A ref carries the
 * id of a new reminder from the press to the moment its card exists.
 */
import { Bell, Plus, X } from 'lucide-react';
import { useRef } from 'react';
import type { DateConfig, ReminderSchedule } from '../../../shared/databaseTypes';
import { REMINDER_OPTIONS } from '../../../shared/dateChoices';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { WEEKDAYS } from '../../engine/dates/dateNames';
import {
  computeReminderTime,
  createReminderSchedule,
  getReminderLabel,
  getReminderTime,
} from '../../engine/dates/reminders';
import { formatDateTimeForDisplay } from '../../engine/values/format';
import { listChanges } from '../../engine/values/listChanges';
import styles from './dates.module.css';
import { WeekdayToggles } from './WeekdayToggles';

interface ReminderSectionProps {
  id: string;
  schedules: readonly ReminderSchedule[];
  /** The date that they remind of, and the settings of its property. */
  value: unknown;
  config: DateConfig;
  onChange: (schedules: ReminderSchedule[]) => void;
}

/**
 * Days are indexes into `WEEKDAYS`; an empty list means no limit. Time "18:30" with no days ends
 * in "at 18:30 on every occurrence", and without a time the "at" part is left out.
 */
function describe({ offset, time, days_of_week }: ReminderSchedule): string {
  const days = days_of_week.map((day) => WEEKDAYS[day]).join(', ');
  return `${getReminderLabel(offset)}${time ? ` at ${time}` : ''} on ${days || 'every occurrence'}`;
}

/** When a reminder rings first, where that is known: one that is limited to weekdays may skip its date. */
function describeFirst(schedule: ReminderSchedule, value: unknown, config: DateConfig): string | null {
  const rings = computeReminderTime(value, config, schedule, ON_DEVICE);
  // Null makes the card fall back to `describe`. That happens without a known time, with a weekday
  // limit, or when the moment has already passed.
  if (!rings || schedule.days_of_week.length > 0 || Date.parse(rings) < Date.now()) return null;
  return `Rings on ${formatDateTimeForDisplay(rings, { second: undefined })}`;
}

export function ReminderSection({ id, schedules, value, config, onChange }: ReminderSectionProps) {
  const list = listChanges(schedules, onChange);
  // A stored time may be null while a default hour applies. The copies show that hour, but `list`
  // works on `schedules`, so changing the days, say, does not write the default as a chosen time.
  const shown = schedules.map((stored) => ({ ...stored, time: getReminderTime(value, config, stored, ON_DEVICE) }));
  // A ref, as remembering the id must not cause another render.
  const addedId = useRef<string | null>(null);
  const add = () => {
    const schedule = createReminderSchedule();
    // Set before the list changes, so that the id is known by the time the new card is mounted.
    addedId.current = schedule.id;
    list.add(schedule);
  };
  /** The panel may end above the new reminder, as if nothing had been added. */
  const showAdded = (card: HTMLElement | null) => {
    // This function is new in each render, so React calls it again for every card, with null for
    // the old one. The id check and the reset below limit the scrolling to once per added
    // reminder.
    if (!card || card.dataset.id !== addedId.current) return;
    addedId.current = null;
    // The call is optional for DOMs without layout, and "nearest" leaves the panel still when the
    // card is already in view.
    card.scrollIntoView?.({ block: 'nearest' });
  };
  return (
    <section className={styles.reminders} aria-label="Reminders">
      <div className={styles.row}>
        <span className={styles.rowLabel}>
          <Bell aria-hidden />
          Reminders
        </span>
        <button type="button" className={styles.button} data-once onClick={add}>
          <Plus aria-hidden />
          Add reminder
        </button>
      </div>
      {schedules.length === 0 && (
        <p className={styles.hint}>No reminders yet. Add one to get notified on specific days and times.</p>
      )}
      {shown.map((schedule, index) => (
        <div key={schedule.id} ref={showAdded} data-id={schedule.id} className={styles.card}>
          <div className={styles.cardHead}>
            <label className={styles.cardField}>
              Reminder {index + 1}
              <select
                value={schedule.offset === 'inherit' ? 'at_time' : schedule.offset}
                onChange={(event) => {
                  // The event gives a plain string; looking it up yields the typed offset. A
                  // stored "inherit" is displayed as "at_time" and stays stored until another
                  // option is picked.
                  const chosen = REMINDER_OPTIONS.find((option) => option.value === event.target.value);
                  if (chosen) list.change(index, { offset: chosen.value });
                }}
              >
                {REMINDER_OPTIONS.map((option) => (
                  <option key={option.value} value={option.value}>
                    {option.label}
                  </option>
                ))}
              </select>
            </label>
            {schedules.length > 1 && (
              <button
                type="button"
                className={styles.button}
                aria-label={`Remove reminder ${index + 1}`}
                onClick={() => list.remove(index)}
              >
                <X aria-hidden />
              </button>
            )}
          </div>
          <label className={styles.cardField} htmlFor={`${id}-reminder-time-${schedule.id}`}>
            At time
            <input
              id={`${id}-reminder-time-${schedule.id}`}
              type="time"
              value={schedule.time ?? ''}
              onChange={(event) => list.change(index, { time: event.target.value || null })}
            />
          </label>
          <div className={styles.cardField}>
            On days
            <WeekdayToggles
              label={`Reminder ${index + 1} weekdays`}
              days={schedule.days_of_week}
              onChange={(days_of_week) => list.change(index, { days_of_week })}
            />
          </div>
          <p className={styles.hint}>{describeFirst(schedule, value, config) ?? describe(schedule)}</p>
        </div>
      ))}
    </section>
  );
}
