import type { ImagePlace, useArrivingImages } from './imagePlaces';
import { DEFAULT_IMAGE_WIDTH } from './images';
import styles from './media.module.css';
import { ResizableBox } from './ResizableBox';

interface ArrivingImagesProps {
  places: ReturnType<typeof useArrivingImages>;
  placement: ImagePlace['placement'];
}

/** The room of images that are being uploaded, as large as they will be. The caret and the keys pass it. */
export function ArrivingImages({ places, placement }: ArrivingImagesProps) {
  const ratios = (places ?? []).filter((place) => place.placement === placement).flatMap((place) => place.ratios);
  return ratios.map((ratio, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: they have no state
    <div key={index} className="block-container" data-arriving-image inert>
      <div className="block-content-surface">
        <div className={styles.block}>
          <ResizableBox width={DEFAULT_IMAGE_WIDTH}>
            <div className={styles.picture} style={{ aspectRatio: ratio ?? undefined }}>
              Uploading image...
            </div>
            <div className={styles.caption}>&nbsp;</div>
          </ResizableBox>
        </div>
      </div>
    </div>
  ));
}
