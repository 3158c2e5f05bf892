import { dayKeyOf, MS_PER_DAY, wallDay } from '../../engine/dates/calendar';
import { MONTHS } from '../../engine/dates/dateNames';

/*
 * Days are numbers here: the instant at which UTC shows the day's midnight. The grid is then the same in every zone, and
 * no change of clocks makes a day shorter.
 */

interface CalendarDay {
  wallDay: number;
  key: string;
  date: number;
  /** Belongs to the month before or after. */
  isOutside: boolean;
}

const monthOf = (day: number) => {
  const date = new Date(day);
  return { year: date.getUTCFullYear(), month: date.getUTCMonth() + 1 };
};

export function firstOfMonth(day: number): number {
  const { year, month } = monthOf(day);
  return wallDay(year, month, 1);
}

/** The same day some months on; the last day of a month that has no such day. */
export function addMonths(day: number, months: number): number {
  const { year, month } = monthOf(day);
  const lastDay = new Date(wallDay(year, month + months + 1, 0)).getUTCDate();
  return wallDay(year, month + months, Math.min(new Date(day).getUTCDate(), lastDay));
}

export function monthTitle(day: number): string {
  const { year, month } = monthOf(day);
  return `${MONTHS[month - 1]} ${year}`;
}

/** The weeks that show a month, each from Sunday to Saturday. */
export function weeksOfMonth(day: number): CalendarDay[][] {
  const first = firstOfMonth(day);
  const next = addMonths(first, 1);
  const weeks: CalendarDay[][] = [];
  for (let week = first - new Date(first).getUTCDay() * MS_PER_DAY; week < next; week += 7 * MS_PER_DAY) {
    weeks.push(
      Array.from({ length: 7 }, (_, index) => {
        const current = week + index * MS_PER_DAY;
        return {
          wallDay: current,
          key: dayKeyOf(current),
          date: new Date(current).getUTCDate(),
          isOutside: current < first || current >= next,
        };
      }),
    );
  }
  return weeks;
}

/** Where a key leads in a calendar; null for keys that lead nowhere. */
export function dayAfterKey(day: number, key: string): number | null {
  const weekday = new Date(day).getUTCDay();
  switch (key) {
    case 'ArrowLeft':
      return day - MS_PER_DAY;
    case 'ArrowRight':
      return day + MS_PER_DAY;
    case 'ArrowUp':
      return day - 7 * MS_PER_DAY;
    case 'ArrowDown':
      return day + 7 * MS_PER_DAY;
    case 'Home':
      return day - weekday * MS_PER_DAY;
    case 'End':
      return day + (6 - weekday) * MS_PER_DAY;
    case 'PageUp':
      return addMonths(day, -1);
    case 'PageDown':
      return addMonths(day, 1);
    default:
      return null;
  }
}
