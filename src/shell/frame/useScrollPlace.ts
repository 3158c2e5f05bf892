import { type RefObject, useLayoutEffect, useRef } from 'react';
import { useLocation } from 'react-router';
import { usePlace } from '../../core/app/usePlace';
import { keepScrollPlace, type ScrollPlace } from '../../kit/scrollPlace';

/** A new screen begins at its top, and the way back leads to where one was. */
export function useScrollPlace(scroller: RefObject<HTMLElement | null>): void {
  const { pathname } = useLocation();
  const { before, note } = usePlace<ScrollPlace>('scroll');
  const latest = useRef(note);
  useLayoutEffect(() => {
    latest.current = note;
  }, [note]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another view of the same screen leaves it where it is
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    element.scrollTo(0, 0);
    return keepScrollPlace(element, before, (place) => latest.current(place));
  }, [pathname]);

  // The same screen at another address, which has not been scrolled there yet.
  useLayoutEffect(() => {
    const { scrollLeft: left = 0, scrollTop: top = 0 } = scroller.current ?? {};
    if (!before) note({ left, top });
  }, [scroller, before, note]);
}
