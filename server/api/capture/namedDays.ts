import { MS_PER_DAY, wallDay } from '../../../src/database/engine/dates/calendar';

/** What a sentence says of a day. All parts that are there must fit; of several weekdays or dates, one. */
export interface NamedDay {
  weekdays?: readonly number[];
  dates?: readonly number[];
  /** The first to fourth such weekday of its month; -1 is the last one, or the last day where no weekday is named. */
  ordinal?: number;
  /** 1 is January. */
  month?: number;
  year?: number;
}

/** February 29 can take 40 years to fall on a certain weekday. */
const LONGEST_SEARCH = 41 * 366 * MS_PER_DAY;

/** The next day that has all the named parts, the first one included; null when no calendar has it. */
export function nextDay(first: number, { weekdays, dates, ordinal, month, year }: NamedDay): number | null {
  // No year has a February 30.
  if (month && dates?.every((date) => date > new Date(wallDay(2024, month + 1, 0)).getUTCDate())) return null;
  let day = year ? wallDay(year, month ?? 1, 1) : first;
  for (const end = day + LONGEST_SEARCH; day < end; day += MS_PER_DAY) {
    const date = new Date(day);
    const [ownYear, ownMonth, ownDate] = [date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate()];
    if (year && ownYear !== year) return null;
    if (month && ownMonth !== month) {
      day = wallDay(ownYear, ownMonth + 1, 1) - MS_PER_DAY;
      continue;
    }
    const period = weekdays ? 7 : 1;
    const isLast = ownDate + period > new Date(wallDay(ownYear, ownMonth + 1, 0)).getUTCDate();
    const hasOrdinal = ordinal === -1 ? isLast : ordinal === undefined || Math.ceil(ownDate / period) === ordinal;
    if (hasOrdinal && weekdays?.includes(date.getUTCDay()) !== false && dates?.includes(ownDate) !== false) return day;
  }
  return null;
}

export const midnightOf = (wallTime: number) => Math.floor(wallTime / MS_PER_DAY) * MS_PER_DAY;
export const startOfMonth = (day: number) =>
  wallDay(new Date(day).getUTCFullYear(), new Date(day).getUTCMonth() + 1, 1);
export const endOfMonth = (day: number) => wallDay(new Date(day).getUTCFullYear(), new Date(day).getUTCMonth() + 2, 0);

/** The same date some months later; the last day of a month that lacks it. */
export function addMonths(day: number, months: number): number {
  const [date, month] = [new Date(day), new Date(day).getUTCMonth() + 1 + months];
  const last = wallDay(date.getUTCFullYear(), month + 1, 0);
  return Math.min(wallDay(date.getUTCFullYear(), month, date.getUTCDate()), last);
}

const DAY_STARTS = ['su', 'mo', 'tu', 'we', 'th', 'fr', 'sa'];
const MONTH_STARTS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
const NUMBERS = 'one two three four five six seven eight nine ten eleven twelve'.split(' ');
const TENS = { fifteen: 15, twenty: 20, thirty: 30, forty: 40, 'forty-five': 45, fifty: 50, ninety: 90 };
const DATE_WORDS =
  'first second third fourth fifth sixth seventh eighth ninth tenth eleventh twelfth thirteenth fourteenth fifteenth sixteenth seventeenth eighteenth nineteenth twentieth'.split(
    ' ',
  );
const LATE_DATE_WORDS = [...DATE_WORDS.slice(0, 9).map((word) => `twenty-${word}`), 'thirtieth', 'thirty-first'];

// Patterns for these words, also as people misspell them. None has groups of its own.
export const FULL_WEEKDAY =
  '(?:sun|mon|tu(?:es|e|s)|we(?:dnes|dens|dnse|dns|nds|ns)|th(?:urs|ur|us|rus)|fri|sat(?:ur|er|u))day';
/** A weekday by any of its names. "Sun", "mon", "wed" and "sat" are ordinary words, too. */
export const WEEKDAY = `(?:${FULL_WEEKDAY}|tues?|weds?|thu(?:rs?)?|fri|sun|mon|sat)`;
export const MONTH =
  '(?:jan(?:uary)?|feb(?:r?uary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sept?(?:ember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?)';
export const NUMBER_WORD = `(?:${NUMBERS.join('|')})`;
export const MINUTE_WORD = `(?:${Object.keys(TENS).reverse().join('|')})`;
export const COUNT = String.raw`(?:\d{1,3}(?:[.,]\d)?|${MINUTE_WORD}|${NUMBER_WORD}|half an?|an?|(?:a )?couple(?: of)?|(?:a )?few)`;
export const DATE_NUMBER = String.raw`(?:0?[1-9]|[12]\d|3[01])`;
export const LATE_DATE_WORD = `(?:${LATE_DATE_WORDS.join('|').replaceAll('-', '[- ]')})`;
/** The end of "twenty first" or "hundred and first" is no date of its own. */
const WHOLE_NUMBER = '(?<!\\b(?:twenty|thirty|hundred|thousand)[ -](?:and )?)';
export const DATE_WITH_ENDING = `(?:${DATE_NUMBER}(?:st|nd|rd|th)|${LATE_DATE_WORD}|${WHOLE_NUMBER}(?:${DATE_WORDS.join('|')}))`;

export const weekdayOf = (name: string): number => DAY_STARTS.indexOf(name.slice(0, 2).toLowerCase());
export const monthOf = (name: string): number => MONTH_STARTS.indexOf(name.slice(0, 3).toLowerCase()) + 1;
export const dateOf = (text: string): number =>
  Number.parseInt(text, 10) || [...DATE_WORDS, ...LATE_DATE_WORDS].indexOf(text.toLowerCase().replace(' ', '-')) + 1;
export const datesIn = (text: string): number[] => (text.match(new RegExp(DATE_WITH_ENDING, 'gi')) ?? []).map(dateOf);

/** A count in digits or words. */
export function readCount(text: string): number {
  const word = text.toLowerCase().replace(',', '.');
  if (/^half/.test(word)) return 0.5;
  if (/couple/.test(word)) return 2;
  if (/few/.test(word)) return 3;
  return Number(word) || new Map(Object.entries(TENS)).get(word) || NUMBERS.indexOf(word) + 1 || 1;
}
