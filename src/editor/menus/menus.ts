export { MentionPopup } from '../../comments/MentionPopup';
export { BlockMenu } from '../blocks/BlockMenu';
export { ColumnMenu } from '../blocks/ColumnMenu';
export { SelectionToolbar } from '../page/SelectionToolbar';
export { FormattingToolbar } from '../text/FormattingToolbar';
