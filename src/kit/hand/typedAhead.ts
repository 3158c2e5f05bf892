/**
 * People start typing as soon as they ask for a new page, a task, a chat or a dialog, before its field is there. A hidden
 * field collects that text until the other one takes it. It also keeps a phone's keyboard open, which only a user gesture
 * can open.
 */

import { rememberFocus } from './focusHandover';
import { TEXT_FIELD } from './keyOwner';

const LONGEST_WAIT_MS = 15_000;
/** They stand for keys among the text, whose line breaks may have been pasted. */
const [ENTER, END] = ['\u0003', '\u0004'];

/** What will take the text: the id of a page, the path of a screen, or what else tells it from others. */
type Place = string | symbol;

interface Waiting {
  place: Place;
  field: HTMLTextAreaElement;
  timer: ReturnType<typeof setTimeout> | undefined;
  giveFocusBack: () => boolean;
  onLeft: ((text: string) => void) | undefined;
  isRenaming: boolean;
}

/** Only one place is typed for at a time. */
let waiting: Waiting | null = null;

function noteKey(event: KeyboardEvent): void {
  const sign = event.key === 'Enter' ? ENTER : event.key === 'End' ? END : null;
  if (sign === null || event.shiftKey || !waiting) return;
  event.preventDefault();
  const { field } = waiting;
  if (sign === END) field.selectionStart = field.value.length;
  field.setRangeText(sign, field.selectionStart, field.selectionEnd, 'end');
}

/** What the keys write into an empty field. */
export const toText = (keys: string): string => keys.replaceAll(ENTER, '\n').replaceAll(END, '');

interface Catching {
  label?: string;
  /** Whoever releases the text in any case can wait without a limit. */
  longestWaitMs?: number;
  /** Gets the text when its place has not taken it: it came too late, or something else is typed for now. */
  onLeft?: (text: string) => void;
  /** The place may have a name by then, as a row from a template has, and the text replaces it. */
  isRenaming?: boolean;
}

/** Call it from the press that asks for the place. When that will not take the text, what it returns gives it. */
export function catchTyping(
  place: Place,
  { label = 'Title of the new page', longestWaitMs = LONGEST_WAIT_MS, onLeft, isRenaming = false }: Catching = {},
): () => string {
  if (waiting) leaveTyping(waiting.place);
  const giveFocusBack = rememberFocus();
  const field = document.createElement('textarea');
  field.setAttribute('aria-label', label);
  field.style.cssText = 'position: fixed; top: 0; left: 0; width: 1px; height: 1px; opacity: 0; font-size: 16px';
  field.addEventListener('keydown', noteKey);
  document.body.append(field);
  field.focus({ preventScroll: true });
  const own: Waiting = { place, field, timer: undefined, giveFocusBack, onLeft, isRenaming };
  if (Number.isFinite(longestWaitMs)) own.timer = setTimeout(() => leaveTyping(own.place), longestWaitMs);
  waiting = own;
  return () => (waiting === own ? endTyping() : '');
}

function endTyping(): string {
  const hadFocus = isCatchingTyping();
  const giveFocusBack = waiting?.giveFocusBack;
  const text = toText(takeKeys());
  if (hadFocus) giveFocusBack?.();
  return text;
}

/** The place will not take what is typed for it: whoever asked for the place gets the text. */
export function leaveTyping(place: Place): void {
  if (waiting?.place !== place) return;
  const { onLeft } = waiting;
  const text = endTyping();
  if (text.trim() !== '') onLeft?.(text);
}

/** Whoever asked for the place gets the text now, if they can take it: the person who types is about to leave. */
export function handOverTyping(): void {
  if (waiting?.onLeft) leaveTyping(waiting.place);
}

/** Call it when the screen has changed: a page that is not there cannot take its text any more. */
export function leaveTypingElsewhere(path: string): void {
  if (!waiting?.onLeft) return;
  const { place } = waiting;
  if (typeof place !== 'string' || !path.includes(place)) leaveTyping(place);
}

/** Names the place anew, such as a page that has got its id. */
export function moveTyping(from: Place, to: Place): void {
  if (waiting?.place === from) waiting.place = to;
}

/**
 * Goes on with what the press has begun, after something that opened meanwhile took the focus, or the menu that was pressed.
 * False when nothing has.
 */
export function keepCatchingTyping(place = waiting?.place): boolean {
  if (!waiting || waiting.place !== place) return false;
  waiting.field.focus({ preventScroll: true });
  return true;
}

/** For a menu whose items begin something: whoever types for it, or has gone elsewhere before the menu has closed, stays there. */
export function leadsBackFromMenu(): boolean {
  if (keepCatchingTyping()) return false;
  const { activeElement, body } = document;
  return activeElement === body || activeElement?.closest('[role="menu"]') !== null;
}

/** Whether somebody types for this place, or for any; false once they have put the focus somewhere else. */
export const isCatchingTyping = (place?: Place): boolean =>
  waiting !== null && document.activeElement === waiting.field && (place === undefined || waiting.place === place);

/** Whether somebody types a new name for this place. */
export const isTypingNewName = (place: Place): boolean => isCatchingTyping(place) && waiting?.isRenaming === true;

/** Whether a text still waits for its place, which nobody else knows. */
export const holdsTypedAhead = (): boolean => Boolean(waiting?.field.value);

/** What was typed for this place so far, which still waits for it. */
export const readTypedAhead = (place: Place): string =>
  waiting?.place === place ? toText(waiting.field.value).trim() : '';

/** Leads back to where somebody was who types ahead: the hidden field that has the focus is mostly gone by then. */
export function wayBackFromTyping(): (() => boolean) | undefined {
  if (!waiting || !isCatchingTyping()) return undefined;
  const { field, giveFocusBack } = waiting;
  return () => {
    if (!field.isConnected) return giveFocusBack();
    field.focus({ preventScroll: true });
    return true;
  };
}

function takeKeys(): string {
  clearTimeout(waiting?.timer);
  const keys = waiting?.field.value ?? '';
  waiting?.field.remove();
  waiting = null;
  return keys;
}

/** What was typed for this place since. Take it when the place can have the focus. */
export const takeTypedAhead = (place: Place): string => toText(takeKeysFor(place));

const press = (target: Element | null, key: string) =>
  target?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));

function pressEnter(): void {
  const target = document.activeElement;
  const isFree = press(target, 'Enter');
  if (isFree && target instanceof HTMLTextAreaElement) document.execCommand('insertLineBreak');
  if (isFree && target instanceof HTMLInputElement) target.form?.requestSubmit();
}

/** As `takeTypedAhead`, for `typeAgain`. */
export const takeKeysFor = (place: Place): string => (waiting?.place === place ? takeKeys() : '');

/** Types everything again into the field that has just got the focus, in the same order. */
export async function typeAgain(keys: string): Promise<void> {
  for (const part of keys.split(new RegExp(`([${ENTER}${END}])`))) {
    // The field may still select its text, and each key must find the screen that the one before has left.
    await null;
    const { activeElement: field } = document;
    if (part === ENTER) pressEnter();
    else if (part === END && field instanceof HTMLInputElement) field.selectionStart = field.value.length;
    else if (toText(part) !== '') {
      // A letter opens a field where another value or row begins.
      if (!field?.matches(TEXT_FIELD)) press(field, part.slice(0, 1));
      await null;
      document.execCommand('insertText', false, part);
    }
  }
}
