export { EditableCell } from './EditableCell';
export { InlineValue } from './values/InlineValue';
export { NotionPropertyRenderer } from './values/NotionPropertyRenderer';
export { UserDisplay } from './values/UserDisplay';
