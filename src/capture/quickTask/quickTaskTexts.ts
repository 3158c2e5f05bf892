import { formatDateForConfig } from '../../database/engine/values/format';
import type { DateValue } from '../../shared/databaseTypes';
import type { QuickTaskCreation, QuickTaskDatabaseOption } from '../../shared/quickTask';

export function formatQuickTaskDue(due: DateValue | undefined): string {
  if (!due?.start) return 'No due date';
  return formatDateForConfig(due, { date_format: 'month_day_year', include_time: true, timezone: 'local' }) || due.start;
}

export const describeCreation = ({ database, parsed, task }: QuickTaskCreation): string =>
  `Task created in ${database?.title || 'Tasks'}: ${parsed?.title || task?.title || 'Done'}`;

export function formatQuickTaskDatabaseLabel(database: QuickTaskDatabaseOption): string {
  const pageTitle = (database.title || database.page_title || '').trim();
  const ownTitle = (database.database_title || '').trim();
  const differs = database.title_mismatch || (pageTitle !== '' && pageTitle.toLowerCase() !== ownTitle.toLowerCase());
  const name = pageTitle || ownTitle || 'Untitled database';
  return differs && ownTitle ? `${name} (database: ${ownTitle})` : name;
}
