/*
 * Turns the repeat settings of a date and of its property into one normalized recurrence rule, and
 * into the labels and defaults that an editor shows. The resolve functions merge a date's own
 * settings with the property's. A caller hands their results to `buildRecurrenceRule`, and
 * `serializeRecurrenceRule` makes the JSON text. Both go through `normalizeRecurrenceRule`, which
 * bounds the numbers and fills the gaps. Null stands for "does not repeat" throughout the rules,
 * while presets say "none".
 */
import type {
  Inherit,
  JsonRecord,
  OpenText,
  RecurrenceDetails,
  RecurrenceEnd,
  RecurrenceRule,
} from '../../../shared/databaseTypes';
import {
  labelOf,
  RECURRENCE_PRESET_OPTIONS,
  type RecurrenceEndType,
  type RecurrencePreset,
  type RecurrenceUnit,
} from '../../../shared/dateChoices';
import { isOneOf, isRecord } from '../../../shared/objects';
import { WEEKDAYS } from './dateNames';
import {
  atLeastOne,
  DEFAULT_DAYS_OF_MONTH,
  detail,
  INHERIT_RECURRENCE,
  normalizeDateConfig,
  normalizeDateValue,
  normalizeDaysOfMonth,
  normalizeDaysOfWeek,
  RECURRENCE_END_TYPES,
  RECURRENCE_PRESETS,
  RECURRENCE_UNITS,
  toStartDate,
} from './dates';

/** The rule in a record or in the JSON text of one; null when it does not repeat. */
export function normalizeRecurrenceRule(rule: unknown, anchor?: unknown): RecurrenceRule | null {
  const stored = readRule(rule);
  // An unknown preset ends here like "none" does, so a rule that is returned has a known,
  // repeating preset.
  if (!stored || !isOneOf(RECURRENCE_PRESETS, stored.preset) || stored.preset === 'none') return null;
  const unit = stored.unit;
  const endType = detail(stored, 'end_type');
  // Bad details are replaced rather than refused: an interval of 0, -3 or "abc" becomes 1, a
  // negative occurrence count 0, and missing days of the month 1 and 15. The `anchor` argument
  // counts only when the rule holds none; a stored one that cannot be read gives null.
  return {
    version: 1,
    preset: stored.preset,
    interval: atLeastOne(stored.interval, 1),
    unit: isOneOf(RECURRENCE_UNITS, unit) ? unit : 'week',
    days_of_week: normalizeDaysOfWeek(detail(stored, 'days_of_week')),
    days_of_month: normalizeDaysOfMonth(detail(stored, 'days_of_month')),
    end_type: isOneOf(RECURRENCE_END_TYPES, endType) ? endType : 'never',
    end_date: toIsoText(detail(stored, 'end_date')),
    end_count: atLeastOne(detail(stored, 'end_count'), 1),
    occurrence_count: Math.max(0, Number(detail(stored, 'occurrence_count')) || 0),
    anchor_at: toIsoText(detail(stored, 'anchor_at') ?? anchor),
  };
}

function readRule(rule: unknown): JsonRecord | null {
  if (isRecord(rule)) return rule;
  if (typeof rule !== 'string') return null;
  // Broken JSON counts as no rule, so callers need not catch anything.
  try {
    const parsed: unknown = JSON.parse(rule);
    return isRecord(parsed) ? parsed : null;
  } catch {
    return null;
  }
}

/** A bare day is stored as the midnight of UTC, which names that day to readers in every zone. */
function toIsoText(value: unknown): string | null {
  return toStartDate(value, 'UTC')?.toISOString() ?? null;
}

/**
 * The names are the camel-case forms of the stored keys. `detail` falls back to those, which is
 * why the options can be normalized without being mapped first; a renamed field would silently get
 * its default.
 */
export interface RecurrenceRuleOptions {
  preset?: OpenText<RecurrencePreset>;
  interval?: number;
  unit?: RecurrenceUnit;
  daysOfWeek?: number[];
  daysOfMonth?: number[];
  endType?: RecurrenceEndType;
  endDate?: string | Date | null;
  endCount?: number;
  occurrenceCount?: number;
  anchorAt?: string | Date | null;
}

export function buildRecurrenceRule(options: RecurrenceRuleOptions = {}): RecurrenceRule | null {
  return normalizeRecurrenceRule(options);
}

export function serializeRecurrenceRule(rule: unknown): string | null {
  const normalized = normalizeRecurrenceRule(rule);
  // A missing rule stays a real null instead of becoming the text "null".
  return normalized && JSON.stringify(normalized);
}

