/*
 * Tells React whether the system prefers dark colors. The subscription reports each change of the
 * media query, and the snapshot asks the query afresh, so no copy of the answer is kept.
 */
import { useSyncExternalStore } from 'react';

const query = () => window.matchMedia('(prefers-color-scheme: dark)');

/**
 * Defined outside the hook so that it stays the same function; a new one at each render would make
 * React subscribe again.
 */
function subscribe(onChange: () => void) {
  const preference = query();
  preference.addEventListener('change', onChange);
  return () => preference.removeEventListener('change', onChange);
}

/** Follows the operating system's preference while it changes. */
export function useSystemPrefersDark(): boolean {
  return useSyncExternalStore(subscribe, () => query().matches);
}
