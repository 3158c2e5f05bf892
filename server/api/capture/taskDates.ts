import { dayKeyOf, MS_PER_DAY, toWallTime } from '../../../src/database/engine/dates/calendar';
import type { Zone } from '../../../src/shared/databaseTypes';
import { type Choice, chooseMoments, type Find, inContext, isAboutTheTask, takeChosen } from './chooseMoments';
import { findPhrases, hasTime, joinNeighbors } from './findMoments';
import { addMonths, COUNT, midnightOf, readCount } from './namedDays';
import { HOUR } from './phrases';
import type { Sentence } from './Sentence';
import type { TaskRepeat } from './taskReading';
import { assumeTime, readTimes } from './timesOfDay';

// All times here are wall times, on the user's clock.
const dayText = (day: number) =>
  new Date(day).toLocaleDateString('en-US', { timeZone: 'UTC', weekday: 'long', month: 'long', day: 'numeric' });

/** Tells the days on which a series falls; `named` is one of them. Null when any day will do. */
function seriesTest(repeat: TaskRepeat, named: number | null): ((day: number) => boolean) | null {
  const { preset, unit, days_of_month: dates } = repeat;
  const weekdays = { weekdays: [1, 2, 3, 4, 5], weekends: [0, 6] }[String(preset)] ?? repeat.days_of_week;
  if (dates) return (day) => dates.includes(new Date(day).getUTCDate());
  if (weekdays) return (day) => weekdays.includes(new Date(day).getUTCDay());
  if (named === null || preset === 'daily' || unit === 'day') return null;
  if (preset === 'weekly' || preset === 'biweekly' || unit === 'week')
    return (day) => (day - named) % (7 * MS_PER_DAY) === 0;
  const [date, month] = [new Date(named).getUTCDate(), new Date(named).getUTCMonth()];
  const isYearly = preset === 'yearly' || unit === 'year';
  return (day) => new Date(day).getUTCDate() === date && (!isYearly || new Date(day).getUTCMonth() === month);
}

const LENGTH = new RegExp(`\\bfor (?:the next )?(${COUNT}) (day|week|month|year)s?\\b`, 'i');
/** When a range of days ends that has no time. */
const END_OF_WORK = 17 * HOUR;
const OFTEN = ['daily', 'weekdays', 'weekends', 'weekly', 'weekly_on_days'];

/** The last day of a series that begins on `first`, if the sentence names one. */
function lastDayOf(first: number, { preset }: TaskRepeat, { day, start, end }: Choice, length: string[] | null) {
  if (end) return (/\bthrough (?:the )?$/i.test(end.before) ? end.lastDay : end.firstDay) ?? end.day;
  if (start?.isRange) return start.lastDay;
  const [, count, unit] = length ?? [];
  if (count && unit) {
    const months = { month: 1, year: 12 }[unit.toLowerCase()];
    const days = readCount(count) * (/week/i.test(unit) ? 7 : 1);
    return (months ? addMonths(first, Math.round(readCount(count) * months)) : first + days * MS_PER_DAY) - MS_PER_DAY;
  }
  // "Every day in April"
  return !start && OFTEN.includes(preset) ? day?.lastDay : undefined;
}

/** Says which day was understood where the words leave it open, and the last one of a range. */
function explainDay({ text, day, firstDay, lastDay, time, isRange, isVague }: Find): string | null {
  if (day === undefined) return null;
  if (isRange && lastDay) return `"${text}" was taken as ${dayText(day)} to ${dayText(lastDay)}.`;
  return isVague && !(firstDay && time) ? `"${text}" was taken as ${dayText(day)}.` : null;
}

interface Clock {
  now: number;
  zone: Zone;
}

export interface TaskDates {
  due: number;
  end: number | null;
  repeat: TaskRepeat | null;
  /** What the sentence does not say, as far as it was understood. */
  isDayAssumed: boolean;
  isTimeAssumed: boolean;
}

/** Takes the words that say when a task is due, and gives its wall times. Each guess is added to `guesses`. */
export function takeDates(sentence: Sentence, { now, zone }: Clock, guesses: string[]): TaskDates | null {
  const wallNow = toWallTime(now, zone);
  const today = midnightOf(wallNow);
  const phrases = findPhrases(sentence.text, wallNow);
  const series = phrases.filter(({ repeat }) => repeat);
  for (const { from, to } of series) sentence.takeAt(from, to);
  const length = series.length > 0 ? sentence.take(LENGTH) : null;
  const { text } = sentence;
  const finds = joinNeighbors(
    phrases.filter(({ repeat }) => !repeat),
    text,
  )
    .map((moment) => inContext(moment, text))
    .filter(isAboutTheTask);
  const choice = chooseMoments(finds, series.length > 0);
  takeChosen(sentence, finds, choice, guesses);

  const { time, start } = choice;
  const used = finds.filter((find) => Object.values(choice).includes(find));
  for (const { doubt } of [...series, ...used]) if (doubt) guesses.push(doubt);
  const { repeat = null } =
    series.find(({ repeat }) => repeat?.days_of_week ?? repeat?.days_of_month) ?? series[0] ?? {};
  // "In two hours" counts real hours, also across a clock change.
  if (time?.delay !== undefined) {
    return { due: toWallTime(now + time.delay, zone), end: null, repeat, isDayAssumed: false, isTimeAssumed: false };
  }

  const named = choice.day?.day ?? series.find(({ day }) => day)?.day ?? null;
  for (const find of [choice.day, start]) guesses.push(...[(find && explainDay(find)) ?? []].flat());
  const times = readTimes(used, text, named === today ? wallNow - today : null, guesses);
  if (!times && named === null && !repeat) return null;
  const at = times?.at ?? assumeTime(named === today ? wallNow - today : null, guesses);

  const first = start ?? choice.day;
  let day = first?.firstDay ?? first?.day ?? named ?? today;
  let isDayAssumed = false;
  if (repeat || named === null) {
    const falls = repeat && seriesTest(repeat, named);
    while (day + at <= wallNow || falls?.(day) === false) day += MS_PER_DAY;
    isDayAssumed = !first && !falls;
    const dayName = day === today ? 'today' : 'tomorrow';
    if (isDayAssumed) guesses.push(repeat ? `It starts ${dayName}.` : `No day was given, so ${dayName} is assumed.`);
  } else {
    day = named;
    if (day + at < wallNow) {
      if (choice.day?.isWeekday) day += 7 * MS_PER_DAY;
      guesses.push(
        day > named ? `This time has passed today, so it is due on ${dayText(day)}.` : 'This time has already passed.',
      );
    } else if (day === today && choice.day?.isWeekday) guesses.push(`"${choice.day.text}" was taken as today.`);
  }
  const lastOfRange = !repeat && choice.day?.isRange ? choice.day.lastDay : undefined;
  const end = times?.end ?? (lastOfRange && Math.max(at, END_OF_WORK));
  const lastDay = repeat && lastDayOf(day, repeat, choice, length);
  return {
    due: day + at,
    end: end ? (lastOfRange ?? day) + end : null,
    repeat: repeat && lastDay ? { ...repeat, until: dayKeyOf(lastDay) } : repeat,
    isDayAssumed,
    isTimeAssumed: !time || !hasTime(time),
  };
}