export function getRecurrenceLabel(preset: string, details: Partial<RecurrenceDetails> = {}): string {
  const daysOfWeek = normalizeDaysOfWeek(details.days_of_week);
  // The empty fallback keeps the usual 1 and 15 from being shown as if they had been chosen;
  // without days, the preset's general label is used.
  const daysOfMonth = normalizeDaysOfMonth(details.days_of_month, []);
  if (preset === 'weekly_on_days') {
    if (daysOfWeek.length === 0) return 'On specific weekdays';
    // Normalizing left only 0 to 6, so each day has a name: [3, 1] reads "Weekly on Mon, Wed".
    return `Weekly on ${daysOfWeek.map((day) => WEEKDAYS[day]).join(', ')}`;
  }
  if (preset === 'twice_monthly' && daysOfMonth.length > 0) {
    return `Twice a month (${daysOfMonth.map(ordinal).join(' & ')})`;
  }
  if (preset === 'custom') {
    const unit = isOneOf(RECURRENCE_UNITS, details.unit) ? details.unit : 'week';
    return `Every ${atLeastOne(details.interval, 1)} ${unit}s`;
  }
  return labelOf(RECURRENCE_PRESET_OPTIONS, preset) ?? 'Does not repeat';
}

function ordinal(day: number): string {
  // 11 to 13 take "th" although they end in 1 to 3: 11th, but 21st.
  const isTeen = day >= 11 && day <= 13;
  const ending = isTeen ? undefined : { 1: 'st', 2: 'nd', 3: 'rd' }[day % 10];
  return `${day}${ending ?? 'th'}`;
}

/** How a date property repeats by default. */
export function getRecurrenceSummary(config: unknown): string {
  const { recurrence, ...defaults } = normalizeDateConfig(config);
  return getRecurrenceLabel(recurrence, {
    days_of_month: defaults.recurrence_days_of_month,
    days_of_week: defaults.recurrence_days_of_week,
    interval: defaults.recurrence_interval,
    unit: defaults.recurrence_unit,
  });
}

/** What the editor offers when a preset is picked. The anchor is the picked calendar day as UTC midnight. */
export function getRecurrenceDefaults(preset: string, anchor?: Date | string | null): RecurrenceDetails {
  // Reading the anchor in UTC and asking for its UTC day below keeps the picked day the same on
  // every device.
  const date = toStartDate(anchor, 'UTC');
  const defaults: RecurrenceDetails = {
    days_of_month: [...DEFAULT_DAYS_OF_MONTH],
    days_of_week: [],
    interval: 1,
    unit: 'week',
  };
  if (preset === 'custom') return { ...defaults, unit: 'day' };
  // Without a readable anchor, the week's day is Monday.
  if (preset === 'weekly_on_days') return { ...defaults, days_of_week: [date ? date.getUTCDay() : 1] };
  if (preset !== 'twice_monthly' || !date) return defaults;
  const day = date.getUTCDate();
  // The second day is two weeks on but at most 28, which every month has: the 4th gives [4, 18],
  // the 20th [20, 28], the 31st [28, 31]. The 28th gives just [28], because duplicates are
  // dropped.
  return { ...defaults, days_of_month: normalizeDaysOfMonth([day, Math.min(day + 14, 28)]) };
}

/** A value's own repeat, or "inherit" when it leaves that to the property. */
export function getDateRecurrenceSetting(value: unknown): RecurrencePreset | Inherit {
  // A value without a start, or with an unknown preset, inherits too.
  return normalizeDateValue(value)?.recurrence ?? INHERIT_RECURRENCE;
}

export function resolveRecurrencePreset(value: unknown, config: unknown): RecurrencePreset {
  const own = getDateRecurrenceSetting(value);
  // An own "none" is a choice and wins over a property that repeats.
  return own === INHERIT_RECURRENCE ? normalizeDateConfig(config).recurrence : own;
}

export function resolveRecurrenceEnd(value: unknown, config: unknown): RecurrenceEnd {
  const own = normalizeDateValue(value);
  const defaults = normalizeDateConfig(config);
  // Each field falls back by itself, also under an inherited repeat: a date with only an end type
  // of its own takes the end date and count of the property.
  return {
    end_type: own?.recurrence_end_type || defaults.recurrence_end_type,
    end_date: own?.recurrence_end_date || defaults.recurrence_end_date,
    end_count: own?.recurrence_end_count || defaults.recurrence_end_count,
  };
}

/** The days and the interval of a repeat. Under an inherited one, a date only holds copies, which may be out of date. */
export function resolveRecurrenceDetails(value: unknown, config: unknown): RecurrenceDetails {
  const own = getDateRecurrenceSetting(value) === INHERIT_RECURRENCE ? null : normalizeDateValue(value);
  const defaults = normalizeDateConfig(config);
  // `??` keeps an own empty list of weekdays, so it is not filled up from the property.
  return {
    days_of_month: own?.recurrence_days_of_month ?? defaults.recurrence_days_of_month,
    days_of_week: own?.recurrence_days_of_week ?? defaults.recurrence_days_of_week,
    interval: own?.recurrence_interval ?? defaults.recurrence_interval,
    unit: own?.recurrence_unit ?? defaults.recurrence_unit,
  };
}
