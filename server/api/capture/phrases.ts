import { MONTH, WEEKDAY } from './namedDays';
import type { TaskRepeat } from './taskReading';

export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;

/** Milliseconds since midnight. An open one lacks its half of the day. */
export interface TimeOfDay {
  at: number;
  isOpen: boolean;
}
export const PARTS_OF_DAY = ['morning', 'afternoon', 'evening', 'night'] as const;
export type PartOfDay = (typeof PARTS_OF_DAY)[number];

/** What a phrase says about a date. Days are the wall times of their midnights. */
export interface Meaning {
  day?: number;
  /** Whether a week later would do as well, when the named time has passed. */
  isWeekday?: boolean;
  /** Of a longer time, such as a week. */
  firstDay?: number;
  lastDay?: number;
  time?: TimeOfDay;
  endTime?: TimeOfDay;
  part?: PartOfDay | undefined;
  repeat?: TaskRepeat;
  /** Milliseconds from now. */
  delay?: number;
  /** Whether it goes from `day` to `lastDay`. */
  isRange?: boolean;
  /** Whether the preview should say which day was understood. */
  isVague?: boolean;
  doubt?: string;
  /** Whether the title needs its words as well, as in "Christmas dinner". */
  isDescription?: boolean;
  /** Several days of which only one can be set, so that all stay in the title. */
  isList?: boolean;
}

/** The named groups of a pattern that took part. */
export type Words = Partial<Record<string, string>>;
/** A pattern, and what the words that it finds mean. Nothing where they turn out to mean something else. */
export type Phrase = readonly [pattern: string, read: (words: Words, today: number) => Meaning | null];

/** Stands where words were taken, so that the positions of the others stay the same. */
export const GAP = '\u{E000}';
/** Stands for the letters of words that look like dates or times and are none. */
export const VERBATIM = '\u{E001}';

export const TOMORROW = '(?:tom+or+ow|tomorro|tmrw?|tmw|tomoz|2mor+ow?|2mrw)';
export const DAY_NAME = `(?:today|tonight|${TOMORROW}|${WEEKDAY})`;
export const PART = `(?:${PARTS_OF_DAY.join('|')})`;
const GOES_ON = [
  'and|or|but|except|unless|at|by|in|on|to|from|for|with|until|till|through|before|after|around|about|that|this|next|every|each|daily|weekly|monthly|yearly|starting|due',
  `noon|midday|midnight|please|then|remind|${PART}s?|${DAY_NAME}s?|${MONTH}`,
].join('|');
/** What a series leaves out cannot be stored; none of its words says when the task is due. */
export const EXCEPTION = '(?:except|excluding|unless|but not|not (?:in|on|at|during)|apart from)\\b[^,.]{0,80}';
/** No other word follows that a number or a date could belong to, as in "at 10 Mill Street" or "on the 3rd floor". */
export const END = `(?=\\s*(?:$|(?![.:/]\\d|%)[^\\w\\s'’${VERBATIM}]|\\d|(?:${GOES_ON})\\b))`;
export const TO = '(?: to | until | till | through | thru | ?[-–] ?)';
