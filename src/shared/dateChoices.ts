/** One of the values that a setting can have, as menus show it. */
export interface Choice<Value extends string> {
  value: Value;
  label: string;
}

/**
 * Keeps the order of the table. The element type stays the union of the literals, not plain
 * string.
 */
export const valuesOf = <Value extends string>(options: ReadonlyArray<Choice<Value>>): Value[] =>
  options.map(({ value }) => value);

/**
 * Takes any string, so a value that is not in the table gives undefined and the caller must choose
 * a fallback.
 */
export const labelOf = (options: ReadonlyArray<Choice<string>>, value: string): string | undefined =>
  options.find((option) => option.value === value)?.label;

interface ReminderChoice<Value extends string> extends Choice<Value> {
  /** How long before the event it reminds; never without one. */
  leadMs?: number;
}

/**
 * Lead times are in milliseconds.
 */
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/**
 * A fixed 24 hours, not a calendar day: across a clock change, a day before falls on another local
 * hour.
 */
const DAY = 24 * HOUR;

/** Lets the types of the values follow from a table. */
const choices = <Value extends string>(...all: Choice<Value>[]): ReadonlyArray<Choice<Value>> => all;
/**
 * Value is inferred from the arguments as a union of their literals. Annotating a table with
 * Choice<string> instead would widen the types derived from it to string.
 */
const reminders = <Value extends string>(...all: ReminderChoice<Value>[]): ReadonlyArray<ReminderChoice<Value>> => all;

/**
 * 'none' has no leadMs while 'at_time' has 0, so test for undefined, not for a falsy value. Two
 * days come to 2 * 24 * 60 * 60,000 = 172,800,000.
 */
export const REMINDER_OPTIONS = reminders(
  { value: 'none', label: 'None' },
  { value: 'at_time', label: 'At time of event', leadMs: 0 },
  { value: '5_minutes_before', label: '5 minutes before', leadMs: 5 * MINUTE },
  { value: '10_minutes_before', label: '10 minutes before', leadMs: 10 * MINUTE },
  { value: '15_minutes_before', label: '15 minutes before', leadMs: 15 * MINUTE },
  { value: '30_minutes_before', label: '30 minutes before', leadMs: 30 * MINUTE },
  { value: '1_hour_before', label: '1 hour before', leadMs: HOUR },
  { value: '2_hours_before', label: '2 hours before', leadMs: 2 * HOUR },
  { value: '1_day_before', label: '1 day before', leadMs: DAY },
  { value: '2_days_before', label: '2 days before', leadMs: 2 * DAY },
  { value: '1_week_before', label: '1 week before', leadMs: 7 * DAY },
);
/**
 * Follows the table: a new row widens this type, and removing one makes code that names its value
 * fail to compile.
 */
export type ReminderOffset = (typeof REMINDER_OPTIONS)[number]['value'];

/**
 * 'none' is a choice here, but RecurrenceRule excludes it from its preset.
 */
export const RECURRENCE_PRESET_OPTIONS = choices(
  { value: 'none', label: 'Does not repeat' },
  { value: 'daily', label: 'Daily' },
  { value: 'weekdays', label: 'Every weekday' },
  { value: 'weekends', label: 'Every weekend' },
  { value: 'weekly', label: 'Weekly' },
  { value: 'weekly_on_days', label: 'On specific weekdays (e.g. Tue & Fri)' },
  { value: 'biweekly', label: 'Every 2 weeks' },
  { value: 'monthly', label: 'Monthly' },
  { value: 'twice_monthly', label: 'Twice a month' },
  { value: 'quarterly', label: 'Quarterly' },
  { value: 'yearly', label: 'Yearly' },
  { value: 'custom', label: 'Custom interval' },
);
export type RecurrencePreset = (typeof RECURRENCE_PRESET_OPTIONS)[number]['value'];

export const RECURRENCE_UNIT_OPTIONS = choices(
  { value: 'day', label: 'Days' },
  { value: 'week', label: 'Weeks' },
  { value: 'month', label: 'Months' },
  { value: 'year', label: 'Years' },
);
export type RecurrenceUnit = (typeof RECURRENCE_UNIT_OPTIONS)[number]['value'];

export const RECURRENCE_END_OPTIONS = choices(
  { value: 'never', label: 'Never' },
  { value: 'on_date', label: 'On date' },
  { value: 'after_count', label: 'After number of times' },
);
export type RecurrenceEndType = (typeof RECURRENCE_END_OPTIONS)[number]['value'];
