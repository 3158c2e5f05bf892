import { deviceTimeZone } from '../../platform/deviceZone';
import { asRecord, firstText, type JsonRecord } from '../../shared/json';
import type { TaskReminder } from '../../shared/taskReminder';
import { type ApiRequestOptions, apiRequest } from '../backend/apiRequest';

export type { TaskReminder };

/** A received reminder with the defaults for what it lacks. */
export function normalizeTaskReminder(received: unknown): TaskReminder {
  const reminder = asRecord(received);
  return {
    ...reminder,
    id: String(reminder.id ?? ''),
    target_block_id: firstText(reminder.target_block_id, reminder.targetBlockId),
    source_property_id: firstText(reminder.source_property_id, reminder.sourcePropertyId),
    timezone: firstText(reminder.timezone) ?? 'UTC',
    channel: firstText(reminder.channel) ?? 'in_app',
    status: firstText(reminder.status) ?? 'scheduled',
    metadata: { version: 1, ...asRecord(reminder.metadata) },
  };
}

function reminderRequest(path: string, options: ApiRequestOptions = {}): Promise<JsonRecord | null> {
  return apiRequest(`/v1/reminders${path}`, {
    ...options,
    fallbackMessage: (status) => `Task reminder request failed with status ${status}`,
  });
}

async function requestOne(path: string, options: ApiRequestOptions): Promise<TaskReminder> {
  return normalizeTaskReminder((await reminderRequest(path, options))?.reminder);
}

async function requestList(path: string, query: ApiRequestOptions['query']): Promise<TaskReminder[]> {
  const { reminders } = (await reminderRequest(path, { query })) ?? {};
  return Array.isArray(reminders) ? reminders.map(normalizeTaskReminder) : [];
}

const idPath = (id: string) => `/${encodeURIComponent(id)}`;

/** Has the server schedule the reminders of a column's dates in these rows anew, however many they are. */
export const syncColumnReminders = (databaseId: string, propertyId: string, rowIds: readonly string[]) =>
  reminderRequest('/column', {
    method: 'POST',
    body: { database_id: databaseId, property_id: propertyId, row_ids: rowIds, timezone: deviceTimeZone() },
  });

/** The reminders whose time has come before `before`, and that this device has not been given yet. */
export const listDueReminders = (
  before: string,
  includeRecentlySent = false,
  deviceId?: string,
): Promise<TaskReminder[]> =>
  requestList('/due', {
    before: before || null,
    include_recently_sent: includeRecentlySent ? '1' : '0',
    device_id: deviceId,
    timezone: deviceTimeZone(),
  });

/** Ends a reminder for good ("series"), or only its current occurrence. */
export const dismissReminder = (id: string, scope = 'series'): Promise<TaskReminder> =>
  requestOne(`${idPath(id)}/dismiss`, { method: 'POST', body: { scope } });
