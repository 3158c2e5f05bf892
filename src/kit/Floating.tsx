import { type ComponentProps, type ReactNode, useCallback, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useOutsidePress } from './hand/useOutsidePress';
import type { PlacementOptions } from './placePopover';
import { type Anchor, useAnchoredPlacement } from './useAnchoredPlacement';

/** Draws its children at the end of the document, where no scrolling or clipping parent cuts them off. */
export function Portal({ children }: { children: ReactNode }) {
  return createPortal(children, document.body);
}

export interface FloatingProps extends ComponentProps<'div'> {
  anchor: Anchor;
  placement?: PlacementOptions;
  /** What opened it: a press there is left to it. */
  opener?: Anchor;
  /** Closes it. Menus, popovers and dialogs that are rendered among the children count as inside. */
  onOutsidePress?: (event: PointerEvent) => unknown;
  /** Called once it is visible. Before that, nothing in it can take the focus. */
  onPlaced?: (element: HTMLDivElement) => void;
}

/** An element kept beside its anchor and inside the window. It has no look, and leaves keys and focus alone. */
export function Floating({ anchor, placement, opener, onOutsidePress, onPlaced, ref, style, ...props }: FloatingProps) {
  const element = useRef<HTMLDivElement | null>(null);
  const position = useAnchoredPlacement(true, anchor, placement);
  const surface = useOutsidePress(onOutsidePress, { opener });
  const latest = useRef(onPlaced);
  useLayoutEffect(() => {
    latest.current = onPlaced;
  });

  const isPlaced = position.style.visibility !== 'hidden';
  useLayoutEffect(() => {
    if (isPlaced && element.current) latest.current?.(element.current);
  }, [isPlaced]);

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
      <div {...props} {...surface} ref={setElement} style={{ ...position.style, ...style }} />
    </Portal>
  );
}
