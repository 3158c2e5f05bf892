export { EditableCell } from './EditableCell';
export { UserDisplay } from './values/UserDisplay';
