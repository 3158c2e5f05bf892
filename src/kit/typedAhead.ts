/**
 * People start typing as soon as they ask for a new page, a task or a chat, before its field is there. A hidden field
 * collects that text until the other one takes it. It also keeps a phone's keyboard open, which only a user gesture can open.
 */

import { rememberFocus } from '../kit/rememberFocus';

const LONGEST_WAIT_MS = 15_000;

let field: HTMLTextAreaElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;
let release = () => '';

/** Call it from the press that asks for the page. When no page will take the text, what it returns gives that text. */
export function catchTyping(label = 'Title of the new page'): () => string {
  takeTypedAhead();
  const giveFocusBack = rememberFocus();
  const own = document.createElement('textarea');
  field = own;
  field.setAttribute('aria-label', label);
  field.style.cssText = 'position: fixed; top: 0; left: 0; width: 1px; height: 1px; opacity: 0; font-size: 16px';
  document.body.append(field);
  field.focus({ preventScroll: true });
  timer = setTimeout(takeTypedAhead, LONGEST_WAIT_MS);
  release = () => {
    if (field !== own) return '';
    const hadFocus = isCatchingTyping();
    const text = takeTypedAhead();
    if (hadFocus) giveFocusBack();
    return text;
  };
  return release;
}

/** Goes on with what the press has begun, after something that opened meanwhile took the focus. */
export function keepCatchingTyping(): () => void {
  field?.focus({ preventScroll: true });
  return release;
}

/** False once the user has put the focus somewhere else. */
export const isCatchingTyping = (): boolean => field !== null && document.activeElement === field;

/** What was typed since. Take it when its place can have the focus, or when there will be none. */
export function takeTypedAhead(): string {
  clearTimeout(timer);
  const text = field?.value ?? '';
  field?.remove();
  field = null;
  return text;
}
