export { PropertyTypeIcon } from '../cells/PropertyTypeIcon';
export type { DatabaseProps, RowOpenOptions } from '../session/stores/hostStore';
export { NotionDatabase } from './screen/LazyDatabase';
