import { dequal } from 'dequal';
import { trackAccountSave } from '../../core/accountSaves';
import { syncColumnReminders } from '../../core/reminders/reminderApi';
import { DatabaseService } from '../../data/databases/DatabaseService';
import type { SchemaProperty } from '../../shared/databaseTypes';
import { logger } from '../../shared/logger';
import { isStillToRemind } from '../engine/dates/dateReminders';
import { normalizeDateConfig } from '../engine/dates/dates';
import { readColumn } from './cells/readColumn';

/** The settings that decide when a column's dates remind. The others only change how the dates look. */
function reminderSettingsOf({ property_type, property_config }: SchemaProperty) {
  const { date_format: _format, include_time: _time, ...settings } = normalizeDateConfig(property_config);
  return property_type === 'date' ? settings : null;
}

/**
 * Schedules a column's reminders anew when its dates remind otherwise than before: by another default, or because it has
 * become a date again. They ended when it became another type, while its rows still say that they remind.
 */
export async function restoreReminders(
  databaseId: string,
  property: SchemaProperty,
  before: SchemaProperty,
): Promise<void> {
  if (property.property_type !== 'date' || dequal(reminderSettingsOf(property), reminderSettingsOf(before))) return;
  try {
    const column = await readColumn(DatabaseService.queryRows, databaseId, property);
    const rowIds = [...column].flatMap(([targetBlockId, value]) => {
      const source = { targetBlockId, property, value };
      return isStillToRemind(source) || isStillToRemind({ ...source, property: before }) ? [targetBlockId] : [];
    });
    // One request for all of them, which the server finishes when the window closes meanwhile.
    if (rowIds.length > 0) await trackAccountSave(syncColumnReminders(databaseId, property.property_id, rowIds));
  } catch (error) {
    logger.error('The reminders of a date could not be restored:', error);
  }
}
