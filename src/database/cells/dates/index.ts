export { DatabaseDateEditor } from './DatabaseDateEditor';
export { withOptionalTime } from './dateDraft';
export { isInDatePopover } from './datePopover';
