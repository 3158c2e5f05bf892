/*
 * Turns the dates of a quick task into English phrases and joins them into the message shown after
 * creation. The message builds on the two formatters for due date and repetition, which can also
 * be used alone.
 */
import { ON_DEVICE } from '../../database/engine/dates/calendar';
import { getRecurrenceSummary } from '../../database/engine/dates/recurrence';
import { formatDateForConfig } from '../../database/engine/values/format';
import type { DateValue } from '../../shared/databaseTypes';
import type { QuickTaskCreation } from '../../shared/quickTask';

export function formatQuickTaskDue(due: DateValue | undefined): string {
  if (!due?.start) return 'No due date';
  // If formatting yields an empty text, the raw start value is shown instead.
  return (
    formatDateForConfig(due, { date_format: 'month_day_year', include_time: true, timezone: 'local' }, ON_DEVICE) ||
    due.start
  );
}

/** Null for a task that is due once. */
export function formatQuickTaskRepeat(due: DateValue | undefined): string | null {
  if (!due?.recurrence || due.recurrence === 'none') return null;
  // A missing or unreadable end date gives NaN, which is falsy, so no "until" is added.
  const lastDay = due.recurrence_end_type === 'on_date' && Date.parse(due.recurrence_end_date ?? '');
  // A date without a time is parsed as midnight UTC. Shown in a zone west of it, 2026-03-12 would
  // become March 11.
  const until = lastDay && new Date(lastDay).toLocaleDateString('en-US', { timeZone: 'UTC', dateStyle: 'long' });
  return getRecurrenceSummary(due) + (until ? ` until ${until}` : '');
}

/** Whoever saw no preview learns here when the task is due, and what was assumed for that. */
export function describeCreation(
  { database, parsed, task, preview }: QuickTaskCreation,
  wasPreviewed: boolean,
): string {
  const created = `Task created in ${database?.title || 'Tasks'}: ${parsed?.title || task?.title || 'Done'}`;
  if (wasPreviewed || !preview) return created;
  const repeat = formatQuickTaskRepeat(preview.due);
  const due = preview.due ? `Due: ${formatQuickTaskDue(preview.due)}` : 'No due date';
  const dates = [created, due, ...(repeat ? [`Repeats: ${repeat}`] : [])].join('. ');
  return [`${dates}.`, ...(preview.ambiguities ?? [])].join(' ');
}
