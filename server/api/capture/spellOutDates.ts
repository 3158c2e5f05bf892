import { dayKeyOf, MS_PER_DAY, wallDay } from '../../../src/database/engine/dates/calendar';
import { DAY, SEPARATOR, SEVERAL_DATES } from './taskRepeats';
import { NUMBER_WORDS, writeDigits } from './writeDigits';

const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const ORDINALS = ['first', 'second', 'third', 'fourth'];
const WEEKDAY_OF_MONTH = new RegExp(
  `\\b(?:(?:every|each|on the) |(?=\\w+ \\w+ of (?:the|every|each) month(?:$|[,.]| at\\b)))(${ORDINALS.join('|')}|last) (${WEEKDAYS.join('|')})(?: of (?:the|every|each) month|(?<=\\b(?:every|each) (?:first|last) \\w+))\\b`,
  'i',
);

const EVERY_SECOND = new RegExp(
  `\\b(?:every|each) (?:2nd|second)(?= (?:day|week|month|year|${DAY})\\b(?! of (?:the|every|each) month))`,
  'i',
);

const THREE_OR_MORE_WEEKDAYS = new RegExp(
  `(?<!(?:every|each|other|,|/) ?)\\b(?:on )?(${DAY}(?:${SEPARATOR}${DAY}){2,})\\b`,
  'i',
);

const MONDAY_TO_FRIDAY = 'mon(?:day)?(?: ?[-–] ?| (?:to|through|thru) )fri(?:day)?\\b';
/** Without "every" or a time of day, it can be one event of five days. */
const WORKING_DAYS = new RegExp(`\\b(?:(?:every|each) ${MONDAY_TO_FRIDAY}|${MONDAY_TO_FRIDAY}(?= at \\d))`, 'i');

const WEEKS_FROM = new RegExp(
  `\\b(?:in )?(an?|${NUMBER_WORDS.slice(0, 4).join('|')}|\\d) weeks? from (today|tomorrow|${DAY})\\b`,
  'i',
);

const A_WEEK_AFTER = new RegExp(
  `(?<!\\b(?:once|twice|times) )\\b(?:a week on (${DAY})|(?:on )?(${DAY}) week(?=$|[,.]| at \\d))\\b`,
  'i',
);

const EVERY_DAY_EXCEPT = new RegExp(
  `\\b(?:every|each) day (?:except|but)(?: for| on)? (${DAY}(?:${SEPARATOR}${DAY})*)s?\\b`,
  'i',
);

/** "In the evening on Friday": the parser would take it for this evening. */
const PART_BEFORE_DAY = new RegExp(
  `\\b(?:in the|at) (morning|afternoon|evening|night) (?:on )?(today|tomorrow|${DAY})\\b`,
  'i',
);

/** Before other words, two digits are needed: "Friday the 13th party" has a date, "Friday the 2nd round" has none. */
const WEEKDAY_AND_DATE = new RegExp(
  [
    `(?<!["“]|\\b(?:every|each) )\\b(until |till |to )?(?:(?:on|the|this|next) )?((${DAY}),? (?:the )?([1-9]|[12]\\d|3[01])(?:st|nd|rd|th))`,
    '(?=$|[,.]| at | in the | \\d|(?<= the \\d\\d\\w\\w) (?!(?:of|in|(?:and|or) \\d+|floor|today|tonight|tomorrow)\\b))',
  ].join(''),
  'i',
);

const HOLIDAYS = new Map([
  ["new year's eve", 'December 31'],
  ["new year's day", 'January 1'],
  ['christmas eve', 'December 24'],
  ['christmas day', 'December 25'],
]);
const ON_HOLIDAY = new RegExp(`(?<=\\b(?:on|by|before|until|till) )(?:${[...HOLIDAYS.keys()].join('|')})\\b`, 'i');

/** Without "am", the parser would take it for noon. */
const TWELVE_TONIGHT = /\b(?:tonight (?:at|by) 12(:[0-5]\d)?(?![\d:]| ?[ap]\.?m)|(?:at|by) 12(:[0-5]\d)? tonight)\b/i;

