import { type RefObject, useEffect } from 'react';
import { DATABASE_TOOLBAR_PANELS } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';

/** The databases on the page in the order in which they were opened, and the one that was used last. */
const shown = new Set<HTMLElement>();
let lastUsed: HTMLElement | null = null;

function ownsShortcuts(screen: HTMLElement): boolean {
  if (lastUsed && shown.has(lastUsed)) return lastUsed === screen;
  const [first] = [...shown].sort((one, other) =>
    one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1,
  );
  return first === screen;
}

const TEXT_INPUTS = 'input, textarea, select, [contenteditable]:not([contenteditable="false"])';
const OVERLAYS = '[role="dialog"], [role="menu"], [role="listbox"]';

/** Database-wide shortcuts. With several databases on a page, the one used last handles them, else the first. */
export function useDatabaseShortcuts(screen: RefObject<HTMLElement | null>): void {
  const { panels, actions } = useDatabaseSession();
  useEffect(() => {
    const element = screen.current;
    if (!element) return;
    shown.add(element);
    const listening = new AbortController();
    const { signal } = listening;
    const markUsed = (event: Event) => {
      if (event.target instanceof Node && element.contains(event.target)) lastUsed = element;
    };
    const onKey = (event: KeyboardEvent) => {
      const { target, key } = event;
      if (target instanceof Element && target.closest(TEXT_INPUTS)) return;
      const isCommand = event.ctrlKey || event.metaKey;
      if (isCommand === event.shiftKey || event.altKey || !ownsShortcuts(element)) return;
      if (event.shiftKey) {
        // On a resting cell, a capital F starts an edit; in a menu or dialog it belongs to that.
        const isTaken = event.defaultPrevented || (target instanceof Element && target.closest(OVERLAYS));
        if (key.toLowerCase() !== 'f' || isTaken) return;
        event.preventDefault();
        actions.togglePanel(DATABASE_TOOLBAR_PANELS.FILTER);
      } else if (key.toLowerCase() === 'n') {
        event.preventDefault();
        void actions.addDatabaseRow();
      } else if (key.toLowerCase() === 'f') {
        event.preventDefault();
        panels.setState({ isSearchOpen: true });
        requestAnimationFrame(() => element.querySelector<HTMLInputElement>('[data-row-search]')?.focus());
      }
    };
    document.addEventListener('pointerdown', markUsed, { signal, capture: true });
    document.addEventListener('focusin', markUsed, { signal });
    document.addEventListener('keydown', onKey, { signal });
    return () => {
      listening.abort();
      shown.delete(element);
      if (lastUsed === element) lastUsed = null;
    };
  }, [screen, panels, actions]);
}
