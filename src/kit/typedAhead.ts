/**
 * People start typing as soon as they ask for a new page, a task, a chat or a dialog, before its field is there. A hidden
 * field collects that text until the other one takes it. It also keeps a phone's keyboard open, which only a user gesture
 * can open.
 */

import { rememberFocus } from './rememberFocus';

const LONGEST_WAIT_MS = 15_000;
/** Stands for the Enter key among the text, whose line breaks may have been pasted. */
const ENTER = '\u0003';

let field: HTMLTextAreaElement | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;
let giveFocusBack = () => false;
let release = () => '';

function noteEnter(event: KeyboardEvent): void {
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing || !field) return;
  event.preventDefault();
  field.setRangeText(ENTER, field.selectionStart, field.selectionEnd, 'end');
}

/**
 * Call it from the press that asks for the page. When no page will take the text, what it returns gives that text.
 * Whoever releases it in any case can wait without a limit.
 */
export function catchTyping(label = 'Title of the new page', longestWaitMs = LONGEST_WAIT_MS): () => string {
  takeTypedAhead();
  const giveBack = rememberFocus();
  const own = document.createElement('textarea');
  field = own;
  field.setAttribute('aria-label', label);
  field.style.cssText = 'position: fixed; top: 0; left: 0; width: 1px; height: 1px; opacity: 0; font-size: 16px';
  field.addEventListener('keydown', noteEnter);
  document.body.append(field);
  field.focus({ preventScroll: true });
  if (Number.isFinite(longestWaitMs)) timer = setTimeout(takeTypedAhead, longestWaitMs);
  giveFocusBack = giveBack;
  release = () => {
    if (field !== own) return '';
    const hadFocus = isCatchingTyping();
    const text = takeTypedAhead();
    if (hadFocus) giveBack();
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

/** Whether a text still waits for its place, which nobody else knows. */
export const holdsTypedAhead = (): boolean => Boolean(field?.value);

/** Leads back to where somebody was who types ahead: the hidden field that has the focus is mostly gone by then. */
export function wayBackFromTyping(): (() => boolean) | undefined {
  if (!isCatchingTyping()) return undefined;
  const [own, giveBack] = [field, giveFocusBack];
  return () => {
    if (!own?.isConnected) return giveBack();
    own.focus({ preventScroll: true });
    return true;
  };
}

function takeKeys(): string {
  clearTimeout(timer);
  const keys = field?.value ?? '';
  field?.remove();
  field = null;
  return keys;
}

/** What was typed since. Take it when its place can have the focus, or when there will be none. */
export const takeTypedAhead = (): string => takeKeys().replaceAll(ENTER, '\n');

function pressEnter(): void {
  const target = document.activeElement;
  const isFree = target?.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', code: 'Enter', bubbles: true, cancelable: true }),
  );
  if (isFree && target instanceof HTMLTextAreaElement) document.execCommand('insertLineBreak');
  if (isFree && target instanceof HTMLInputElement) target.form?.requestSubmit();
}

/** What one `catchTyping` has caught, for `typeAgain`. */
export const takeKeysOf = (caught: () => string): string => (caught === release ? takeKeys() : '');

/** Types everything again into the field that has just got the focus, in the same order. */
export async function typeAgain(keys: string): Promise<void> {
  const [text = '', ...afterEnter] = keys.split(ENTER);
  // The field may still select its text, and each key must find the screen that the one before has left.
  await null;
  if (text !== '') document.execCommand('insertText', false, text);
  for (const next of afterEnter) {
    await null;
    pressEnter();
    await null;
    if (next !== '') document.execCommand('insertText', false, next);
  }
}
