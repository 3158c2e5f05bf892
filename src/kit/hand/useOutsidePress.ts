import { type PointerEvent as ReactPointerEvent, useEffect, useRef } from 'react';
import { type Anchor, anchorElement } from '../useAnchoredPlacement';
import { endClosingPress } from './secondPress';

interface OutsidePressOptions {
  isOpen?: boolean;
  /** What opened it: a press there is left to it. */
  opener?: Anchor;
}

/**
 * Calls back for a press beside what is open, to close it; false says that it stays open. Spread the result on each of its
 * surfaces. Menus, popovers and dialogs that are rendered among their children count as inside.
 */
export function useOutsidePress(
  onOutsidePress: ((event: PointerEvent) => unknown) | undefined,
  { isOpen = onOutsidePress !== undefined, opener = null }: OutsidePressOptions = {},
) {
  const latest = useRef({ onOutsidePress, opener });
  useEffect(() => {
    latest.current = { onOutsidePress, opener };
  });

  // React passes a press in a nested portal through the surface, which the document's own tree does not.
  const pressInside = useRef<Event | null>(null);
  useEffect(() => {
    if (!isOpen) return;
    const onPress = (event: PointerEvent) => {
      // By the time the press reaches its target, React has run its capture handlers.
      const atTarget = (arrived: Event) => {
        if (arrived !== event || pressInside.current === event) return;
        const { onOutsidePress: close, opener: button } = latest.current;
        const isLeftToOpener = event.target instanceof Node && anchorElement(button)?.contains(event.target);
        if (!isLeftToOpener && close?.(event) !== false) endClosingPress(event);
      };
      event.target?.addEventListener('pointerdown', atTarget, { once: true });
    };
    document.addEventListener('pointerdown', onPress, true);
    return () => document.removeEventListener('pointerdown', onPress, true);
  }, [isOpen]);

  return {
    onPointerDownCapture: ({ nativeEvent }: ReactPointerEvent) => {
      pressInside.current = nativeEvent;
    },
  };
}
