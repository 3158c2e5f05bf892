import { DatabaseService } from '../../../data/databases/DatabaseService';
import { TaskReminderService } from '../../../data/reminders/TaskReminderService';
import type { SchemaProperty } from '../../../shared/databaseTypes';
import { logger } from '../../../shared/logger';
import { buildDatePropertyReminders } from '../../engine/dates/dateReminders';
import { readColumn } from '../../session/cells/readColumn';

/**
 * Schedules the reminders of a property that has become a date again. They ended when it became another type, while its
 * rows still say that they remind. What would have reminded by now stays quiet.
 */
export async function restoreReminders(databaseId: string, property: SchemaProperty): Promise<void> {
  try {
    for (const [targetBlockId, value] of await readColumn(DatabaseService.queryRows, databaseId, property)) {
      const source = { targetBlockId, property, value, rowProperties: { [property.property_id]: value } };
      const isAhead = buildDatePropertyReminders(source).some(
        ({ remind_at, recurrence_rule }) => recurrence_rule || Date.parse(remind_at ?? '') > Date.now(),
      );
      if (isAhead) await TaskReminderService.syncDatePropertyReminder(source);
    }
  } catch (error) {
    logger.error('The reminders of a date could not be restored:', error);
  }
}
