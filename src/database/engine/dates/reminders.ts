import type {
  DateValue,
  Inherit,
  RecurrenceDetails,
  RecurrenceEnd,
  ReminderSchedule,
  TimeContext,
} from '../../../shared/databaseTypes';
import { labelOf, REMINDER_OPTIONS, type RecurrencePreset, type ReminderOffset } from '../../../shared/dateChoices';
import { isOneOf, isRecord, lookupTable } from '../../../shared/objects';
import { fromWallTime, isBareDay, toWallTime, twoDigits, wallMidnight } from './calendar';
import {
  detail,
  INHERIT_RECURRENCE,
  INHERIT_REMINDER,
  normalizeDateConfig,
  normalizeDateValue,
  normalizeDaysOfWeek,
  REMINDER_OFFSETS,
  readStart,
  toStartDate,
  zoneOfConfig,
} from './dates';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

/** How long before the event each offset reminds; "none" and "inherit" have none. */
export const REMINDER_OFFSET_MS = lookupTable<string, number | undefined>(
  Object.fromEntries(REMINDER_OPTIONS.map(({ value, leadMs }) => [value, leadMs])),
);

export function getReminderLabel(offset: string): string {
  return labelOf(REMINDER_OPTIONS, offset) ?? 'None';
}

/** A value's own reminder, or "inherit" when it leaves that to the property. */
export function getDateReminderSetting(value: unknown): ReminderOffset | Inherit {
  return normalizeDateValue(value)?.reminder ?? INHERIT_REMINDER;
}

export function resolveReminderOffset(value: unknown, config: unknown): ReminderOffset {
  const own = getDateReminderSetting(value);
  return own === INHERIT_REMINDER ? normalizeDateConfig(config).reminder : own;
}

function offsetMs(offset: string): number | undefined {
  return REMINDER_OFFSET_MS[offset];
}

export function hasActiveReminder(value: unknown, config: unknown): boolean {
  const schedules = normalizeDateValue(value)?.reminder_schedules;
  return schedules
    ? schedules.some((schedule) => isActiveReminderSchedule(normalizeReminderSchedule(schedule)))
    : offsetMs(resolveReminderOffset(value, config)) !== undefined;
}

export function createReminderSchedule(id = `reminder_${Date.now()}`): ReminderSchedule {
  return { id, offset: 'at_time', days_of_week: [], time: null };
}

export function normalizeReminderSchedule(
  schedule: unknown,
  fallbackOffset: ReminderSchedule['offset'] = 'at_time',
): ReminderSchedule {
  const stored = isRecord(schedule) ? schedule : {};
  const offset = stored.offset ?? stored.reminder_offset;
  return {
    id: stored.id ? String(stored.id) : createReminderSchedule().id,
    offset: offset === INHERIT_REMINDER || isOneOf(REMINDER_OFFSETS, offset) ? offset : fallbackOffset,
    days_of_week: normalizeDaysOfWeek(detail(stored, 'days_of_week')),
    time: normalizeTime(stored.time),
  };
}

function normalizeTime(time: unknown): string | null {
  const [, hour, minute] = (typeof time === 'string' && /^(\d{1,2}):(\d{2})$/.exec(time.trim())) || [];
  if (hour === undefined || minute === undefined || Number(hour) > 23 || Number(minute) > 59) return null;
  return `${twoDigits(Number(hour))}:${minute}`;
}

/** The value's own reminders, or the one that its single setting or the property's default stands for. */
export function getReminderSchedules(value: unknown, config: unknown): ReminderSchedule[] {
  const own = isRecord(value) ? detail(value, 'reminder_schedules') : undefined;
  if (Array.isArray(own) && own.length > 0) return own.map((schedule) => normalizeReminderSchedule(schedule));
  const offset = resolveReminderOffset(value, config);
  return offset === 'none' ? [] : [{ id: 'legacy', offset, days_of_week: [], time: null }];
}

export function isActiveReminderSchedule(schedule: Pick<ReminderSchedule, 'offset'> | null | undefined): boolean {
  return schedule ? offsetMs(schedule.offset) !== undefined : false;
}

/** The active reminders, reduced to what is stored. */
export function sanitizeReminderSchedules(schedules: readonly ReminderSchedule[]): ReminderSchedule[] {
  return schedules.filter(isActiveReminderSchedule).map(({ id, offset, days_of_week, time }) => ({
    id,
    offset,
    days_of_week: days_of_week ?? [],
    time: time ?? null,
  }));
}

/** Where neither a date nor its reminder names an hour: nobody would notice a reminder at midnight. */
const DEFAULT_TIME = '09:00';

