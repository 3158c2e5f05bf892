export { PropertyTypeIcon } from '../cells/PropertyTypeIcon';
export { LazyPropertyEditor } from './propertyDialog/LazyPropertyEditor';
export { NotionDatabase } from './screen/LazyDatabase';
