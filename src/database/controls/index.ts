export { PropertyTypeIcon } from './parts/PropertyTypeIcon';
export { NotionDatabase } from './screen/LazyDatabase';
export type { DatabaseProps, RowOpenOptions } from './session/hostStore';
