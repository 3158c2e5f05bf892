export { PropertyTypeIcon } from '../cells/PropertyTypeIcon';
export type { DatabaseProps, RowOpenOptions } from '../session/stores/hostStore';
export { LazyPropertyEditor } from './propertyDialog/LazyPropertyEditor';
export { NotionDatabase } from './screen/LazyDatabase';
