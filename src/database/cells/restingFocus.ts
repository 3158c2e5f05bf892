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

/**
 * Where the next row is added beside the one of a cell: the header of its group, else the "New page" row. A long list may
 * have the header out of the document.
 */
function newRowPlace(cell: HTMLElement): HTMLElement | null | undefined {
  let row = cell.closest('tr')?.previousElementSibling;
  while (row instanceof HTMLElement && row.dataset.rowId) row = row.previousElementSibling;
  return row instanceof HTMLElement && row.matches('.notion-db-group-header') ? row : newRowBelow(cell);
}

/** Puts the focus on what adds the next row, so that names can be typed one after the other. */
export function restAfterNewRow(target: EventTarget): () => void {
  const cell = target instanceof Element ? target.closest<HTMLElement>(CELL) : null;
  return () => {
    const button = cell && newRowPlace(cell)?.querySelector<HTMLElement>('[data-adds-row]');
    button?.focus({ preventScroll: true });
    // The header of a long group stays where it is, or the table would jump with each name.
    if (button?.closest('tfoot')) button.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
  };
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
    const place = isText && key === 'Escape' && isUnchanged ? cell : resting;
    place?.focus({ preventScroll: true });
    place?.scrollIntoView?.({ block: 'nearest', inline: 'nearest' });
    if (!isText || place !== resting) return;
    // The click begins the edit, so that Tab leads on from cell to cell.
    resting.click();
    // What is typed next, maybe meant as a second line, must not replace the text of this row.
    resting.setSelectionRange(resting.value.length, resting.value.length);
  };
}
