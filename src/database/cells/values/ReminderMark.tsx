/*
 * Works out the reminder text of a date and draws it beside a bell. An empty text makes the mark
 * draw nothing, so callers can pass the result on without a check.
 */
import { Bell } from 'lucide-react';
import { getReminderLabel, hasActiveReminder, resolveReminderOffset } from '../../engine/dates/reminders';
import styles from './values.module.css';

/** When a date reminds of itself; empty when it does not. */
export function reminderTextOf(value: unknown, config: unknown): string {
  return hasActiveReminder(value, config) ? getReminderLabel(resolveReminderOffset(value, config)) : '';
}

export function ReminderMark({ text }: { text: string }) {
  if (!text) return null;
  return (
    <span className={styles.reminder} role="img" aria-label={`Reminder ${text}`}>
      <Bell className={styles.bell} size={12} aria-hidden />
      {text}
    </span>
  );
}
