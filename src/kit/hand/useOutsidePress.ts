import { useEffect, useRef } from 'react';

type Inside = Element | null | { readonly current: Element | null };

/** Calls back for a press outside all the given elements, while enabled. Presses in a menu or dialog opened from inside count as outside: name those too, or disable while they are open. */
export function useOutsidePress(
  inside: Inside | readonly Inside[],
  onOutsidePress: (event: PointerEvent) => void,
  enabled = true,
): void {
  const latest = useRef({ inside, onOutsidePress });
  useEffect(() => {
    latest.current = { inside, onOutsidePress };
  });

  useEffect(() => {
    if (!enabled) return;
    const onPress = (event: PointerEvent) => {
      const path = event.composedPath();
      const elements = [latest.current.inside].flat();
      const isInside = elements.some((entry) => {
        const element = entry && 'current' in entry ? entry.current : entry;
        return element !== null && path.includes(element);
      });
      if (!isInside) latest.current.onOutsidePress(event);
    };
    document.addEventListener('pointerdown', onPress, true);
    return () => document.removeEventListener('pointerdown', onPress, true);
  }, [enabled]);
}
