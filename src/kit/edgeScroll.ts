/** The nearest element around this one that scrolls up and down and that `counts` accepts, or the document. */
export function findScrollParent(element: Element, counts: (parent: HTMLElement) => boolean): HTMLElement {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    const { overflowY } = getComputedStyle(parent);
    if ((overflowY === 'auto' || overflowY === 'scroll') && counts(parent)) return parent;
  }
  return document.documentElement;
}

/** Within this distance of an edge the content scrolls, faster the nearer. */
export const SCROLL_EDGE = 48;
const FASTEST_SCROLL = 18;
/** It takes this long to get going, or it would run away from whoever means the last thing in sight. */
const START_MS = 1500;
const FRAME_MS = 1000 / 60;
/** Slow enough to stop at a single entry. */
export const ENTRY_SCROLL = 10;

interface EdgeScrollOptions {
  onScroll?: () => void;
  /** Scrolls at the scroller's own left and right edges instead of the window's upper and lower ones. */
  isSideways?: boolean;
  /** What lies above hides the content. */
  startsAt?: () => number;
  endsAt?: () => number;
  /** In pixels for each sixtieth of a second. */
  fastest?: number;
  /** Where there is nothing more to reach, the content stands still. */
  isAtEnd?: (isBackwards: boolean) => boolean;
}

/**
 * Scrolls while a pressed pointer is near an edge. A press that began there scrolls only once it moves further out,
 * or has left the edge in between. Returns what ends it.
 */
export function scrollAtEdges(
  scroller: Element,
  startedAt: number,
  pointerAt: () => number,
  {
    onScroll,
    isSideways = false,
    startsAt = () => 0,
    endsAt = () => window.innerHeight,
    fastest = FASTEST_SCROLL,
    isAtEnd,
  }: EdgeScrollOptions = {},
): () => void {
  let last = performance.now();
  /** For how long the pointer has been near an edge. A trembling hand leaves it for moments only. */
  let held = 0;
  /** What is too little to scroll by yet. */
  let rest = 0;
  let isAtStart = true;
  const scroll = () => {
    const now = performance.now();
    const passed = now - last;
    last = now;
    const at = pointerAt();
    const { left, right } = scroller.getBoundingClientRect();
    const [start, end] = isSideways ? [Math.max(left, 0), Math.min(right, window.innerWidth)] : [startsAt(), endsAt()];
    const isBackwards = at - start < end - at;
    const depth = SCROLL_EDGE - Math.min(at - start, end - at);
    if (depth <= 0) isAtStart = false;
    const isFurtherOut = !isAtStart || (isBackwards ? at < startedAt : at > startedAt);
    if (depth > 0 && isFurtherOut && !isAtEnd?.(isBackwards)) {
      held = Math.min(held + passed, START_MS);
      const part = Math.min(depth / SCROLL_EDGE, 1) * (held / START_MS);
      rest += part * fastest * Math.min(passed / FRAME_MS, 4) * (isBackwards ? -1 : 1);
      const step = Math.trunc(rest);
      rest -= step;
      if (step !== 0) {
        scroller.scrollBy(isSideways ? step : 0, isSideways ? 0 : step);
        onScroll?.();
      }
    } else {
      held = Math.max(0, held - 4 * passed);
      rest = 0;
    }
    frame = requestAnimationFrame(scroll);
  };
  let frame = requestAnimationFrame(scroll);
  return () => cancelAnimationFrame(frame);
}

/** Scrolls a list while one of its entries is held at its upper or lower edge. */
export const scrollHeldList = (list: Element, startedAt: number, pointerAt: () => number): (() => void) =>
  scrollAtEdges(list, startedAt, pointerAt, {
    startsAt: () => list.getBoundingClientRect().top,
    endsAt: () => list.getBoundingClientRect().bottom,
    fastest: ENTRY_SCROLL,
  });
