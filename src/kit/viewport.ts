import { useSyncExternalStore } from 'react';

const MOBILE_WIDTH = 768;
const MOBILE_QUERY = `(max-width: ${MOBILE_WIDTH}px)`;

export function isMobileViewport(): boolean {
  if (typeof window === 'undefined') return false;
  return window.matchMedia?.(MOBILE_QUERY).matches || window.innerWidth <= MOBILE_WIDTH;
}

function subscribe(onChange: () => void): () => void {
  const query = window.matchMedia?.(MOBILE_QUERY);
  query?.addEventListener('change', onChange);
  return () => query?.removeEventListener('change', onChange);
}

/**
 * The part of the window that can be seen: a phone's keyboard covers the rest. Whoever has enlarged the screen moves about in
 * the whole window.
 */
export function visiblePart(): { top: number; width: number; height: number } {
  const { scale = 1, offsetTop = 0, height = window.innerHeight } = window.visualViewport ?? {};
  const isEnlarged = scale > 1;
  return {
    top: isEnlarged ? 0 : offsetTop,
    width: window.innerWidth,
    height: isEnlarged ? window.innerHeight : height,
  };
}

/** Renders again when the window crosses the width of a phone. */
export const useIsPhone = (): boolean => useSyncExternalStore(subscribe, isMobileViewport);
