/*
 * Wraps its content in a box whose width changes by dragging either edge or by arrow keys on the
 * right grip. While a drag lasts, the width lives in local state and overrides the prop; the owner
 * hears of it once, through onResize, when the drag ends. Widths from both ways pass through the
 * same clamp.
 */
import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from 'react';
import { dragHandle, followPress } from '../../kit/hand/pressToDrag';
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
  const [draggedTo, setDraggedTo] = useState<number | null>(null);
  // The parent's inner width is the upper limit handed to the clamp. The || also replaces a width
  // of 0, as of a parent without layout, with the general maximum.
  const clamp = (next: number) => clampImageWidth(next, box.current?.parentElement?.clientWidth || MAX_IMAGE_WIDTH);
  // The width on screen can differ from the prop when styles limit it, so drags and keys start
  // from what the user sees.
  const shownWidth = () => box.current?.offsetWidth ?? width;

  const grip = (side: 'left' | 'right') => ({
    ref: dragHandle,
    className: styles.grip,
    'data-side': side,
    'data-dragging': draggedTo === null ? undefined : '',
    onPointerDown(event: PointerEvent<HTMLElement>) {
      event.preventDefault();
      // Pointer events keep going to the grip even when the pointer leaves it.
      event.currentTarget.setPointerCapture(event.pointerId);
      const startX = event.clientX;
      const startWidth = shownWidth();
      // The box is centered, so it grows at both edges and the grip stays under the pointer.
      const factor = side === 'left' ? -2 : 2;
      // From 400 pixels, moving the right grip 30 to the right gives 400 + 2 * 30 = 460, and
      // moving the left grip 30 to the left gives 400 - 2 * -30 = 460, both before clamping.
      const widthAt = (x: number) => clamp(startWidth + factor * (x - startX));
      followPress(event.nativeEvent, {
        onDrag: () => ({
          follow: ({ clientX }) => setDraggedTo(widthAt(clientX)),
          end(dropped) {
            // Cleared whether or not there was a drop, so a drag that ends without one falls back
            // to the width prop. A drop at the starting width is not reported.
            setDraggedTo(null);
            if (dropped && widthAt(dropped.clientX) !== startWidth) onResize?.(widthAt(dropped.clientX));
          },
        }),
      });
    },
  });
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
    event.preventDefault();
    onResize?.(clamp(shownWidth() + (event.key === 'ArrowLeft' ? -KEY_STEP : KEY_STEP)));
  };

  return (
    <div ref={box} className={styles.resizable} style={{ width: draggedTo ?? width }}>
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
