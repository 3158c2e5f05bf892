/*
 * Lets the user shift and zoom a cover inside its band, then keep or discard the result. Pointer
 * drags and arrow keys both become pixel distances that moveImage turns into percentages, while
 * the slider writes its zoom straight into the draft. The draft is drawn as the band's CSS
 * background, and the img beside it supplies the natural size, which a background cannot be asked
 * for. Save hands the draft to onFinish; Cancel and Escape hand over null.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { cx } from '../../kit';
import { dragHandle, followPress } from '../../kit/hand/pressToDrag';
import { Slider } from '../../kit/Slider';
import styles from './CoverDisplay.module.css';
import { computeCoverDragPosition } from './coverMoves';
import { type CoverPlacement, getCoverStyle } from './coverPlacement';

/**
 * Defined outside the component so that its identity stays the same. React calls a ref function
 * again when it changes, so an inline one would take the focus back from the slider at each new
 * draft.
 */
const takeFocus = (surface: HTMLElement | null) => {
  surface?.focus({ preventScroll: true });
  return dragHandle(surface);
};

/** How far the arrow keys move the image, in parts of the band. */
const KEY_MOVES: Readonly<Record<string, [right: number, down: number]>> = {
  ArrowLeft: [-0.05, 0],
  ArrowRight: [0.05, 0],
  ArrowUp: [0, -0.05],
  ArrowDown: [0, 0.05],
};

interface RepositionedCoverProps {
  cover: CoverPlacement;
  address: string | null;
  /** Null cancels. */
  onFinish: (placement: CoverPlacement | null) => void;
}

/** The draft lives here, so that a drag renders nothing but the band. */
export function RepositionedCover({
  cover: { position_x, position_y, zoom },
  address,
  onFinish,
}: RepositionedCoverProps) {
  const [draft, setDraft] = useState<CoverPlacement>({ position_x, position_y, zoom });
  const image = useRef<HTMLImageElement>(null);

  const moveImage = (start: CoverPlacement, right: number, down: number, band: Element) => {
    // Both sizes are 0 without an address or before the image has loaded, and
    // computeCoverDragPosition then returns the start unchanged.
    const { naturalWidth: width = 0, naturalHeight: height = 0 } = image.current ?? {};
    const size = { width: band.clientWidth, height: band.clientHeight };
    setDraft(computeCoverDragPosition(start, { right, down }, size, { width, height }));
  };
  const onPointerDown = ({ nativeEvent, clientX, clientY, currentTarget: band }: PointerEvent) =>
    followPress(nativeEvent, {
      onDrag: () => ({
        // The draft here is the one from the moment of the press, and the distance is measured
        // from that same point. Each move is thus computed afresh, so pushing past an edge and
        // coming back loses nothing.
        follow: (event) => moveImage(draft, event.clientX - clientX, event.clientY - clientY, band),
        // A drag that ends without a drop puts back the draft from before the press.
        end: (dropped) => dropped || setDraft(draft),
      }),
    });
  const onKeyDown = (event: KeyboardEvent) => {
    const move = KEY_MOVES[event.key];
    if (!move) return;
    event.preventDefault();
    const { currentTarget: band } = event;
    // In a band 1000 pixels wide, ArrowRight counts as a drag of 50 pixels to the right.
    moveImage(draft, move[0] * band.clientWidth, move[1] * band.clientHeight, band);
  };
  const cancelOnEscape = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    onFinish(null);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only hears Escape on the controls inside
    <div className={cx('page-cover', styles.cover)} style={getCoverStyle(address, draft)} onKeyDown={cancelOnEscape}>
      {address && <img ref={image} className={styles.probe} src={address} alt="" />}
      <button
        ref={takeFocus}
        type="button"
        className={styles.surface}
        onPointerDown={onPointerDown}
        onKeyDown={onKeyDown}
      >
        <span>Drag to reposition</span>
      </button>
      <div className={cx('cover-reposition-controls', styles.bar)}>
        <div className={cx('cover-zoom-slider-container', styles.zoom)}>
          <Slider
            aria-label="Cover zoom"
            min={50}
            max={200}
            value={[draft.zoom]}
            onValueChange={(value) => setDraft({ ...draft, zoom: [value].flat()[0] ?? 100 })}
          />
          {draft.zoom}%
        </div>
        <button type="button" onClick={() => onFinish(null)}>
          Cancel
        </button>
        <button type="button" onClick={() => onFinish(draft)}>
          Save
        </button>
      </div>
    </div>
  );
}
