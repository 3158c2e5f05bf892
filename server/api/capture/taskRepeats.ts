/*
 * Finds in a sentence the words that say how a task repeats, and turns them into a repeat record.
 * The patterns are built from shared pieces, and takeRepeat tries them from the narrow to the
 * general, taking the words of the first that fits. takeLengthInDays takes a length such as "for 2
 * weeks" in the same way, while firstDayTest needs no sentence and works on a finished repeat.
 */
import type { Sentence } from './Sentence';
import type { TaskRepeat } from './taskReading';

/**
 * The index is the weekday number, with Sunday as 0, just as getUTCDay counts.
 */
const DAY_NAMES = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'];
export const DAY = '(?:sun|mon|tues?|wed(?:nes)?|thu(?:rs?)?|fri|sat(?:ur)?)(?:day)?';
const PLURAL_DAY = '(?:sun|mon|tues|wednes|thurs|fri|satur)days';
/** Between the days of a list. */
export const SEPARATOR = '(?:,? and |, ?| & |/| )';
const listOf = (item: string) => `${item}(?:${SEPARATOR}${item})*`;
/**
 * Group 1 is "other", group 2 a list after "every" or "each", group 3 a list of plural days.
 * Without "on", plural days count only before "at" or a digit: "Mondays at 9" repeats, "Mondays"
 * alone does not.
 */
const ON_DAYS = new RegExp(
  `\\b(?:(?:every|each) (other )?(${listOf(`${DAY}s?`)})|(?:on |(?=${listOf(PLURAL_DAY)} (?:at |\\d)))(${listOf(PLURAL_DAY)}))\\b`,
  'i',
);
const COUNTS = ['one', 'two', 'three', 'four', 'five', 'six', 'seven', 'eight', 'nine', 'ten'];
const BY_INTERVAL = new RegExp(
  `\\b(?:every|each) (?:(other|[1-9]\\d{0,2}|${COUNTS.join('|')}) )?(day|week|month|year)s?\\b`,
  'i',
);
const DATE = String.raw`\b(?:[1-9]|[12]\d|3[01])(?:st|nd|rd|th)`;
/**
 * At least two dates must be named; a single "on the 5th" does not match.
 */
export const SEVERAL_DATES = `on the ${DATE}(?:${SEPARATOR}(?:the )?${DATE})+`;
const ON_DATES = new RegExp(
  `\\b(?:(?:(?:every|each) month|monthly) ${SEVERAL_DATES}|${SEVERAL_DATES} (?:of )?(?:every|each|the) month)\\b`,
  'i',
);
const PRESET_OF_UNIT = { day: 'daily', week: 'weekly', month: 'monthly', year: 'yearly' } as const;

/** "Daily" before a noun describes the thing ("the weekly report"), not the task. */
const adverb = (words: string) =>
  new RegExp(`(?<!\\b(?:twice|times) )\\b(?:${words})(?=\\s*$|\\s*[,.]|\\s+(?:at|on|from|starting)\\b)`, 'i');

const PRESETS: ReadonlyArray<[RegExp, TaskRepeat['preset']]> = [
  [/\b(?:(?:every|each) (?:week|work) ?day|on weekdays|(?<!\bthe )weekdays(?= (?:at )?\d))\b/i, 'weekdays'],
  [/\b(?:(?:every|each) weekend|on weekends|(?<!\bthe )weekends(?= (?:at )?\d))\b/i, 'weekends'],
  [/\b(?:every|each) quarter\b/i, 'quarterly'],
  // The part of the day stays in the sentence, where it gives the time.
  [/\b(?:every|each)(?= (?:morning|afternoon|evening|night)\b)/i, 'daily'],
  [adverb('daily'), 'daily'],
  [adverb('bi-?weekly|fortnightly'), 'biweekly'],
  [adverb('weekly'), 'weekly'],
  [adverb('monthly'), 'monthly'],
  [adverb('quarterly'), 'quarterly'],
  [adverb('yearly|annually'), 'yearly'],
];

/** Takes the words that say how a task repeats. */
export function takeRepeat(sentence: Sentence): TaskRepeat | null {
  // The order matters. BY_INTERVAL would also find "every month" in "every month on the 1st and
  // 15th", and "every week" in "every week day", so it must come last.
  const onDays = sentence.take(ON_DAYS);
  if (onDays) {
    const named = (onDays[2] ?? onDays[3] ?? '').toLowerCase();
    // Each name is tested at the start of a word, so short and long forms both match, and the
    // result is in week order without duplicates: "thu and tuesday" gives [2, 4].
    const days = DAY_NAMES.flatMap((name, day) => (new RegExp(`\\b${name}`).test(named) ? day : []));
    return { preset: onDays[1] ? 'biweekly' : 'weekly_on_days', days_of_week: days };
  }
  const onDates = sentence.take(ON_DATES)?.[0].match(/\d+/g);
  if (onDates) return { preset: 'twice_monthly', days_of_month: onDates.map(Number) };
  for (const [pattern, preset] of PRESETS) if (sentence.take(pattern)) return { preset };

  const [, count = '1', unitName] = sentence.take(BY_INTERVAL)?.map((part) => part?.toLowerCase()) ?? [];
  const unit = (['day', 'week', 'month', 'year'] as const).find((name) => name === unitName);
  if (!unit) return null;
  // A word gives NaN, and then its place in COUNTS decides: "three" has index 2, so 3. "Every two
  // weeks" gives 2 and becomes biweekly, while "every other day" becomes custom with interval 2.
  const interval = count === 'other' ? 2 : Number(count) || COUNTS.indexOf(count) + 1;
  if (interval === 1) return { preset: PRESET_OF_UNIT[unit] };
  return interval === 2 && unit === 'week' ? { preset: 'biweekly' } : { preset: 'custom', interval, unit };
}

/** Takes "for 2 weeks" from a repeating task, and gives the number of days. */
export function takeLengthInDays(sentence: Sentence): number | null {
  const pattern = new RegExp(`\\bfor (a|[1-9]\\d{0,2}|${COUNTS.join('|')}) (day|week)s?\\b`, 'i');
  const [, count, unit] = sentence.take(pattern)?.map((part) => part.toLowerCase()) ?? [];
  if (!count) return null;
  // In "for a week", "a" is no number and not in COUNTS (-1 + 1 is 0), so the last fallback gives
  // 1, times 7.
  return (Number(count) || COUNTS.indexOf(count) + 1 || 1) * (unit === 'week' ? 7 : 1);
}

/** Tells the days on which a series may begin; null when any day will do. */
export function firstDayTest(repeat: TaskRepeat | null): ((day: Date) => boolean) | null {
  const dates = repeat?.days_of_month;
  if (dates) return (day) => dates.includes(day.getUTCDate());
  // days_of_week counts with other presets too, so a biweekly repeat on Fridays begins on a
  // Friday. Days are read by their UTC fields, which must therefore hold the user's local date.
  const weekdays = { weekdays: [1, 2, 3, 4, 5], weekends: [0, 6] }[String(repeat?.preset)] ?? repeat?.days_of_week;
  return weekdays ? (day) => weekdays.includes(day.getUTCDay()) : null;
}
