/*
 * Turns English wording for days into meanings: a due day, sometimes with a first and last day, a
 * delay, or a note on what was assumed. `DAY_PHRASES` pairs the source of a regular expression
 * with a reader, which gets the named groups and today's midnight. `findPhrases` compiles and runs
 * these, drops a match whose reader returns null, and keeps the longest of overlapping ones. Days
 * are numbers of milliseconds read through the UTC methods of `Date`, so the readers can add whole
 * days without the local clock shifting. They share no state and depend on their arguments alone.
 */
import { MS_PER_DAY, wallDay } from '../../../src/database/engine/dates/calendar';
import {
  addMonths,
  COUNT,
  DATE_NUMBER,
  DATE_WITH_ENDING,
  dateOf,
  datesIn,
  endOfMonth,
  FULL_WEEKDAY,
  LATE_DATE_WORD,
  MONTH,
  monthOf,
  type NamedDay,
  nextDay,
  readCount,
  startOfMonth,
  WEEKDAY,
  weekdayOf,
} from './namedDays';
import { DAY_NAME, END, HOUR, type Meaning, MINUTE, PART, type Phrase, TOMORROW, type Words } from './phrases';

/**
 * Looks back at these words without matching them, so they stay in the text before the moment,
 * where `chooseMoments` finds "by", "until" or "starting".
 */
const LEAD = `(?<=\\b(?:on|by|due|before|until|till|through|to|for|from|starting|beginning|this|next|every|each) (?:the )?)`;
/** "Good Friday" is one day of the year. */
const NO_HOLIDAY = '(?<!\\b(?:good|black|cyber|easter) )';
/**
 * Accepts 2000 to 2099, but not when a colon follows. Being optional, it leaves the rest of a date
 * to match without a year.
 */
const YEAR = '(?:,? (?<year>20\\d\\d)\\b(?!:))?';
const SEPARATOR = '(?:,? (?:and|or) |, ?| & )';
const WEEK = 7 * MS_PER_DAY;

/**
 * Passes the null of a search that found nothing on to `findPhrases`, which then ignores the
 * match.
 */
const on = (day: number | null, more?: Meaning): Meaning | null => (day === null ? null : { day, ...more });
/**
 * Weeks begin on Monday. `getUTCDay` counts Sunday as 0, so Sunday goes back (0 + 6) % 7 = 6 days
 * and Monday (1 + 6) % 7 = 0.
 */
const startOfWeek = (day: number) => day - ((new Date(day).getUTCDay() + 6) % 7) * MS_PER_DAY;
/**
 * `Number` would turn a null into 0, a day in 1970, so `name` must be a weekday that `weekdayOf`
 * knows.
 */
const nextWeekday = (name: string, first: number) => Number(nextDay(first, { weekdays: [weekdayOf(name)] }));

/**
 * Whatever is neither a word for today nor a weekday counts as tomorrow, so a pattern must let no
 * other words into the `from` group.
 */
function dayNamed(name: string, today: number): number {
  if (/^(?:now|later|today|tonight)$/i.test(name)) return today;
  return weekdayOf(name) < 0 ? today + MS_PER_DAY : nextWeekday(name, today);
}

/** "Next Friday" is that of the week after this one. */
function readWeekday({ weekday = '', which = '', week = '' }: Words, today: number): Meaning {
  // On a Wednesday, "next Friday" is 9 days off, not 2: the search starts at Monday of the coming
  // week. Joining both groups covers "Friday next week" as well.
  if (/next/i.test(which + week)) return { day: nextWeekday(weekday, startOfWeek(today) + WEEK), isVague: true };
  // "Friday week" is seven days after the coming Friday. `isWeekday` marks a plain weekday, which
  // `join` lets give way to a date on the same weekday, as in "the 24th (Tuesday)".
  return week ? { day: nextWeekday(weekday, today) + WEEK } : { day: nextWeekday(weekday, today), isWeekday: true };
}

