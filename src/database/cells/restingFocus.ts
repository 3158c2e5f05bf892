import type { KeyboardEvent as ReactKeyboardEvent } from 'react';
import { focusFirstOf } from '../../kit/hand/focusHandover';
import { tabStopsOf } from '../../kit/hand/keys';
import { findAddsRow, isAbove } from './addsRow';

const CELL = '.notion-db-cell';

/** Best first. The row's handle and checkbox come before its name, and what a relation names before what opens its editor. */
const VALUES = [
  '.title-cell-name',
  '[aria-haspopup="dialog"]',
  'input, textarea, select, button, a[href], [tabindex="0"]',
];

/** What has the focus in a cell: its value, or the field in which that is edited. */
export function valueIn(cell: Element): HTMLElement | null {
  for (const selector of VALUES) {
    const value = cell.querySelector<HTMLElement>(selector);
    if (value) return value;
  }
  return null;
}

function cellBelow(cell: HTMLElement): HTMLElement | null {
  const { propertyId } = cell.dataset;
  let row = cell.closest('tr')?.nextElementSibling;
  while (row && !(row instanceof HTMLElement && row.dataset.rowId)) row = row.nextElementSibling;
  const cells = [...(row?.querySelectorAll<HTMLElement>(CELL) ?? [])];
  return cells.find((candidate) => candidate.dataset.propertyId === propertyId) ?? null;
}

/** Below the last title comes the "New page" row. */
const newRowBelow = (cell: HTMLElement): HTMLElement | null | undefined =>
  cell.matches('.notion-db-title-cell') ? cell.closest('table')?.querySelector('.notion-db-new-row') : null;

/** Puts the focus on what adds the next row, so that names can be typed one after the other. */
export function restAfterNewRow(target: EventTarget): () => void {
  const nearest = target instanceof Element ? findAddsRow(target) : null;
  const isHeading = nearest !== null && target instanceof Element && isAbove(nearest, target);
  const last = nearest?.closest('table')?.querySelector<HTMLElement>('tfoot [data-adds-row]');
  return () => {
    const button = nearest?.isConnected ? nearest : last;
    button?.focus({ preventScroll: true });
    // The heading of a long group or day stays where it is, or the view would jump with each name.
    if (button !== nearest || !isHeading) button?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  };
}

let entered: Element | null = null;

/** Whether Tab leads on from a value at rest to the next cell, as from an edited one, past what else its cell offers. */
export const leadsOnByTab = (element: Element): boolean => element === entered;

/** For the value that has the focus after one was entered, or its list was closed: whoever fills in a row goes on with Tab. */
export function letTabLeadOn(): void {
  entered = document.activeElement;
  entered?.addEventListener('blur', () => (entered = null), { once: true });
}

/**
 * Where the focus goes after a key ended an edit: on the next row after Enter, as in a spreadsheet, and on the same
 * cell after Escape; a text is always ready to type into, so one that was not changed is left for the cell around it.
 * Gives what to call once the cell is drawn without its editor.
 */
export function restAfterKey(target: EventTarget, key: string, isUnchanged = false): () => void {
  const cell = target instanceof Element ? target.closest<HTMLElement>(CELL) : null;
  return () => {
    const next = cell && ((key === 'Enter' && (cellBelow(cell) ?? newRowBelow(cell))) || cell);
    const resting = next ? valueIn(next) : null;
    const isText = resting instanceof HTMLTextAreaElement;
    const isLeft = isText && key === 'Escape' && isUnchanged;
    // In the panel of a row or a page, the value has no cell that takes the focus.
    const place = isLeft ? cell?.closest<HTMLElement>('td, [role="dialog"], aside') : resting;
    place?.focus({ preventScroll: true });
    place?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
    if (key === 'Enter') letTabLeadOn();
    if (!isText || place !== resting) return;
    // The click begins the edit, so that Tab leads on from cell to cell.
    resting.click();
    // What is typed next, maybe meant as a second line, must not replace the text of this row.
    resting.setSelectionRange(resting.value.length, resting.value.length);
  };
}

/** Tab in something that a value has opened, at the end of the document, counts as pressed on the value itself. */
export function passTabOn(event: Pick<KeyboardEvent, 'key' | 'shiftKey' | 'preventDefault'>, value: HTMLElement): void {
  value.focus({ preventScroll: true });
  letTabLeadOn();
  const { key, shiftKey } = event;
  const isFree = value.dispatchEvent(new KeyboardEvent('keydown', { key, shiftKey, bubbles: true, cancelable: true }));
  if (!isFree) event.preventDefault();
}

/**
 * For what stands around a list of values outside a table: Tab leads from value to value there as well, and only after the
 * last one to all else in the list, such as the buttons that rename and delete.
 */
export function leadThroughValues(event: ReactKeyboardEvent<HTMLElement>): void {
  const { target, currentTarget, key, shiftKey } = event;
  if (key !== 'Tab' || event.defaultPrevented || !(target instanceof HTMLElement)) return;
  const stops = tabStopsOf(currentTarget);
  const values = [...currentTarget.querySelectorAll(CELL)].map(valueIn);
  const isBeside = (stop: HTMLElement) => stop.closest('dl') !== null && !values.includes(stop);
  const order = [...stops.filter((stop) => !isBeside(stop)), ...stops.filter(isBeside)];
  const place = order.indexOf(target);
  if (place < 0) return;
  const next = focusFirstOf(shiftKey ? order.slice(0, place).reverse() : order.slice(place + 1));
  // Past the ends, the browser goes on from the outermost stop.
  if (!next) return void focusFirstOf(shiftKey ? stops : stops.reverse());
  event.preventDefault();
  next.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  // As in a table, the first letter begins the value anew.
  if (next instanceof HTMLInputElement || next instanceof HTMLTextAreaElement) next.select();
}
