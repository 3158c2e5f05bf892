import type {
  DateConfig,
  DateValue,
  Inherit,
  RecurrenceDetails,
  RecurrenceEnd,
  ReminderSchedule,
  Zone,
} from '../../../shared/databaseTypes';
import type { RecurrencePreset, ReminderOffset } from '../../../shared/dateChoices';
import { fromWallTime, isBareDay, MS_PER_DAY, ON_DEVICE, toWallTime } from '../../engine/dates/calendar';
import {
  INHERIT_RECURRENCE,
  INHERIT_REMINDER,
  normalizeDateValue,
  toLocalDateKey,
  toStartDate,
  zoneOfConfig,
} from '../../engine/dates/dates';
import {
  getDateRecurrenceSetting,
  getRecurrenceDefaults,
  resolveRecurrenceDetails,
  resolveRecurrenceEnd,
} from '../../engine/dates/recurrence';
import {
  buildDateValue,
  getDateReminderSetting,
  getReminderSchedules,
  isActiveReminderSchedule,
  sanitizeReminderSchedules,
} from '../../engine/dates/reminders';
import { readDate, withFullYears } from '../../engine/dates/writtenDates';
import { readDayOrder } from '../../engine/transfer/csvDates';
import { fromDateInputValue, toDateInputValue } from '../../engine/values/format';

/** What the date editor's controls show. */
export interface DateDraft {
  /** The chosen moment; a day without a time is its midnight in the property's zone. */
  start: Date | null;
  reminder: ReminderOffset | Inherit;
  schedules: ReminderSchedule[];
  recurrence: RecurrencePreset | Inherit;
  end: RecurrenceEnd;
  details: RecurrenceDetails;
}

export function draftOf(value: unknown, config: DateConfig): DateDraft {
  return {
    start: toStartDate(value, zoneOfConfig(config, ON_DEVICE)),
    reminder: getDateReminderSetting(value),
    schedules: getReminderSchedules(value, config),
    recurrence: getDateRecurrenceSetting(value),
    end: resolveRecurrenceEnd(value, config),
    details: resolveRecurrenceDetails(value, config),
  };
}

/** The draft after another value arrived. A repeat that was picked before any day stays until the value has its own. */
export function followValue(draft: DateDraft, value: unknown, config: DateConfig): DateDraft {
  const next = draftOf(value, config);
  const { recurrence, details } = draft;
  return next.recurrence === INHERIT_RECURRENCE && recurrence !== INHERIT_RECURRENCE
    ? { ...next, recurrence, details }
    : next;
}

/** The whole value that the draft stands for; the empty text while no day is chosen. */
export function toDateValue(draft: DateDraft, previousValue: unknown, config: DateConfig): DateValue | '' {
  const start = toStoredText(draft.start, config);
  return buildDateValue(
    start,
    draft.reminder,
    withEndAfter(start, previousValue, config),
    draft.recurrence,
    draft.end,
    draft.details,
    sanitizeReminderSchedules(draft.schedules),
    config,
  );
}

/**
 * Without a time, the day alone is stored: its midnight would be on another day in other time zones. A date that begins
 * at no midnight here was entered elsewhere, or has a time that is only hidden, and stays as it is.
 */
function toStoredText(date: Date | null, config: DateConfig): string {
  const text = toDateInputValue(date, config, ON_DEVICE);
  const instant = fromDateInputValue(text, config, ON_DEVICE);
  if (!date || config.include_time) return instant;
  return date.toISOString() === instant ? text : date.toISOString();
}

/** An edited value whose time is optional: a midnight means the day alone. */
export function withOptionalTime(value: DateValue | '', config: DateConfig): DateValue | '' {
  if (!value) return value;
  const toStored = (text: string) =>
    toStoredText(toStartDate(text, zoneOfConfig(config, ON_DEVICE)), { ...config, include_time: false });
  return { ...value, start: toStored(value.start), ...(value.end && { end: toStored(value.end) }) };
}

/** A range has no field for its end here: where the new start would pass the end, the end moves along with it. */
function withEndAfter(startText: string, previousValue: unknown, config: DateConfig): DateValue | null {
  const zone = zoneOfConfig(config, ON_DEVICE);
  const previous = normalizeDateValue(previousValue);
  if (previous?.end && !config.include_time) {
    previous.end = toStoredText(toStartDate(previous.end, zone), config) || previous.end;
  }
  const [start, before, end] = [startText, previous?.start, previous?.end].map((text) => toStartDate(text, zone));
  if (!previous?.end || !start || !before || !end || end < before) return previous;
  const isDay = isBareDay(previous.end);
  if (start.getTime() < end.getTime() + (isDay ? MS_PER_DAY : 1)) return previous;
  const wall = (date: Date) => toWallTime(date.getTime(), zone);
  const moved = new Date(fromWallTime(wall(end) + wall(start) - wall(before), zone));
  return { ...previous, end: isDay ? toLocalDateKey(moved, zone) : moved.toISOString() };
}