/** "Friday the 13th", but only Friday of "Friday the 2nd round", unless that is a 2nd. */
function readWeekdayWithDate({ weekday = '', date = '', ends }: Words, today: number): Meaning | null {
  const day = nextDay(today, { weekdays: [weekdayOf(weekday)], dates: [dateOf(date)] });
  // The empty group `ends` is set only if the phrase ends after the date. Otherwise more words
  // follow, and the date counts only when it falls on the very next such weekday.
  if (ends === undefined && day !== nextWeekday(weekday, today)) return null;
  // A match over 31 days away is unlikely enough to be marked vague. A null becomes 0 in the
  // comparison and still comes out of `on` as null.
  return on(day, { isVague: Number(day) > today + 31 * MS_PER_DAY });
}

function readDate({ weekday, date = '', month = '', year, lastDate }: Words, today: number): Meaning | null {
  // Two digits mean this century, so "27" becomes 2027. Without a year nothing is spread, and the
  // search is not tied to one.
  const fullYear = year && { year: Number(year) + (year.length === 2 ? 2000 : 0) };
  // The month may be digits or a name: `Number` gives NaN for "june", which falls through to
  // `monthOf`.
  const day = nextDay(today, { dates: [dateOf(date)], month: Number(month) || monthOf(month), ...fullYear });
  if (day === null) return null;
  // In a conflict the date wins over the weekday, and the result is marked vague.
  const isOtherWeekday = weekday !== undefined && weekdayOf(weekday) !== new Date(day).getUTCDay();
  // "June 3-5" is due on the 3rd and lasts 5 - 3 = 2 days longer.
  const lastDay = lastDate && { lastDay: day + (Number(lastDate) - dateOf(date)) * MS_PER_DAY, isRange: true };
  return { day, ...lastDay, isVague: isOtherWeekday };
}

const readComingDate = (words: Words, today: number): Meaning | null => {
  // Dotted numbers with a two-digit year also look like versions. "3.10.12" reads as 3 October
  // 2012, which is past and so rejected. A null meaning gives NaN, which fails the comparison,
  // too.
  const meaning = readDate(words, today);
  return Number(meaning?.day) >= today ? meaning : null;
};

/** "5/1" is the first of May to some and the fifth of January to others. */
function readSlashedDate({ first = '', second = '', year }: Words, today: number): Meaning | null {
  // The month comes first unless the first number is too large for one: "5/1" is May 1, but
  // "25/12" is December 25.
  const [month, date] = Number(first) > 12 ? [second, first] : [first, second];
  const meaning = readDate({ month, date, ...(year && { year }) }, today);
  // Only two different numbers up to 12 leave a doubt, so "5/5" and "25/12" are not vague.
  return meaning && { ...meaning, isVague: first !== second && Number(first) <= 12 && Number(second) <= 12 };
}

function readMonth({ month = '', year }: Words, today: number): Meaning | null {
  const first = nextDay(today, { month: monthOf(month), ...(year && { year: Number(year) }) });
  if (first === null) return null;
  // During the month itself the search stops at today, which would make the task due at once, so
  // its last day is used instead. In May, "in June" is due on June 1; on June 10, it is due on
  // June 30.
  return {
    day: first === today ? endOfMonth(first) : first,
    firstDay: first,
    lastDay: endOfMonth(first),
    isVague: true,
  };
}

