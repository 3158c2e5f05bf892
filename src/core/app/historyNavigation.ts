import type { MouseEvent } from 'react';
import { watchPresses } from '../../kit/hand/focusHandover';
import { TEXT_FIELD } from '../../kit/hand/keyOwner';
import { generateUuid } from '../../shared/ids';
import { watchAccount } from '../accountCaches';

/** The address of this page below its origin: path, query and fragment. */
export function currentPath(): string {
  const { pathname, search, hash } = window.location;
  return `${pathname}${search}${hash}`;
}

let shown: { pathname: string } | null = null;

/** The screen at this address, since it was opened. Call it whenever the address has changed. */
export function noteScreen(): object {
  const { pathname } = window.location;
  if (shown?.pathname !== pathname) shown = { pathname };
  return shown;
}

/**
 * Call it before a wait that ends in a navigation; the result tells whether the user has gone elsewhere since, also when they
 * are back.
 */
export function watchScreen(): () => boolean {
  const screen = noteScreen();
  const hasLeftAccount = watchAccount();
  return () => noteScreen() !== screen || hasLeftAccount();
}

/**
 * Call it from the press that asks for something which opens once it is there. The result tells whether the person still
 * waits for it: whoever has gone elsewhere, or writes on, keeps the screen.
 */
export function watchWaiting(): () => boolean {
  const hasLeft = watchScreen();
  const hasPressed = watchPresses();
  return () => !hasLeft() && !(hasPressed() && document.activeElement?.matches(TEXT_FIELD));
}

/** Moves to a path of the app from outside the router, which follows the announced change. */
export function navigateHistory(path: string, { replace = false } = {}): void {
  if (replace) window.history.replaceState(window.history.state, '', path);
  else window.history.pushState({ key: generateUuid() }, '', path);
  window.dispatchEvent(new PopStateEvent('popstate', { state: window.history.state }));
}

/** Whether a click on a link opens it here. With a key held, the browser opens it in a tab or window of its own. */
export const isPlainClick = ({ button, ctrlKey, metaKey, shiftKey, altKey }: MouseEvent): boolean =>
  button === 0 && !ctrlKey && !metaKey && !shiftKey && !altKey;
