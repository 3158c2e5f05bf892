import { type ComponentProps, type ReactNode, useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import type { PlacementOptions } from './placePopover';
import { type Anchor, useAnchoredPlacement } from './useAnchoredPlacement';

/** Draws its children at the end of the document, where no scrolling or clipping parent cuts them off. */
export function Portal({ children }: { children: ReactNode }) {
  return createPortal(children, document.body);
}

export interface FloatingProps extends ComponentProps<'div'> {
  anchor: Anchor;
  placement?: PlacementOptions;
  /** Menus, popovers and dialogs that are rendered among the children count as inside. */
  onOutsidePress?: (event: PointerEvent) => void;
  /** Called once it is visible. Before that, nothing in it can take the focus. */
  onPlaced?: (element: HTMLDivElement) => void;
}

/** An element kept beside its anchor and inside the window. It has no look, and leaves keys and focus alone. */
export function Floating({ anchor, placement, onOutsidePress, onPlaced, ref, style, ...props }: FloatingProps) {
  const element = useRef<HTMLDivElement | null>(null);
  const position = useAnchoredPlacement(true, anchor, placement);
  const latest = useRef({ onOutsidePress, onPlaced });
  useLayoutEffect(() => {
    latest.current = { onOutsidePress, onPlaced };
  });

  const isPlaced = position.style.visibility !== 'hidden';
  useLayoutEffect(() => {
    if (isPlaced && element.current) latest.current.onPlaced?.(element.current);
  }, [isPlaced]);

  // React passes a press in a nested portal through this element, which the document's own tree does not.
  const pressInside = useRef<Event | null>(null);
  useEffect(() => {
    const onPress = (event: PointerEvent) => {
      // By the time the press reaches its target, React has run its capture handlers.
      const atTarget = (arrived: Event) => {
        if (arrived === event && pressInside.current !== event) latest.current.onOutsidePress?.(event);
      };
      event.target?.addEventListener('pointerdown', atTarget, { once: true });
    };
    document.addEventListener('pointerdown', onPress, true);
    return () => document.removeEventListener('pointerdown', onPress, true);
  }, []);

  const setPositionRef = position.ref;
  const setElement = useCallback(
    (node: HTMLDivElement | null) => {
      element.current = node;
      setPositionRef(node);
      if (typeof ref === 'function') ref(node);
      else if (ref) ref.current = node;
    },
    [ref, setPositionRef],
  );

  return (
    <Portal>
      <div
        {...props}
        ref={setElement}
        style={{ ...position.style, ...style }}
        onPointerDownCapture={(event) => {
          pressInside.current = event.nativeEvent;
        }}
      />
    </Portal>
  );
}