/** "Friday at midnight" ends that day, and does not begin it. */
const END_OF_DAY = new RegExp(
  `\\b(?:(tonight|today|tomorrow|${DAY}) (?:at|by|before) midnight|midnight (?:on )?(tonight|today|tomorrow|${DAY}))\\b`,
  'i',
);

/** "At 8 tomorrow evening", "at 8 in the evening", "at 8 every evening": the parser reads the hour without the evening. */
const HOUR_BEFORE_PART_OF_DAY = new RegExp(
  [
    '(?<=\\b(?:at|by|before|around|until|till|from(?: \\S+ to)?) )',
    "([1-9]|1[01])(:[0-5]\\d)?(?: o'clock| ?([ap])\\.?m\\b\\.?)?",
    `( (?:on |next |this |every |each )?(?:today|tomorrow|${DAY})| every| each)?`,
    '(?: in the)? (morning|afternoon|evening|night|tonight)\\b',
  ].join(''),
  'i',
);

const LAST_DAY_OF_MONTH =
  /\b(?:(?:(?:every|each) month|monthly) on the last day|(?:on the|every|each) last day of (?:every|each) month|(?:every|each) last day of the month)\b/i;

const SEVERAL_DATES_ONCE = new RegExp(
  `(?<!\\b(?:month|monthly) )\\b${SEVERAL_DATES}(?=\\s*(?:$|[,.]|(?:at|by|in the|until)\\b))`,
  'i',
);

/** "Around 5" and "after 5": the parser reads only "at 5". */
const ROUGH_HOUR = new RegExp(
  `\\b(?:at (?:around|about)|around|before|after)(?= ([1-9]|1[0-2])(?::[0-5]\\d)?(?:$|[,.]| (?:on )?(?:today|tonight|tomorrow|${DAY})\\b))`,
  'i',
);

/** "From 11 to 1pm" begins in the morning; the parser would take 11 PM. */
const HOURS_UNTIL_PM = /\bfrom (\d\d?)(?::\d\d)?(?= to (\d\d?)(?::\d\d)? ?p\.?m\b)/i;

/** "From 10 to 2 this afternoon" ends in the afternoon; the parser would begin it at 10 PM. */
const HOURS_UNTIL_AFTERNOON =
  /\bfrom (\d\d?(?::\d\d)?(?: ?am)?)(?: to | until | till | ?[-–] ?)((?:[1-9]|1[0-2])(?::\d\d)?) this afternoon\b/i;

/** Before other words, the parser reads the date only with a comma after it. */
const DATE_IN_EVERY_MONTH = /\b(?:every|each) (\d\d?(?:st|nd|rd|th)) of (?:the|every|each) month\b( (?!at\b))?/i;

const MONTHS = 'January February March April May June July August September October November December'.split(' ');
const WEEKDAY_OF_ONE_MONTH = new RegExp(
  `(?<!\\b(?:every|each) )\\b(?:on )?(?:the )?(${ORDINALS.join('|')}|last) (${WEEKDAYS.join('|')}) (?:(?:of|in) |(?=next))(next month|${MONTHS.join('|')})\\b`,
  'i',
);

const MONTH = `(?:${MONTHS.map((name) => `${name.slice(0, 3)}(?:${name.slice(3)})?`).join('|')})`;
const DATE = '(?:the )?([1-9]|[12]\\d|3[01])(?:st|nd|rd|th)';
/** The parser would read two dates in "Friday the 13th of August". */
const WEEKDAY_BEFORE_DATE = new RegExp(`\\b(?:on )?${DAY},? (?=${DATE} (?:of|in) ${MONTH}\\b)`, 'i');
/** The parser knows "on the 3rd of April", but not "in April". */
const DATE_IN_MONTH = new RegExp(`(?<=\\b(?:on|by|due|before|until|till) )${DATE} in (${MONTH})\\b`, 'i');
/** "In April on the 3rd", but not "in April on the 3rd floor". */
const MONTH_BEFORE_DATE = new RegExp(
  `\\bin (${MONTH})( \\d{4})?,? (on|by|before|until|till) ${DATE}(?=\\s*(?:$|[,.(]|(?:at|to|and(?! (?:the )?\\d)|in the)\\b))`,
  'i',
);

