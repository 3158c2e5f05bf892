import { lazyComponent } from '../kit/lazyComponent';
import { OverlayPart } from '../kit/OverlayPart';
import type { TemplateGalleryProps } from './TemplateGallery';

const Gallery = lazyComponent(async () => ({ default: (await import('./TemplateGallery')).TemplateGallery }));

/** The gallery, open while it is rendered. Its code loads on first use. */
export function LazyTemplateGallery(props: TemplateGalleryProps) {
  return (
    <OverlayPart onCancel={props.onClose}>
      <Gallery {...props} />
    </OverlayPart>
  );
}
