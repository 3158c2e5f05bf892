import { formatDateForConfig } from '../../database/engine/values/format';
import type { DateValue } from '../../shared/databaseTypes';
import type { QuickTaskCreation } from '../../shared/quickTask';

export function formatQuickTaskDue(due: DateValue | undefined): string {
  if (!due?.start) return 'No due date';
  return (
    formatDateForConfig(due, { date_format: 'month_day_year', include_time: true, timezone: 'local' }) || due.start
  );
}

export const describeCreation = ({ database, parsed, task }: QuickTaskCreation): string =>
  `Task created in ${database?.title || 'Tasks'}: ${parsed?.title || task?.title || 'Done'}`;
