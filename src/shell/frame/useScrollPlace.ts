import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import { useLocation } from 'react-router';
import { usePlace } from '../../core/app/usePlace';

/** What somebody does who has arrived. */
const DOINGS = ['wheel', 'touchstart', 'pointerdown', 'keydown'];

/** A new screen begins at its top. The way back leads to where one was, as soon as the content reaches that far. */
export function useScrollPlace(scroller: RefObject<HTMLElement | null>): void {
  const { pathname } = useLocation();
  const { before = 0, note } = usePlace<number>('scroll');
  /** Where the screen is to stand, until somebody does something: what arrives above would push the place away. */
  const wanted = useRef(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another view of the same screen leaves it where it is
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    wanted.current = before;
    element.scrollTo(0, before);
    if (before === 0) return;
    const arrived = new AbortController();
    const { signal } = arrived;
    const sizes = new ResizeObserver(() => element.scrollTo(0, before));
    const watch = () => {
      sizes.disconnect();
      for (const child of element.children) sizes.observe(child);
    };
    const screens = new MutationObserver(watch);
    screens.observe(element, { childList: true });
    watch();
    const end = () => {
      wanted.current = 0;
      sizes.disconnect();
      screens.disconnect();
      arrived.abort();
    };
    for (const type of DOINGS) window.addEventListener(type, end, { capture: true, passive: true, signal });
    return end;
  }, [pathname]);

  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const remember = () => note(wanted.current || element.scrollTop);
    remember();
    element.addEventListener('scroll', remember, { passive: true });
    return () => element.removeEventListener('scroll', remember);
  }, [scroller, note]);
}
