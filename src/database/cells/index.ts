export { EditableCell } from './EditableCell';
export { InlineValue } from './values/InlineValue';
export { UserDisplay } from './values/UserDisplay';