/** Without "in", "May" and "March" are ordinary words. */
const STARTING_MONTH = new RegExp(`(?<=\\bstarting )(?=(?:${MONTHS.join('|')})\\b(?! \\d))`, 'i');

const MINUTE_WORDS = new Map(Object.entries({ five: 5, ten: 10, twenty: 20 }));
/** "At 10 to 5" is no range. */
const MINUTES_TO_OR_PAST = new RegExp(
  `(?<=\\bat )(5|10|20|25|${[...MINUTE_WORDS.keys()].join('|')}) (to|past) ([1-9]|1[0-2])(?![\\d:]| ?[ap]\\.?m\\b)`,
  'i',
);

/** "31.1." as most of Europe writes it; with its last dot it is no number. */
const DOTTED_DAY = /(?<![\d.])(0?[1-9]|[12]\d|3[01])\.(0?[1-9]|1[0-2])\.(?!\d(?!\d{3}\b))/;

/** The next day, today included, that is the first, second ... or last such weekday of its month. */
function nextWeekdayOfMonth(ordinal: string, weekday: string, today: number): number {
  for (let day = today; ; day += MS_PER_DAY) {
    const date = new Date(day);
    const isLast = day + 7 * MS_PER_DAY > wallDay(date.getUTCFullYear(), date.getUTCMonth() + 2, 0);
    const fits = ordinal === 'last' ? isLast : ORDINALS[Math.floor((date.getUTCDate() - 1) / 7)] === ordinal;
    if (fits && WEEKDAYS[date.getUTCDay()] === weekday) return day;
  }
}

/** The next 13th that is a Friday, today included. */
function nextWeekdayWithDate(weekday: string, date: number, today: number): number {
  let day = nextDayNamed(weekday, today - MS_PER_DAY);
  while (new Date(day).getUTCDate() !== date) day += 7 * MS_PER_DAY;
  return day;
}

/** The next day that is named in "the 1st and 15th", today included. */
function nextDateOf(words: string, today: number): number {
  const dates = (words.match(/\d+/g) ?? []).map(Number);
  let day = today;
  while (!dates.includes(new Date(day).getUTCDate())) day += MS_PER_DAY;
  return day;
}

/** "The first Monday of June", in this year or the next. */
function weekdayOfMonth(ordinal: string, weekday: string, monthName: string, today: number): number {
  const date = new Date(today);
  const named = MONTHS.findIndex((name) => name.toLowerCase() === monthName);
  const month = named < 0 ? date.getUTCMonth() + 1 : named;
  const dayIn = (year: number) => nextWeekdayOfMonth(ordinal, weekday, wallDay(year, month + 1, 1));
  const day = dayIn(date.getUTCFullYear());
  return day < today ? dayIn(date.getUTCFullYear() + 1) : day;
}

/** The day that "today", "tomorrow" or a weekday names. A weekday is never today. */
function nextDayNamed(name: string, today: number): number {
  if (/^to/i.test(name)) return today + (/^tom/i.test(name) ? MS_PER_DAY : 0);
  const weekday = WEEKDAYS.findIndex((full) => full.startsWith(name.slice(0, 3).toLowerCase()));
  return today + (((weekday - new Date(today).getUTCDay() + 6) % 7) + 1) * MS_PER_DAY;
}

