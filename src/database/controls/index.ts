export { PropertyTypeIcon } from '../cells/PropertyTypeIcon';
export { LazyPropertyEditor } from './propertyDialog/LazyPropertyEditor';
export { NotionDatabase, preloadDatabase } from './screen/LazyDatabase';
