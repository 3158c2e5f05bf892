import {
  buildDatePropertyReminders,
  matchesPropertyReminder,
  reminderScheduleKey,
} from '../../../src/database/engine/dates/dateReminders';
import type { DatabaseRow, RowProperties } from '../../../src/shared/databaseTypes';
import type { ReminderPayload, TaskReminder } from '../../../src/shared/taskReminder';
import type { Sql } from '../../database/database';
import { readSchema } from '../databases/computedRows';
import { saveReminder } from './reminders';

interface StoredDates {
  databaseId: string;
  /** What was stored in each row. */
  changes: ReadonlyMap<string, RowProperties>;
  timezone: string;
  now: Date;
}

/** Devices sync the reminders of the dates that they store. This does the same for dates that the server stores itself. */
export async function syncDateReminders(sql: Sql, { databaseId, changes, timezone, now }: StoredDates): Promise<void> {
  const written = new Set([...changes.values()].flatMap(Object.keys));
  if (written.size === 0) return;
  const schema = await readSchema(sql, databaseId);
  const dates = schema.filter((property) => property.property_type === 'date' && written.has(property.property_id));
  if (dates.length === 0) return;
  const ids = [...changes.keys()];
  const rows = await sql.query<DatabaseRow>(
    'select id, properties from talvo_mindra.blocks where id = any($1::text[])',
    [ids],
  );
  const stored = await sql.query<TaskReminder>(
    `select id, target_block_id, source_property_id, status, metadata from talvo_mindra.reminders
     where target_block_id = any($1::text[]) and source_property_id = any($2::text[])`,
    [ids, dates.map(({ property_id }) => property_id)],
  );
  const isToCome = ({ remind_at, recurrence_rule }: ReminderPayload) =>
    Boolean(recurrence_rule) || Date.parse(remind_at ?? '') > now.getTime();
  const surplus = new Set<string>();
  for (const { id, properties } of rows) {
    for (const property of dates.filter(({ property_id }) => property_id in (changes.get(id) ?? {}))) {
      const { property_id } = property;
      const known = new Map(
        stored
          .filter((reminder) => reminder.target_block_id === id && matchesPropertyReminder(reminder, property_id))
          .map((reminder) => [reminderScheduleKey(reminder), reminder.id]),
      );
      const date = { targetBlockId: id, property, value: properties[property_id], rowProperties: properties, timezone };
      for (const reminder of buildDatePropertyReminders(date).filter(isToCome)) {
        const key = reminderScheduleKey(reminder);
        await saveReminder(sql, known.get(key) ?? null, reminder, now);
        known.delete(key);
      }
      for (const reminderId of known.values()) surplus.add(reminderId);
    }
  }
  if (surplus.size === 0) return;
  await sql.query(
    `update talvo_mindra.reminders set status = 'cancelled', updated_at = now() where id = any($1::text[])`,
    [[...surplus]],
  );
}
