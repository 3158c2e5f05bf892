import type { KeyboardEvent, SyntheticEvent } from 'react';

const READING_KEYS = new Set([
  ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End', 'PageUp', 'PageDown', 'Tab', 'Escape'],
]);
const EDITING_KEYS = new Set(['Enter', 'Backspace', 'Delete', ' ']);
const EDITING_SHORTCUTS = new Set(['b', 'i', 'u', 'v', 'x', 'y', 'z']);

/** Whether a key would change the page; reading, finding, copying and the browser's own keys would not. */
function wouldEdit({ key, ctrlKey, metaKey, altKey, target }: KeyboardEvent): boolean {
  if (READING_KEYS.has(key)) return false;
  if (ctrlKey || metaKey) return EDITING_SHORTCUTS.has(key.toLowerCase()) || key === 'Backspace' || key === 'Delete';
  if (altKey) return false;
  // Links and buttons are there to be used.
  if ((key === 'Enter' || key === ' ') && target instanceof Element && target.closest('a, button, summary'))
    return false;
  return EDITING_KEYS.has(key) || key.length === 1;
}

/** Refuses every kind of edit at the page's root, before anything inside it sees the event. */
export function createLockGuard(explain: () => void) {
  const refuse = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
    explain();
  };
  return {
    onBeforeInputCapture: refuse,
    onPasteCapture: refuse,
    onDropCapture: refuse,
    onKeyDownCapture: (event: KeyboardEvent) => {
      if (wouldEdit(event)) refuse(event);
    },
  };
}
