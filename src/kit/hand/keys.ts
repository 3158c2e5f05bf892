import type { KeyboardEvent, SyntheticEvent } from 'react';
import { isEntryHeld } from './keyOwner';

const stop = (event: SyntheticEvent) => event.stopPropagation();

/** React passes events from a portal on to the cell or block that renders it; these handlers keep presses from it. */
export const containPresses = { onClick: stop, onDoubleClick: stop, onPointerDown: stop, onMouseDown: stop };

export const isMac = (): boolean => /mac|iphone|ipad/i.test(navigator.userAgent);

/** A key that writes a character, so that it can begin an entry. */
export function isTypedKey({
  key,
  ctrlKey,
  metaKey,
  altKey,
}: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'metaKey' | 'altKey'>) {
  return [...key].length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey;
}

/** A key that begins an entry where a value rests: a character, or what the clipboard holds. */
export const beginsEntry = (event: Parameters<typeof isTypedKey>[0] & Pick<KeyboardEvent, 'shiftKey'>): boolean =>
  !isEntryHeld() &&
  (isTypedKey(event) || ((event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey && event.key === 'v'));

/** The elements of a floating surface that Tab visits, in order. */
const TAB_STOPS =
  'button:not(:disabled), input:not(:disabled), select:not(:disabled), textarea:not(:disabled), a[href], [tabindex]:not([tabindex="-1"])';

export function tabStopsOf(surface: Element): HTMLElement[] {
  return [...surface.querySelectorAll<HTMLElement>(TAB_STOPS)].filter((element) => element.tabIndex >= 0);
}

/**
 * For surfaces drawn at the end of the document: Tab past either end would leave the page, so it goes back to where the
 * surface was opened from.
 */
export function leavesByTab(event: KeyboardEvent<HTMLElement>): boolean {
  if (event.key !== 'Tab') return false;
  const stops = tabStopsOf(event.currentTarget);
  const edges = event.shiftKey ? [stops[0], event.currentTarget] : [stops.at(-1)];
  return stops.length === 0 || edges.some((edge) => edge === event.target);
}

/** Moves the focus along a list of elements; gives false at its ends unless it goes round. */
export function focusNeighbor(elements: readonly HTMLElement[], step: 1 | -1, { wrap = false } = {}): boolean {
  const index = [...elements].findIndex((element) => element.contains(document.activeElement));
  const next = index < 0 ? (step > 0 ? 0 : elements.length - 1) : index + step;
  const target = wrap ? elements.at(next % elements.length) : next < 0 ? undefined : elements[next];
  target?.focus();
  return target !== undefined;
}

/** Up and down lead from one of the elements that `stops` selects to the next, such as from a field into its results. */
export function stepFocus(event: KeyboardEvent<HTMLElement>, stops: string): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const elements = [...event.currentTarget.querySelectorAll<HTMLElement>(stops)];
  const at = elements.findIndex((element) => element.matches(':focus'));
  elements[at + step]?.focus();
}

/** Fingers first: a text field that takes the focus by itself would open the keyboard over half of the screen. */
export function isTouchFirst(): boolean {
  return window.matchMedia?.('(pointer: coarse)').matches ?? false;
}
