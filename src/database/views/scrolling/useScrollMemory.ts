import { type RefObject, useLayoutEffect } from 'react';
import { keepScrollPlace } from '../../../kit/scrollPlace';
import { useDatabaseSession } from '../../session/session';

/** Whoever comes back to a view finds a part of it, such as a column of a board, where it was scrolled to. */
export function useScrollMemory(scroller: RefObject<HTMLElement | null>, part: string): void {
  const { scrolled, views } = useDatabaseSession();
  useLayoutEffect(() => {
    const name = `${views.getState().currentViewId} ${part}`;
    if (!scroller.current) return;
    return keepScrollPlace(scroller.current, scrolled.get(name), (place) => scrolled.set(name, place));
  }, [scroller, scrolled, views, part]);
}
