export { DatabaseTableCell } from './DatabaseTableCell';
export { EditableCell } from './EditableCell';
export { InlineValue } from './values/InlineValue';
export { NotionPropertyRenderer, type NotionPropertyRendererProps } from './values/NotionPropertyRenderer';
export { UserDisplay } from './values/UserDisplay';
export { type UserInfo, UserInfoService } from './values/UserInfoService';
