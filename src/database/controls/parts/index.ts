export { canChangeType } from './canChangeType';
export { DraftField, wholeNumberWithin } from './DraftField';
export { InlineRename } from './InlineRename';
export { ModalDialog } from './ModalDialog';
export { Pressable } from './Pressable';
export { PropertyTypeIcon } from './PropertyTypeIcon';
export { useOrderedList } from './useOrderedList';
