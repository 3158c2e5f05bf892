import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import { ENTRY_SCROLL, SCROLL_EDGE, scrollAtEdges } from '../../../kit/edgeScroll';
import type { Point } from '../dragging/DragArea';
import { scrollParentOf } from './scrollParentOf';

const canScroll = ({ scrollTop, scrollHeight, clientHeight }: HTMLElement, isBackwards: boolean) =>
  isBackwards ? scrollTop > 0 : scrollTop + clientHeight < scrollHeight - 1;

interface HeldScrollingOptions {
  area: RefObject<HTMLElement | null>;
  pointer: RefObject<Point | null>;
  /** Where the drag began. */
  origin: () => Point | undefined;
  /** What scrolls to the sides while something is held at its left or right edge. */
  sideways?: RefObject<HTMLElement | null>;
}

/** Scrolls what lies under a held item while that is near an edge of it. */
export function useHeldScrolling({ area, pointer, origin, sideways }: HeldScrollingOptions) {
  const upright = useRef<{ scroller: HTMLElement; end: () => void } | null>(null);
  const endSideways = useRef<(() => void) | null>(null);

  /** Up and down at the edges of what can be seen of an element inside the page. */
  const scrollUpright = (scroller: HTMLElement, page: HTMLElement) => {
    if (scroller === upright.current?.scroller) return;
    upright.current?.end();
    const box = () => scroller.getBoundingClientRect();
    const startedAt = origin()?.y ?? 0;
    const end = scrollAtEdges(scroller, startedAt, () => pointer.current?.y ?? startedAt, {
      startsAt: () => Math.max(box().top, page.getBoundingClientRect().top, 0),
      endsAt: () => Math.min(box().bottom, window.innerHeight),
      fastest: ENTRY_SCROLL,
    });
    upright.current = { scroller, end };
  };

  const scrollToSides = () => {
    const frame = sideways?.current;
    if (!frame || endSideways.current) return;
    const heldAt = () => {
      const { left, right, top, bottom } = frame.getBoundingClientRect();
      const { x, y } = pointer.current ?? { x: 0, y: -1 };
      const isNear = left - x < SCROLL_EDGE && Math.max(top - y, y - bottom) < SCROLL_EDGE;
      // Over the sidebar, or far above or below, nothing scrolls: the middle is near no edge.
      return isNear ? x : (left + right) / 2;
    };
    endSideways.current = scrollAtEdges(frame, origin()?.x ?? 0, heldAt, { isSideways: true, fastest: ENTRY_SCROLL });
  };

  const end = () => {
    upright.current?.end();
    upright.current = null;
    endSideways.current?.();
    endSideways.current = null;
  };
  const onLeave = useEffectEvent(end);
  useEffect(() => onLeave, []);

  return {
    /** The pointer has moved; `scroller` is what scrolls by itself there, if anything. At its end, the page scrolls. */
    follow(scroller: HTMLElement | null) {
      if (!area.current || !pointer.current) return;
      const { top = 0, height = 0 } = scroller?.getBoundingClientRect() ?? {};
      const page = scrollParentOf(area.current);
      const isInner = scroller && canScroll(scroller, pointer.current.y < top + height / 2);
      scrollUpright(isInner ? scroller : page, page);
      scrollToSides();
    },
    end,
  };
}
