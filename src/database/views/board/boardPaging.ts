import type { CSSProperties } from 'react';
import { getBoardColumnFitCount } from '../../engine/layouts/board';

export interface ScrollMetrics {
  canScrollLeft: boolean;
  canScrollRight: boolean;
  clientWidth: number;
  maxScrollLeft: number;
  scrollLeft: number;
  scrollWidth: number;
}

export interface Swipe {
  startScrollLeft: number;
  /** Positive when the finger moved left. */
  travel: number;
  elapsedMs: number;
}

const COLUMN_MAX_WIDTH = 260;
export const COLUMN_GAP = 12;
const PAGE_TURN_SHARE = 0.18;
/** Pixels per millisecond. */
const PAGE_TURN_SPEED = 0.35;
const UNDECIDED_TRAVEL = 8;
const HORIZONTAL_RATIO = 1.15;

const clamp = (value: number, max: number) => Math.max(0, Math.min(max, value));

/** The values from which the style sheet sizes the columns. */
export function boardGeometry(columnCount: number): CSSProperties & Record<`--board-${string}`, string | number> {
  const count = Math.max(1, columnCount);
  const fitCount = getBoardColumnFitCount(columnCount);
  return {
    '--board-column-count': count,
    '--board-track-width': `${count * COLUMN_MAX_WIDTH + (count - 1) * COLUMN_GAP}px`,
    '--board-column-max-width': `${COLUMN_MAX_WIDTH}px`,
    '--board-column-fit-count': fitCount,
    '--board-column-fit-gap-total': `${(fitCount - 1) * COLUMN_GAP}px`,
    '--board-column-scroll-max-height': 'min(680px, calc(100vh - 260px))',
  };
}

export function getScrollMetrics(wrapper: Pick<Element, 'clientWidth' | 'scrollWidth' | 'scrollLeft'>): ScrollMetrics {
  const { clientWidth } = wrapper;
  const scrollWidth = Math.max(clientWidth, wrapper.scrollWidth);
  const maxScrollLeft = scrollWidth - clientWidth;
  const scrollLeft = clamp(wrapper.scrollLeft, maxScrollLeft);
  const canScrollRight = maxScrollLeft - scrollLeft > 1;
  return { canScrollLeft: scrollLeft > 1, canScrollRight, clientWidth, maxScrollLeft, scrollLeft, scrollWidth };
}

/** The offset of the page `step` pages away from the one nearest to `from`. */
export function pageOffset({ clientWidth, maxScrollLeft }: ScrollMetrics, from: number, step: number): number {
  const width = Math.max(1, clientWidth);
  return clamp((Math.round(from / width) + step) * width, maxScrollLeft);
}

/** Where a paged board settles: a long or a quick swipe turns the page, any other springs back. */
export function getSwipeSnapTarget(metrics: ScrollMetrics, { startScrollLeft, travel, elapsedMs }: Swipe): number {
  const isLong = Math.abs(travel) >= PAGE_TURN_SHARE * Math.max(1, metrics.clientWidth);
  const isQuick = elapsedMs > 0 && Math.abs(travel) / elapsedMs >= PAGE_TURN_SPEED;
  if (isLong || isQuick) return pageOffset(metrics, startScrollLeft, Math.sign(travel));
  return pageOffset(metrics, metrics.scrollLeft, 0);
}

export function swipeDirection(travelX: number, travelY: number): 'undecided' | 'horizontal' | 'vertical' {
  const [x, y] = [Math.abs(travelX), Math.max(1, Math.abs(travelY))];
  if (Math.max(x, y) < UNDECIDED_TRAVEL) return 'undecided';
  return x >= HORIZONTAL_RATIO * y ? 'horizontal' : 'vertical';
}

/** How far a wheel event moves the board sideways; 0 for one that is meant for the page. */
export function sidewaysDelta(
  { deltaX, deltaY, deltaMode }: Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode'>,
  pageWidth: number,
): number {
  if (Math.abs(deltaX) < 0.5 * Math.abs(deltaY)) return 0;
  return deltaX * ([1, 16, Math.max(1, pageWidth)][deltaMode] ?? 1);
}
