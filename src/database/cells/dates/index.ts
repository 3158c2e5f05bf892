export { DatabaseDateEditor } from './DatabaseDateEditor';
export { isInDatePopover } from './datePopover';
