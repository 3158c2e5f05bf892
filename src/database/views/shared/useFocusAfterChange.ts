import { useEffect, useEffectEvent, useRef } from 'react';

/**
 * For an action that removes the focused element. Call the returned function with the action: once `state` has
 * changed, the target takes the focus, unless something else holds it by then.
 */
export function useFocusAfterChange(state: unknown, findTarget: () => HTMLElement | null | undefined): () => void {
  const isExpected = useRef(false);
  const takeFocus = useEffectEvent(() => {
    if (!isExpected.current) return;
    isExpected.current = false;
    if (document.activeElement === document.body) findTarget()?.focus({ preventScroll: true });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the change of the state is the signal
  useEffect(() => takeFocus(), [state]);
  return () => {
    isExpected.current = true;
  };
}
