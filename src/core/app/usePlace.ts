import { useMemo } from 'react';
import { useLocation } from 'react-router';
import { registerAccountCache } from '../accountCaches';

/** Where somebody was in each screen of the browser's history. */
const places = new Map<string, unknown>();
registerAccountCache(() => places.clear());

/**
 * Remembers a part of where somebody is in a screen, such as how far it is scrolled. `before` is what was noted when the same
 * entry of the browser's history was left, so that the way back leads there; a new screen has none.
 */
export function usePlace<Place>(part: string): { before: Place | undefined; note: (place: Place) => void } {
  const { key } = useLocation();
  return useMemo(() => {
    const name = `${key} ${part}`;
    return { before: places.get(name) as Place | undefined, note: (place) => places.set(name, place) };
  }, [key, part]);
}
