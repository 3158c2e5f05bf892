/*
 * Holds the patterns for times of day, each paired with a function that turns the matched words
 * into a meaning: a time, a range with start and end, or a part of the day. Pattern and function
 * are tied together by the names of the groups, such as hour, half or endHour, so a group must be
 * renamed on both sides. Most functions go through timeOf, which checks the numbers and marks a
 * time as open when the words leave morning or afternoon undecided. A function gives null when its
 * words turn out to be no time.
 */
import { MINUTE_WORD, MONTH, NUMBER_WORD, readCount } from './namedDays';
import {
  DAY_NAME,
  END,
  HOUR,
  type Meaning,
  MINUTE,
  PART,
  PARTS_OF_DAY,
  type PartOfDay,
  type Phrase,
  type TimeOfDay,
  TO,
  type Words,
} from './phrases';

/**
 * The alternatives have no group of their own, so each use must put them inside one.
 */
const NUMBER_OR_WORD = `\\d\\d?|${NUMBER_WORD}`;
/**
 * The word boundary after the "m" keeps "5 amazing" from being read as 5 am.
 */
const HALF = '(?: ?(?<half>[ap])\\.?m\\b\\.?)';
const O_CLOCK = " o['’]?clock";
const CLOCK = `(?<hour>\\d\\d?)(?::(?<minute>[0-5]\\d))?`;
/**
 * The end of a range needs its own group names, as it stands in one pattern with CLOCK and HALF.
 */
const END_CLOCK = '(?<endHour>\\d\\d?)(?::(?<endMinute>[0-5]\\d))?';
const END_HALF = '(?: ?(?<endHalf>[ap])\\.?m\\b\\.?)';
const END_OF_DAY = '(?:eod|cob|close of business|(?:the )?end of (?:the )?day)';

/** "At 0800 123 456" and "at 01 42 68 53 00" name phone numbers. */
const NO_PHONE = '(?!0\\d+(?: \\d{2,}){2}|\\d{4} \\d{3,}\\b(?![-/.]))';

function timeOf(hour = '', minute = '0', half?: string): TimeOfDay | null {
  // Digits and number words both arrive here: "7" and "seven" give the same hour. With am or pm
  // the hour may be at most 12, otherwise 24.
  const [hours, minutes] = [hour, minute].map((text) => (/^\d/.test(text) ? Number(text) : readCount(text)));
  if (hours === undefined || minutes === undefined || hours > (half ? 12 : 24)) return null;
  // Open means that both halves of the day are possible. A leading zero or an hour above 12
  // settles it: "5" is open, "05" and "17" are not.
  const isOpen = !half && hours >= 1 && hours <= 12 && !hour.startsWith('0');
  // On the 12-hour clock 12 counts as 0: "12 am" gives 0, "12 pm" 12 and "5 pm" 17. An open 12 is
  // stored as 0 too, so for each open time the afternoon reading lies exactly twelve hours later.
  const at = (half || isOpen ? (hours % 12) + (/p/i.test(half ?? '') ? 12 : 0) : hours) * HOUR + minutes * MINUTE;
  return { at, isOpen };
}

function readTime({ hour, minute, half }: Words): Meaning | null {
  const time = timeOf(hour, minute, half);
  return time && { time };
}

/** Two numbers are times when more than a "to" tells so, unlike those of "chapter 3 to 5". */
function readTimes(words: Words): Meaning | null {
  const { hour, minute, half, lead, endHour, endMinute, endHalf, endName, afterDay, beforeDay } = words;
  const isAnd = / and /i.test(words.to ?? '');
  // "And" is accepted just with "between", and "between" just with "and": "between 3 and 5"
  // passes, "from 3 and 5" does not.
  if (isAnd !== /between/i.test(lead ?? '')) return null;
  // The comparison with undefined is needed because afterDay and beforeDay are empty groups: when
  // they match they hold an empty string, which a plain truth test would miss.
  if (![lead, endMinute, endHalf, endName, afterDay, beforeDay].some((word) => word !== undefined)) return null;
  const time = timeOf(hour, minute, half);
  // Midnight as an end is hour 24, so that it lies after a start on the same day; noon is read as
  // 12 pm. Neither is open.
  const endTime = endName
    ? timeOf(/noon/i.test(endName) ? '12' : '24', '0', /noon/i.test(endName) ? 'p' : undefined)
    : timeOf(endHour, endMinute, endHalf);
  return time && endTime && { time, endTime };
}

/** "Ten to five", "half past 3". */
function readMinutesBy({ minutes = '', side = '', hour, half }: Words): Meaning | null {
  const time = timeOf(hour, '0', half);
  const count = /^half/i.test(minutes) ? 30 : /quarter/i.test(minutes) ? 15 : readCount(minutes);
  if (!time) return null;
  const at = time.at + (/to/i.test(side) ? -count : count) * MINUTE;
  // An open 12 is stored as 0, so "ten to twelve" first gives minus ten minutes, and twelve hours
  // more make it 11:50. "Ten to five" gives 4:50 and stays open, like the hour it was counted
  // from.
  return { time: { ...time, at: at < 0 ? at + 12 * HOUR : at } };
}

/**
 * Makes a reader for words with a fixed hour. The time is never open, and a doubt is attached
 * where the hour is a guess.
 */
