import type { KeyboardEvent } from 'react';
import { giveKeysTo } from '../../kit/hand/keyOwner';
import { beginsEntry } from '../../kit/hand/keys';
import { catchTyping, isCatchingTyping, takeKeysFor, typeAgain } from '../../kit/hand/typedAhead';

/** For each button that adds a row: a typed character presses it as well, and is written into the new row's name. */
export const addsRow = {
  'data-adds-row': true,
  'data-once': true,
  onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
    if (!beginsEntry(event)) return;
    // With Shift, some are shortcuts elsewhere.
    event.stopPropagation();
    event.currentTarget.click();
  },
};

export const isAbove = (button: Element, element: Element): boolean =>
  (button.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;

/** The button that adds a row beside that of an element: in a table the one of its group, else the nearest. */
export function findAddsRow(element: Element): HTMLElement | null {
  let header = element.closest('tr')?.previousElementSibling;
  while (header && !header.matches('.notion-db-group-header')) header = header.previousElementSibling;
  for (let place: Element | null = header ?? element; place; place = place.parentElement) {
    const buttons = [...place.querySelectorAll<HTMLElement>('[data-adds-row]:not(:disabled)')];
    // In an agenda, each day has its own above its events.
    const button = buttons.findLast((candidate) => isAbove(candidate, element)) ?? buttons[0];
    if (button) return button;
  }
  return null;
}

/**
 * From the first name of a new database, one goes on with its rows: the next letter begins one. What is typed before they
 * are loaded waits for them. Another name for a database asks for no row.
 */
export function goOnWithRows(around: HTMLElement, isNew: boolean): void {
  const button = findAddsRow(around);
  if (!isNew) giveKeysTo(button ?? around);
  else button?.focus({ preventScroll: true });
  if (button || !isNew) return;
  const place = Symbol('row');
  catchTyping(place, { label: 'Name of the new row' });
  const loading = new MutationObserver(() => {
    const loaded = findAddsRow(around);
    if (!loaded && isCatchingTyping(place)) return;
    loading.disconnect();
    if (!loaded || !isCatchingTyping(place)) return;
    const keys = takeKeysFor(place);
    loaded.focus({ preventScroll: true });
    void typeAgain(keys);
  });
  loading.observe(document.body, { subtree: true, childList: true, attributeFilter: ['disabled'] });
}
