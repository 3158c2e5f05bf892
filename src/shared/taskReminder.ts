import type { JsonRecord } from './json';

/** A reminder as the server keeps it; further keys stay as they came. */
export interface TaskReminder extends JsonRecord {
  id: string;
  /** The row or page that it is about. */
  target_block_id: string | null;
  /** The date property that it was made from. */
  source_property_id: string | null;
  /** When the event takes place, and when to remind of it. */
  due_at?: string;
  remind_at?: string;
  timezone: string;
  channel: string;
  /** "dismissed" and "cancelled" reminders are over. */
  status: string;
  title?: string;
  message?: string;
  recurrence_rule?: string | null;
  metadata: JsonRecord;
}

/** What a reminder is created or replaced with. */
export type ReminderPayload = Partial<TaskReminder>;
