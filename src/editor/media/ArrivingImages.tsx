import { GrowingTextarea } from '../../kit/GrowingTextarea';
import type { HeldPlace, ImagePlace } from './imagePlaces';
import { DEFAULT_IMAGE_WIDTH } from './images';
import styles from './media.module.css';
import { ResizableBox } from './ResizableBox';

/** The room of an image that is being uploaded, as large as the block that it will be. */
function ImageRoom({ ratio }: { ratio: number | null }) {
  return (
    <div className={styles.block} data-arriving-image inert>
      <ResizableBox width={DEFAULT_IMAGE_WIDTH}>
        <div className={styles.picture} style={{ aspectRatio: ratio ?? undefined }}>
          Uploading image...
        </div>
        <GrowingTextarea className={styles.caption} value="" readOnly />
      </ResizableBox>
    </div>
  );
}

interface ArrivingImagesProps {
  places: readonly HeldPlace[];
  /** Beside which edge of a block they stand; left out inside a callout. */
  placement?: ImagePlace['placement'];
}

/** The images that were asked for at a block and are not there yet. The caret and the keys pass them. */
export function ArrivingImages({ places, placement }: ArrivingImagesProps) {
  const shown = places.filter((place) => !placement || place.placement === placement);
  return shown
    .flatMap(({ images }) => images)
    .map(({ id, ratio }) =>
      placement ? (
        <div key={id} className="block-container">
          <div className="block-content-surface">
            <ImageRoom ratio={ratio} />
          </div>
        </div>
      ) : (
        <ImageRoom key={id} ratio={ratio} />
      ),
    );
}
