/*
 * Shows a page's cover as a color or a background picture, with buttons to change, reposition or
 * remove it. A picture's stored value goes through useMediaAddress, and the address it yields is
 * used for the background and for a probe image that reports loading errors. A failure hides the
 * picture and offers a retry. While the user repositions, a separately loaded part takes the place
 * of the band and hands back a placement.
 */
import { useState } from 'react';
import { AppPart, createPart } from '../../core/app/AppPart';
import { useMediaAddress } from '../../data/blocks/useMediaAddress';
import { Button, cx } from '../../kit';
import type { CoverInfo } from '../../shared/coverRules';
import styles from './CoverDisplay.module.css';
import { type CoverPlacement, getCoverStyle } from './coverPlacement';

const repositionedCover = createPart(async () => (await import('./RepositionedCover')).RepositionedCover);

/**
 * Being defined outside the component, this stays the same function on every render, so React
 * calls it when the button mounts and not after each update. On unmount it gets null, hence the
 * optional call.
 */
const focusOnMount = (element: HTMLElement | null) => element?.focus({ preventScroll: true });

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
  // Raising the number changes an argument of useMediaAddress even when the cover itself is the
  // same.
  const [attempt, setAttempt] = useState(0);
  // The address is kept rather than a flag, so a failure counts only for that address. When
  // another one arrives, hasFailed turns false without a reset.
  const [failedAddress, setFailedAddress] = useState<string | null>(null);
  const media = useMediaAddress(isImage ? cover.value : null, attempt);
  const hasFailed = media?.state === 'failed' || (media?.state === 'ready' && media.address === failedAddress);
  const address = media?.state === 'ready' && !hasFailed ? media.address : null;
  const retry = () => {
    // Without this, a retry that yields the same address would still count as failed.
    setFailedAddress(null);
    setAttempt(attempt + 1);
  };
  const [isRepositioning, setIsRepositioning] = useState(false);
  // The Reposition button is unmounted during repositioning. This flag lets it take the focus when
  // it returns, while a page that has just opened keeps its focus where it was.
  const [wasRepositioned, setRepositioned] = useState(false);

  const style = isImage ? getCoverStyle(address, cover) : { backgroundColor: cover.value ?? undefined };
  if (isRepositioning && isImage && !isLocked) {
    const handleSaveReposition = (placement: CoverPlacement | null) => {
      setIsRepositioning(false);
      setRepositioned(true);
      // A null placement ends repositioning without reporting a change.
      if (placement) onReposition(placement);
    };
    return (
      <AppPart
        part={repositionedCover}
        props={{ cover, address, onFinish: handleSaveReposition }}
        waiting={<div className={cx('page-cover', styles.cover)} style={style} />}
      />
    );
  }
  const startCoverReposition = () => setIsRepositioning(true);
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
