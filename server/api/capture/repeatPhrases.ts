/*
 * Reads phrases of repetition, such as "every other Tuesday", into a repeat rule. Each row of the
 * table at the end pairs the source of a pattern with a reader, which gets the named groups of the
 * match and returns a meaning. A meaning can also carry a day, and a doubt where the rule is only
 * a guess at what was written or differs from it. Weekdays are numbered from Sunday as 0 to
 * Saturday as 6.
 */
import { RECURRENCE_UNITS } from '../../../src/database/engine/dates/dates';
import {
  COUNT,
  DATE_WITH_ENDING,
  dateOf,
  datesIn,
  endOfMonth,
  FULL_WEEKDAY,
  MONTH,
  readCount,
  WEEKDAY,
  weekdayOf,
} from './namedDays';
import { END, type Meaning, PART, type Phrase, TO, type Words } from './phrases';
import type { TaskRepeat } from './taskReading';

const EVERY = '(?:every|each)';
const SEPARATOR = '(?:,? and |, ?| & |/| )';
/** Longer lists would only take time. */
const listOf = (item: string, least: number) => `${item}(?:${SEPARATOR}(?:the )?${item}){${least - 1},9}`;
/**
 * Two to ten dates: a least of 2 becomes one item and one to nine more.
 */
const DATES = `(?:on )?the (?<dates>${listOf(DATE_WITH_ENDING, 2)})`;

const weekdaysIn = (words = '') => (words.match(new RegExp(`\\b${WEEKDAY}`, 'gi')) ?? []).map(weekdayOf);
/**
 * Repeated days are dropped, and "Friday and Monday" becomes [1, 5]. The default sort compares as
 * text, which is correct here because each day is a single digit.
 */
const onWeekdays = (days: readonly number[]): TaskRepeat => ({
  preset: 'weekly_on_days',
  days_of_week: [...new Set(days)].sort(),
});

function readWeekdays({ days, other }: Words): Meaning {
  const repeat = onWeekdays(weekdaysIn(days));
  if (!other) return { repeat };
  // "Every other Tuesday" stays on [2] and becomes biweekly. With two or more days the weekly rule
  // is kept, and the doubt below says so.
  if (repeat.days_of_week?.length === 1) return { repeat: { ...repeat, preset: 'biweekly' } };
  return { repeat, doubt: 'Only one day can repeat every other week, so the task repeats on these days every week.' };
}

function readWeekdayRange({ every, first = '', last = '' }: Words): Meaning {
  const [from, to] = [weekdayOf(first), weekdayOf(last)];
  // The remainder lets a range run over the end of the week. Friday to Monday has (1 - 5 + 7) % 7
  // + 1 = 4 days: 5, 6, 0, 1.
  const days = Array.from({ length: ((to - from + 7) % 7) + 1 }, (_, index) => (from + index) % 7);
  const repeat: TaskRepeat = from === 1 && to === 5 ? { preset: 'weekdays' } : onWeekdays(days);
  return every ? { repeat } : { repeat, doubt: `"${first} to ${last}" was taken as these days of every week.` };
}

/**
 * The first match wins, so the order matters: "biweekly" and "weekend" both contain "week" and
 * must be tested before it.
 */
const PRESETS: ReadonlyArray<[RegExp, TaskRepeat['preset']]> = [
  [/^bi|fortnight/i, 'biweekly'],
  [/weekend/i, 'weekends'],
  [/da[iy]/i, 'daily'],
  [/week/i, 'weekly'],
  [/month/i, 'monthly'],
  [/quarter/i, 'quarterly'],
  [/year|annual/i, 'yearly'],
];
const readPreset = ({ often = '' }: Words): Meaning => ({
  repeat: { preset: PRESETS.find(([pattern]) => pattern.test(often))?.[1] ?? 'daily' },
});

function readInterval({ count = '', often = '' }: Words): Meaning {
  // "Other" means 2. A count that `dateOf` gives no number for, or zero, goes on to `readCount`.
  const interval = /^(?:other|alternate)$/i.test(count) ? 2 : dateOf(count) || readCount(count);
  // The pattern leaves a plural "s" outside the group, so "Weeks" arrives as "Week" and only its
  // case needs to change.
  const unit = RECURRENCE_UNITS.find((name) => name === often.toLowerCase()) ?? 'day';
  // One unit is a plain preset: "every one week" is weekly, not a custom interval.
  if (interval === 1) return readPreset({ often });
  return { repeat: interval === 2 && unit === 'week' ? { preset: 'biweekly' } : { preset: 'custom', interval, unit } };
}

const onDates = ({ dates = '' }: Words): Meaning => ({
  repeat: {
    preset: 'twice_monthly',
    days_of_month: datesIn(dates),
  },
});

function readLastDay(_: Words, today: number): Meaning {
  const day = endOfMonth(today);
  const date = new Date(day).getUTCDate();
  const doubt = `A task cannot repeat on the last day of a month, so it repeats on the ${date}th.`;
  // In April the day is the 30th and the doubt is added; in a month of 31 days it is left out. The
  // other possible dates, 28 to 30, all take the "th" above.
  return { repeat: { preset: 'monthly' }, day, ...(date < 31 && { doubt }) };
}

