import { MS_PER_DAY } from '../../../src/database/engine/dates/calendar';
import type { Moment } from './findMoments';
import { HOUR, MINUTE, type PartOfDay, type TimeOfDay } from './phrases';

/** When a part of the day is taken to begin, and when it is over. */
const PARTS: Record<PartOfDay, [from: number, to: number]> = {
  morning: [9 * HOUR, 12 * HOUR],
  afternoon: [15 * HOUR, 18 * HOUR],
  evening: [18 * HOUR, MS_PER_DAY - MINUTE],
  night: [20 * HOUR, MS_PER_DAY - MINUTE],
};
const MORNING_TASKS = /\b(?:wake|get up|alarm|breakfast)\b/i;
const EVENING_TASKS = /\b(?:dinner|supper|drinks|party|movie|concert|night|reservation|book (?:a )?table)\b/i;

const clockText = (timeOfDay: number) =>
  new Date(timeOfDay).toLocaleTimeString('en-US', { timeZone: 'UTC', timeStyle: 'short' }).replace(/\s/, ' ');

export interface Times {
  at: number;
  end: number | null;
}

/** The likely half of the day: nobody means 5 in the morning by "at 5", nor a morning that is over. */
function isAfternoon(time: number, task: string, sinceMidnight: number | null): boolean {
  const isPast = sinceMidnight !== null && time <= sinceMidnight;
  const isEarly = time < HOUR || (time < 7 * HOUR && !MORNING_TASKS.test(task));
  return isPast || isEarly || EVENING_TASKS.test(task);
}

/** The time as the part of the day tells it; null where both halves of the day are left. */
function settle({ at, isOpen }: TimeOfDay, part: PartOfDay | undefined): number | null {
  if (!isOpen) return at;
  if (part === 'night' && at < 4 * HOUR) return at + MS_PER_DAY;
  return part ? at + (part === 'morning' && at >= HOUR ? 0 : 12 * HOUR) : null;
}

/**
 * The time of day that was said, with the end of a range. `sinceMidnight` is the time now if it is for today. Each guess
 * that was needed is added to `guesses`.
 */
export function readTimes(
  finds: readonly Moment[],
  task: string,
  sinceMidnight: number | null,
  guesses: string[],
): Times | null {
  const part = finds.find(({ part }) => part)?.part;
  const { time, endTime } = finds.find(({ time }) => time) ?? {};
  if (!time) {
    if (!part) return null;
    const [from, to] = PARTS[part];
    const at = sinceMidnight !== null && from <= sinceMidnight && sinceMidnight < to ? to : from;
    guesses.push(`The ${part} was taken as ${clockText(at)}.`);
    return { at, end: null };
  }
  let end = endTime ? settle(endTime, part) : null;
  // "From 11 to 2 this afternoon" begins in the morning.
  const isLate = end !== null && time.at + 12 * HOUR < end;
  let at = end !== null && time.isOpen ? time.at + (isLate ? 12 * HOUR : 0) : settle(time, part);
  if (at === null) {
    at = time.at + (isAfternoon(time.at, task, sinceMidnight) ? 12 * HOUR : 0);
    guesses.push(`No AM or PM was given, so ${clockText(at)} is assumed.`);
  }
  if (endTime) {
    end ??= endTime.at;
    while (end <= at) end += endTime.isOpen ? 12 * HOUR : MS_PER_DAY;
    guesses.push(`It lasts from ${clockText(at)} to ${clockText(end)}.`);
  }
  if (at === MS_PER_DAY) {
    at -= MINUTE;
    guesses.push('Midnight was taken as 11:59 PM.');
  }
  return { at, end };
}

/** The time of a task that has only a day. */
export function assumeTime(sinceMidnight: number | null, guesses: string[]): number {
  const at = [9 * HOUR, 17 * HOUR].find((time) => time > (sinceMidnight ?? 0)) ?? MS_PER_DAY - MINUTE;
  guesses.push(`No time was given, so ${clockText(at)} is assumed.`);
  return at;
}
