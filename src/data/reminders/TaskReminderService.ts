import {
  cancelReminder,
  createReminder,
  listReminders,
  type TaskReminder,
  updateReminder,
} from '../../core/reminders/reminderApi';
import { isBareDay } from '../../database/engine/dates/calendar';
import {
  buildDatePropertyReminders,
  type DateReminderSource,
  isToCome,
  matchesPropertyReminder,
  propertyIdOf,
  reminderScheduleKey,
} from '../../database/engine/dates/dateReminders';
import { normalizeDateValue } from '../../database/engine/dates/dates';
import { runSerially } from '../../shared/runSerially';

/** `isNewRow`: nobody has picked its dates just now, so those of today stay quiet. */
async function syncReminders(source: DateReminderSource, isNewRow = false): Promise<TaskReminder | null> {
  // A date without a time begins at midnight: somebody who asks today for today's reminder gets it now.
  const isDay = !isNewRow && isBareDay(normalizeDateValue(source.value)?.start ?? '');
  const since = isDay ? new Date(new Date().setHours(0, 0, 0, 0) - 1) : new Date();
  const wanted = buildDatePropertyReminders(source).filter((reminder) => isToCome(reminder, since));
  const stored = source.targetBlockId ? await listReminders(source.targetBlockId) : [];
  const propertyId = propertyIdOf(source.property);
  const surplus = new Set(stored.filter((reminder) => matchesPropertyReminder(reminder, propertyId)));
  const takeStored = (key: string) => {
    const found = [...surplus].find((reminder) => reminderScheduleKey(reminder) === key);
    if (found) surplus.delete(found);
    return found;
  };
  const saved = await Promise.all(
    wanted.map((reminder) => {
      const known = takeStored(reminderScheduleKey(reminder));
      const payload = { ...reminder, remind_since: since.toISOString() };
      return known ? updateReminder(known.id, payload) : createReminder(payload);
    }),
  );
  const cancelled = await Promise.all([...surplus].map(({ id }) => cancelReminder(id)));
  return saved[0] ?? cancelled.at(-1) ?? null;
}

/**
 * Syncs the server's reminders of a date property with its value. Syncs of one date run serially: two at once would
 * both create the missing reminder.
 */
function syncDatePropertyReminder(source: DateReminderSource, isNewRow?: boolean): Promise<TaskReminder | null> {
  return runSerially(`reminders ${source.targetBlockId} ${propertyIdOf(source.property)}`, () =>
    syncReminders(source, isNewRow),
  );
}

export const TaskReminderService = {
  syncDatePropertyReminder,
};
