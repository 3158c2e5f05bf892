import { useLayoutEffect, useRef } from 'react';
import { useBeforeUnloadGuard } from './useAutosaveQueue';

/** For a field that saves when it loses the focus: guards its draft, and saves it when the field is unmounted instead. */
export function useUnsavedDraft(isUnsaved: boolean, save: () => void): void {
  useBeforeUnloadGuard(isUnsaved);
  const latest = useRef<(() => void) | null>(null);
  useLayoutEffect(() => {
    latest.current = isUnsaved ? save : null;
  });
  // A layout effect is cleaned up before the page around the field releases its save queue.
  useLayoutEffect(() => () => latest.current?.(), []);
}
