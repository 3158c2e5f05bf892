export { LazyTemplateGallery as TemplateGallery } from './LazyTemplateGallery';
