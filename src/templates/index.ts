export { LazyTemplateGallery as TemplateGallery } from './LazyTemplateGallery';
export type { TemplateGalleryProps } from './TemplateGallery';