/** Something for "this week" is due on its last working day, something for "next week" in a week. */
function readPeriod({ which = '', unit = '' }: Words, today: number): Meaning {
  const isWeek = /week/i.test(unit);
  const isYear = /year/i.test(unit);
  if (/next|following/i.test(which)) {
    const day = isWeek ? today + WEEK : addMonths(today, isYear ? 12 : 1);
    const firstOfYear = wallDay(new Date(day).getUTCFullYear(), 1, 1);
    // The due day lies a full week, month or year ahead, while `firstDay` reaches back to where
    // that period begins. On a Wednesday, "next week" is due the Wednesday after, with the Monday
    // before it as first day.
    return { day, firstDay: isWeek ? startOfWeek(day) : isYear ? firstOfYear : startOfMonth(day), isVague: true };
  }
  const lastDay = isWeek ? startOfWeek(today) + 6 * MS_PER_DAY : Number(readEnd({ unit }, today).day);
  const friday = lastDay - 2 * MS_PER_DAY;
  // On Saturday and Sunday the Friday of this week is past, so Sunday is used. Months and years
  // end on their last day, whatever weekday that is.
  return { day: isWeek && friday >= today ? friday : lastDay, firstDay: today, lastDay, isVague: true };
}

function readEnd({ next, unit = '' }: Words, today: number): Meaning {
  if (/month/i.test(unit)) return { day: endOfMonth(next ? addMonths(today, 1) : today) };
  if (/year/i.test(unit)) return { day: wallDay(new Date(today).getUTCFullYear() + (next ? 1 : 0), 12, 31) };
  // "Eow" has no unit and ends up here as well. Unlike `readPeriod`, this looks ahead from today,
  // so on a Saturday it gives the Friday six days later.
  const day = nextWeekday('friday', next ? startOfWeek(today) + WEEK : today);
  return { day, doubt: 'The end of the week was taken as Friday.' };
}

function readWeekend({ which = '' }: Words, today: number): Meaning {
  const saturday = startOfWeek(today) + 5 * MS_PER_DAY;
  // On a Sunday this week's Saturday was yesterday, so the weekend means today.
  return { day: /next/i.test(which) ? saturday + WEEK : Math.max(today, saturday), isVague: true };
}

const ORDINALS = ['first', 'second', 'third', 'fourth'];
const ORDINAL = `(?<ordinal>${ORDINALS.join('|')}|1st|2nd|3rd|4th|last)`;

/** "The first Monday of June", "of next month", "of every month". */
function readWeekdayOfMonth({ ordinal = '', weekday = '', month = 'every' }: Words, today: number): Meaning | null {
  // "2nd" parses to 2, and "second" is at index 1, which makes 2. "Last" is in neither form: NaN,
  // then -1 + 1 = 0, and so -1.
  const number = Number.parseInt(ordinal, 10) || ORDINALS.indexOf(ordinal.toLowerCase()) + 1 || -1;
  const named = { ordinal: number, weekdays: [weekdayOf(weekday)] };
  // The first letters tell the cases apart, as no month name starts with "next", "th" or "e".
  // Searching from the first of next month keeps days left in this one out.
  if (/^next/i.test(month)) return on(nextDay(startOfMonth(addMonths(today, 1)), named));
  // If that weekday has already passed this month, a search from today can't stay within it, hence
  // the vagueness.
  if (/^th/i.test(month)) return on(nextDay(today, named), { isVague: true });
  if (!/^e/i.test(month)) return on(nextDay(today, { ...named, month: monthOf(month) }));
  const doubt = `A task cannot repeat on the ${ordinal} ${weekday} of a month, so only the next one is set.`;
  return on(nextDay(today, named), { doubt });
}

/**
 * Each name is a pattern that gets three phrases at the end of `DAY_PHRASES`. They ask for a word
 * such as "by" before it or a clock time after it, so "buy Christmas cards" names no day. Weekday
 * 4 is Thursday.
 */
const HOLIDAYS: ReadonlyArray<[name: string, day: NamedDay]> = [
  ["(?:new year['’]?s eve|nye)", { month: 12, dates: [31] }],
  ["new year(?:['’]?s)?(?: day)?", { month: 1, dates: [1] }],
  ["valentine['’]?s(?: day)?", { month: 2, dates: [14] }],
  ['halloween', { month: 10, dates: [31] }],
  ['thanksgiving(?: day)?', { month: 11, weekdays: [4], ordinal: 4 }],
  ['(?:christmas|xmas) eve', { month: 12, dates: [24] }],
  ['(?:christmas|xmas)(?: day)?', { month: 12, dates: [25] }],
  ['boxing day', { month: 12, dates: [26] }],
];
/** What takes place on a holiday that it is named after, unlike its cards and presents. */
const OCCASION = '(?:breakfast|brunch|lunch|dinner|drinks|party|walk|service|concert|barbecue|bbq|fireworks)';
/**
 * Stands in lookaheads only, which leaves the time itself to be matched by the time phrases.
 */
