import { Hono } from 'hono';
import type { ServerContext } from '../../context';
import { slicedTask } from '../../jobs/slicedTask';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { syncDateReminders } from './dateReminders';

interface DateColumn {
  databaseId: string;
  propertyId: string;
  timezone: string;
}

/** Each reminder takes statements of its own. */
const ROWS_PER_SLICE = 25;

export const columnReminding = slicedTask<DateColumn>(
  'column-reminders',
  [
    (sql, ids, { databaseId, propertyId, timezone }) => {
      const changes = new Map(ids.map((id) => [id, { [propertyId]: null }]));
      return syncDateReminders(sql, { databaseId, changes, timezone, now: new Date() });
    },
  ],
  ROWS_PER_SLICE,
);

/** Schedules the reminders of a column's dates anew, as after a change of its settings, also when the client has gone. */
export function columnReminders({ database }: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.post('/v1/reminders/column', async (c) => {
    const { database_id, property_id, row_ids, timezone } = await readBody(c);
    if (!Array.isArray(row_ids)) throw new ApiFailure(400, 'Send a list of rows.', 'invalid_rows');
    const column = { databaseId: String(database_id), propertyId: String(property_id), timezone: String(timezone) };
    await database.asUser(c.get('caller'), (sql) => columnReminding.start(sql, row_ids.map(String), column));
    return c.json({ success: true });
  });

  return api;
}