/** The midnight that begins the chosen day, as clocks of the property's zone show it. */
export function wallDayOf(date: Date | null, zone: Zone): number | null {
  return date && Math.floor(toWallTime(date.getTime(), zone) / MS_PER_DAY) * MS_PER_DAY;
}

/** Another day at the same time of day, also where that is hidden: a reminder at 3 pm must not move to midnight. */
export function withDay(start: Date | null, wallDay: number, config: DateConfig): Date {
  const zone = zoneOfConfig(config, ON_DEVICE);
  const hasTime = start && !isBareDay(toStoredText(start, config));
  const before = hasTime ? toWallTime(start.getTime(), zone) : 0;
  const time = before - Math.floor(before / MS_PER_DAY) * MS_PER_DAY;
  return new Date(fromWallTime(wallDay + Math.floor(time / 60_000) * 60_000, zone));
}

export interface ClockTime {
  /** 1 to 12. */
  hour: number;
  minute: number;
  period: 'AM' | 'PM';
}

export function clockTimeOf(start: Date | null, zone: Zone): ClockTime {
  if (!start) return { hour: 12, minute: 0, period: 'AM' };
  const wall = new Date(toWallTime(start.getTime(), zone));
  const hour = wall.getUTCHours();
  return { hour: hour % 12 || 12, minute: wall.getUTCMinutes(), period: hour < 12 ? 'AM' : 'PM' };
}

export function withClockTime(start: Date, { hour, minute, period }: ClockTime, zone: Zone): Date {
  const day = wallDayOf(start, zone) ?? 0;
  const hours = (hour % 12) + (period === 'PM' ? 12 : 0);
  return new Date(fromWallTime(day + (hours * 60 + minute) * 60_000, zone));
}

/** Another list of reminders. The first active one also fills the single-reminder field. */
export function withSchedules(draft: DateDraft, schedules: ReminderSchedule[]): DateDraft {
  return { ...draft, schedules, reminder: schedules.find(isActiveReminderSchedule)?.offset ?? INHERIT_REMINDER };
}

/** Another repeat, with what it offers for the chosen day. */
export function withRecurrence(
  draft: DateDraft,
  recurrence: RecurrencePreset | Inherit,
  value: unknown,
  config: DateConfig,
): DateDraft {
  const day = wallDayOf(
    draft.start ?? toStartDate(value, zoneOfConfig(config, ON_DEVICE)),
    zoneOfConfig(config, ON_DEVICE),
  );
  const details =
    recurrence === INHERIT_RECURRENCE
      ? resolveRecurrenceDetails(null, config)
      : getRecurrenceDefaults(recurrence, day === null ? null : new Date(day));
  return { ...draft, recurrence, details };
}

export function effectivePreset({ recurrence }: DateDraft, config: DateConfig): RecurrencePreset {
  return recurrence === INHERIT_RECURRENCE ? config.recurrence : recurrence;
}

const DAY = /^\d{4}-\d{2}-\d{2}$/;
const DAY_AND_TIME = /^\d{4}-\d{2}-\d{2}(?:[ T]\d{2}:\d{2})?$/i;
const SHORT_TIME = /^([\d-]+[ T]\d{1,2})(?::(\d?))?$/i;

/**
 * The date that a typed text means, as in an imported file; null when it means none. "2026-05-1" may be the start of
 * another day for as long as somebody types, and is that day when they are done.
 */
export function readTypedDate(text: string, config: DateConfig, isDone = false): Date | null {
  if (!isDone && !(config.include_time ? DAY_AND_TIME : DAY).test(text)) return null;
  const entry = withFullYears(text.replace(SHORT_TIME, (_, hour, minute = '') => `${hour}:${minute.padStart(2, '0')}`));
  const zone = zoneOfConfig(config, ON_DEVICE);
  const date = readDate(entry, readDayOrder({ property_config: { ...config } }, [entry]), zone);
  // The editor has no field for the end of a range.
  return date && !date.end ? toStartDate(date, zone) : null;
}
