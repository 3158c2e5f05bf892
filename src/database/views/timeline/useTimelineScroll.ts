import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import type { Axis } from './timelineAxis';

/**
 * Keeps the same days in sight when the axis changes under them, and tells which days those are. A new `resetKey`
 * scrolls to `openingDay`.
 */
export function useTimelineScroll(
  scroller: RefObject<HTMLElement | null>,
  { firstDay, dayWidth }: Axis,
  openingDay: number,
  resetKey: string,
) {
  const position = useRef<{ key: string; day: number } | null>(null);
  const [leftDay, setLeftDay] = useState(Math.floor(openingDay));

  const scrollToDay = (day: number) => {
    position.current = { key: resetKey, day };
    scroller.current?.scrollTo({ left: (day - firstDay) * dayWidth });
    setLeftDay(Math.floor(day));
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: an edit changes the opening day, and must not scroll
  useLayoutEffect(() => {
    scrollToDay(position.current?.key === resetKey ? position.current.day : openingDay);
  }, [resetKey, firstDay, dayWidth]);

  const onScroll = () => {
    const day = firstDay + (scroller.current?.scrollLeft ?? 0) / dayWidth;
    position.current = { key: resetKey, day };
    setLeftDay(Math.floor(day));
  };
  return { leftDay, scrollToDay, onScroll };
}
