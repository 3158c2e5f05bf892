import type {
  DateConfig,
  PropertyValue,
  RecurrenceRule,
  ReminderSchedule,
  RowProperties,
  SchemaPropertyInput,
} from '../../../shared/databaseTypes';
import { asRecord, nonEmptyText } from '../../../shared/json';
import type { ReminderPayload, TaskReminder } from '../../../shared/taskReminder';
import { extractTitle, isTemplatePage } from '../../../shared/titles';
import { formatDateForConfig } from '../values/format';
import { zoneNamed } from './calendar';
import { normalizeDateConfig } from './dates';
import {
  buildRecurrenceRule,
  resolveRecurrenceDetails,
  resolveRecurrenceEnd,
  resolveRecurrencePreset,
  serializeRecurrenceRule,
} from './recurrence';
import {
  computeReminderTime,
  computeScheduleEventTime,
  getReminderSchedules,
  hasActiveReminder,
  isActiveReminderSchedule,
  isWholeDay,
  REMINDER_OFFSET_MS,
} from './reminders';

/** A date on a row, and the property that it is the value of. */
export interface DateReminderSource {
  targetBlockId: string | null | undefined;
  property: SchemaPropertyInput;
  value: PropertyValue;
  /** All values of the row: its title is the task's. */
  rowProperties?: RowProperties;
  /** The name of the user's time zone; the device's own unless given. */
  timezone?: string;
}

type DateReminder = Required<
  Pick<
    TaskReminder,
    | 'target_block_id'
    | 'source_property_id'
    | 'due_at'
    | 'remind_at'
    | 'timezone'
    | 'channel'
    | 'title'
    | 'message'
    | 'recurrence_rule'
    | 'metadata'
  >
>;

interface DateProperty {
  id: string;
  name: string;
  isDate: boolean;
  config: DateConfig;
}

/** The server refuses reminders of more than 100,000 characters, and a cell may hold more. */
const LONGEST_TITLE = 1000;
const SOURCE = 'database_date_property';
/** The schedule of a reminder that a value has from its single setting or from the property's default. */
const LEGACY_SCHEDULE = 'legacy';

function readProperty(property: SchemaPropertyInput): DateProperty {
  const { property_id, id, property_type, type, propertyType, property_config, config, property_name, name, label } =
    asRecord(property);
  const ownId = nonEmptyText(property_id) ?? nonEmptyText(id) ?? '';
  return {
    id: ownId,
    name: nonEmptyText(property_name) ?? nonEmptyText(name) ?? nonEmptyText(label) ?? ownId,
    isDate: (nonEmptyText(property_type) ?? nonEmptyText(type) ?? propertyType) === 'date',
    config: normalizeDateConfig(property_config ?? config),
  };
}

/** Whether a date property asks for a reminder by itself or, when one is given, with this value. */
export function hasDateReminder(property: SchemaPropertyInput, value?: PropertyValue): boolean {
  const { isDate, config } = readProperty(property);
  if (!isDate) return false;
  return value === undefined ? REMINDER_OFFSET_MS[config.reminder] !== undefined : hasActiveReminder(value, config);
}

/** How often a reminder comes back. One that is limited to weekdays does so even when its date does not. */
export function buildReminderRecurrence(
  value: PropertyValue,
  dateConfig: unknown,
  schedule: ReminderSchedule,
  dueAt: string,
): RecurrenceRule | null {
  const details = resolveRecurrenceDetails(value, dateConfig);
  const end = resolveRecurrenceEnd(value, dateConfig);
  const own = resolveRecurrencePreset(value, dateConfig);
  // A date keeps the weekdays of an earlier repeat, which mean nothing to another one.
  const ownDays = own === 'weekly_on_days' ? details.days_of_week : [];
  const daysOfWeek = schedule.days_of_week.length > 0 ? schedule.days_of_week : ownDays;
  const preset = daysOfWeek.length > 0 && (own === 'none' || own === 'weekly') ? 'weekly_on_days' : own;
  if (preset === 'none') return null;
  return buildRecurrenceRule({
    preset,
    interval: details.interval,
    unit: details.unit,
    daysOfWeek,
    daysOfMonth: details.days_of_month,
    endType: end.end_type,
    endDate: end.end_date,
    endCount: end.end_count,
    occurrenceCount: 0,
    anchorAt: dueAt,
  });
}

const deviceZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone || 'local';

/** The reminder that one schedule of a date stands for; null when it reminds of nothing. */
export function buildDatePropertyReminder(
  { targetBlockId, property, value, rowProperties = {}, timezone }: DateReminderSource,
  schedule: ReminderSchedule,
): DateReminder | null {
  const { id, name, isDate, config } = readProperty(property);
  if (!targetBlockId || !id || !isDate || !isActiveReminderSchedule(schedule)) return null;
  const time = { zone: zoneNamed(timezone ?? 'local') };
  const dueAt = computeScheduleEventTime(value, config, schedule, time);
  const remindAt = computeReminderTime(value, config, schedule, time);
  if (!dueAt || !remindAt) return null;
  const title = extractTitle({ properties: rowProperties }).slice(0, LONGEST_TITLE) || 'Untitled task';
  return {
    target_block_id: targetBlockId,
    source_property_id: id,
    due_at: dueAt,
    remind_at: remindAt,
    timezone: config.timezone === 'UTC' && !isWholeDay(value, config, time) ? 'UTC' : (timezone ?? deviceZone()),
    channel: 'in_app',
    title,
    message: `${name}: ${formatDateForConfig(value, config, time) || dueAt}`,
    recurrence_rule: serializeRecurrenceRule(buildReminderRecurrence(value, config, schedule, dueAt)),
    metadata: {
      version: 1,
      source: SOURCE,
      schedule_id: schedule.id,
      reminder_offset: schedule.offset,
      reminder_days_of_week: schedule.days_of_week,
      reminder_time: schedule.time,
      recurrence_preset: resolveRecurrencePreset(value, config),
      task_title: title,
      property_name: name,
    },
  };
}

/** All reminders that a date asks for. That of a template reminds of the pages that are made from it. */
export function buildDatePropertyReminders(source: DateReminderSource): DateReminder[] {
  const { isDate, config } = readProperty(source.property);
  if (!isDate || isTemplatePage({ properties: source.rowProperties })) return [];
  return getReminderSchedules(source.value, config)
    .map((schedule) => buildDatePropertyReminder(source, schedule))
    .filter((reminder) => reminder !== null);
}

/** What would have reminded by now stays quiet. A series goes on with its next occurrence. */
export const isToCome = (
  { remind_at, recurrence_rule }: Pick<TaskReminder, 'remind_at' | 'recurrence_rule'>,
  now = new Date(),
): boolean => Boolean(recurrence_rule) || Date.parse(remind_at ?? '') > now.getTime();

/** Whether a date asks for a reminder that is still to come. */
export const isStillToRemind = (source: DateReminderSource): boolean =>
  buildDatePropertyReminders(source).some((reminder) => isToCome(reminder));

/** Whether a stored reminder was made from this date property and is not over. */
export function matchesPropertyReminder(reminder: TaskReminder, propertyId: string): boolean {
  const { source = SOURCE } = reminder.metadata;
  const isOver = reminder.status === 'cancelled' || reminder.status === 'dismissed';
  return reminder.source_property_id === propertyId && !isOver && source === SOURCE;
}

export const reminderScheduleKey = ({ metadata }: ReminderPayload): string =>
  nonEmptyText(metadata?.schedule_id) ?? LEGACY_SCHEDULE;
