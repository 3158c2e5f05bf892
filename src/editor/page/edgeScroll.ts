/** Within this distance of the window's edge the page scrolls, faster the nearer. */
const SCROLL_EDGE = 80;
const FASTEST_SCROLL = 18;

/**
 * Scrolls while a pressed pointer is near the window's upper or lower edge. A press that began there scrolls only once
 * it moves further out. Returns what ends it.
 */
export function scrollAtEdges(
  scroller: HTMLElement,
  startY: number,
  pointerY: () => number,
  onScroll: () => void,
): () => void {
  const scroll = () => {
    const fromTop = pointerY();
    const fromBottom = window.innerHeight - fromTop;
    const isUp = fromTop < fromBottom;
    const depth = SCROLL_EDGE - Math.min(fromTop, fromBottom);
    if (depth > 0 && (isUp ? fromTop < startY : fromTop > startY)) {
      const speed = Math.ceil((Math.min(depth, SCROLL_EDGE) / SCROLL_EDGE) * FASTEST_SCROLL);
      scroller.scrollBy(0, isUp ? -speed : speed);
      onScroll();
    }
    frame = requestAnimationFrame(scroll);
  };
  let frame = requestAnimationFrame(scroll);
  return () => cancelAnimationFrame(frame);
}
