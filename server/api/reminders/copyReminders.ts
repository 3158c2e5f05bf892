import { storedJson } from '../../../src/shared/storableJson';
import type { Sql } from '../../database/database';

/** The dates of a copied row show their reminders, so the copy gets those that are still to come. */
export async function copyReminders(sql: Sql, copyIdBySourceId: ReadonlyMap<string, string>): Promise<void> {
  await sql.query(
    `insert into talvo_mindra.reminders (target_block_id, source_property_id, due_at, remind_at, timezone, channel,
       title, message, recurrence_rule, metadata)
     select ids.value, source_property_id, due_at, remind_at, timezone, channel, title, message, recurrence_rule, metadata
     from jsonb_each_text($1::jsonb) ids join talvo_mindra.reminders on target_block_id = ids.key
     where status = 'scheduled' and metadata ->> 'source' = 'database_date_property'`,
    [storedJson(Object.fromEntries(copyIdBySourceId))],
  );
}