/** Whether a date names no hour. What reminds of it goes by the clocks of its reader, also where its day is one of UTC. */
export function isWholeDay(value: unknown, config: unknown, context: TimeContext): boolean {
  const dateConfig = normalizeDateConfig(config);
  const zone = zoneOfConfig(dateConfig, context);
  const start = toStartDate(value, zone)?.getTime();
  const isMidnight = start === undefined || toWallTime(start, zone) === wallMidnight(start, zone);
  return isBareDay(readStart(value)) || (isMidnight && !dateConfig.include_time);
}

/** The hour from which a reminder counts; null when that is the date's own. */
export const getReminderTime = (
  value: unknown,
  config: unknown,
  { time }: Pick<ReminderSchedule, 'time'>,
  context: TimeContext,
): string | null => normalizeTime(time) ?? (isWholeDay(value, config, context) ? DEFAULT_TIME : null);

function eventInstant(
  value: unknown,
  config: unknown,
  schedule: Pick<ReminderSchedule, 'time'>,
  context: TimeContext,
): number | null {
  const zone = zoneOfConfig(normalizeDateConfig(config), context);
  const start = toStartDate(value, zone)?.getTime();
  if (start === undefined) return null;
  const time = getReminderTime(value, config, schedule, context);
  if (!time) return start;
  const [hour = 0, minute = 0] = time.split(':').map(Number);
  const clock = isWholeDay(value, config, context) ? context.zone : zone;
  return fromWallTime(wallMidnight(start, zone) + hour * HOUR + minute * MINUTE, clock);
}

/** When the event that a schedule reminds of takes place: at the value's start, or at the schedule's own time that day. */
export function computeScheduleEventTime(
  value: unknown,
  config: unknown,
  schedule: Pick<ReminderSchedule, 'time'>,
  context: TimeContext,
): string | null {
  const instant = eventInstant(value, config, schedule, context);
  return instant === null ? null : new Date(instant).toISOString();
}

export function computeReminderTime(
  value: unknown,
  config: unknown,
  schedule: Pick<ReminderSchedule, 'offset' | 'time'>,
  context: TimeContext,
): string | null {
  const instant = eventInstant(value, config, schedule, context);
  const offset = offsetMs(schedule.offset);
  return instant === null || offset === undefined ? null : new Date(instant - offset).toISOString();
}

/**
 * What the date editor's fields store; the empty text, which clears the cell, without a start. With the property's
 * settings given, "never" is stored where they say that a repeat ends.
 */
export function buildDateValue(
  start: string | null | undefined,
  reminder: ReminderOffset | Inherit = INHERIT_REMINDER,
  previousValue: unknown = null,
  recurrence: RecurrencePreset | Inherit = INHERIT_RECURRENCE,
  end: Partial<RecurrenceEnd> | null = null,
  details: Partial<RecurrenceDetails> | null = null,
  schedules: ReminderSchedule[] | null = null,
  defaults: unknown = null,
): DateValue | '' {
  if (!start) return '';
  const value: DateValue = { start };
  const previousEnd = normalizeDateValue(previousValue)?.end;
  if (previousEnd) value.end = previousEnd;

  if (schedules && schedules.length > 0) {
    value.reminder_schedules = schedules;
    const first = schedules.find((schedule) => schedule.offset && schedule.offset !== 'none');
    if (first) value.reminder = first.offset;
  } else if (reminder && reminder !== INHERIT_REMINDER) {
    value.reminder = reminder;
  }
  if (recurrence && recurrence !== INHERIT_RECURRENCE) value.recurrence = recurrence;

  if (end?.end_type && end.end_type !== 'never') {
    value.recurrence_end_type = end.end_type;
    if (end.end_date) value.recurrence_end_date = end.end_date;
    if (end.end_count) value.recurrence_end_count = end.end_count;
  } else if (end?.end_type && normalizeDateConfig(defaults).recurrence_end_type !== 'never') {
    value.recurrence_end_type = end.end_type;
  }

  if (details?.days_of_month?.length) value.recurrence_days_of_month = details.days_of_month;
  // An empty list, too: without one, the property's days would come back.
  const hasOtherDays =
    recurrence === 'weekly_on_days' && normalizeDateConfig(defaults).recurrence_days_of_week.length > 0;
  if (details?.days_of_week && (details.days_of_week.length > 0 || hasOtherDays)) {
    value.recurrence_days_of_week = details.days_of_week;
  }
  if (details?.interval) value.recurrence_interval = details.interval;
  if (details?.unit) value.recurrence_unit = details.unit;
  return value;
}