/** Rewrites everyday phrases that the date parser does not know into ones that it does. */
export function spellOutDates(text: string, today: number, guesses: string[]): string {
  const guess = (spelled: string, explanation: string) => {
    guesses.push(explanation);
    return spelled;
  };
  const isWeekend = [0, 6].includes(new Date(today).getUTCDay());
  return writeDigits(text)
    .replace(ON_HOLIDAY, (name) => HOLIDAYS.get(name.toLowerCase()) ?? name)
    .replace(A_WEEK_AFTER, (_, before, after) => `a week from ${before ?? after}`)
    .replace(/\bin a fortnight\b/i, 'in 2 weeks')
    .replace(WEEKS_FROM, (_, count: string, day: string) => {
      const weeks = Number(count) || NUMBER_WORDS.indexOf(count.toLowerCase()) + 1 || 1;
      return `on ${dayKeyOf(nextDayNamed(day, today) + weeks * 7 * MS_PER_DAY)}`;
    })
    .replace(new RegExp(`\\bnext week,? (?:on )?(${DAY})\\b`, 'i'), '$1 next week')
    .replace(/\bbetween (\d\d?(?::\d\d)?) and (?=\d\d?(?::\d\d)? ?[ap]\.?m\b)/i, 'from $1 to ')
    .replace(/\b(?:the )?day after tomorrow\b/i, `on ${dayKeyOf(today + 2 * MS_PER_DAY)}`)
    .replace(/\b(?:the )?([1-9]|[12]\d|3[01])(?:st|nd|rd|th) of next month\b/i, (_, date: string) => {
      const [year, month] = [new Date(today).getUTCFullYear(), new Date(today).getUTCMonth() + 2];
      return dayKeyOf(Math.min(wallDay(year, month, Number(date)), wallDay(year, month + 1, 0)));
    })
    .replace(DOTTED_DAY, (_, day: string, month: string) => `${MONTHS[Number(month) - 1]} ${Number(day)} `)
    .replace(WEEKDAY_BEFORE_DATE, 'on ')
    .replace(WEEKDAY_AND_DATE, (_, lead = 'on ', words: string, weekday: string, date: string) => {
      const day = new Date(nextWeekdayWithDate(weekday, Number(date), today));
      const spelled = `${lead}${dayKeyOf(day.getTime())}`;
      if (day.getTime() < today + 31 * MS_PER_DAY) return spelled;
      return guess(spelled, `The next "${words}" is in ${MONTHS[day.getUTCMonth()]} ${day.getUTCFullYear()}.`);
    })
    .replace(DATE_IN_MONTH, '$2 $1')
    .replace(MONTH_BEFORE_DATE, '$3 $1 $4$2')
    .replace(TWELVE_TONIGHT, (_, before = '', after = before) =>
      /[1-9]/.test(after) ? `tomorrow at 12${after}am` : 'tonight at midnight',
    )
    .replace(END_OF_DAY, (_, before?: string, after?: string) =>
      guess(`${(before ?? after ?? '').replace(/tonight/i, 'today')} at 11:59pm`, 'Midnight was taken as 11:59 PM.'),
    )
    .replace(/\bthis weekend\b/i, (words) => (isWeekend ? guess('today', `"${words}" was taken as today.`) : words))
    .replace(/\bin (?:(an|one|\d+) hours? and a half|(one|\d+) and a half hours)\b/i, (_, before, after) => {
      return `in ${(Number(before ?? after) || 1) * 60 + 30} minutes`;
    })
    .replace(
      /\bin (\d\d?) ?h ?([0-5]\d)(?: ?m(?:in)?)?\b/i,
      (_, hours, minutes) => `in ${hours * 60 + Number(minutes)} minutes`,
    )
    .replace(ROUGH_HOUR, 'at')
    .replace(/\blater (?=today\b)/i, '')
    .replace(/\b(?:every|each) fortnight\b/i, 'every 2 weeks')
    .replace(DATE_IN_EVERY_MONTH, (_, date, space) => `every month on the ${date}${space ? ', ' : ''}`)
    .replace(LAST_DAY_OF_MONTH, () => {
      const last = wallDay(new Date(today).getUTCFullYear(), new Date(today).getUTCMonth() + 2, 0);
      const date = new Date(last).getUTCDate();
      if (date < 31) guesses.push(`A task cannot repeat on the last day of a month, so it repeats on the ${date}th.`);
      return `every month on ${dayKeyOf(last)}`;
    })
    .replace(SEVERAL_DATES_ONCE, (words) =>
      guess(
        `${words} on ${dayKeyOf(nextDateOf(words, today))}`,
        'Several days were named, so only the next one is set.',
      ),
    )
    .replace(EVERY_DAY_EXCEPT, (_, except: string) => {
      const others = WEEKDAYS.filter((day) => !new RegExp(`\\b${day.slice(0, 3)}`, 'i').test(except));
      return `every ${others.join(', ')}`;
    })
    .replace(PART_BEFORE_DAY, '$2 $1')
    .replace(EVERY_SECOND, 'every other')
    .replace(WORKING_DAYS, (words) =>
      /^e/i.test(words) ? 'every weekday' : guess('every weekday', `"${words}" was taken as every weekday.`),
    )
    .replace(
      /\b([1-4])(?:st|nd|rd|th)(?= \w+day of (?:(?:the|every|each|next) month|[a-z]+)\b)/i,
      (_, digit) => ORDINALS[digit - 1] ?? '',
    )
    .replace(/\bfirst thing(?: in the morning|(?= tomorrow| on | \w+day\b))/i, (words) =>
      guess('at 9am', `"${words}" was taken as 9:00 AM.`),
    )
    .replace(/(?<=[a-z] )(?<!\b(?:from|at|between) )\d\d?-\d\d? ?[ap]m\b/i, 'from $&')
    .replace(THREE_OR_MORE_WEEKDAYS, (_, days: string) =>
      guess(`every ${days}`, 'Several weekdays were named, so the task repeats on them every week.'),
    )
    .replace(WEEKDAY_OF_ONE_MONTH, (_, ...names: string[]) => {
      const [ordinal = '', weekday = '', month = ''] = names.slice(0, 3).map((name) => name.toLowerCase());
      return `on ${dayKeyOf(weekdayOfMonth(ordinal, weekday, month, today))}`;
    })
    .replace(MINUTES_TO_OR_PAST, (_, count: string, word: string, hour: string) => {
      const minutes = MINUTE_WORDS.get(count.toLowerCase()) ?? Number(count);
      return /to/i.test(word)
        ? `${Number(hour) - 1 || 12}:${60 - minutes}`
        : `${hour}:${String(minutes).padStart(2, '0')}`;
    })
    .replace(/\bin (?:a )?quarter of an hour\b/i, 'in 15 minutes')
    .replace(/(?<=\bat )(\d\d?) ?h([0-5]\d)?\b/i, (_, hour: string, minutes = '00') => `${hour}:${minutes}`)
    .replace(/\bhalf past (\d\d?)/i, '$1:30')
    .replace(/\b(?:a )?quarter past (\d\d?)/i, '$1:15')
    .replace(/\b(?:a )?quarter to (\d\d?)(?![\d:]| ?[ap]\.?m\b)/i, (_, hour) => `${Number(hour) - 1 || 12}:45`)
    .replace(HOUR_BEFORE_PART_OF_DAY, (words, hour, minutes = '', half, day = '', part) => {
      // "At 2 tomorrow night" can mean either night.
      if (!half && /night/i.test(part) && Number(hour) < 6) return words;
      const onDay = /^ (?:every|each)$/i.test(day) ? `${day} day` : day || (/tonight/i.test(part) ? ' tonight' : '');
      return `${hour}${minutes}${half ?? (/morning/i.test(part) ? 'a' : 'p')}m${onDay}`;
    })
    .replace(STARTING_MONTH, 'in ')
    .replace(HOURS_UNTIL_AFTERNOON, 'from $1 to $2pm today')
    .replace(HOURS_UNTIL_PM, (words, hour, end) =>
      Number(hour) < 12 && Number(hour) > Number(end) % 12 ? `${words}am` : words,
    )
    .replace(/(?<=\b(?:by|before|due|at) )(?:the )?(?:eod|end of (?:the )?day)\b/i, () =>
      guess('5pm', 'The end of the day was taken as 5:00 PM.'),
    )
    .replace(/(?<=\b(?:by|before|due|at) )(?:the )?(?:eow|end of (?:the |this )?week)\b/i, () =>
      guess('Friday', 'The end of the week was taken as Friday.'),
    )
    .replace(WEEKDAY_OF_MONTH, (_, ordinal: string, weekday: string) =>
      guess(
        `on ${dayKeyOf(nextWeekdayOfMonth(ordinal.toLowerCase(), weekday.toLowerCase(), today))}`,
        `A task cannot repeat on the ${ordinal} ${weekday} of a month, so only the next one is set.`,
      ),
    );
}