const at = (hour: number, doubt?: string) => (): Meaning => ({
  time: { at: hour * HOUR, isOpen: false },
  ...(doubt && { doubt }),
});
const SHORT_PARTS: Record<string, PartOfDay> = { am: 'morning', pm: 'afternoon', eve: 'evening' };
const readPart = ({ part = '' }: Words): Meaning => ({
  part: SHORT_PARTS[part.toLowerCase()] ?? PARTS_OF_DAY.find((name) => name === part.toLowerCase()),
});

/**
 * A bare number is taken as a time only with support from the words around it, such as "at", a day
 * name or "o'clock". That context mostly stands in lookarounds, so it is checked but stays out of
 * the match: in "Friday 5" the match is just "5". In "Friday 5 to 7pm" the empty afterDay group
 * records the day, which gives an open 5:00 as the start and 19:00 as the end.
 */
export const TIME_PHRASES: readonly Phrase[] = [
  [`${CLOCK}${HALF}`, readTime],
  [`(?<hour>\\d\\d?)\\.(?<minute>[0-5]\\d)${HALF}`, readTime],
  [`about ${CLOCK}${HALF}${END}`, readTime],
  // "At 5 call Bo", "Every morning at 7 take the pills"
  [`(?<=^(?:(?:on |every |each )?(?:${DAY_NAME}|${PART}|day)(?: ${PART})?,? )?at )(?<hour>\\d\\d?)`, readTime],
  ['(?<hour>[01]?\\d|2[0-3]):(?<minute>[0-5]\\d)(?!:)h?', readTime],
  // "17.30", "1730", "17h" and "17h30"
  [
    `(?<=\\b(?:at|by|from|until|till|${DAY_NAME}) )${NO_PHONE}(?<hour>[01]?\\d|2[0-3])(?:(?:\\.| ?h|(?<=\\d\\d))(?<minute>[0-5]\\d)| ?h)(?:${HALF}|${END})`,
    readTime,
  ],
  [
    `(?<=\\b(?:at|around|about|before|after|until|till|from|(?:alarm|reminder) for) |@ ?)(?:about |around )?${NO_PHONE}(?<hour>${NUMBER_OR_WORD})(?: (?<minute>${MINUTE_WORD}))?(?:${HALF}|(?:${O_CLOCK}| sharp)?${END})`,
    readTime,
  ],
  // "Cut the price by ten" names no time.
  [
    `(?<=\\bby )(?<!\\b(?:cut|reduce|raise|increase|lower|drop|divide|multiply|win)\\b.{0,40})(?<hour>${NUMBER_OR_WORD})${END}`,
    readTime,
  ],
  [`(?<=\\b${DAY_NAME}(?: ${PART})?,? )(?<hour>[1-9]|1[0-2])${END}`, readTime],
  [`(?<=\\b${DAY_NAME},? )(?<hour>[01]?\\d|2[0-3])\\.(?<minute>[0-5]\\d)${END}`, readTime],
  [`(?<=\\bat \\d\\d?(?::\\d\\d)? (?:and|or) )(?<hour>\\d\\d?)(?=$|[,.]| (?:on|${DAY_NAME})\\b)`, readTime],
  [`(?<hour>${NUMBER_OR_WORD})(?:${O_CLOCK}|${HALF})`, readTime],
  ['noon|midday', at(12)],
  [`(?<=\\b(?:at|by|before|around|${DAY_NAME}) )lunch ?time${END}`, at(12, 'Lunchtime was taken as 12:00 PM.')],
  ['midnight', at(24)],
  [`(?<minutes>half|(?:a )?quarter) (?<side>past|to) (?<hour>${NUMBER_OR_WORD})${HALF}?`, readMinutesBy],
  [
    `(?<=\\bat )(?<minutes>5|10|20|25|five|ten|twenty) (?<side>past|to) (?<hour>${NUMBER_OR_WORD})(?!:)${HALF}?`,
    readMinutesBy,
  ],
  [
    `(?:(?<lead>from|between|(?<=\\bat )) ?|(?<=\\b${DAY_NAME},? )(?<afterDay>)|(?<!\\b(?:chapters?|pages?|parts?|lessons?|levels?|steps?) ))${CLOCK}${HALF}?(?<to>${TO}| and )(?:(?<endName>noon|midnight)|${END_CLOCK}${END_HALF}?)(?:(?= ${DAY_NAME}\\b)(?<beforeDay>)|${END})`,
    readTimes,
  ],
  [
    `(?<=\\b(?:by|before|due|at|${DAY_NAME}) )${END_OF_DAY}${END}|${END_OF_DAY}(?= ${DAY_NAME}\\b)`,
    at(17, 'The end of the day was taken as 5:00 PM.'),
  ],
  [
    `first thing(?: in the morning|(?= (?:on )?${DAY_NAME})|(?<=${DAY_NAME} first thing))`,
    at(9, '"First thing" was taken as 9:00 AM.'),
  ],
  [`this (?<part>${PART})`, (words, today) => ({ ...readPart(words), day: today })],
  [`(?:in the (?:early |late )?|at (?=night))(?<part>${PART})${END}`, readPart],
  [`(?:^in the |(?:early|late|mid)[- ]?(?=\\w+${END}))(?<part>${PART})`, readPart],
  [`(?<=\\b${PART} and )(?<part>${PART})${END}`, readPart],
  [`(?:on )?the (?<part>${PART}) of(?= (?:the )?(?:\\d|${MONTH}|${DAY_NAME}))`, readPart],
  [`(?<=\\b(?:${DAY_NAME}|every|each),? )(?:early |late )?(?<part>${PART})s?`, readPart],
  [`(?<=\\b${DAY_NAME} )(?<part>am|pm|eve)`, readPart],
];