const CLOCK_TIME = '(?:at |from )?(?:@? ?\\d|noon)';

/** A count of minutes or hours goes by the clock, one of days by the calendar. */
function readSpan({ lead, count = '', unit = '', half, minutes, from }: Words, today: number): Meaning | null {
  // A bare "3 days" is a length, not a date. It needs "in", "within" or "after" before it, or a
  // day to count from.
  if (!lead && !from) return null;
  const amount = readCount(count) + (half ? 0.5 : 0);
  if (/^h/i.test(unit)) return { delay: amount * HOUR + Number(minutes ?? 0) * MINUTE };
  // The lookahead keeps "months" from being read as minutes. Both checks by the clock must come
  // before the one for months and years, which tests for "m" again.
  if (/^m(?!o)/i.test(unit)) return { delay: amount * MINUTE };
  const start = from ? dayNamed(from, today) : today;
  // Halves are rounded to whole months: a year and a half makes 18, a month and a half makes 2.
  if (/^[my]/i.test(unit)) return { day: addMonths(start, Math.round(amount * (/^y/i.test(unit) ? 12 : 1))) };
  // The unit left over is a fortnight, 14 days. A week and a half is 10.5 days, rounded up to 11.
  return { day: start + Math.round(amount * (/^d/i.test(unit) ? 1 : /^w/i.test(unit) ? 7 : 14)) * MS_PER_DAY };
}

/**
 * Length decides between overlapping matches, and the order here only between equally long ones,
 * as sorting is stable. `findPhrases` adds the word boundaries and the flags. With the `u` flag a
 * needless escape in a pattern throws as soon as the module loads.
 */
