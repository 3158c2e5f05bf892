import { useLayoutEffect, useRef } from 'react';
import { useBeforeUnloadGuard } from './useBeforeUnloadGuard';

/**
 * For a field that saves when it loses the focus: guards its draft, and saves it when the field is unmounted instead or
 * the window may close. Call the result when the field is left.
 */
export function useUnsavedDraft(
  stored: string,
  draft: string,
  save: (text: string) => void,
): (isDiscarded: boolean) => void {
  /** What was stored before the draft was saved with the field still open. */
  const before = useRef<string | null>(null);
  const isUnsaved = draft !== stored;
  useBeforeUnloadGuard(isUnsaved, () => {
    before.current ??= stored;
    save(draft);
  });
  const latest = useRef<(() => void) | null>(null);
  useLayoutEffect(() => {
    latest.current = isUnsaved ? () => save(draft) : null;
  });
  // A layout effect is cleaned up before the page around the field releases its save queue.
  useLayoutEffect(() => () => latest.current?.(), []);

  return (isDiscarded) => {
    const text = isDiscarded ? before.current : isUnsaved ? draft : null;
    before.current = null;
    if (text !== null) save(text);
  };
}
