/** Marks the editor's floating surfaces, which stand at the end of the document and not inside what opened them. */
export const DATE_POPOVER_ATTRIBUTE = 'data-database-date-popover';
export const datePopoverProps = { [DATE_POPOVER_ATTRIBUTE]: 'true' };

/** Whether a press or the focus is on one of the date editor's floating surfaces. */
export function isInDatePopover(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(`[${DATE_POPOVER_ATTRIBUTE}]`) !== null;
}
