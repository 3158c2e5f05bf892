/*
 * Turns a reminder record, whose fields may be in snake or camel case, into one notice with its
 * texts, ids, times and link. Each field takes the first candidate that yields text.
 */
import { asRecord, firstText, type JsonRecord } from './json';

export const DEFAULT_REMINDER_TITLE = 'TalvoMindra reminder';
export const DEFAULT_REMINDER_BODY = 'A reminder is due now.';

/** What a due reminder says, in a window and in a push message alike. */
export interface ReminderNotice {
  type: 'task_reminder_due';
  title: string;
  body: string;
  reminderId: string | null;
  targetBlockId: string | null;
  dueAt: string | null;
  remindAt: string | null;
  /**
   * Opens the target block in the editor, or the dashboard when the reminder has no target.
   */
  deepLink: string;
}

export function toReminderNotice(reminder: JsonRecord): ReminderNotice {
  const metadata = asRecord(reminder.metadata);
  // Used only when the reminder brings no message or body: a property named Deadline gives
  // "Deadline is due now."
  const name = firstText(metadata.property_name, reminder.source_property_id);
  const targetBlockId = firstText(reminder.target_block_id, reminder.targetBlockId);
  return {
    type: 'task_reminder_due',
    title: firstText(metadata.task_title, reminder.title) ?? DEFAULT_REMINDER_TITLE,
    body: firstText(reminder.message, reminder.body) ?? (name ? `${name} is due now.` : DEFAULT_REMINDER_BODY),
    reminderId: firstText(reminder.id, reminder.reminder_id, reminder.reminderId),
    targetBlockId,
    dueAt: firstText(reminder.due_at, reminder.dueAt),
    remindAt: firstText(reminder.remind_at, reminder.remindAt),
    deepLink: targetBlockId ? `/files/editor/${targetBlockId}` : '/dashboard',
  };
}
