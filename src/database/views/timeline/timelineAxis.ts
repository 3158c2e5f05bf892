import { type Day, formatDay, partsOfDay } from '../../engine/layouts/days';
import type { TIMELINE_SCALES } from '../../engine/layouts/viewFormats';
import type { DaySpan } from './timelineModel';

export type TimelineScale = (typeof TIMELINE_SCALES)[number];

/** The days that each scale shows at once. */
export const WINDOW_DAYS = { day: 14, week: 56, month: 180 };
/** In pixels. Where a day would get less, the track scrolls sideways. */
const MIN_DAY_WIDTHS = { day: 28, week: 3, month: 0.5 };
/** Room beside the outermost bars, for their titles and for dragging them further. */
const FIT_PADDING = 1.15;

export interface Axis {
  firstDay: Day;
  dayWidth: number;
  width: number;
}

export function rangeOf(spans: readonly DaySpan[]): DaySpan | null {
  const [first] = spans;
  if (!first) return null;
  const range = { start: first.start, end: first.end };
  for (const { start, end } of spans) {
    range.start = Math.min(range.start, start);
    range.end = Math.max(range.end, end);
  }
  return range;
}

export function fittingScale({ start, end }: DaySpan): TimelineScale {
  if (end - start <= 14) return 'day';
  return end - start <= 180 ? 'week' : 'month';
}

/** Around a focus day a scale shows its own window; without one it shrinks if that shows every bar. */
export function buildAxis(range: DaySpan, scale: TimelineScale, focusDay: Day | null, visibleWidth: number): Axis {
  const rangeDays = focusDay === null ? (range.end - range.start + 1) * FIT_PADDING : 0;
  const fitWidth = visibleWidth / Math.max(WINDOW_DAYS[scale], rangeDays);
  const minWidth = MIN_DAY_WIDTHS[scale];
  const dayWidth = fitWidth >= minWidth ? fitWidth : Math.max(minWidth, visibleWidth / WINDOW_DAYS[scale]);
  const margin = Math.ceil(visibleWidth / dayWidth);
  const firstDay = Math.min(range.start, focusDay ?? range.start) - margin;
  const lastDay = Math.max(range.end, focusDay ?? range.end) + margin;
  return { firstDay, dayWidth, width: (lastDay - firstDay + 1) * dayWidth };
}

/** The day at the left edge when a timeline opens: so that all bars show when they fit, else the top one. */
export function openingDay(range: DaySpan, focusDay: Day | null, visibleDays: number, topBar: DaySpan): number {
  if (focusDay !== null) return focusDay + 0.5 - visibleDays / 2;
  const spareDays = visibleDays - (range.end - range.start + 1);
  if (spareDays >= 0) return range.start - spareDays / 4;
  return topBar.start - visibleDays / 10;
}

const MIN_TICK_GAP = 56;

/** Labeled days: single days, Sundays or the firsts of months, thinned out until their labels fit. */
export function buildTicks({ start, end }: DaySpan, scale: TimelineScale, dayWidth: number) {
  const unitDays = { day: 1, week: 7, month: 28 }[scale];
  const every = Math.ceil((MIN_TICK_GAP - (scale === 'day' ? 10 : 0)) / (unitDays * dayWidth));
  const ticks: Array<{ day: Day; label: string }> = [];
  for (let day = start; day <= end; day += 1) {
    const { year, month, date, weekday } = partsOfDay(day);
    const isUnitStart = scale === 'day' || (scale === 'week' ? weekday === 0 : date === 1);
    const unit = scale === 'month' ? year * 12 + month : Math.floor(day / unitDays);
    if (isUnitStart && unit % every === 0)
      ticks.push({ day, label: formatDay(day, scale === 'month' ? 'shortMonth' : 'short') });
  }
  return ticks;
}
