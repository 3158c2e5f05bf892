import { type Day, type DaySpan, formatDay, partsOfDay } from '../../engine/layouts/days';
import type { TIMELINE_SCALES } from '../../engine/layouts/viewFormats';

export type TimelineScale = (typeof TIMELINE_SCALES)[number];

/** The days that each scale shows around a focus date. */
export const WINDOW_DAYS = { day: 14, week: 56, month: 180 };
/** In percent of the track. */
export const MIN_BAR_WIDTHS = { day: 6, week: 10, month: 16 };
const MIN_BASELINE_WIDTH = 0.75;
const TICK_COUNTS = { day: 7, week: 6, month: 4 };

/** What the track spans. It is never shorter than a day. */
export interface TimelineRange {
  start: number;
  days: number;
}

/** A window around the focus day; without one, from the earliest start to the latest end. Null without bars. */
export function buildRange(
  spans: readonly DaySpan[],
  scale: TimelineScale,
  focusDay: Day | null,
): TimelineRange | null {
  if (spans.length === 0) return null;
  if (focusDay !== null) return { start: focusDay - WINDOW_DAYS[scale] / 2, days: WINDOW_DAYS[scale] };
  const start = spans.reduce((earliest, span) => Math.min(earliest, span.start), Number.POSITIVE_INFINITY);
  const end = spans.reduce((latest, span) => Math.max(latest, span.end), start + 1);
  return { start, days: end - start };
}

export function fittingScale({ days }: TimelineRange): TimelineScale {
  if (days <= WINDOW_DAYS.day) return 'day';
  return days <= WINDOW_DAYS.month ? 'week' : 'month';
}

export const percentOf = (time: number, { start, days }: TimelineRange): number => ((time - start) / days) * 100;

export const dayAtPercent = (percent: number, { start, days }: TimelineRange): Day =>
  Math.floor(start + (days * percent) / 100);

/** Where a bar or a baseline lies, in percent of the track. */
export function placeSpan({ start, end }: DaySpan, range: TimelineRange, minWidth = MIN_BASELINE_WIDTH) {
  return { left: percentOf(start, range), width: Math.max(minWidth, ((end - start) / range.days) * 100) };
}

/** In percent of the track: what the label of a mark needs before the next one. */
const MIN_TICK_DISTANCE = 10;

/** Dates spread over the track, each marked where its day or month begins. */
export function buildTicks(range: TimelineRange, scale: TimelineScale) {
  const count = TICK_COUNTS[scale];
  const ticks = Array.from({ length: count }, (_, index) => {
    const day = dayAtPercent((index * 100) / (count - 1), range);
    const begin = scale === 'month' ? day + 1 - partsOfDay(day).date : day;
    return {
      left: Math.max(0, percentOf(begin, range)),
      label: formatDay(day, scale === 'month' ? 'shortMonth' : 'short'),
    };
  }).filter(({ label }, index, all) => label !== all[index - 1]?.label);
  // The first day or month may have begun before the track, and the next one soon after.
  return ticks[1] && ticks[1].left < MIN_TICK_DISTANCE ? ticks.slice(1) : ticks;
}
