import type { KeyboardEvent } from 'react';

/** Up and down lead from one of the elements that `stops` selects to the next, such as from a field into its results. */
export function stepFocus(event: KeyboardEvent<HTMLElement>, stops: string): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const elements = [...event.currentTarget.querySelectorAll<HTMLElement>(stops)];
  const at = elements.findIndex((element) => element.matches(':focus'));
  elements[at + step]?.focus();
}
