import type { ClipboardEvent, DragEvent, MouseEvent } from 'react';

export type ValueField = HTMLInputElement | HTMLTextAreaElement;

export const isTextField = (element: Element | null): element is ValueField =>
  element instanceof HTMLTextAreaElement || (element instanceof HTMLInputElement && element.type !== 'checkbox');

export const goToEnd = (field: ValueField): void => field.setSelectionRange(field.value.length, field.value.length);

/** Where nothing is selected, all of the text is copied or cut. */
function takeAll(event: ClipboardEvent<ValueField>): void {
  const { currentTarget: field, clipboardData, type } = event;
  if (field.selectionStart !== field.selectionEnd || field.value === '') return;
  event.preventDefault();
  clipboardData.setData('text/plain', field.value);
  if (type !== 'cut') return;
  field.select();
  document.execCommand('delete');
}

/** For the field of a value. Nothing in a table can be undone, so it neither gives nor takes dragged words. */
export const fieldHandlers = {
  onCopy: takeAll,
  onCut: takeAll,
  /** A press begins a new selection, also on letters that are selected: the browser would drag those. */
  onMouseDown({ currentTarget: field, button, shiftKey }: MouseEvent<ValueField>) {
    if (button === 0 && !shiftKey) field.setSelectionRange(field.selectionStart, field.selectionStart);
  },
  onDragStart: (event: DragEvent) => event.preventDefault(),
  onDragOver(event: DragEvent) {
    if (event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  },
};
