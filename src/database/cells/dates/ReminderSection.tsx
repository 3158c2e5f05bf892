import { Bell, Plus, X } from 'lucide-react';
import { useRef } from 'react';
import type { ReminderSchedule } from '../../../shared/databaseTypes';
import { REMINDER_OPTIONS } from '../../../shared/dateChoices';
import { WEEKDAYS } from '../../engine/dates/dateNames';
import { createReminderSchedule, getReminderLabel } from '../../engine/dates/reminders';
import { listChanges } from '../../engine/values/listChanges';
import styles from './dates.module.css';
import { WeekdayToggles } from './WeekdayToggles';

interface ReminderSectionProps {
  id: string;
  schedules: readonly ReminderSchedule[];
  hasTime: boolean;
  onChange: (schedules: ReminderSchedule[]) => void;
}

function describe({ offset, time, days_of_week }: ReminderSchedule): string {
  const days = days_of_week.map((day) => WEEKDAYS[day]).join(', ');
  return `${getReminderLabel(offset)}${time ? ` at ${time}` : ''} on ${days || 'every occurrence'}`;
}

export function ReminderSection({ id, schedules, hasTime, onChange }: ReminderSectionProps) {
  const list = listChanges(schedules, onChange);
  const addedId = useRef<string | null>(null);
  const add = () => {
    const schedule = createReminderSchedule();
    addedId.current = schedule.id;
    list.add(schedule);
  };
  /** The panel may end above the new reminder, as if nothing had been added. */
  const showAdded = (card: HTMLElement | null) => {
    if (!card || card.dataset.id !== addedId.current) return;
    addedId.current = null;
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
      {schedules.map((schedule, index) => (
        <div key={schedule.id} ref={showAdded} data-id={schedule.id} className={styles.card}>
          <div className={styles.cardHead}>
            <label className={styles.cardField}>
              Reminder {index + 1}
              <select
                value={schedule.offset === 'inherit' ? 'at_time' : schedule.offset}
                onChange={(event) => {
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
          {hasTime && (
            <label className={styles.cardField} htmlFor={`${id}-reminder-time-${schedule.id}`}>
              At time
              <input
                id={`${id}-reminder-time-${schedule.id}`}
                type="time"
                value={schedule.time ?? ''}
                onChange={(event) => list.change(index, { time: event.target.value || null })}
              />
            </label>
          )}
          <div className={styles.cardField}>
            On days
            <WeekdayToggles
              label={`Reminder ${index + 1} weekdays`}
              days={schedule.days_of_week}
              onChange={(days_of_week) => list.change(index, { days_of_week })}
            />
          </div>
          <p className={styles.hint}>{describe(schedule)}</p>
        </div>
      ))}
    </section>
  );
}