const as = (preset: TaskRepeat['preset']) => (): Meaning => ({ repeat: { preset } });

/**
 * The group names must agree with the readers: after a renaming, a reader would quietly fall back
 * to its default. Words in a lookahead are checked but not consumed, so the hour in "mwf 9am" is
 * left for other phrases.
 */
export const REPEAT_PHRASES: readonly Phrase[] = [
  [`(?<every>${EVERY}) (?:day from )?(?<first>${WEEKDAY})${TO}(?<last>${WEEKDAY})`, readWeekdayRange],
  // Without "every" or a time of day, it can be one event of some days, or one that is moved.
  [
    `(?<!\\b(?:move|postpone|push|reschedule)\\b.{0,40})(?<first>${WEEKDAY})${TO}(?<last>${WEEKDAY})(?=,? (?:(?:at|from) )?\\d)`,
    readWeekdayRange,
  ],
  [
    `(?:${EVERY} (?:day|(?<work>week ?day))|daily|(?:on )?(?<works>weekdays)) (?:except|but)(?: for| on)? (?<days>${listOf(`${WEEKDAY}s?`, 1)})`,
    ({ days, work, works }) => {
      // "Every weekday except Friday" starts from Monday to Friday and leaves [1, 2, 3, 4]; "daily
      // except Sunday" starts from all seven days.
      const all = (work ?? works) ? [1, 2, 3, 4, 5] : [0, 1, 2, 3, 4, 5, 6];
      const others = all.filter((day) => !weekdaysIn(days).includes(day));
      // When the exceptions cover every day, nothing is left to repeat on, and the phrase has no
      // meaning.
      return others.length > 0 ? { repeat: onWeekdays(others) } : null;
    },
  ],
  [`${EVERY} (?<other>(?:other|alternate|second|2nd) )?(?<days>${listOf(`${WEEKDAY}s?`, 1)})`, readWeekdays],
  [`(?<other>bi-?weekly|fortnightly)(?: on)? (?<days>${listOf(`${WEEKDAY}s?`, 1)})`, readWeekdays],
  [`^(?:on )?(?<days>${listOf(`${FULL_WEEKDAY}s`, 1)})`, readWeekdays],
  [`(?:on )?(?<days>${listOf(`${FULL_WEEKDAY}s`, 1)})(?! with\\b| from now)${END}`, readWeekdays],
  [`(?<days>${FULL_WEEKDAY})(?= ${PART}s\\b)`, readWeekdays],
  [
    `(?:on )?(?<days>${listOf(WEEKDAY, 3)}|${WEEKDAY}/${WEEKDAY})`,
    (words) => ({
      ...readWeekdays(words),
      doubt: 'Several weekdays were named, so the task repeats on them every week.',
    }),
  ],
  [`(?:${EVERY} month|monthly) ${DATES}`, onDates],
  [`${DATES}(?: of)? (?:every|each|the) month`, onDates],
  [`${EVERY} (?:the )?(?<dates>${listOf(DATE_WITH_ENDING, 2)})${END}(?! ${WEEKDAY})`, onDates],
  [
    `(?:${EVERY} month|monthly) on the last day|(?:(?:on|at|by) )?the (?:last day|end) of ${EVERY} month|${EVERY} last day of (?:the|${EVERY}) month`,
    readLastDay,
  ],
  [
    `${EVERY} day except (?:the |on )?weekends?|${EVERY} (?:week ?day|work ?day|(?:working|business) day)|on weekdays|(?<!\\bthe )weekdays(?= (?:at )?\\d)`,
    as('weekdays'),
  ],
  [
    `(?<=${EVERY} (?:day|${PART}).*)except (?:(?:on|at) )?(?:the )?weekends?`,
    () => ({ repeat: onWeekdays([1, 2, 3, 4, 5]) }),
  ],
  ['m-f(?= (?:at )?\\d)', as('weekdays')],
  ['(?:m/w/f|mwf)(?= (?:at )?\\d)', () => ({ repeat: onWeekdays([1, 3, 5]) })],
  [`on weekends|(?<!\\bthe )weekends(?= (?:at )?\\d)`, as('weekends')],
  // The part of the day and the date are phrases of their own.
  [`${EVERY}(?= ${PART}\\b)|everyday${END}`, as('daily')],
  [`${EVERY}(?= ${DATE_WITH_ENDING}(?: of (?:the|every|each) month|(?! and )${END}))`, as('monthly')],
  [`${EVERY}(?= ${MONTH}\\b)`, as('yearly')],
  // "Daily" before a noun describes the thing ("the weekly report"), not the task.
  [
    `(?<!\\b(?:twice|times) )(?<often>daily|(?:bi-?)?weekly|fortnightly|monthly|quarterly|yearly|annually|once a (?:day|week|month|year))(?=\\s*$|\\s*[,.]|\\s+(?:at|on|from|starting|beginning|until|till|for|\\d))`,
    readPreset,
  ],
  [`${EVERY} (?<often>day|week|weekend|fortnight|month|quarter|year)`, readPreset],
  [`${EVERY} (?<count>other|alternate|${DATE_WITH_ENDING}|${COUNT}) (?<often>day|week|month|year)s?`, readInterval],
];
