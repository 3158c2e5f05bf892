import { findAddsRow, isAbove } from './addsRow';

const CELL = '.notion-db-cell';

/** The element that has the focus in a cell that is not being edited. */
const RESTING = 'textarea, [role="button"], button, input, a[href]';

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
    // Skip the row's handle and checkbox, which come before its title.
    const resting = next?.querySelector<HTMLElement>('.title-cell-name') ?? next?.querySelector<HTMLElement>(RESTING);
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
