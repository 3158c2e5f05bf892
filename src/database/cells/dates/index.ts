export { DatabaseDateEditor, type DatabaseDateEditorProps } from './DatabaseDateEditor';
export { DateOptionsPortal } from './DateOptionsPortal';
export { DATE_POPOVER_ATTRIBUTE, isInDatePopover } from './datePopover';
export { RecurrenceEndFields, RecurrenceFields, type RecurrenceLabels } from './RecurrenceFields';
export { DateTimeColumn } from './TimePicker';
export { WeekdayToggles } from './WeekdayToggles';
