export { DraftField, wholeNumberWithin } from './DraftField';
export { InlineRename } from './InlineRename';
export { activateProps, focusNeighbour, isTouchFirst, isTypedKey, leavesByTab, tabStopsOf } from './keys';
export { useOrderedList } from './useOrderedList';
