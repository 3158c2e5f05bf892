/** Within this distance of an edge the content scrolls, faster the nearer. */
const SCROLL_EDGE = 48;
const FASTEST_SCROLL = 18;
/** It takes this long to get going, or it would run away from whoever means the last thing in sight. */
const START_MS = 1500;

interface EdgeScrollOptions {
  onScroll?: () => void;
  /** Scrolls at the scroller's own left and right edges instead of the window's upper and lower ones. */
  isSideways?: boolean;
  /** Where there is nothing more to reach, the content stands still. */
  isAtEnd?: (isBackwards: boolean) => boolean;
}

/**
 * Scrolls while a pressed pointer is near an edge. A press that began there scrolls only once it moves further out.
 * Returns what ends it.
 */
export function scrollAtEdges(
  scroller: HTMLElement,
  startedAt: number,
  pointerAt: () => number,
  { onScroll, isSideways = false, isAtEnd }: EdgeScrollOptions = {},
): () => void {
  let restedAt = performance.now();
  const scroll = () => {
    const now = performance.now();
    const at = pointerAt();
    const { left, right } = scroller.getBoundingClientRect();
    const [start, end] = isSideways ? [Math.max(left, 0), Math.min(right, window.innerWidth)] : [0, window.innerHeight];
    const isBackwards = at - start < end - at;
    const depth = SCROLL_EDGE - Math.min(at - start, end - at);
    if (depth > 0 && (isBackwards ? at < startedAt : at > startedAt) && !isAtEnd?.(isBackwards)) {
      const part = Math.min(depth / SCROLL_EDGE, 1) * Math.min((now - restedAt) / START_MS, 1);
      const speed = Math.round(part * FASTEST_SCROLL) * (isBackwards ? -1 : 1);
      scroller.scrollBy(isSideways ? speed : 0, isSideways ? 0 : speed);
      if (speed !== 0) onScroll?.();
    } else restedAt = now;
    frame = requestAnimationFrame(scroll);
  };
  let frame = requestAnimationFrame(scroll);
  return () => cancelAnimationFrame(frame);
}