export const DAY_PHRASES: readonly Phrase[] = [
  ['(?:later )?today', (_, today) => ({ day: today })],
  ['(?:late |later )?tonight', (_, today) => ({ day: today, part: 'night' })],
  [`(?:early )?${TOMORROW}`, (_, today) => ({ day: today + MS_PER_DAY })],
  [`(?:the )?day after ${TOMORROW}`, (_, today) => ({ day: today + 2 * MS_PER_DAY })],

  [
    `${NO_HOLIDAY}(?:(?:the |this )?(?<which>next|this|coming|following) )?(?<weekday>${FULL_WEEKDAY}|tues?|weds|thu(?:rs?)?|fri)(?<week> next week| week(?=$|[,.]| at \\d))?`,
    readWeekday,
  ],
  // Without a neighbor that makes them days, or a capital at the end, these are ordinary words.
  [
    '(?<!\\b(?:the|my|dr\\.?) )(?<weekday>sun|mon|wed|sat)\\s*$',
    (words, today) => (/^[A-Z]/.test(words.weekday ?? '') ? readWeekday(words, today) : null),
  ],
  [`(?:(?<which>next|this) |${LEAD})(?<weekday>sun|mon|wed|sat)(?<week> next week)?`, readWeekday],
  [
    `(?<weekday>sun|mon|wed|sat)(?=,? (?:at |from |noon|next week|${PART}|@? ?\\d)|(?: (?:and|or|&) |, ?|/| )${WEEKDAY}\\b)(?<week> next week)?`,
    readWeekday,
  ],
  ['(?<=\\d ?[ap]m,? )(?<weekday>sun|mon|wed|sat)', readWeekday],
  [`(?<week>next week),? (?:on )?(?<weekday>${WEEKDAY})`, readWeekday],
  [
    `(?:the )?(?<weekday>${WEEKDAY}) after next`,
    ({ weekday = '' }, today) => ({ day: nextWeekday(weekday, today + MS_PER_DAY) + WEEK, isVague: true }),
  ],
  [`(?:on )?(?<weekday>${WEEKDAY}),? (?:the )?(?<date>${DATE_WITH_ENDING})(?:${END}(?<ends>)|)`, readWeekdayWithDate],

  [
    `(?:(?<weekday>${WEEKDAY}),? )?(?<month>${MONTH})\\.? (?:the )?(?<date>${DATE_NUMBER}|${LATE_DATE_WORD})(?:st|nd|rd|th)?(?:(?: ?[-–] ?| to )(?<lastDate>${DATE_NUMBER})(?:th)?(?!\\w))?(?![\\d:/]|\\.\\d|(?: ?[-–]\\d+)? ?[ap]\\.?m\\b)${YEAR}`,
    readDate,
  ],
  [
    `(?:(?<weekday>${WEEKDAY}),? )?(?:the )?(?<date>${DATE_NUMBER}|${DATE_WITH_ENDING})(?: of)? (?<month>${MONTH})${YEAR}`,
    readDate,
  ],
  [`(?<date>${DATE_NUMBER})[-–](?<lastDate>${DATE_NUMBER}) (?<month>${MONTH})`, readDate],
  [`(?:the )?(?<date>${DATE_WITH_ENDING}) in (?<month>${MONTH})${YEAR}`, readDate],
  [`in (?<month>${MONTH})${YEAR},? (?:on|by|before|until|till) (?:the )?(?<date>${DATE_WITH_ENDING})${END}`, readDate],
  ['(?<year>20\\d\\d)[-/](?<month>\\d\\d?)[-/](?<date>\\d\\d?)', readDate],
  [`(?<date>${DATE_NUMBER})\\.(?<month>0?[1-9]|1[0-2])\\.(?:(?<year>20\\d\\d)|(?!\\d))`, readDate],
  // "Install 3.1.2" names no day, nor does "3.10.12".
  [`(?<date>${DATE_NUMBER})\\.(?<month>0[1-9]|1[0-2])\\.(?<year>\\d\\d)`, readComingDate],
  [
    `(?:${LEAD}|(?<=\\b${WEEKDAY},? )|(?=\\S+ (?:at )?\\d))(?<first>\\d\\d?)/(?<second>\\d\\d?)(?!/)${END}`,
    readSlashedDate,
  ],
  // "Rate it 4/5" names no day.
  [
    '(?!24/7)(?<first>\\d\\d?)/(?<second>\\d\\d?)$',
    (words, today) => (Number(words.first) <= 12 && Number(words.second) <= 12 ? null : readSlashedDate(words, today)),
  ],
  ['(?<first>\\d\\d?)[/-](?<second>\\d\\d?)[/-](?<year>20\\d\\d|\\d\\d)', readSlashedDate],
  [
    `(?:${LEAD}|(?=(?:the )?${DATE_WITH_ENDING} (?:at \\d|\\d|of (?:the|this|every|each) month))|(?=the ${DATE_WITH_ENDING}$))(?:the )?(?<date>${DATE_WITH_ENDING})(?: of (?:the|this) month|(?: of)?${END}(?!${SEPARATOR}(?:the )?${DATE_WITH_ENDING}))`,
    ({ date = '' }, today) => on(nextDay(today, { dates: [dateOf(date)] })),
  ],
  [
    `(?:on )?the (?<dates>${DATE_WITH_ENDING}(?:${SEPARATOR}(?:the )?${DATE_WITH_ENDING}){1,9})${END}(?!${SEPARATOR}(?:the )?${DATE_WITH_ENDING})`,
    ({ dates = '' }, today) =>
      on(nextDay(today, { dates: datesIn(dates) }), {
        isList: true,
        doubt: 'Several days were named, so only the next one is set.',
      }),
  ],
  [
    `(?:the )?(?<date>${DATE_WITH_ENDING}) of next month(?!['’])`,
    ({ date = '' }, today) => {
      const first = startOfMonth(addMonths(today, 1));
      // Not every month has the date. In March, "the 31st of next month" is April 1 plus 30 days,
      // which is May 1, so it is held back to April 30.
      return { day: Math.min(first + (dateOf(date) - 1) * MS_PER_DAY, endOfMonth(first)) };
    },
  ],
  [
    `(?:in (?:early |late )?|(?:this|next) |(?<=\\b(?:by|before|until|till|through|starting|beginning|every|each|(?:every|each|\\w+days) .{0,30}from|${MONTH} to) ))(?<month>${MONTH})${YEAR}${END}`,
    readMonth,
  ],

  [
    `(?:on )?(?:the )?${ORDINAL} (?<weekday>${WEEKDAY}) (?:(?:of|in) )?(?<month>${MONTH}|next month|(?:every|each) month|(?:the|this) month${END})`,
    readWeekdayOfMonth,
  ],
  [
    `(?:every|each) ${ORDINAL} (?<weekday>${WEEKDAY})(?: of (?:the|every|each) month|(?<!(?:second|2nd) \\w+))`,
    readWeekdayOfMonth,
  ],

  [`(?:the )?(?<which>this|next|following) (?<unit>week|month|year)(?!['’])`, readPeriod],
  ['(?:(?:the )?(?<which>this|next|following)|(?<=\\b(?:on|at|over|before) )the) weekend', readWeekend],
  ['after (?:the|this) weekend', (_, today) => ({ day: startOfWeek(today) + WEEK })],
  ['(?:the )?(?:end|last day) of (?:the |this |(?<next>next ))?(?<unit>month|year)', readEnd],
  [
    `(?:the )?(?:end|last day) of (?<month>${MONTH})`,
    ({ month = '' }, today) => ({ day: endOfMonth(Number(nextDay(today, { month: monthOf(month) }))) }),
  ],
  ['(?<=\\b(?:by|before|due|at) )eom', (_, today) => ({ day: endOfMonth(today) })],
  ['(?<=\\b(?:by|before|due|at) )(?:eow|(?:the )?end of (?:the |this |(?<next>next ))?(?<unit>week))', readEnd],
  ...HOLIDAYS.flatMap(([name, day]): Phrase[] => [
    [`(?<=\\b(?:on|by|before|until|till) )${name}${END}|(?<=^on )${name}`, (_, today) => on(nextDay(today, day))],
    [`${name}(?=,? ${CLOCK_TIME})`, (_, today) => on(nextDay(today, day), { isVague: true })],
    [
      `${name}(?= ${OCCASION} ${CLOCK_TIME})`,
      (_, today) => on(nextDay(today, day), { isVague: true, isDescription: true }),
    ],
  ]),

  [
    `(?:(?<lead>in|within|after) (?:about |the next )?)?(?<count>${COUNT}) ?(?<unit>minutes?|mins?|m|hours?|hrs?|h|days?|weeks?|fortnight|months?|years?)(?<half> and a half)?(?:['’]?s? time)?(?:(?: and)? ?(?<minutes>\\d\\d?)(?: ?m(?:in(?:ute)?s?)?)?)?(?: (?:from )?(?<from>now|later|(?<=from )${DAY_NAME}))?(?: or so)?`,
    readSpan,
  ],
  ['(?<lead>in) (?<count>one|an?|\\d)(?<half> and a half) (?<unit>hours)', readSpan],
  ['in (?:a )?quarter of an hour', () => ({ delay: 15 * MINUTE })],
  [
    `(?<!\\b(?:once|twice|times|for|every|each) )(?<count>${COUNT}) (?<unit>weeks?) (?:on )?(?<from>today|${TOMORROW}|(?<=on )${WEEKDAY})`,
    readSpan,
  ],
];
