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

/** Renders again when the window crosses the width of a phone. */
export const useIsPhone = (): boolean => useSyncExternalStore(subscribe, isMobileViewport);
