export { PropertyTypeIcon } from './properties/PropertyTypeIcon';
export { NotionDatabase } from './screen/LazyDatabase';
export type { DatabaseProps, RowOpenOptions } from './session/hostStore';
