import { MS_PER_DAY } from '../../../src/database/engine/dates/calendar';
import { DAY_PHRASES } from './dayPhrases';
import { midnightOf } from './namedDays';
import { GAP, type Meaning, TO } from './phrases';
import { REPEAT_PHRASES } from './repeatPhrases';
import { TIME_PHRASES } from './timePhrases';

/** What neighboring phrases say together, and where they stand. */
export interface Moment extends Meaning {
  from: number;
  to: number;
}

const PHRASES = [...DAY_PHRASES, ...TIME_PHRASES, ...REPEAT_PHRASES].map(([pattern, read]) => ({
  pattern: new RegExp(`(?<![\\w:/.$€£#]|-(?=\\d))(?:${pattern})(?!\\w)`, 'giu'),
  read,
}));

/** Where phrases overlap, the longest says the most. */
export function findPhrases(text: string, wallNow: number): Moment[] {
  const found: Moment[] = [];
  for (const { pattern, read } of PHRASES) {
    for (const match of text.matchAll(pattern)) {
      const meaning = read(match.groups ?? {}, midnightOf(wallNow));
      if (meaning?.delay !== undefined) meaning.day = midnightOf(wallNow + meaning.delay);
      if (meaning) found.push({ ...meaning, from: match.index, to: match.index + match[0].length });
    }
  }
  const isTaken = new Uint8Array(text.length);
  return found
    .sort((a, b) => b.to - b.from - (a.to - a.from))
    .filter(({ from, to }) => {
      const isFree = !isTaken.subarray(from, to).includes(1);
      if (isFree) isTaken.fill(1, from, to);
      return isFree;
    })
    .sort((a, b) => a.from - b.from);
}

/** What may stand between phrases that belong together. */
const JOINT = new RegExp(`^(?:[\\s,@(${GAP}-]|\\b(?:at|on|in|by|of|the|from|around|about|before|after)\\b)*$`, 'iu');
const LONGEST_JOINT = 60;
const WEEK = 7 * MS_PER_DAY;
const RANGE = new RegExp(`^${TO}(?:the )?$`, 'i');

export const hasTime = ({ time, delay }: Meaning) => time !== undefined || delay !== undefined;

const weekdayOf = (day = 0) => new Date(day).getUTCDay();

/** What two neighbors mean together; null when both name a day or a time. */
function join(first: Moment, second: Moment, between: string): Moment | null {
  const both = { ...first, ...second, from: first.from, to: second.to };
  const isOtherDay = first.day !== undefined && second.day !== undefined && first.day !== second.day;
  if (isOtherDay && RANGE.test(between)) {
    const lastDay = second.lastDay ?? Number(second.day);
    const weeks = Math.max(0, Math.ceil((Number(first.day) - lastDay) / WEEK));
    return { ...both, ...first, to: second.to, lastDay: lastDay + weeks * WEEK, isRange: true };
  }
  if (between.length > LONGEST_JOINT || !JOINT.test(between) || (hasTime(first) && hasTime(second))) return null;
  if (!isOtherDay) return both;
  // "The 24th (Tuesday)" is one day.
  const date = [first, second].find(({ isWeekday }) => !isWeekday);
  return date && weekdayOf(first.day) === weekdayOf(second.day)
    ? { ...both, ...date, from: first.from, to: second.to }
    : null;
}

/** Of "move the call from 2pm to 3pm", only the second time is to come. */
const MOVES = /\b(?:move|postpone|push|reschedule)\b/i;

/** The phrases, with neighbors such as "at 8", "tomorrow" and "evening" as one. */
export function joinNeighbors(phrases: readonly Moment[], text: string): Moment[] {
  const isMoved = MOVES.test(text);
  const moments: Moment[] = [];
  for (const { endTime, ...others } of phrases) {
    const phrase = endTime ? { ...others, ...(isMoved ? { time: endTime } : { endTime }) } : others;
    const previous = moments.at(-1);
    const between = text.slice(previous?.to, phrase.from);
    const joined = previous && !(isMoved && RANGE.test(between)) && join(previous, phrase, between);
    if (joined) moments[moments.length - 1] = joined;
    else moments.push(phrase);
  }
  return moments;
}
