import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { AppPart, createPart } from '../../core/app/AppPart';
import { useMediaAddress } from '../../data/blocks/useMediaAddress';
import { Button, cx } from '../../kit';
import type { CoverInfo } from '../../shared/coverRules';
import styles from './CoverDisplay.module.css';
import { type CoverPlacement, computeCoverDragPosition, getCoverStyle } from './coverPlacement';

const slider = createPart(async () => (await import('../../kit/Slider')).Slider);

interface CoverDisplayProps {
  cover: CoverInfo;
  isLocked: boolean;
  onChangeCover: () => void;
  onReposition: (placement: CoverPlacement) => void;
  onRemove: () => void;
}

/** The band of color or picture across the top of a page. */
export function CoverDisplay({ cover, isLocked, onChangeCover, onReposition, onRemove }: CoverDisplayProps) {
  const isImage = cover.type === 'image';
  const [attempt, setAttempt] = useState(0);
  const [failedAddress, setFailedAddress] = useState<string | null>(null);
  const media = useMediaAddress(isImage ? cover.value : null, attempt);
  const hasFailed = media?.state === 'failed' || (media?.state === 'ready' && media.address === failedAddress);
  const address = media?.state === 'ready' && !hasFailed ? media.address : null;
  const retry = () => {
    setFailedAddress(null);
    setAttempt(attempt + 1);
  };
  const [isRepositioning, setIsRepositioning] = useState(false);
  const [wasRepositioned, setRepositioned] = useState(false);

  if (isRepositioning && isImage && !isLocked) {
    const handleSaveReposition = (placement: CoverPlacement | null) => {
      setIsRepositioning(false);
      setRepositioned(true);
      if (placement) onReposition(placement);
    };
    return <RepositionedCover cover={cover} address={address} onFinish={handleSaveReposition} />;
  }
  const startCoverReposition = () => setIsRepositioning(true);
  const style = isImage ? getCoverStyle(address, cover) : { backgroundColor: cover.value ?? undefined };
  return (
    <div className={cx('page-cover', styles.cover)} style={style}>
      {/* A background does not tell when it fails. */}
      {address && <img className={styles.probe} src={address} alt="" onError={() => setFailedAddress(address)} />}
      {hasFailed && (
        <div className={styles.failure}>
          <p role="status">This cover could not be loaded.</p>
          <Button variant="outline" size="sm" data-hands-over-focus onClick={retry}>
            Retry cover
          </Button>
        </div>
      )}
      {!isLocked && (
        <div className={cx(styles.bar, !hasFailed && styles.actions)}>
          <button type="button" onClick={onChangeCover}>
            Change cover
          </button>
          {isImage && !hasFailed && (
            <button ref={wasRepositioned ? focusOnMount : null} type="button" onClick={startCoverReposition}>
              Reposition
            </button>
          )}
          <button type="button" onClick={onRemove}>
            Remove
          </button>
        </div>
      )}
    </div>
  );
}

/** How far the arrow keys move the image, in parts of the band. */
const KEY_MOVES: Readonly<Record<string, [right: number, down: number]>> = {
  ArrowLeft: [-0.05, 0],
  ArrowRight: [0.05, 0],
  ArrowUp: [0, -0.05],
  ArrowDown: [0, 0.05],
};

const focusOnMount = (element: HTMLElement | null) => element?.focus({ preventScroll: true });

interface RepositionedCoverProps {
  cover: CoverPlacement;
  address: string | null;
  /** Null cancels. */
  onFinish: (placement: CoverPlacement | null) => void;
}

/** The draft lives here, so that a drag renders nothing but the band. */
function RepositionedCover({ cover: { position_x, position_y, zoom }, address, onFinish }: RepositionedCoverProps) {
  const [draft, setDraft] = useState<CoverPlacement>({ position_x, position_y, zoom });
  const drag = useRef<{ x: number; y: number; start: CoverPlacement } | null>(null);
  const image = useRef<HTMLImageElement>(null);

  const beginCoverDrag = (event: PointerEvent) => {
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, y: event.clientY, start: draft };
  };
  const moveImage = (start: CoverPlacement, right: number, down: number, band: Element) => {
    const { naturalWidth: width = 0, naturalHeight: height = 0 } = image.current ?? {};
    const size = { width: band.clientWidth, height: band.clientHeight };
    setDraft(computeCoverDragPosition(start, { right, down }, size, { width, height }));
  };
  const follow = ({ clientX, clientY, currentTarget }: PointerEvent) => {
    if (!drag.current) return;
    const { x, y, start } = drag.current;
    moveImage(start, clientX - x, clientY - y, currentTarget);
  };
  const endCoverDrag = () => {
    drag.current = null;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const move = KEY_MOVES[event.key];
    if (!move) return;
    event.preventDefault();
    const { currentTarget: band } = event;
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
        ref={focusOnMount}
        type="button"
        className={styles.surface}
        onPointerDown={beginCoverDrag}
        onPointerMove={follow}
        onLostPointerCapture={endCoverDrag}
        onKeyDown={onKeyDown}
      >
        <span>Drag to reposition</span>
      </button>
      <div className={cx('cover-reposition-controls', styles.bar)}>
        <div className={cx('cover-zoom-slider-container', styles.zoom)}>
          <AppPart
            part={slider}
            props={{
              'aria-label': 'Cover zoom',
              min: 50,
              max: 200,
              value: [draft.zoom],
              onValueChange: (value) => setDraft({ ...draft, zoom: [value].flat()[0] ?? 100 }),
            }}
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
