export interface ScrollPlace {
  left: number;
  top: number;
}

/** What somebody does who has arrived. */
const DOINGS = ['wheel', 'touchstart', 'pointerdown', 'keydown'];

/**
 * Scrolls to where somebody was before, again and again while the content arrives and until they do something. From then on
 * it notes where they are. Returns what ends it.
 */
export function keepScrollPlace(
  scroller: HTMLElement,
  before: ScrollPlace | undefined,
  note: (place: ScrollPlace) => void,
): () => void {
  let wanted = before;
  const listening = new AbortController();
  const { signal } = listening;
  const scrollBack = () => wanted && scroller.scrollTo(wanted.left, wanted.top);
  const sizes = new ResizeObserver(scrollBack);
  const watchSizes = () => {
    sizes.disconnect();
    for (const child of scroller.children) sizes.observe(child);
  };
  const content = new MutationObserver(watchSizes);
  const arrive = () => {
    wanted = undefined;
    sizes.disconnect();
    content.disconnect();
  };
  if (wanted) {
    scrollBack();
    watchSizes();
    content.observe(scroller, { childList: true });
    for (const type of DOINGS) window.addEventListener(type, arrive, { capture: true, passive: true, signal });
  }
  const remember = () => note(wanted ?? { left: scroller.scrollLeft, top: scroller.scrollTop });
  scroller.addEventListener('scroll', remember, { passive: true, signal });
  return () => {
    arrive();
    listening.abort();
  };
}
