import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from 'react';
import { clampImageWidth, MAX_IMAGE_WIDTH, MIN_IMAGE_WIDTH } from './images';
import styles from './media.module.css';

const KEY_STEP = 40;

interface ResizableBoxProps {
  width: number;
  /** Without it the box has no grips. */
  onResize?: (width: number) => void;
  children: ReactNode;
}

/** A centered box with a grip at its left and its right edge. */
export function ResizableBox({ width, onResize, children }: ResizableBoxProps) {
  const box = useRef<HTMLDivElement>(null);
  const [drag, setDrag] = useState<{ startX: number; startWidth: number; width: number } | null>(null);
  const clamp = (next: number) => clampImageWidth(next, box.current?.parentElement?.clientWidth || MAX_IMAGE_WIDTH);
  const shownWidth = () => box.current?.offsetWidth ?? width;

  const grip = (side: 'left' | 'right') => ({
    className: styles.grip,
    'data-side': side,
    'data-dragging': drag ? '' : undefined,
    onPointerDown(event: PointerEvent<HTMLElement>) {
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      setDrag({ startX: event.clientX, startWidth: shownWidth(), width: shownWidth() });
    },
    onPointerMove({ clientX }: PointerEvent) {
      // The box is centered, so it grows at both edges and the grip stays under the pointer.
      const factor = side === 'left' ? -2 : 2;
      if (drag) setDrag({ ...drag, width: clamp(drag.startWidth + factor * (clientX - drag.startX)) });
    },
    onLostPointerCapture() {
      if (drag && drag.width !== drag.startWidth) onResize?.(drag.width);
      setDrag(null);
    },
  });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
    event.preventDefault();
    onResize?.(clamp(shownWidth() + (event.key === 'ArrowLeft' ? -KEY_STEP : KEY_STEP)));
  };

  return (
    <div ref={box} className={styles.resizable} style={{ width: drag?.width ?? width }}>
      {children}
      {onResize && (
        <>
          <div {...grip('left')} />
          <div
            {...grip('right')}
            role="slider"
            tabIndex={0}
            aria-label="Image width"
            aria-valuemin={MIN_IMAGE_WIDTH}
            aria-valuemax={MAX_IMAGE_WIDTH}
            aria-valuenow={width}
            onKeyDown={onKeyDown}
          />
        </>
      )}
    </div>
  );
}
